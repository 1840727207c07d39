// The batched LAPACK under one name for all value types, for tests and benchmarks.
#pragma once

#include <vok/lapack_batch.h>

namespace vok::test::batch {

#define VOK_NAME(p, name) vok_lapack_##p##name
#define BATCH(letters, name, ...)                                                     \
    inline void name(VOK_LIST(REFERENCES, __VA_ARGS__), i32 batch_lp64_flag)          \
    {                                                                                 \
        VOK_##letters(VOK_NAME, name)(VOK_LIST(NAMES, __VA_ARGS__), batch_lp64_flag); \
    }
#define VOK_FILE <vok/rows/lapack_batch.inc>
#include <vok/rows/each_sdcz.h>
#undef VOK_FILE
#undef BATCH
#undef VOK_NAME

}  // namespace vok::test::batch
