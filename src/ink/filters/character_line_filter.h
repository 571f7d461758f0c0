// `InkFilter587`: levels and scales each group by the line that its recognised characters stand on
// (character_line_fit.h), and moves their boxes along. A group whose line is known already, from a guide, is levelled
// by that. One without line and without characters is left to a later filter.
#pragma once

#include "ink/filters/character_line_fit.h"
#include "ink/filters/filter_kit.h"
#include "ink/filters/levelling.h"

namespace tavorine {

/// As the settings, with the slopes as angles in degrees.
struct CharacterLineBlock {
  f32 targetBaseline = 0, targetHeight = 100, neighbourDecay = 0;
  u8 minGroups = 0, fullBoundGroups = 1;
  f32 lowestAngle = -90, highestAngle = 90;
  u8 normalizeSize = 1;
};

struct CharacterLineSettings {
  f32 targetBaseline = 0, targetHeight = 100;
  f32 neighbourDecay = 0;  ///< not 0: each character has a line of its own, fitted mostly to its neighbours
  u8 minGroups = 0, fullBoundGroups = 1;  ///< from so many characters to so many the slope's bounds open
  f32 minSlope = -SlopeOfRightAngle, maxSlope = SlopeOfRightAngle;
  u8 normalizeSize = 1;
  bool refitExisting = false;  ///< lines from guides are fitted too; a property, not stored

  static CharacterLineSettings of(const CharacterLineBlock& b) {
    return {b.targetBaseline,
            b.targetHeight,
            b.neighbourDecay,
            b.minGroups,
            b.fullBoundGroups,
            slopeOfAngle(b.lowestAngle),
            slopeOfAngle(b.highestAngle),
            b.normalizeSize};
  }
  static constexpr u32 formatVersion = 259;
  template <class Form>
  bool storedForm(Form& form) {
    return storedNumbers(form, targetBaseline, targetHeight) && addedIn(form, 257, neighbourDecay) &&
           addedIn(form, 258, minSlope, maxSlope, minGroups, fullBoundGroups) && addedIn(form, 259, normalizeSize);
  }
};

/// The strokes [first, end) that a row of characters was written with. Typed characters have no ink.
struct RowInk {
  WideSequenceList* ink = nullptr;
  u32 first = 0, end = 0;

  std::span<Point<f32>> points() const { return pointsOfStrokes(*ink, first, end); }
};

class InkFilter587 final : public PlainFilter<InkFilter587, CharacterLineSettings, CharacterLineBlock> {
 public:
  static constexpr u32 typeId = TypeId::CharacterLineFilter;

  /// A group whose line cannot be fitted stays as it is.
  bool apply(Context&, ProcessedInk&);

  /// Before the next two: learns the labels of bars and the least height of a line from the record.
  void prepareHypothesisFit(Context&, const ProcessedInk&);
  /// Fits a line and levels the ink by it, where there is any. False, with nothing reported: no line can be fitted.
  bool fitGroups(Context&, const GroupRow&, const RowInk&, LineMetrics& line);
  /// The same for the results [firstGroup, endGroup) and the strokes `firstStroke` to `lastStroke` of an ink or of
  /// none.
  bool fitGroupRange(Context&, Array<SegmentResult>* results, u32 firstGroup, u32 endGroup, LineMetrics* line,
                     WideSequenceList* ink, u32 firstStroke, u32 lastStroke);

  bool setRefitExisting(Context&, const u8* value);

  struct Statics {
    void (*prepareHypothesisFit)(Context&, InkFilter587*, const ProcessedInk&);
    i32 (*fitGroupRange)(Context&, InkFilter587*, Array<SegmentResult>* results, u32 firstGroup, u32 endGroup,
                         LineMetrics* line, WideSequenceList* ink, u32 firstStroke, u32 lastStroke);
  };
  static const Statics statics;
  static const Methods table;
  static const InterfaceEntry interfaces[];
  static const PropertyRecord properties[];

 private:
  std::optional<FittedLine> fit(Context&, const GroupRow&, u32 reference) const;
  bool estimateGroupLines(Context&, const GroupRow&, const RowInk&, LineMetrics& line) const;
  void levelRangeWithGroups(const GroupRow&, const RowInk&, LineMetrics& line) const;
  bool levelGroupsSliding(Context&, const GroupRow&, const RowInk&, LineMetrics& line) const;
  bool estimateSegmentHypothesisLines(Context&, ProcessedInk&, u32 segment, LineMetrics& line) const;
  void levelByExistingLine(Context&, ProcessedInk&, u32 segment) const;

  Label flatSymbolLabels_[4] = {LabelNone, LabelNone, LabelNone, LabelNone};
  f32 minLineHeight_ = 0;
};
static_assert(sizeof(InkFilter587::Parameters) == 28);

}  // namespace tavorine
