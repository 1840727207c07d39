// What a handle keeps for its QR factorization.
#pragma once

#include "core/sparse/handle.hpp"

namespace vok::sparse::qr {

struct Slot : StageData {
    bool tolerant = false;               // dependent columns are looked for
    std::unique_ptr<StageData> factors;  // null until the pattern is analysed
};

// Makes the slot at the first call; null when there is no memory for it.
template <class I> Slot* slot_of(Handle<I>& matrix)
{
    if (!matrix.qr_data) matrix.qr_data = new Slot;
    return static_cast<Slot*>(matrix.qr_data);
}

}  // namespace vok::sparse::qr
