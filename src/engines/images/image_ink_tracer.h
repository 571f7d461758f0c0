// `ImageInkTracer` turns a picture back into ink: the boundary of every region and of every hole becomes a closed
// stroke through the middles of the pixels' edges. Ink that was drawn and traced no longer tells in which order, or how
// often, the pen went over it.
#pragma once

#include "core/ink/ink_sequences.h"
#include "core/object/class_kit.h"

namespace tavorine {

class ImageInkTracer final : public Object {
 public:
  static constexpr u32 typeId = TypeId::ImageInkTracer;
  struct Parameters {
    WideSequenceList* ink;  ///< must outlive the tracer, which empties it at both ends of its life
    const u8* image;        ///< row by row, without gaps
    u32 width, height;
    u8 inkValue;
  };
  bool init(Context&, const Parameters&);
  void destroy(Context&) { *settings_.ink = {}; }

  /// Replaces the ink. Its box begins at the origin.
  bool traceImage(Context&, Progress = nullptr, void* user = nullptr);

  static const SingleRunInterface singleRun;
  static const InterfaceEntry interfaces[];

 private:
  using Pixel = Point<i32>;
  size_t indexOf(Pixel pixel) const { return size_t(pixel.y) * settings_.width + size_t(pixel.x); }
  bool isInk(Pixel) const;
  bool traceBoundary(Context&, Pixel start);
  bool followBoundary(Context&, Pixel start, u32 back);

  Parameters settings_{};
  Array<u8, GrowExactly> visited_;  ///< for each pixel: its left edge is part of a stroke
};
static_assert(sizeof(void*) != 4 || sizeof(ImageInkTracer::Parameters) == 20);

}  // namespace tavorine
