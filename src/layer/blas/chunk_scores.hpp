// Whether a triangular update with a small C and a long k gains from cutting k: scores of at least 0.5
// say so. The rules were fitted to measurements, for each kind of update and each type.
#pragma once

#include <complex>

namespace vok::blas {

using ChunkScore = double (*)(double n, double k);

// A type without a specialization below gets a null pointer, so a caller must not call the score
// for it.
template <class T> constexpr ChunkScore rank_k_score = nullptr;  // syrk and gemmt

// From n + k = 7414 on the score is 1 whatever the shape. Below that, n = 100 scores 0.5149 with k
// = 1000 but 0.4449 with k = 500.
template <>
inline constexpr ChunkScore rank_k_score<float> =
    [](double n, double k) { return -0.5 * k - 0.5 * n > -3707 ? -0.00073 * n + 0.4479 + 0.00014 * k : 1.0; };

template <>
inline constexpr ChunkScore rank_k_score<double> = [](double n, double k) {
    // Holds from k = 4n + 772 on, which for n = 100 means k = 1172.
    if (-0.5 * k + 2 * n <= -386) return n < 347 ? 1.0 : 0.0;
    if (k > 1096) return -0.00323 * n + 1.11849 + 7e-05 * k;
    // Here k is at most 1096, and n = 30 reaches 0.5 at k = 511.
    return n >= 35 ? 0.0 : 0.02795 * n - 0.80329 + 0.00091 * k;
};

template <>
inline constexpr ChunkScore rank_k_score<std::complex<float>> = [](double n, double k) {
    if (2 * n - 0.5 * k <= -386) return n < 347 ? 1.0 : 0.0;
    return 2.5 * n - 0.5 * k <= -205 ? 0.00305 * n + 0.14172 - 5e-05 * k : 0.0;
};

template <>
inline constexpr ChunkScore rank_k_score<std::complex<double>> = [](double n, double k) {
    if (-0.5 * k + 1.5 * n > -241) return 0.0;
    // For the shorter k the score passes 0.5 between n = 8, with 0.49812, and n = 9, with 0.51774.
    if (n <= 244) return -1.5 * n - 2 * k <= -1724 ? 1.0 : 0.01962 * n + 0.34116;
    return k >= 6962 ? -7e-05 * n - 2.72947 + 0.00035 * k : 0.0;
};

template <class T> constexpr ChunkScore herk_score = nullptr;

template <>
inline constexpr ChunkScore herk_score<std::complex<float>> = [](double n, double k) {
    if (2 * n - 0.5 * k > -388) return 2.5 * n - 0.5 * k <= -205 ? 0.00011 * n - 0.23719 + 0.00066 * k : 0.0;
    // Falls below 0.5 between n = 340 and n = 341, however long k is.
    if (2.5 * n - 2 * k <= -2292) return -0.00223 * n + 1.2601;
    return n > 45 ? 0.10896 * n - 11.28921 + 0.00368 * k : 0.02958 * n + 0.6168 - 0.00065 * k;
};

template <>
inline constexpr ChunkScore herk_score<std::complex<double>> = [](double n, double k) {
    if (-0.5 * k + 2 * n > -191) return 0.0;
    if (n < 245) return 1.0;
    // With n = 300, k = 9000 scores 0.273 and k = 9300 scores 0.564, so passing the test on k
    // isn't enough.
    return k >= 8476 ? 8e-05 * n - 8.48098 + 0.00097 * k : 0.0;
};

template <class T> constexpr ChunkScore rank_2k_score = nullptr;  // syr2k and her2k

template <>
inline constexpr ChunkScore rank_2k_score<float> = [](double n, double k) {
    if (0.98189 * n - 0.18944 * k > -75.74316) return 0.0;
    if (-1.5 * k - 2 * n <= -1856 || n < 46) return 1.0;
    return n > 103 ? 0.22301 * n + 0.00021 - 0.02159 * k : 0.01233 * n + 2.80089 - 0.00346 * k;
};

template <>
inline constexpr ChunkScore rank_2k_score<double> = [](double n, double k) {
    // From n = 320 on the score falls with n: 346 still gives 0.50366, 347 gives 0.49589.
    if (2 * n - 0.5 * k <= -529) return n < 320 ? 1.0 : -0.00777 * n + 3.19208;
    if (-0.5 * n - 0.5 * k <= -786) return -0.00317 * n + 0.99217 + 0.00013 * k;
    return n < 46 ? 0.01567 * n - 0.66186 + 0.00083 * k : 0.0;
};

template <>
inline constexpr ChunkScore rank_2k_score<std::complex<float>> = [](double n, double k) {
    if (-0.5 * k + 2 * n <= -504) return k > 1332 ? -0.00221 * n + 1.2642 : -0.01334 * n + 2.60787 - 0.00103 * k;
    return n < 46 ? 0.00955 * n - 0.53425 + 0.00097 * k : 0.0;
};

template <>
inline constexpr ChunkScore rank_2k_score<std::complex<double>> = [](double n, double k) {
    if (-1.5 * n - k <= -2001) return n < 245 || k >= 9210 ? 1.0 : 0.0;
    // Reached while 1.5n + k is below 2001; n = 100 with k = 1200 scores 0.5475.
    if (-2.5 * n - 0.5 * k <= -491) return -0.00138 * n + 0.2295 + 0.00038 * k;
    return -0.00031 * n - 0.15678 + 0.0009 * k;
};

}  // namespace vok::blas
