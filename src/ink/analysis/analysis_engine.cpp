/*
 * Finds marks in ink over successive calls of apply: the first looks for lone marks, later ones
 * for struck groups, guide cuts and retraced characters. Findings gather in records_ until reset,
 * and createResultList copies them out. Stroke groups pass through classifier_ block by block, and
 * an attached model says how much a range of strokes looks like a character, which weighs against
 * taking it for a mark. The steps of the later pass depend on their order, since each works on the
 * ink the former ones left.
 */
#include "ink/analysis/analysis_engine.h"

#include <numeric>

#include "engines/matching/stroke_resampler.h"
#include "families/candidate_model.h"
#include "ink/analysis/guide_cuts.h"
#include "ink/analysis/ink_editing.h"
#include "ink/filters/filter_kit.h"
#include "ink/lines/line_spread.h"

namespace tavorine {

namespace {

constexpr StrokeResampler::Parameters AlphabeticRetracing = {100, 0.15f, 0.3f, 0.4f, 0.5f, 0.88f, 2, 0, 1};
constexpr StrokeResampler::Parameters IdeographicRetracing = {100, 0.08f, 0.3f, 0.25f, 0.5f, 0.88f, 2, 0, 1};
constexpr f64 RetracingHalvings = 3.32;  ///< ink of which a tenth runs back over itself costs 1
// A likeness of 1.72 adds 1 to the cost of retracing, one of 3.44 adds 4.
constexpr f64 LikenessUnit = 1.72;

bool isCharacter(const InkSegment& segment) {
  return segment.kind() == SegmentKind::StrokeGroup && segment.groupClass == InkGroupClass::Character;
}

/// How much its strokes look like a character to the model.
bool measureLikeness(Context& ctx, CandidateModel& model, const ProcessedInk& ink, const InkSegment& segment,
                     f32& likeness) {
  f32 score = likeness = 0;
  return model.scoreInkRange(ctx, &ink.ink, segment.firstStroke, segment.lastStroke, &score, &likeness);
}

bool appendRangeResult(Context& ctx, AnalysisResults& results, const ProcessedInk& ink, i32 kind, u32 first, u32 end,
                       f64 cost) {
  Array<i32> strokes;
  if (!strokes.resize(ctx, end - first)) return false;
  std::iota(strokes.begin(), strokes.end(), i32(first));
  return appendStrokeResult(ctx, results, ink, kind, strokes, scoreOfMarkCost(ctx, cost));
}

/// Until `visit(stroke)` answers false.
template <class Visit>
bool forStrokesOfSegments(const ProcessedInk& ink, Visit visit) {
  for (const InkSegment& segment : ink.segments) {
    for (u32 stroke = segment.firstStroke; stroke < endStrokeOf(segment); stroke++) {
      if (!visit(stroke)) return false;
    }
  }
  return true;
}

}  // namespace

constinit const AnalysisEngine::Methods AnalysisEngine::table = {
    .base = filterMethods<AnalysisEngine>(),
    .setAnalysisParameter = slot<&AnalysisEngine::setAnalysisParameter>,
    .getAnalysisParameter = slot<&AnalysisEngine::getAnalysisParameter>,
    .createResultList = slot<&AnalysisEngine::createResultList>,
};
constinit const InterfaceEntry AnalysisEngine::interfaces[] = {storable<AnalysisEngine>, {}};

bool AnalysisEngine::init(Context& ctx, const Parameters& settings) {
  settings_ = settings;
  loneMarks_ = newObject<StrokeDetector>(ctx, TypeId::LoneMarkDetector);
  if (loneMarks_) classifier_ = create<StrokeClassifier>(ctx);
  if (classifier_) pushParameters(ctx);
  // classifier_ is created last and only after loneMarks_, so it alone shows that both exist.
  return bool(classifier_);
}

void AnalysisEngine::pushParameters(Context& ctx) {
  loneMarks_->setParameters(ctx, settings_.values);
  classifier_->setParameters(ctx, settings_);
}

void AnalysisEngine::setAnalysisParameter(Context& ctx, u32 index, f32 value) {
  // An input of 0.5 gives 1, 1 gives 4 and 0 gives 0.
  settings_.values[index] = 4 * value * value;
  pushParameters(ctx);
}

Owned<ResultList> AnalysisEngine::createResultList(Context& ctx) const {
  // No findings and no analysis yet look the same here: both fail as not ready.
  if (records_.empty()) {
    ctx.fail(ErrorNotReady, this);
    return {};
  }
  Owned<ResultList> list = create<ResultList>(ctx);
  for (const AnalysisResult& record : records_) {
    if (list && !list->appendCopy(ctx, record)) list.reset();
  }
  return list;
}

CandidateModel* AnalysisEngine::attachedModel(Context& ctx) const {
  return link_.processor() ? link_.processor()->attachedObject(ctx) : nullptr;
}

bool AnalysisEngine::reset(Context&, i32) {
  firstCallPending_ = true;
  records_.clear();
  return true;
}

bool AnalysisEngine::apply(Context& ctx, ProcessedInk& ink) {
  const bool done = firstCallPending_ ? findLoneMarks(ctx, ink) : analyzeLines(ctx, ink);
  // The numbers of strokes would mean others in the next call.
  for (AnalysisResult& record : records_) record.strokes.release();
  // Lowered only on success, so a failed first pass is repeated by the next call.
  if (done) firstCallPending_ = false;
  return done;
}

// ---- before the lines are found ----

bool AnalysisEngine::findLoneMarks(Context& ctx, ProcessedInk& ink) {
  if (!settings_.isOn(LoneMarkParameter)) return true;
  loneMarks_->clearStrokes(ctx);
  // Counts appended strokes, not stroke numbers: if the segments hold strokes 2, 3 and 6, their
  // positions are 0, 1 and 2. Both walks must take the same order for this to hold.
  u32 position = 0;
  const auto append = [&](u32 stroke) { return loneMarks_->appendStroke(ctx, &ink.ink, stroke); };
  const auto judge = [&](u32 stroke) {
    const f64 cost = loneMarks_->scoreStroke(ctx, position++, nullptr, ink.sizeEstimate);
    // Written as a negation so that a cost that is not a number makes no mark; a cost equal to the
    // limit does.
    return !(cost <= MarkCostLimit) || appendRangeResult(ctx, records_, ink, LoneMarkKind, stroke, stroke + 1, cost);
  };
  return forStrokesOfSegments(ink, append) && forStrokesOfSegments(ink, judge) && dropLoneMarks(ctx, ink, records_);
}

// ---- afterwards ----

bool AnalysisEngine::analyzeLines(Context& ctx, ProcessedInk& ink) {
  if (settings_.seeksGroups() && !findGroups(ctx, ink)) return false;
  if (settings_.isOn(GuideCutParameter) && !findGuideCuts(ctx, ink, settings_.values[GuideCutParameter], records_)) {
    return false;
  }
  // Comes after the steps that can empty a segment and before findRetracing, which resamples from
  // first to last stroke.
  removeEmptySegments(ink);
  return !settings_.isOn(RetracedParameter) || findRetracing(ctx, ink);
}

bool AnalysisEngine::findGroups(Context& ctx, ProcessedInk& ink) {
  // Lone marks of the first pass may already be in records_, so flagging starts behind them.
  const u32 firstRecord = records_.count();
  if (!classifyBlocks(ctx, ink)) return false;
  if (link_.processor() && link_.processor()->view().attachedModelIsTerminal(ctx)) {
    flagStruckCharacters(ink, records_.all().subspan(firstRecord));
  }
  return dropStruckStrokes(ctx, ink, records_) && splitAtGroups(ctx, ink, records_);
}

/// A block begins with each line and after each break. Characters and words join the block before them.
bool AnalysisEngine::classifyBlocks(Context& ctx, const ProcessedInk& ink) {
  classifier_->beginGroup(ctx, ink.sizeEstimate);
  u32 firstSegment = 0;
  // Starts true, so the first group flushes an empty range. Line, word, break, word gives the
  // blocks 0 to 3 and 3 to 4, ends excluded: the break only sets the flag, and the word after it
  // flushes.
  bool afterBreak = true;
  for (u32 i = 0; i < ink.segments.count(); i++) {
    const InkSegment& segment = ink.segments[i];
    afterBreak |= segment.kind() == SegmentKind::Break || segment.kind() == SegmentKind::SoftBreak;
    if (segment.kind() != SegmentKind::StrokeGroup) continue;
    if (afterBreak || segment.groupClass == InkGroupClass::Line || segment.groupClass == InkGroupClass::Text) {
      if (!flushStrokeGroup(ctx, ink, std::exchange(firstSegment, i), i)) return false;
    }
    afterBreak = false;
    classifier_->beginSegment(ctx, segment.groupClass, segment.horizontal);
    for (u32 stroke = segment.firstStroke; stroke < endStrokeOf(segment); stroke++) {
      if (!classifier_->addStrokeRecord(ctx, ink, stroke)) return false;
    }
  }
  return flushStrokeGroup(ctx, ink, firstSegment, ink.segments.count());
}

bool AnalysisEngine::flushStrokeGroup(Context& ctx, const ProcessedInk& ink, u32 firstSegment, u32 endSegment) {
  // The records must be finished before characters are judged, and the likeness set there must be
  // in place before classifyStrokes runs.
  if (!classifier_->finishStrokes(ctx, ink)) return false;
  for (u32 i = firstSegment; i < endSegment && settings_.seeksMarks(); i++) {
    if (isCharacter(ink.segments[i]) && !judgeAsCharacter(ctx, ink, ink.segments[i])) return false;
  }
  if (!classifier_->classifyStrokes(ctx, records_, ink, settings_)) return false;
  classifier_->beginGroup(ctx, ink.sizeEstimate);
  return true;
}

/// The bar of a "t" is no mark. Where a stroke of a character could be one, the model is asked how good a character
/// they make together, and the detectors get that as the outside value of each.
bool AnalysisEngine::judgeAsCharacter(Context& ctx, const ProcessedInk& ink, const InkSegment& segment) {
  // Visits by index in the classifier's records, which need not equal the stroke number, as a
  // block can start after stroke 0.
  const auto forEachRecord = [&](auto visit) {
    const std::span<const StrokeRecord> records = classifier_->records();
    for (u32 i = 0; i < records.size(); i++) {
      if (segment.firstStroke <= records[i].stroke && records[i].stroke <= segment.lastStroke) visit(i);
    }
  };
  detectors().clearSelection(ctx);
  forEachRecord([&](u32 i) { detectors().selectStrokes(ctx, i, i, segment.horizontal); });
  bool mayHoldMark = false;
  forEachRecord([&](u32 i) {
    // Zero first, so that strokes are scored without a likeness and keep no old one if the
    // function returns before asking the model.
    classifier_->setStrokeValue(ctx, i, 0);
    mayHoldMark |= detectors().scoreStroke(ctx, i, nullptr, ink.sizeEstimate) < MarkCostLimit;
  });
  CandidateModel* model = attachedModel(ctx);
  if (!mayHoldMark || !model) return true;
  f32 likeness;
  if (!measureLikeness(ctx, *model, ink, segment, likeness)) return false;
  // Every recorded stroke of the character gets the likeness, not only the one that could be a
  // mark.
  forEachRecord([&](u32 i) { classifier_->setStrokeValue(ctx, i, likeness); });
  return true;
}

bool AnalysisEngine::findRetracing(Context& ctx, ProcessedInk& ink) {
  const bool ideographic = link_.processor() && link_.processor()->ideographicFlag(ctx);
  const auto resampler = create<StrokeResampler>(ctx, ideographic ? IdeographicRetracing : AlphabeticRetracing);
  if (!resampler) return false;
  // Negative, like the logarithm of a share below 1, so costs come out positive. With a setting of
  // 1, a share of 0.1 costs about 1 and a share of 0.5 about 0.3: more retracing is cheaper.
  const f64 unit = ctx.maths->hostLog(0.5) * f64(settings_.values[RetracedParameter]) * RetracingHalvings;
  for (InkSegment& segment : ink.segments) {
    if (!isCharacter(segment)) continue;
    if (!resampler->resampleStrokes(ctx, &ink.ink, i32(segment.firstStroke), i32(segment.lastStroke))) return false;
    const f64 share = resampler->retraceAverage(ctx);
    // Also skips a share that is not a number; the logarithm needs one above 0.
    if (!(share > 0)) continue;
    f64 cost = ctx.maths->hostLog(share) / unit;
    // Likeness can only raise the cost, so the model is spared where the limit is already reached.
    if (CandidateModel* model = attachedModel(ctx); model && cost < MarkCostLimit) {
      f32 likeness;
      if (!measureLikeness(ctx, *model, ink, segment, likeness)) return false;
      cost += squared(f64(likeness) / LikenessUnit);
    }
    if (!(cost < MarkCostLimit)) continue;
    if (!appendRangeResult(ctx, records_, ink, RetracedKind, segment.firstStroke, endStrokeOf(segment), cost)) {
      return false;
    }
    // The last record is the one just appended for this segment.
    flagSegment(segment, InkSegment::Retraced, records_.last().score);
  }
  return true;
}

}  // namespace tavorine
