// The filter of a contour: the integral of (z B - A)^-1 B along the circle through the interval's ends projects onto
// the eigenvectors inside. The matrices are real, so the upper half of the circle is enough.
#include <numbers>

#include "layer/sparse/eigen/factors.hpp"
#include "layer/sparse/eigen/feast.hpp"
#include "layer/sparse/eigen/rounding.hpp"

namespace vok::sparse::eigen {

namespace {

// Complex right-hand sides that go to the solver in one call.
constexpr i64 columns_at_once = 128;

struct Node {
    std::complex<double> point, weight;
};

// With z = centre + spoke and spoke = radius exp(i pi (1 + t) / 2), the filter is
//
//     1 / (2 pi i) integral of (z B - A)^-1 B dz = 1/2 integral over -1 < t < 1 of Re(spoke (z B - A)^-1 B) dt.
//
// Gauss-Legendre quadrature takes the places t from the eigenproblem of the polynomials' recurrence. Their weights are
// 2 v^2, where v is the first entry of the eigenvector.
Array<Node> half_circle(double centre, double radius, i64 points)
{
    const size_t size = size_t(points);
    Array<double> places(size, 0.0), beside(size), vectors(size * size), work(2 * size);
    for (double k = 1; k < double(points); ++k) beside[size_t(k - 1)] = k / std::sqrt(4 * k * k - 1);
    i64 info = 0;
    core::steqr('I', points, places.data(), beside.data(), vectors.data(), points, work.data(), &info);
    require(info == 0);
    Array<Node> nodes;
    for (size_t j = 0; j < size; ++j) {
        const std::complex<double> spoke = std::polar(radius, std::numbers::pi / 2 * (1 + places[j]));
        nodes.push_back({centre + spoke, vectors[j * size] * vectors[j * size] * spoke});
    }
    return nodes;
}

template <class T> Triangle<T> unit_triangle(i64 n)
{
    Triangle<T> unit{Array<i64>(size_t(n + 1)), Array<i64>(size_t(n)), Array<T>(size_t(n), T(1))};
    std::iota(unit.ia.begin(), unit.ia.end(), 1);
    std::iota(unit.ja.begin(), unit.ja.end(), 1);
    return unit;
}

// z B - A for each node. A row is that of B and then that of A: the solver adds up entries of one place.
template <class T>
Triangle<std::complex<T>> shifted(const Triangle<T>& a, const Triangle<T>& b, const Array<Node>& nodes)
{
    Triangle<std::complex<T>> sums;
    const size_t entries = a.ja.size() + b.ja.size();
    sums.ia.push_back(1);
    sums.ja.reserve(entries);
    sums.a.resize(entries * nodes.size());
    for (size_t row = 0; row + 1 < a.ia.size(); ++row) {
        for (const Triangle<T>* part : {&b, &a})
            for (size_t p = size_t(part->ia[row] - 1); p < size_t(part->ia[row + 1] - 1); ++p) {
                for (size_t j = 0; j < nodes.size(); ++j)
                    sums.a[j * entries + sums.ja.size()] =
                        std::complex<T>(part == &b ? nodes[j].point : -1.0) * part->a[p];
                sums.ja.push_back(part->ja[p]);
            }
        sums.ia.push_back(i64(sums.ja.size()) + 1);
    }
    return sums;
}

template <class T> class ContourFilter {
public:
    ContourFilter(const FeastCall<T>& call, const Matrix<T>& a, const Matrix<T>* b)
        : a_(a),
          b_(b),
          n_(call.n),
          width_(call.m0),
          nodes_(half_circle((double(call.emin) + call.emax) / 2, (double(call.emax) - call.emin) / 2,
                             call.fpm[VOK_FEAST_POINTS])),
          factors_(shifted(a.triangle(), b ? b->triangle() : unit_triangle<T>(n_), nodes_), i64(nodes_.size())),
          weighted_(size_t(n_ * width_)),
          columns_(size_t(n_ * std::min(width_, columns_at_once))),
          row_sizes_(row_sizes_of(a.triangle()))
    {
        a.prepare(false, VOK_SPARSE_ROW_MAJOR);
        if (b) b->prepare(false, VOK_SPARSE_ROW_MAJOR);
    }

    void multiply_a(const T* x, T* y) const { a_.multiply(VOK_SPARSE_NON_TRANSPOSE, x, y, width_); }

    void multiply_b(const T* x, T* y) const
    {
        if (b_) return b_->multiply(VOK_SPARSE_NON_TRANSPOSE, x, y, width_);
        std::copy_n(x, n_ * width_, y);
    }

    const T* row_sizes() const { return row_sizes_.data(); }

    double value(double eigenvalue) const
    {
        double sum = 0;
        for (const Node& node : nodes_) sum += (node.weight / (node.point - eigenvalue)).real();
        return sum;
    }

    void apply(const T* x, T* y)
    {
        multiply_b(x, weighted_.data());
        std::fill_n(y, n_ * width_, T(0));
        for (size_t node = 0; node < nodes_.size(); ++node)
            for (i64 first = 0; first < width_; first += columns_at_once) {
                const Slice part{first, std::min(columns_at_once, width_ - first)};
                const std::complex<T> weight(nodes_[node].weight);
                for_entries(part, [&](size_t place, std::complex<T>& entry) { entry = weighted_[place]; });
                factors_.solve(columns_.data(), part.size, i64(node));
                for_entries(part,
                            [&](size_t place, std::complex<T>& entry) { y[place] += product(weight, entry).real(); });
            }
    }

private:
    // Calls use(place in a block, entry of columns_) for these columns of a block.
    template <class Use> void for_entries(Slice part, const Use& use)
    {
        Strips(n_, part.size).run([&](Slice rows, i64) {
            for (i64 j = 0; j < part.size; ++j)
                for (i64 i = rows.first; i < rows.first + rows.size; ++i)
                    use(size_t(i * width_ + part.first + j), columns_[size_t(i + j * n_)]);
        });
    }

    const Matrix<T>& a_;
    const Matrix<T>* const b_;
    const i64 n_, width_;
    const Array<Node> nodes_;
    Factors<std::complex<T>> factors_;
    Array<T> weighted_;
    Array<std::complex<T>> columns_;
    const Array<T> row_sizes_;
};

}  // namespace

template <class T> void solve_by_contour(const FeastCall<T>& call, const Matrix<T>& a, const Matrix<T>* b)
{
    ContourFilter<T> filter(call, a, b);
    answer_requests(call, filter);
}

template void solve_by_contour(const FeastCall<float>&, const Matrix<float>&, const Matrix<float>*);
template void solve_by_contour(const FeastCall<double>&, const Matrix<double>&, const Matrix<double>*);

}  // namespace vok::sparse::eigen
