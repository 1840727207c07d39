// Solves a sparse system A x = b with the direct solver and prints the residual.
//
//   sparse_solve [matrix.mtx]
//
// The file is a square matrix in the coordinate form of Matrix Market. Without one, A is the Laplacian of a grid.
#include <vok/solver.h>

#include <algorithm>
#include <cctype>
#include <cmath>
#include <complex>
#include <cstdio>
#include <fstream>
#include <sstream>
#include <string>
#include <vector>

namespace {

using Complex = std::complex<double>;

struct Entry {
    int row, column;  // from 1
    Complex value;
};

// Of the symmetric types the solver takes the upper triangle.
struct Matrix {
    int type = 0, n = 0;
    std::vector<Entry> entries;

    bool is_triangle() const { return type != VOK_PDS_REAL_GENERAL && type != VOK_PDS_COMPLEX_GENERAL; }
};

Matrix grid(int side)
{
    Matrix a{VOK_PDS_REAL_DEFINITE, side * side, {}};
    for (int i = 1; i <= a.n; ++i) {
        a.entries.push_back({i, i, 4});
        if (i % side != 0) a.entries.push_back({i, i + 1, -1});
        if (i + side <= a.n) a.entries.push_back({i, i + side, -1});
    }
    return a;
}

// The entry across the diagonal.
Entry mirrored(const Entry& entry, int type)
{
    return {entry.column, entry.row, type == VOK_PDS_HERMITIAN_INDEFINITE ? std::conj(entry.value) : entry.value};
}

// Its order is 0 if the file isn't such a matrix.
Matrix read(std::istream& file)
{
    std::string banner, object, form, field, symmetry, line;
    file >> banner >> object >> form >> field >> symmetry;
    // The words of the banner may have capitals.
    for (std::string* const word : {&form, &field, &symmetry})
        for (char& letter : *word) letter = char(std::tolower(static_cast<unsigned char>(letter)));
    while (std::getline(file, line) && (line.empty() || line[0] == '%' || line[0] == '\r')) {
    }
    int rows = 0, columns = 0;
    long count = 0;
    std::istringstream(line) >> rows >> columns >> count;
    if (form != "coordinate" || field == "pattern" || rows < 1 || rows != columns) return {};

    const bool complex = field == "complex";
    Matrix a{complex ? VOK_PDS_COMPLEX_GENERAL : VOK_PDS_REAL_GENERAL, rows, {}};
    if (symmetry == "symmetric") a.type = complex ? VOK_PDS_COMPLEX_SYMMETRIC : VOK_PDS_REAL_INDEFINITE;
    if (symmetry == "hermitian") a.type = VOK_PDS_HERMITIAN_INDEFINITE;
    for (; count > 0; --count) {
        int row = 0, column = 0;
        double re = 0, im = 0;
        file >> row >> column >> re;
        if (complex) file >> im;
        if (!file || std::min(row, column) < 1 || std::max(row, column) > rows) return {};
        const Entry entry{row, column, {re, im}};
        a.entries.push_back(a.is_triangle() && row > column ? mirrored(entry, a.type) : entry);
        if (symmetry == "skew-symmetric") a.entries.push_back({column, row, -entry.value});
    }
    return a;
}

std::vector<Complex> times(const Matrix& a, const std::vector<Complex>& x)
{
    std::vector<Complex> y(x.size());
    for (const Entry& entry : a.entries) {
        y[entry.row - 1] += entry.value * x[entry.column - 1];
        if (a.is_triangle() && entry.row != entry.column)
            y[entry.column - 1] += mirrored(entry, a.type).value * x[entry.row - 1];
    }
    return y;
}

// Returns the solver's error. T is double or Complex, as the type of the matrix says.
template <class T> int solve(Matrix a, const std::vector<Complex>& right_side, std::vector<Complex>& solution)
{
    const auto narrow = [](Complex value) {
        if constexpr (std::is_same_v<T, double>)
            return value.real();
        else
            return value;
    };

    // Compressed rows; the columns of a row may come in any order.
    std::ranges::sort(a.entries, {}, &Entry::row);
    std::vector<int> starts, columns;
    std::vector<T> values, b, x(right_side.size());
    for (const Entry& entry : a.entries) {
        starts.resize(entry.row, int(columns.size()) + 1);
        columns.push_back(entry.column);
        values.push_back(narrow(entry.value));
    }
    starts.resize(a.n + 1, int(columns.size()) + 1);
    for (const Complex value : right_side) b.push_back(narrow(value));

    void* state[64] = {};
    int iparm[64] = {};  // all as by default
    const auto run = [&](int phase) {
        const int one = 1, silent = 0;
        int error = 0;
        vok_pds_lp64_vavoviv(state, &one, &one, &a.type, &phase, &a.n, values.data(), starts.data(), columns.data(),
                             nullptr, &one, iparm, &silent, b.data(), x.data(), &error);
        return error;
    };
    const int error = run(13);  // analyse, factor and solve
    run(VOK_PDS_RELEASE);
    solution.assign(x.begin(), x.end());
    if (iparm[VOK_PDS_REPLACED_PIVOTS] > 0)
        std::printf("%d small pivots replaced, %d steps of refinement\n", iparm[VOK_PDS_REPLACED_PIVOTS],
                    iparm[VOK_PDS_STEPS_TAKEN]);
    return error;
}

}  // namespace

int main(int argc, char** argv)
{
    Matrix a = grid(300);
    if (argc > 1) {
        std::ifstream file(argv[1]);
        if (!file) {
            std::fprintf(stderr, "can't read %s\n", argv[1]);
            return 1;
        }
        a = read(file);
        if (a.n == 0) {
            std::fprintf(stderr, "%s is no square Matrix Market file with values\n", argv[1]);
            return 1;
        }
    }

    const std::vector<Complex> b = times(a, std::vector<Complex>(a.n, 1));
    std::vector<Complex> x;
    const bool real =
        a.type == VOK_PDS_REAL_DEFINITE || a.type == VOK_PDS_REAL_INDEFINITE || a.type == VOK_PDS_REAL_GENERAL;
    if (const int error = real ? solve<double>(a, b, x) : solve<Complex>(a, b, x)) {
        std::fprintf(stderr, "the solver failed with error %d\n", error);
        return 1;
    }

    const std::vector<Complex> image = times(a, x);
    double residual = 0, size = 0;
    for (int i = 0; i < a.n; ++i) {
        residual += std::norm(image[i] - b[i]);
        size += std::norm(b[i]);
    }
    const double relative = std::sqrt(size > 0 ? residual / size : residual);
    std::printf("%d rows, %zu entries, type %d: |A x - b| / |b| = %.1e\n", a.n, a.entries.size(), a.type, relative);
    return std::isfinite(relative) ? 0 : 1;
}
