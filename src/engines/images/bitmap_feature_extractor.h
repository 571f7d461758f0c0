// `BitmapFeatureExtractor` describes a few strokes, such as a dot or an accent, for a small network: their size and
// place beside the writing, the ways the pen went, and how many runs of pixels the rows and columns of their picture
// have.
#pragma once

#include "core/ink/ink_sequences.h"
#include "core/object/class_kit.h"

namespace tavorine {

class BitmapFeatureExtractor final : public Object {
 public:
  static constexpr u32 typeId = TypeId::BitmapFeatureExtractor;
  struct Parameters {
    u16 width, height;
    u8 xReferenceMode;  ///< where the group stands: 0 the greatest left edge of its strokes, else its right edge
    u8 meanYMode;       ///< 0: the mean along the path; else that of the points
    u8 extendedLayout;  ///< adds features of each stroke; needs groups of at least three
    u8 maxGroupStrokes;
  };
  bool init(Context&, const Parameters&);

  /// Strokes [first, end). Sizes are measured in `scale`, places from the two references.
  void setStrokeRange(Context&, const WideSequenceList* ink, u32 first, u32 end, f32 scale, f32 referenceX,
                      f32 referenceY);
  bool runBitmapFeatures(Context&, Progress = nullptr, void* user = nullptr);
  u16 bitmapFeatureCount(Context&) const;
  /// Of the last run; the first is the constant 1.
  void copyBitmapFeatures(Context&, f32* to) const;

  struct Methods {
    ObjectMethods object;
    void (*setStrokeRange)(Context&, Object*, const WideSequenceList*, u32 first, u32 end, f32 scale, f32 referenceX,
                           f32 referenceY);
    u16 (*bitmapFeatureCount)(Context&, Object*);
    void (*copyBitmapFeatures)(Context&, Object*, f32* to);
  };
  static const Methods table;
  static const SingleRunInterface singleRun;
  static const InterfaceEntry interfaces[];

 private:
  static constexpr u32 DescribedStrokes = 3;
  struct Extent {
    f32 top, width, height, length;
  };
  /// In units of the ink.
  struct Measures {
    Extent whole, strokes[DescribedStrokes];
    f32 meanY, runsPerColumn, runsPerRow;
    f32 upward, downward, leftward, rightward;  ///< shares of the length
    f32 edge;                                   ///< see `xReferenceMode`
    Point<f32> travel;                          ///< from the first point to the last
    u32 strokeCount;
  };
  struct Frame {
    f32 scale, x, y;
  };
  void measurePath(Context&);
  void countRuns(const Box&);
  void nextStamp();

  Parameters settings_{};
  const WideSequenceList* ink_ = nullptr;
  u32 first_ = 0, end_ = 0;
  Frame frame_{}, measuredFrame_{};
  Measures measures_{};
  Array<u8, GrowExactly> bitmap_;
  u8 stamp_ = 0;  ///< a pixel is set when it holds this, so the bitmap is cleared only every 255 runs
};
static_assert(sizeof(BitmapFeatureExtractor::Parameters) == 8);

}  // namespace tavorine
