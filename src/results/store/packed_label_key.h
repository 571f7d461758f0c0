// The name of one alternative at one label position of a result. Everything but the alternative's index names the
// position: two keys that differ only there lead to the same `LabelNode`.
//
// A label that was read from ink is named by the recognizer's (position, hypothesis) pair. A label without ink of its
// own, such as the space between two words, is named by a vertex key and the distance back to another one.
#pragma once

#include <algorithm>

#include "tavorine/types.h"

namespace tavorine {

struct CharacterRecognizer;
struct Context;

class PackedLabelKey {
 public:
  constexpr PackedLabelKey() = default;  ///< no key

  static constexpr PackedLabelKey ofBits(u64 bits) { return PackedLabelKey(bits); }
  static constexpr PackedLabelKey ofHypothesis(i32 position, u32 hypothesis) {
    return PackedLabelKey(pack(position, hypothesis & HypothesisMask));
  }
  /// The distance is negative; one that is not, or that is too long, becomes the nearest that can be written.
  static constexpr PackedLabelKey ofDistance(i32 position, i32 distance, bool beforeInk = false) {
    const i32 written = std::clamp(distance, -i32(DistanceSign), -1);
    return PackedLabelKey(pack(position, u32(written) & SpanMask) | (beforeInk ? BeforeInkBit : 0));
  }

  constexpr bool isNone() const { return bits_ == None; }
  /// Whether this names a label without ink of its own.
  constexpr bool isDistance() const { return (span() & DistanceSign) != 0; }

  constexpr i32 position() const { return i32(u32(bits_) << 11) >> 11; }
  constexpr u16 hypothesis() const { return u16(span()); }
  constexpr i32 distance() const { return i32(span()) - 2 * i32(DistanceSign); }
  constexpr bool beforeInk() const { return (bits_ & BeforeInkBit) != 0; }

  /// Negative: none.
  constexpr i16 alternative() const { return i16(bits_ >> AlternativeShift); }
  constexpr PackedLabelKey withAlternative(i32 index) const {
    return PackedLabelKey(node().bits_ | u64(u16(index)) << AlternativeShift);
  }
  /// The position alone.
  constexpr PackedLabelKey node() const { return PackedLabelKey(bits_ & NodeMask); }

  constexpr u64 bits() const { return bits_; }
  friend constexpr bool operator==(PackedLabelKey, PackedLabelKey) = default;

 private:
  static constexpr u64 None = ~u64{0};
  static constexpr u32 PositionMask = 0x1FFFFF, SpanMask = 0x7FFF, HypothesisMask = 0x3FFF, DistanceSign = 0x4000;
  static constexpr u32 SpanShift = 21, AlternativeShift = 36;
  static constexpr u64 BeforeInkBit = u64{1} << 52;
  static constexpr u64 NodeMask = 0x0010000FFFFFFFFF;

  explicit constexpr PackedLabelKey(u64 bits) : bits_(bits) {}
  static constexpr u64 pack(i32 position, u32 span) { return (u32(position) & PositionMask) | u64(span) << SpanShift; }
  constexpr u32 span() const { return u32(bits_ >> SpanShift) & SpanMask; }

  u64 bits_ = None;
};
static_assert(sizeof(PackedLabelKey) == 8);

/// Two vertex keys of the recognizer. In a word position, last < first tells a separator between words.
struct KeyRange {
  i32 first, last;
};

/// The ink that a key's label covers, in ascending order. Only a hypothesis needs the recognizer that made the key.
KeyRange inkRangeOfKey(Context&, PackedLabelKey, CharacterRecognizer*);

}  // namespace tavorine
