// The fixed-width number types and the few scalar names that host and component share.
#pragma once

#include <cstddef>
#include <cstdint>

namespace tavorine {

using u8 = std::uint8_t;
using u16 = std::uint16_t;
using u32 = std::uint32_t;
using u64 = std::uint64_t;
using i8 = std::int8_t;
using i16 = std::int16_t;
using i32 = std::int32_t;
using i64 = std::int64_t;
using f32 = float;
using f64 = double;

/// A symbol's number in an alphabet.
using Label = u16;
inline constexpr Label LabelNone = 0xFFFF;

/// round(-8192 ln p) of a probability p.
using Cost = i32;

}  // namespace tavorine
