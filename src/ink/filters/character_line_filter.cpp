/*
 * Segments that have recognised characters are moved and scaled so that their writing stands on
 * the target baseline at the target height. `apply` handles segment by segment: one that has a
 * line is levelled by it or by a new fit, and a stroke group without one gets a line estimated
 * from its characters. With `neighbourDecay` at 0 a whole row shares one line; otherwise each
 * character is levelled by its own. `fitGroupRange` does the same for a given range of results,
 * with or without ink. Both ways need the labels and the least height that `prepareHypothesisFit`
 * sets, so it must run first.
 */
#include "ink/filters/character_line_filter.h"

#include "core/labels/text_services.h"
#include "ink/filters/line_normalising.h"
#include "tavorine/properties.h"

namespace tavorine {

namespace {

constexpr f64 LeastHeightInMillimetres = 1.5;
constexpr f32 LeastHeightWithoutResolution = 0.1f;
constexpr f32 WidestStroke = 50;  ///< in heights of its own, of its line, and of all that stands there

RowInk inkOf(ProcessedInk& ink, const InkSegment& segment) {
  return {&ink.ink, segment.firstStroke, endStrokeOf(segment)};
}

Box boxOfRow(const GroupRow& groups, const RowInk& row) {
  if (row.ink) return boundsOfPointsF32(row.points());
  // With neither ink nor characters the union would stay at `EmptyBox`, which has no usable size.
  if (groups.count() == 0) return {};
  Box box = EmptyBox;
  for (u32 i = 0; i < groups.count(); i++) unionBox(box, boxOfResult(groups[i]));
  return box;
}

/// What a ruler or a host has drawn may have no height at all. Scaled up to that of a line, it would be longer than any
/// writing. So it is taken for dashes, which show the height of their line by their width. Where anything else stands
/// beside it, that shows the size.
void giveRuledInkASize(const RowInk& row, const Box& box, LineMetrics& line) {
  // With a line height of 15 and a box 2 high, a row must be wider than 750 to go on from here.
  const f32 widestWritten = WidestStroke * std::max(line.height, box.maxY - box.minY);
  if (!row.ink || !(box.maxX - box.minX > widestWritten)) return;
  StrokePoints dash;
  f32 width = widestWritten;
  for (u32 stroke = row.first; stroke < row.end; stroke++) {
    const Box own = boundsOfPointsF32(row.ink->sequence(stroke));
    // One stroke of ordinary proportions is enough to keep the line as estimated. A stroke without
    // any height passes, whatever its width.
    if (own.maxX - own.minX < WidestStroke * (own.maxY - own.minY)) return;
    if (!(own.maxX - own.minX > width)) continue;
    width = own.maxX - own.minX;
    dash = row.ink->sequence(stroke);
  }
  // The row may be wide only because short dashes lie far apart. Then no single stroke exceeds the
  // limit, and the line stays.
  if (dash.empty()) return;
  EstimatedLines band;
  estimateSimpleBand(dash, PointLike::WithoutWidth, band);
  const f32 baseline = f32(band.lines[EstimatedLines::Base]);
  const f32 height = baseline - f32(band.lines[EstimatedLines::Top]);
  line = {baseline, height, 0, baseline, height, 0};
}

template <class Move>
void moveCorners(SegmentResult& result, const Move& move) {
  const Point<f32> least = move({result.minX, result.minY}), most = move({result.maxX, result.maxY});
  setBoxOfResult(result, {least.x, least.y, most.x, most.y});
}

/// Null when the run before had no line there.
const LineMetrics* previousLineOf(const ProcessedInk& ink, u32 segment) {
  if (!ink.previous || ink.segments[segment].prefixValue == -1 || segment >= ink.previous->segments.count())
    return nullptr;
  const InkSegment& before = ink.previous->segments[segment];
  // A negative index turns into a huge one by the cast and fails the comparison, so it needs no
  // test of its own.
  const bool hasLine = before.guideResolved && u32(before.lineIndex) < ink.previous->lineMetrics.count();
  return hasLine ? &ink.previous->lineMetrics[u32(before.lineIndex)] : nullptr;
}

/// The number of the first point of the next character from `group` on that has ink.
std::optional<u32> nextInkFrom(const GroupRow& groups, u32 group, const WideSequenceList& ink) {
  while (group < groups.count() && groups[group].ranges.empty()) group++;
  if (group == groups.count()) return std::nullopt;
  const u32 point = pointIndexOf(ink, groups[group].ranges[0].start);
  return point < ink.points.count() ? std::optional(point) : std::nullopt;
}

}  // namespace

void InkFilter587::prepareHypothesisFit(Context& ctx, const ProcessedInk& ink) {
  static constexpr std::string_view bars[] = {"\U000F0002", "\U000F0003", "-", "_"};
  for (u32 i = 0; i < std::size(bars); i++) {
    flatSymbolLabels_[i] = ink.symbolSet ? labelOfUtf8(ctx, *ink.symbolSet, bars[i]) : LabelNone;
  }
  // At 254 units to the inch the least height is 254 / 25.4 * 1.5 = 15 units.
  minLineHeight_ = ink.resolution != 0 ? f32(f64(ink.resolution) / MillimetresPerInch * LeastHeightInMillimetres)
                                       : LeastHeightWithoutResolution;
}

std::optional<FittedLine> InkFilter587::fit(Context& ctx, const GroupRow& groups, u32 reference) const {
  // Few characters say little about a slope, so `trust` narrows both limits: with a `maxSlope` of
  // 0.2 and a trust of 0.5 the line may rise by 0.1 at most, and with a trust of 0 it has to be
  // level.
  const f64 trust = evidenceRamp(groups.count(), settings_.minGroups, settings_.fullBoundGroups);
  return fitHypothesisLines(
      ctx, groups, reference,
      {trust * f64(settings_.minSlope), trust * f64(settings_.maxSlope), flatSymbolLabels_, settings_.neighbourDecay});
}

bool InkFilter587::estimateGroupLines(Context& ctx, const GroupRow& groups, const RowInk& row,
                                      LineMetrics& line) const {
  const Box box = boxOfRow(groups, row);
  // A row this flat gives no usable fit, so its lower edge becomes the baseline and the least
  // height its height.
  if (box.maxY - box.minY < minLineHeight_) {
    line = {box.maxY, minLineHeight_, 0, box.maxY, minLineHeight_, 0};
  } else {
    const std::optional<FittedLine> fitted = fit(ctx, groups, 0);
    // Written so that a quality that is not a number is refused as well. `line` has not been
    // touched by then.
    if (!fitted || !(fitted->quality > 0)) return false;
    line = fitted->metrics;
    if (line.height < minLineHeight_) line.height = line.estimatedHeight = minLineHeight_;
  }
  giveRuledInkASize(row, box, line);
  return true;
}

void InkFilter587::levelRangeWithGroups(const GroupRow& groups, const RowInk& row, LineMetrics& line) const {
  // The box is taken before the points move, since the levelling is worked out from the ink as it
  // stands.
  const Levelling level(line, boxOfRow(groups, row), targetOf(settings_), Levelling::FlatLine::Kept);
  level.applyTo(row.points(), line);
  line.slope = 0;
  for (u32 i = 0; i < groups.count(); i++) {
    // Runs after the points have moved: characters with ink are measured anew from it, and those
    // without have only their box, which takes the same move.
    groups[i].ranges.empty() ? moveCorners(groups[i], level) : measureResultBox(*row.ink, groups[i]);
  }
}

/// Each character is levelled by its own line, and the next goes on where it ends.
bool InkFilter587::levelGroupsSliding(Context& ctx, const GroupRow& groups, const RowInk& row,
                                      LineMetrics& line) const {
  bool allSuit = true;
  f32 turnedX = 0, newX = 0;  // where the present character begins
  for (u32 i = 0; i < groups.count(); i++) {
    const std::optional<FittedLine> fitted = fit(ctx, groups, i);
    if (!fitted) return false;
    line = fitted->metrics;
    // A fit without quality still levels its character and only makes the final answer false; a
    // missing fit ends the loop at once.
    allSuit &= fitted->quality > 0;
    if (!row.ink) continue;

    const LevelTurn turn(line.slope, {0, line.baseline});
    const f32 scale = settings_.targetHeight / (turn.cosine() * line.height);
    const auto move = [&](Point<f32> point) -> Point<f32> {
      const Point<f32> turned = turn(point);
      // With that scale, a character that begins at 40 and is to start at 3 takes a point at 60 to
      // 3 + 0.05 * 20 = 4.
      return {newX + scale * (turned.x - turnedX), settings_.targetBaseline + scale * (turned.y - line.baseline)};
    };
    if (groups[i].ranges.empty()) {
      moveCorners(groups[i], move);
      continue;
    }
    const std::optional<u32> next = nextInkFrom(groups, i + 1, *row.ink);
    // A character reaches up to the first point of the next one that has ink, so points between
    // them move with it. This needs the characters in the order of their points.
    const u32 end = next ? *next : row.ink->startOf(row.end);
    for (u32 point = pointIndexOf(*row.ink, groups[i].ranges[0].start); point < end; point++) {
      row.ink->points[point] = move(row.ink->points[point]);
    }
    if (next) {
      // The next character's first point has not moved yet, and where the present move would take
      // it, that character begins. `move` reads both variables by reference, so `newX` must be set
      // before `turnedX`; the other way round the move would give back the old `newX`, and the row
      // would not advance.
      newX = move(row.ink->points[*next]).x;
      turnedX = turn(row.ink->points[*next]).x;
    }
  }
  return allSuit;
}

bool InkFilter587::fitGroups(Context& ctx, const GroupRow& groups, const RowInk& row, LineMetrics& line) {
  if (settings_.neighbourDecay != 0) return levelGroupsSliding(ctx, groups, row, line);
  if (!estimateGroupLines(ctx, groups, row, line)) return false;
  // Without ink the caller gets just the line.
  if (row.ink) levelRangeWithGroups(groups, row, line);
  return true;
}

bool InkFilter587::fitGroupRange(Context& ctx, Array<SegmentResult>* results, u32 firstGroup, u32 endGroup,
                                 LineMetrics* line, WideSequenceList* ink, u32 firstStroke, u32 lastStroke) {
  if (firstGroup > endGroup || endGroup > results->count()) return ctx.fail(ErrorIndexOutOfRange, endGroup);
  if (ink && lastStroke >= ink->count()) return ctx.fail(ErrorIndexOutOfRange, lastStroke);
  // `endGroup` is one past the last character, but `lastStroke` is the last stroke itself, hence
  // the 1 added to it.
  return fitGroups(ctx, results->all().subspan(firstGroup, endGroup - firstGroup), {ink, firstStroke, lastStroke + 1},
                   *line);
}

bool InkFilter587::estimateSegmentHypothesisLines(Context& ctx, ProcessedInk& ink, u32 segment,
                                                  LineMetrics& line) const {
  const GroupRow groups = resultsOf(ink, ink.segments[segment]);
  const RowInk row = inkOf(ink, ink.segments[segment]);
  if (settings_.neighbourDecay != 0) return levelGroupsSliding(ctx, groups, row, line);
  if (!estimateGroupLines(ctx, groups, row, line)) return false;
  // Writing too flat to show its size keeps the line that it had before it grew, unless that was moved to the target:
  // the new ink has not been.
  const LineMetrics* before = settings_.normalizeSize ? nullptr : previousLineOf(ink, segment);
  // The comparison can be exact, because `estimateGroupLines` assigns this very value when the
  // writing is too low. Rows that `giveRuledInkASize` gave another height are not caught.
  if (before && line.height == minLineHeight_) line = *before;
  levelRangeWithGroups(groups, row, line);
  return true;
}

void InkFilter587::levelByExistingLine(Context& ctx, ProcessedInk& ink, u32 segment) const {
  const InkSegment& group = ink.segments[segment];
  LineMetrics& line = ink.lineMetrics[u32(group.lineIndex)];
  // Fitted apart from `line`, so that a failed estimate leaves the existing line as it is.
  LineMetrics fitted;
  if (settings_.refitExisting && resultCountOf(group) > 1) {
    if (!estimateSegmentHypothesisLines(ctx, ink, segment, fitted)) return;
    // The fit knows nothing of guides, so this mark is carried over before the whole line is
    // replaced.
    fitted.fromGuide = line.fromGuide;
    line = fitted;
    return;
  }
  // One character tells less about its line than the guide does.
  if (settings_.refitExisting && estimateGroupLines(ctx, resultsOf(ink, group), inkOf(ink, group), fitted)) {
    // Baseline and height stay those of the existing line and decide the levelling; the fit adds
    // its slope and is otherwise only noted as an estimate.
    line.slope = fitted.slope;
    line.estimatedBaseline = fitted.baseline;
    line.estimatedHeight = fitted.height;
  }
  levelRangeWithGroups(resultsOf(ink, group), inkOf(ink, group), line);
}

bool InkFilter587::apply(Context& ctx, ProcessedInk& ink) {
  if (ink.processingDisabled) return true;
  prepareHypothesisFit(ctx, ink);
  for (u32 segment = 0; segment < ink.segments.count(); segment++) {
    InkSegment& group = ink.segments[segment];
    if (isLined(group)) {
      levelByExistingLine(ctx, ink, segment);
    } else if (group.kind() == SegmentKind::StrokeGroup && resultCountOf(group) != 0) {
      // Room is made before the estimate, because that already moves the ink: running out of
      // memory later would leave levelled strokes without a line.
      if (!ink.lineMetrics.reserve(ctx, ink.lineMetrics.count() + 1)) return false;
      LineMetrics line;
      // A segment that yields no line is passed over and keeps its `lineIndex`; the others still
      // get theirs.
      if (!estimateSegmentHypothesisLines(ctx, ink, segment, line)) continue;
      line.fromGuide = 0;
      // The count before appending is the index that the new line will have.
      group.lineIndex = i32(ink.lineMetrics.count());
      ink.lineMetrics.appendReserved(line);
    }
  }
  return true;
}

bool InkFilter587::setRefitExisting(Context&, const u8* value) {
  settings_.refitExisting = flagOf(value);
  return true;
}

// These can be called without `apply`, so the caller has to prepare the fit before it asks for a
// range.
constinit const InkFilter587::Statics InkFilter587::statics = {slot<&InkFilter587::prepareHypothesisFit>,
                                                               slot<&InkFilter587::fitGroupRange>};
constinit const InkFilter587::Methods InkFilter587::table = filterMethods<InkFilter587>();
constinit const InterfaceEntry InkFilter587::interfaces[] = {storable<InkFilter587>, {}};
constinit const PropertyRecord InkFilter587::properties[] = {
    property<nullptr, &InkFilter587::setRefitExisting>(Option68Property), {}};

}  // namespace tavorine
