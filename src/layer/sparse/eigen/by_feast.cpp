// Extreme eigenvalues by FEAST: find an interval, solve in it with a block that grows until it is large enough, and
// keep the wanted end. Matrices and pencils have the filter of a contour, Gram operators a polynomial.
#include "layer/sparse/eigen/feast.hpp"
#include "layer/sparse/eigen/interval.hpp"

namespace vok::sparse::eigen {

namespace {

constexpr i64 contour_points_of_matrix = 16;
constexpr i32 empty_interval_message = 1429;

template <class T> class PolynomialFilter {
public:
    PolynomialFilter(Operator<T>& op, const FeastCall<T>& call, Interval<T> spectrum, i64 terms)
        : op_(op),
          width_(call.m0),
          series_(mapping_of(spectrum), call.emin, call.emax, terms),
          recurrence_(op, mapping_of(spectrum), width_),
          met_{spectrum},
          row_sizes_(size_t(op.order()), spectrum.high)
    {
    }

    void multiply_a(const T* x, T* y) { op_.apply(x, y, width_); }
    void multiply_b(const T* x, T* y) const { std::copy_n(x, op_.order() * width_, y); }
    double value(double eigenvalue)
    {
        met_.low = std::min(met_.low, T(eigenvalue));
        met_.high = std::max(met_.high, T(eigenvalue));
        return series_(eigenvalue);
    }

    const T* row_sizes() const { return row_sizes_.data(); }

    // Beyond its interval a polynomial explodes, and so brings up what the bounds of the spectrum have missed. True if
    // there was such a value; the spectrum then includes it.
    bool extend(Interval<T>& spectrum) const
    {
        const Mapping mapping = mapping_of(spectrum);
        if (std::abs(mapping(met_.low)) <= 1 && std::abs(mapping(met_.high)) <= 1) return false;
        spectrum = {std::min(spectrum.low, met_.low), std::max(spectrum.high, met_.high)};
        return true;
    }

    void apply(const T* x, T* y)
    {
        const Array<double>& factors = series_.factors();
        std::transform(x, x + op_.order() * width_, y, [&](T entry) { return T(factors[0]) * entry; });
        recurrence_.start(x);
        for (size_t k = 1; k < factors.size(); ++k)
            recurrence_.advance([&](Slice places, const T* term) {
                core::axpy(places.size, T(factors[k]), term, 1, y + places.first, 1);
                return 0;
            });
    }

private:
    // The spectrum and a little more becomes [-1, 0]: polynomials are sharpest at -1, where squares crowd.
    static Mapping mapping_of(Interval<T> spectrum)
    {
        const double margin = 0.0005 * (double(spectrum.high) - spectrum.low);
        return {spectrum.high + margin, double(spectrum.high) - spectrum.low + 2 * margin};
    }

    Operator<T>& op_;
    const i64 width_;
    const core::sparse::IndicatorSeries series_;
    Chebyshev<T> recurrence_;
    Interval<T> met_;           // where the Ritz values lie
    const Array<T> row_sizes_;  // of the unknown product at most
};

std::array<i64, VOK_FEAST_PARAMETERS> parameters_for(const Request& request, Kind kind)
{
    std::array<i64, VOK_FEAST_PARAMETERS> fpm;
    vok_feast_feastinit(fpm.data());
    if (kind == Kind::matrix) fpm[VOK_FEAST_POINTS] = contour_points_of_matrix;
    fpm[VOK_FEAST_DIGITS] = fpm[VOK_FEAST_SINGLE_DIGITS] = request.digits;
    fpm[VOK_FEAST_LOOPS] = request.limit;
    fpm[VOK_FEAST_ABSOLUTE] = request.absolute && kind != Kind::matrix && kind != Kind::pencil;
    return fpm;
}

// All pairs in the interval, by run(call) with a block of m0 vectors or more. Residuals are divided by the scale.
template <class T, class Run>
Pairs<T> pairs_in(Interval<T> interval, T scale, const Operator<T>& op, const Request& request, i64 m0, const Run& run)
{
    const i64 n = op.order(), wanted = op.is_gram() ? 0 : request.largest ? -request.count : request.count;
    auto fpm = parameters_for(request, op.kind);
    Pairs<T> pairs;
    T epsout = 0;
    i64 loop = 0, found = 0, info = 0;
    for (m0 = std::min(m0, n);; m0 = std::min(2 * m0, n)) {
        pairs = {};  // the old block goes before the new one comes
        pairs = {Array<T>(size_t(m0)), Array<T>(size_t(m0)), Array<T>(size_t(n * m0))};
        const FeastCall<T> call{n,
                                fpm.data(),
                                &epsout,
                                &loop,
                                interval.low,
                                interval.high,
                                m0,
                                pairs.values.data(),
                                pairs.vectors.data(),
                                &found,
                                pairs.residuals.data(),
                                &info,
                                fpm[VOK_FEAST_ABSOLUTE] ? 1 : scale,
                                wanted};
        require(call.is_valid());
        run(call);
        if (info != VOK_FEAST_TOO_FEW_VECTORS || m0 == n) break;
    }
    require(info != VOK_FEAST_NO_MEMORY, VOK_SPARSE_NO_MEMORY);
    require(info == VOK_FEAST_SUCCESS || info == VOK_FEAST_NO_EIGENVALUE);

    const i64 kept = std::min(found, request.count), first = request.largest ? found - kept : 0;
    const auto keep = [&](Array<T>& values, i64 each) {
        values.erase(values.begin(), values.begin() + first * each);
        values.resize(size_t(kept * each));
    };
    keep(pairs.values, 1);
    keep(pairs.residuals, 1);
    keep(pairs.vectors, n);
    return pairs;
}

// Only FEAST itself can tell whether the interval is wide enough: an estimated count may be too high, and the values
// of an exact one stay hidden in a cluster that the inner end cuts through.
template <class T, class Solve> Pairs<T> widen_until_found(IntervalSearch<T>& search, i64 wanted, const Solve& solve)
{
    for (;;) {
        Pairs<T> pairs = solve(search.interval());
        if (i64(pairs.values.size()) == wanted || !search.widen()) return pairs;
    }
}

template <class T> Pairs<T> with_contour(Operator<T>& op, const Request& request)
{
    const Triangle<T> triangle = op.a.triangle();
    const auto a = matrix_of(triangle), b = op.is_pencil() ? matrix_of(op.b_factor->triangle()) : nullptr;
    IntervalSearch<T> search(op, request.largest, request.count);
    Pairs<T> pairs = widen_until_found(search, request.count, [&](Interval<T> interval) {
        const i64 count = search.count();
        if (count == 0) vok_serv_print(0, empty_interval_message, 0);
        require(count > 0);
        return pairs_in(interval, search.scale(), op, request, count + count / (op.is_pencil() ? 2 : 4),
                        [&](const FeastCall<T>& call) { solve_by_contour(call, *a, b.get()); });
    });
    pairs.norm = search.norm();
    return pairs;
}

template <class T> Pairs<T> with_polynomial(Operator<T>& op, const Request& request)
{
    Operator<T> smaller(smaller_gram(op.a), op.a, op.scale);
    IntervalSearch<T> search(smaller, request.largest, request.count);
    // The larger Gram operator has zeros besides.
    Interval<T> spectrum = search.enclosure();
    if (op.order() > smaller.order()) spectrum.low = std::min(spectrum.low, T(0));
    const auto run = [&](const FeastCall<T>& call) {
        for (bool goes_on = true; goes_on;) {
            PolynomialFilter<T> filter(op, call, spectrum, request.filter_terms);
            answer_requests(call, filter);
            goes_on = filter.extend(spectrum);
            // It overflowed on a value far below the spectrum's estimate; but no square is below 0.
            if (*call.info == VOK_FEAST_NOT_DEFINITE && spectrum.low > 0) {
                spectrum.low = 0;
                goes_on = true;
            }
        }
    };
    Pairs<T> pairs = widen_until_found(search, request.count, [&](Interval<T> interval) {
        if (interval.high <= 0) return Pairs<T>{};  // no square is below 0
        // The bounds of the spectrum are estimates, so the wanted end stays open.
        if (request.largest)
            interval.high += spectrum.high - spectrum.low;
        else
            interval.low = std::min(interval.low, -interval.high);
        return pairs_in(interval, search.scale(), op, request, request.count + request.count / 2, run);
    });
    pairs.norm = spectrum.high;
    return pairs;
}

}  // namespace

template <class T> Pairs<T> solve_by_feast(Operator<T>& op, const Request& request)
{
    op.a.prepare(op.is_gram(), op.layout());
    Pairs<T> pairs = op.is_gram() ? with_polynomial(op, request) : with_contour(op, request);
    require(!pairs.values.empty());
    return pairs;
}

template Pairs<float> solve_by_feast(Operator<float>&, const Request&);
template Pairs<double> solve_by_feast(Operator<double>&, const Request&);

}  // namespace vok::sparse::eigen
