// Option letters. Each is tested against one value, in either case; every other letter means the
// alternative, and goes on to the core's kernel as it came.
#pragma once

namespace vok::blas {

constexpr bool is(char letter, char value) { return (letter | 0x20) == (value | 0x20); }

constexpr bool as_stored(char trans) { return is(trans, 'N'); }
constexpr bool is_operation(char trans) { return as_stored(trans) || is(trans, 'T') || is(trans, 'C'); }

}  // namespace vok::blas
