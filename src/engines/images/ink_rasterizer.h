// `InkRasterizer` draws ink into a caller's picture as a round pen would. Each stroke becomes one outline, with round
// caps and round outer corners, which is then filled. The host knows it as an ink filter, but it is never in a chain.
#pragma once

#include "core/ink/ink_sequences.h"
#include "core/object/class_kit.h"
#include "engines/images/polygon_filler.h"

namespace tavorine {

class InkRasterizer final : public Object {
 public:
  static constexpr u32 typeId = TypeId::InkRasterizer;
  static constexpr u8 Background = 255;
  struct Parameters {
    WideSequenceList* ink;  ///< must outlive the rasterizer, which empties it at both ends of its life
    u8* image;
    u32 stride;  ///< bytes from one row to the next
    i32 width, height;
    u8 inkValue;
    u32 penWidth;  ///< in pixels
  };
  bool init(Context&, const Parameters&);
  void destroy(Context&) { *settings_.ink = {}; }

  /// A point (x, y) of the ink lies at the pixel (xOffset + x xScale, yOffset + y yScale).
  void setRasterTransform(Context&, f64 xScale, f64 yScale, f64 xOffset, f64 yOffset);
  void setPenWidth(Context&, f64 width) { penWidth_ = f32(width); }
  /// Paints the whole picture anew.
  bool renderInk(Context&, Progress = nullptr, void* user = nullptr);

  i32 width() const { return settings_.width; }
  i32 height() const { return settings_.height; }
  f32 penWidth() const { return penWidth_; }

  struct Methods {
    ObjectMethods object;
    void (*setRasterTransform)(Context&, Object*, f64 xScale, f64 yScale, f64 xOffset, f64 yOffset);
    void (*setPenWidth)(Context&, Object*, f64 width);
  };
  static const Methods table;
  static const SingleRunInterface singleRun;
  static const InterfaceEntry interfaces[];

 private:
  bool placeStroke(Context&, std::span<const Point<f32>>);

  Parameters settings_{};
  f32 penWidth_ = 0;
  PlaneVector scale_{1, 1}, offset_{0, 0};
  Array<PlaneVector> path_;  ///< the stroke at hand, in pixels
  PolygonFiller filler_;
};
static_assert(sizeof(void*) != 4 || sizeof(InkRasterizer::Parameters) == 28);

}  // namespace tavorine
