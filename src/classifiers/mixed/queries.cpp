// What decoders ask a mixed classifier, as far as it does not depend on the script.
#include <cmath>

#include "classifiers/common/ink_interfaces.h"
#include "classifiers/common/step_costs.h"
#include "classifiers/mixed/classifier.h"

namespace tavorine {

// Adds the guide's judgement while the character is the only one read. Once positionCount_ is past
// 1, the selected cost stands alone.
bool MixedClassifier::checkSegmentLabel(Context&, PathStep* step) {
  i64 cost = selectedCost(step->label);
  if (cost >= CostImpossible) return refuseStep(*step);
  if (hasGuideCosts_ && step->position == 0 && positionCount_ == 1) {
    const Cost more = guideCosts_[labels_.onInk(step->label)];
    // An impossible guide cost replaces the sum, so the result is exactly CostImpossible and not
    // some larger number.
    cost = more < CostImpossible ? cost + more : more;
  }
  return chargeStep(*step, cost);
}

// ---- between words ----

MixedClassifier::Before MixedClassifier::before(const PathStep& step) const {
  // The ends of the input, -1 and the count of segments, have no segment to look up. An item
  // number that the host made up, such as 7, matches no case below and ends as Unknown too, which
  // newWordCost refuses.
  if (step.position < 0 || step.position >= input_.segmentCount()) return Before::Unknown;
  switch (input_.itemBefore(step.position)) {
    case InputItem::StrokeGroup:
    case InputItem::TypedCharacter:
    case InputItem::NoBreakSpace:
      return Before::Nothing;
    case InputItem::LineBreak:
    case InputItem::Space:
    case InputItem::RequiredBreak:
      return Before::Separator;
    case InputItem::OptionalBreak:
      return Before::OptionalBreak;
  }
  return Before::Unknown;
}

bool MixedClassifier::allowsLineBreak(const PathStep& step) const {
  if (step.kind != StepKind::LineBreak) return true;
  const Before found = before(step);
  // Spaces and required breaks are Separator as well, so the item itself must be asked: of these
  // only a typed line break will do.
  return found == Before::OptionalBreak ||
         (found == Before::Separator && input_.itemBefore(step.position) == InputItem::LineBreak);
}

Cost MixedClassifier::newWordCost(Before found, const PathStep& step) {
  constexpr Cost AtOptionalBreak = 5 * CostUnit;
  if (found == Before::Unknown || !hasWordCategories(step)) return CostImpossible;
  const Cost unparted = unpartedWordCost(step.row, step.column);
  // Where nothing parts the words, the unparted cost applies in full. An optional break has a flat
  // price if that cost is above 0, so 12 units become 5, and 0 stays 0. After a separator a new
  // word is free.
  return found == Before::Nothing ? unparted : found == Before::OptionalBreak && unparted > 0 ? AtOptionalBreak : 0;
}

// ---- sizes and places ----

/// How badly a character has its shape, on the line that another one must stand on if that has its own.
f64 MixedClassifier::misfit(const Place& place, u32 shape, const Place& other, u32 otherShape) const {
  const ShapeBand &band = shapes_->shapeBands[shape], &otherBand = shapes_->shapeBands[otherShape];
  const auto centreOf = [](const ShapeBand& of) { return of.bottom - of.height / 2; };
  // The band height must be above 0, which addContextCost checks. Say the other shape has bottom 0
  // and height 0.5, and its ink is 40 high with its centre at 80: the line is 80 high and its base
  // lies at 80 + 0.25 * 80 = 100. A shape with bottom 0 and height 1 then belongs at centre 60;
  // found at 68, it is off by 0.1.
  const f32 lineHeight = other.height / otherBand.height;
  const f32 baseLine = other.centreY - centreOf(otherBand) * lineHeight;

  const f32 byPlace = std::abs((place.centreY - baseLine) / lineHeight - centreOf(band));
  f32 bySize = std::abs(place.height / lineHeight - band.height);
  if (const u32 code = shapes_->shapeCodes[shape]; hasOwnWidth(code)) {
    bySize += std::abs(place.width / lineHeight - (code == DotShape ? band.height : 1));
  }
  return script_->placeWeight * f64(byPlace) + script_->sizeWeight * f64(bySize);
}

bool MixedClassifier::addContextCost(Context&, PathStep* step) {
  const i32 position = step->position, previousPosition = step->previousPosition;
  const auto hasHeight = [this](i8 shape) {
    return shape >= 0 && shape < shapes_->shapeCount && shapes_->shapeBands[u32(shape)].height > 0;
  };
  // Without ink on both sides, or without a shape that has a height, there is nothing to compare,
  // and the step passes at no cost.
  if (!isWritten(position) || !isWritten(previousPosition) || !hasHeight(step->currentClass) ||
      !hasHeight(step->previousClass)) {
    return chargeStep(*step, 0);
  }
  const Place &current = places_[u32(position)], &previous = places_[u32(previousPosition)];
  const bool isGuided = input_.segment(position).guide.isGiven || input_.segment(previousPosition).guide.isGiven;
  // Without a guide, a step back to the left means that the two do not share a line. With one,
  // measureInk has taken the baseline off centreY, so heights still compare.
  if (!isGuided && current.centreX < previous.centreX) return chargeStep(*step, 0);  // on a new line

  // A line that only one of them tells is the measure of the other.
  const u32 shape = u32(step->currentClass), previousShape = u32(step->previousClass);
  const bool isReliable = shapes_->sizeReliable[shape], previousIsReliable = shapes_->sizeReliable[previousShape];
  f64 total = 0;
  if (previousIsReliable || !isReliable) total += misfit(current, shape, previous, previousShape);
  if (isReliable || !previousIsReliable) total += misfit(previous, previousShape, current, shape);
  // If both are reliable, or neither is, two terms have been added. Otherwise there is one,
  // doubled to weigh as much: 0.3 counts as 0.6.
  if (isReliable != previousIsReliable) total *= 2;
  return chargeStep(*step, truncateTo<Cost>(total * CostUnit + 0.5));
}

// ---- for results ----

void MixedClassifier::getInputRange(Context&, i32 firstKey, i32 lastKey, u8, CallerItemBuffer* out) {
  const auto placeBy = [this](SourcePosition InputSegment::*end) {
    // Captures the member pointer by value, since this lambda outlives the call that made it.
    return [=, this](i32 position) {
      return scores_.isRead(position, 0) ? input_.segment(position).*end : SourcePosition{};
    };
  };
  writeInputRange(firstKey, lastKey, *out, placeBy(&InputSegment::start), placeBy(&InputSegment::end));
}

/// The typed separators if there are any, else a line break that the ink shows, else a marker for each break.
i32 MixedClassifier::writeSegmentLabels(Context&, Label* labels, i32 end, i32 previousPosition, u16, Label,
                                        i32 position, u16, Label, MarkerKind kind) {
  bool hasTyped = false;
  const std::span<const InputItem> between = input_.itemsBetween(previousPosition, position);
  // Labels are put in front of those already written, so the last item has to come first.
  for (auto item = between.rbegin(); item != between.rend(); ++item) {
    const Label typed = *item == InputItem::LineBreak      ? LabelLineBreak
                        : *item == InputItem::Space        ? LabelSpace
                        : *item == InputItem::NoBreakSpace ? LabelNoBreakSpace
                                                           : LabelNone;
    hasTyped = hasTyped || typed != LabelNone;
    end = prependLabel(labels, end, typed);
  }
  if (hasTyped) return end;

  if (writesLineBreaks() && previousPosition > 0 && isWritten(previousPosition) && isWritten(position) &&
      places_[u32(position)].centreX < places_[u32(previousPosition)].centreX) {
    return prependLabel(labels, end, LabelLineBreak);
  }

  const std::span<const InputItem> breaks = input_.itemsBetween(position - 1, position);
  const Label marker = labelOfMarker(kind);
  // Typed separators have returned above, so for a previousPosition below position these are
  // RequiredBreak items. Two marks in a row give two markers.
  const auto requiredCount = std::ranges::count_if(breaks, isSeparator);
  if (requiredCount == 0) {
    return std::ranges::count(breaks, InputItem::OptionalBreak) > 0 ? prependLabel(labels, end, marker) : end;
  }
  // A required break can become a space where the marker has no label; an optional one is not
  // spelt out that way.
  const Label required = marker == LabelNone && script_->spellsRequiredBreaks ? LabelSpace : marker;
  for (auto left = requiredCount; left > 0; left--) end = prependLabel(labels, end, required);
  return end;
}

// ---- tables ----

namespace {

// Copies the common table and fills in the slot for typed text. The short interfaces below use
// tables without this change.
constexpr InkInput<f32> inkAndText = [] {
  InkInput<f32> table = inkInput<MixedClassifier, InkInput<f32>>;
  table.addTypedText = slot<&MixedClassifier::addTypedText>;
  return table;
}();

}  // namespace

constinit const InterfaceEntry MixedClassifier::interfaces[] = {
    {InkInputFull, &inkAndText},
    {InkInputFullToo, &inkAndText},
    {InkInputFullThree, &inkAndText},
    {InkInputShortToo, &inkInput<MixedClassifier, ShortInkInput<f32>>},
    {InkInputShort, &inkInput<MixedClassifier, ShortInkInput<f32>>},
    {},
};

}  // namespace tavorine
