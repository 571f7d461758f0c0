// Two neighbouring boxes read as two shapes, without a line to go by. Each box and its shape suggest a size of the
// writing and a base line, and the other one is measured against these.
#pragma once

#include "core/ink/box.h"
#include "families/class_model.h"
#include "families/processed_ink_view.h"
#include "families/search_records.h"

namespace tavorine {

/// A base line and the height of small letters.
struct GlyphLine {
  static constexpr f32 NoHeight = -1;
  f32 base = 0, height = NoHeight;

  static GlyphLine of(const LineMetrics& line) { return {line.baseline, line.height}; }
  /// Small letters take the third quarter of a ruled cell.
  static GlyphLine of(const GapGuide& cell) { return {cell.top + 0.75f * cell.gap, 0.25f * cell.gap}; }
  bool known() const { return height != NoHeight; }
};

/// The predefined shapes whose width is judged too: two marks are a line height wide, a dot as wide as it is high.
enum ShapeCode : u32 { ShapeMidMark = 11, ShapeLowMark = 13, ShapeDot = 14 };

/// Where a shape has its middle, in line heights below the base line.
inline f32 middleOfBand(const ShapeBand& band) {
  return band.bottom - 0.5f * band.height;
}

struct Glyph {
  Box box;
  ShapeBand band;
  u32 shapeCode;
  bool sizeReliable;

  /// The line height that it suggests.
  f32 unit() const { return (box.maxY - box.minY + 1) / band.height; }
  f32 centre() const { return (box.maxY + box.minY) / 2; }
  f32 baseline() const { return centre() - unit() * middleOfBand(band); }

  /// How far its size and its height above the base line are from those of its shape, on the line that the other one
  /// suggests.
  f32 sizeErrorBeside(const Glyph& other) const;
  f32 placeErrorBeside(const Glyph& other) const;
};

struct GlyphPair {
  Glyph previous, current;

  /// False: the model lacks one of the step's shapes.
  bool read(const ClassModel&, const PathStep&, const Box& previousBox, const Box& currentBox);

  /// Where only one shape tells the size of the writing, it alone is gone by.
  f32 unit() const;
  /// Of what each costs beside the other.
  i64 sumOfCosts(Cost ofPrevious, Cost ofCurrent) const;
};

}  // namespace tavorine
