#include "hypothesis_models/shared/glyph_pair.h"

#include <cmath>

#include "hypothesis_models/shared/box_costs.h"

namespace tavorine {

f32 Glyph::sizeErrorBeside(const Glyph& other) const {
  const f32 height = (box.maxY - box.minY + 1) / other.unit(), width = (box.maxX - box.minX + 1) / other.unit();
  f32 error = std::abs(height - band.height);
  if (shapeCode == ShapeDot) error += std::abs(width - band.height);
  if (shapeCode == ShapeMidMark || shapeCode == ShapeLowMark) error += std::abs(width - 1);
  return error;
}

f32 Glyph::placeErrorBeside(const Glyph& other) const {
  return std::abs((centre() - other.baseline()) / other.unit() - middleOfBand(band));
}

bool GlyphPair::read(const ClassModel& classes, const PathStep& step, const Box& previousBox, const Box& currentBox) {
  const auto readGlyph = [&](Glyph& glyph, const Box& box, i8 shape) {
    const ShapeBand* band = bandOfShape(classes, shape);
    if (band) glyph = {box, *band, classes.shapeCodes[u32(shape)], isSizeReliable(classes, shape)};
    return band != nullptr;
  };
  return readGlyph(previous, previousBox, step.previousClass) && readGlyph(current, currentBox, step.currentClass);
}

f32 GlyphPair::unit() const {
  if (previous.sizeReliable == current.sizeReliable) return (current.unit() + previous.unit()) / 2;
  return previous.sizeReliable ? previous.unit() : current.unit();
}

i64 GlyphPair::sumOfCosts(Cost ofPrevious, Cost ofCurrent) const {
  if (previous.sizeReliable == current.sizeReliable) return i64(ofPrevious) + ofCurrent;
  return 2 * i64(previous.sizeReliable ? ofCurrent : ofPrevious);
}

}  // namespace tavorine
