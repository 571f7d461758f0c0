// LineFrame: where a line of writing stands and how tall it is, and the map into the line's own units. In them the base
// line is y = 0 and the top of small letters y = -100, whatever the size and slope of the ink.
#pragma once

#include "core/ink/ink_sequences.h"
#include "engines/ink_normalizer.h"

namespace tavorine {

/// Lines that the host's user was given to write on.
struct RuledGuide {
  enum Mode : u32 { None, Lines, FromGap };
  Mode mode = None;
  u32 lineCount = 0;
  f32 baseline = 0, spacing = 0;
  f32 bodyHeight = 0;  ///< 0: to be taken from the ink

  /// Yields to one that was set by lines. Without a width or a gap it is taken away.
  void setByGap(f32 top, f32 width, f32 gap);
  /// Without lines it is taken away.
  void setByLines(u32 count, f32 firstBaseline, f32 lineSpacing, f32 height);
};

struct LineFrame {
  static constexpr i16 BodyHeight = 100;

  // In the ink's units. The first two are at x = 0, and only known without a guide.
  f32 baseline = 0, topLine = 0, slope = 0, bodyHeight = 0;
  f32 transform[6] = {1, 0, 0, 0, 1, 0};

  bool operator==(const LineFrame&) const = default;
  /// So near that the earlier frame can serve on.
  bool isNear(const LineFrame& earlier) const;

  Point<f32> fromInk(Point<f32> point) const {
    const auto [a, b, c, d, e, f] = transform;
    return {a * point.x + b * point.y + c, d * point.x + e * point.y + f};
  }
  Point<f32> toInk(Point<f32>) const;
};

/// Of strokes [first, end), which have points. Where guide or ink give a height that no writing can have, the frame is
/// made from the spread of the points alone. False: no memory.
bool findLineFrame(Context&, const WideSequenceList& ink, u32 first, u32 end, const RuledGuide&, const InkNormalizer&,
                   LineFrame&);

}  // namespace tavorine
