// Products with packed operands against a triple loop, in both forms of the buffer. The values are chosen so
// that every sum is exact.
#include <vok/core_service.h>

#include <thread>

#include "blas/short_numbers.hpp"
#include "core/testing.h"
#include "layer/blas/threaded_packed.hpp"
#include "support.hpp"

namespace vok::test {
namespace {

using Products = testing::Types<products::dgemm, products::sgemm, products::hgemm, products::gemm_bf16bf16f32,
                                products::gemm_f16f16f32, products::gemm_e4m3e4m3f32, products::gemm_e5m2e5m2f32,
                                products::gemm_s16s16s32, products::gemm_s8u8s32>;

constexpr i32 blocks = 2, plain = 0;  // what the core can say about its part

enum Packed { only_a, only_b, both };

struct Shape {
    const char* what;
    i64 m, n, k;
};
// With k = 0 the sum is empty, so C must become beta * C, plus the offset for integer types. The
// leading dimensions in check stay positive even then, because each adds a gap.
constexpr Shape shapes[] = {
    {"one strip", 5, 4, 3}, {"odd strips", 67, 45, 50},      {"several depths", 70, 30, 600},
    {"short", 70, 45, 9},   {"several blocks", 400, 50, 40}, {"wide", 20, 500, 30},
    {"vector", 90, 1, 40},  {"no depth", 30, 20, 0},
};

template <class P> class PackedGemm : public testing::Test {
protected:
    using A = typename P::A;
    using B = typename P::B;
    using C = typename P::C;
    using Scalar = typename P::Scalar;
    // Where A, C and the scalar share one type, pack works alpha in and compute takes none.
    // Otherwise pack gets no alpha and compute does. PackedOperand and check must branch alike, or
    // alpha is lost.
    static constexpr bool scaled = std::is_same_v<C, Scalar> && std::is_same_v<A, C>;

    // A failed ASSERT in check returns early but still reaches TearDown, so a switch set by one
    // test isn't left on for the next.
    void TearDown() override
    {
        vok_core_test_set_packed_version(-1);
        vok_core_test_fail_allocations_after(-1);
        vok_core_test_use_narrow_vectors(0);
    }

    // A caller's buffer, not aligned and with a guard behind its last byte.
    struct PackedOperand {
        std::vector<char>& memory;
        i64 size;

        template <class T>
        PackedOperand(std::vector<char>& room, char identifier, char trans, i64 m, i64 n, i64 k, Scalar alpha,
                      const T* x, i64 ld)
            : memory(room), size(P::packed_size(&identifier, &m, &n, &k))
        {
            // Eight bytes lie before the operand and eight behind it: size 100 needs 116 bytes,
            // with the guard at 108 to 115. The room is reused and never shrinks, so the guard
            // goes by size and not by the end of the vector. Growing can move the storage, hence
            // data() is computed afresh at each use.
            if (i64(memory.size()) < size + 16) memory.resize(size_t(size + 16));
            std::fill_n(data() + size, 8, guard);
            if constexpr (scaled)
                threaded::pack(P(), identifier, &trans, m, n, k, alpha, x, ld, data());
            else
                threaded::pack(P(), identifier, &trans, m, n, k, x, ld, data());
        }
        char* data() { return memory.data() + 8; }
        bool intact() { return std::count(data() + size, data() + size + 8, guard) == 8; }
        static constexpr char guard = 77;
    };
    // A and B need separate rooms: both are in use during compute, and packing B into A's room
    // would overwrite A.
    std::vector<char> room_a, room_b;

    // Computes the expected C in double, packs both operands whatever `packed` says, then gives
    // compute the packed or the plain one for each side. The guards of both buffers are therefore
    // checked even if one goes unused.
    void check(const Shape& shape, char transa, char transb, Packed packed, double alpha, double beta,
               i32 a_form = blocks, i32 b_form = blocks)
    {
        const auto [what, m, n, k] = shape;
        SCOPED_TRACE(testing::Message() << what << ' ' << transa << transb << " packed " << packed << " beta " << beta);
        // The gaps differ, 2, 1 and 3, so that mixed-up dimensions show. For 67, 45, 50 with
        // letters T and N the three are 52, 51 and 70.
        const i64 lda = (transa == 'N' ? m : k) + 2, ldb = (transb == 'N' ? k : n) + 1, ldc = m + 3;
        // The extra element keeps the vector from being empty when k = 0 leaves the matrix without
        // columns.
        Coded<A> a(lda * (transa == 'N' ? k : m) + 1, 1);
        Coded<B> b(ldb * (transb == 'N' ? n : k) + 1, 2);
        spoil_gaps(a.coded, transa == 'N' ? m : k, lda);
        spoil_gaps(b.coded, transb == 'N' ? k : n, ldb);
        const Coded<C> before(ldc * n, 3);
        const A ao = from_double<A>(P::integer ? 3 : 0), bo = from_double<A>(P::integer ? -2 : 0);
        const std::vector<i32> co(size_t(m), 5);

        // Both start as the same copy, so the three gap rows below each column of C must come back
        // unchanged.
        auto c = before.coded, expected = c;
        for (i64 j = 0; j < n; ++j)
            for (i64 i = 0; i < m; ++i) {
                double sum = 0;
                for (i64 l = 0; l < k; ++l)
                    sum += (a.values[size_t(transa == 'N' ? i + l * lda : l + i * lda)] + (P::integer ? 3 : 0)) *
                           (b.values[size_t(transb == 'N' ? l + j * ldb : j + l * ldb)] + (P::integer ? -2 : 0));
                const size_t entry = size_t(i + j * ldc);
                // Integer results are rounded once, after the offset is added, with halves away
                // from zero: sum 7, alpha 0.5 and beta 0 give 8.5, stored as 9.
                expected[entry] = from_double<C>(alpha * sum + beta * before.values[entry] + (P::integer ? 5 : 0));
                // With beta = 0 the old C must not be added to the product; 10000 would stand out
                // in the result.
                if (beta == 0) c[entry] = from_double<C>(1e4);
            }

        const NoTrap no_trap;
        const Scalar factor = from_double<Scalar>(alpha), one = from_double<Scalar>(1),
                     kept = from_double<Scalar>(beta);
        vok_core_test_set_packed_version(a_form);
        PackedOperand packed_a(room_a, 'A', transa, m, n, k, factor, a.coded.data(), lda);
        // This setting is still in force when compute runs, so with mixed forms A's buffer
        // disagrees with it.
        vok_core_test_set_packed_version(b_form);
        // Alpha may enter once. With both packed, A carries it and B is packed with 1; 0.5 in both
        // would scale the product by 0.25.
        PackedOperand packed_b(room_b, 'b', transb, m, n, k, packed == both ? one : factor, b.coded.data(), ldb);
        const void* const x = packed == only_b ? static_cast<const void*>(a.coded.data()) : packed_a.data();
        const void* const y = packed == only_a ? static_cast<const void*>(b.coded.data()) : packed_b.data();
        const char left = packed == only_b ? transa : 'P', right = packed == only_a ? transb : 'p';
        if constexpr (scaled)
            threaded::compute(P(), left, right, m, n, k, x, lda, y, ldb, kept, c.data(), ldc);
        else if constexpr (P::integer)
            threaded::compute(P(), left, right, "C", m, n, k, factor, x, lda, ao, y, ldb, bo, kept, c.data(), ldc,
                              co.data());
        else
            threaded::compute(P(), left, right, m, n, k, factor, x, lda, y, ldb, kept, c.data(), ldc);
        for (size_t i = 0; i < c.size(); ++i) ASSERT_TRUE(same(c[i], expected[i])) << "entry " << i;
        EXPECT_TRUE(packed_a.intact() && packed_b.intact());
    }
};
TYPED_TEST_SUITE(PackedGemm, Products);

TYPED_TEST(PackedGemm, AgreesWithTripleLoop)
{
    for (const i32 threads : thread_counts) {
        const ThreadCap cap(threads);
        for (const i32 form : {blocks, plain})
            for (const Shape& shape : shapes)
                for (const Packed packed : {only_a, only_b, both}) {
                    this->check(shape, 'N', 'T', packed, 0.5, 0, form, form);
                    this->check(shape, 'T', 'N', packed, 2, 1, form, form);
                }
    }
}

TYPED_TEST(PackedGemm, MixesTheFormsOfItsOperands)
{
    const Shape shape{"mixed", 70, 45, 300};
    this->check(shape, 'N', 'N', both, 0.5, 2, plain, blocks);
    this->check(shape, 'T', 'T', both, 0.5, 2, blocks, plain);
}

TYPED_TEST(PackedGemm, WorksWithNarrowVectors)
{
    // Set before check, so that packing and computing both run with narrow vectors.
    vok_core_test_use_narrow_vectors(1);
    for (const Packed packed : {only_a, only_b, both}) this->check({"narrow", 70, 45, 300}, 'T', 'N', packed, 0.5, 2);
}

TYPED_TEST(PackedGemm, NeedsNoMemory)
{
    // A new thread has no memory of earlier calls.
    std::thread([&] {
        // The cap is set inside the new thread, ahead of the allocation limit, and covers the
        // three checks that follow.
        const ThreadCap cap(1);
        vok_core_test_fail_allocations_after(0);
        for (const Packed packed : {only_a, only_b, both})
            this->check({"small blocks", 70, 45, 300}, 'N', 'T', packed, 1, 1);
    }).join();
}

// Buffers are kept by the caller, so their layout is an interface.
TEST(PackedBuffer, StatesItsForm)
{
    constexpr i64 distance = i64(1) << 21;
    const i64 m = 300, n = 40, k = 20;
    const std::vector<double> a(size_t(m * k), 2.0);
    std::vector<char> memory(size_t(vok_blas_dgemm_pack_get_size("A", &m, &n, &k) + distance), 77);
    // The offset into memory is between 1 and `distance`, even if the vector is already aligned,
    // so the `distance` extra bytes leave room for the whole packed size.
    char* const boundary = memory.data() + distance - i64(memory.data()) % distance;

    vok_core_test_set_packed_version(plain);
    threaded::pack(products::dgemm(), 'A', "N", m, n, k, 0.5, a.data(), m, boundary);
    const i64* const header = reinterpret_cast<const i64*>(boundary);
    // Counted in doubles: 512 of them put the data 4096 bytes behind the header's start.
    EXPECT_EQ(header[0], 512);
    EXPECT_EQ(header[12], 1);
    const double* const data = reinterpret_cast<const double*>(boundary) + header[0];
    // The last element, row 299 of column 19, with columns 576 doubles apart. It is 2.0 * 0.5, so
    // alpha is already in the buffer.
    EXPECT_EQ(data[576 * 19 + 299], 1.0);

    // This test has no fixture to reset the switch, so it returns to -1 here. The same buffer is
    // then packed again, and header[12] changes from 1 to 0.
    vok_core_test_set_packed_version(-1);
    threaded::pack(products::dgemm(), 'a', nullptr, m, n, k, 0.5, a.data(), m, boundary);
    EXPECT_GE(header[4], m);
    EXPECT_GE(header[6], k);
    EXPECT_EQ(header[11], 0);
    EXPECT_EQ(header[12], 0);

    // The copy spans the whole vector, so an unknown identifier may not touch a byte of the
    // header, the data or the space around them.
    const std::vector<char> before = memory;
    threaded::pack(products::dgemm(), 'X', "N", m, n, k, 0.5, a.data(), m, boundary);
    EXPECT_EQ(memory, before);
}

}  // namespace
}  // namespace vok::test
