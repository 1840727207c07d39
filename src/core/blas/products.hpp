// The products with packed operands as types, so that one template serves them all.
#pragma once

#include <vok/core_blocks.h>

#include <type_traits>

namespace vok::products {

// The faster type in which products of integers are exact.
template <class A> using Exact = std::conditional_t<sizeof(A) == 1, float, double>;

template <class Left, class Right, class Result, class Factor> struct Types {
    using A = Left;
    using B = Right;
    using C = Result;
    using Scalar = Factor;  // of alpha and beta

    static constexpr bool integer = std::is_same_v<C, i32>;
    // What sums of products are kept in while there are more to come. Sums of this type are exact for
    // integers, and more exact than C for halves.
    using Sum = std::conditional_t<integer || std::is_same_v<C, double>, double, float>;
    // What the elements are multiplied in.
    using Wide = std::conditional_t<integer, Exact<A>, Sum>;
};

#define VOK_PRODUCT_TYPE(name, queries, ...)                                       \
    struct name : Types<__VA_ARGS__> {                                             \
        static constexpr auto* version = vok_blas_get_##queries##_api_version;     \
        static constexpr auto* kernels = vok_blas_##name##_initialize_kernel_info; \
        static constexpr auto* packed_size = vok_blas_##name##_pack_get_size;      \
        static constexpr auto* pack_plain = vok_blas_x##name##_pack;               \
    };
#define SCALED(name, T, queries) VOK_PRODUCT_TYPE(name, queries, T, T, T, T)
#define SHORT(name, T, queries) VOK_PRODUCT_TYPE(name, queries, T, T, float, float)
#define INTEGER(name, A, B, queries) VOK_PRODUCT_TYPE(name, queries, A, B, int32_t, float)
#include <vok/rows/packed_products.inc>
#undef VOK_PRODUCT_TYPE

}  // namespace vok::products
