/*
 * Classifies groups of consecutive strokes from their bitmap features and turns the accepted ones
 * into class scores for lattice nodes. init builds the extractor and the network and fixes the
 * class count, attachSource sets the ink, runRasterStage fills marks_ and probabilities_, and
 * scoreHypothesis reads them. The two arrays run in parallel: mark i owns the classCount_ values
 * from i * classCount_ on, so code that adds, moves or drops marks has to keep both in step.
 */
#include "engines/images/raster_feature_stage.h"

#include "engines/matching/equal_steps.h"
#include "engines/networks/weight_blob.h"
#include "families/hypothesis_lattice.h"

namespace tavorine {
namespace {

constexpr u16 BitmapSide = 128;
constexpr f32 LowestExponent = -75;  ///< marks that are further off do not count
// On the final scale from -1 to 1. As 2 * 0.005 - 1 = -0.99, a best weighted output below 0.005 is
// written as exactly -1.
constexpr f32 FaintestScore = -0.99f;

// A mean over points, not over strokes, that can grow stroke by stroke without a second look at
// the earlier ones. Without points it is 0.
class MeanX {
 public:
  void add(std::span<const Point<f32>> points) {
    for (const Point<f32> point : points) sum_ += point.x;
    count_ += points.size();
  }
  f32 value() const { return count_ == 0 ? 0 : sum_ / f32(count_); }

 private:
  f32 sum_ = 0;
  size_t count_ = 0;
};

// A mark passes if all its strokes are among the pieces (OwnStrokes) or none is (OtherStrokes). A
// mark of strokes 4 and 5 fails in both modes when the pieces touch stroke 4 alone. A piece of a
// stroke counts as the whole stroke.
bool isCovered(u32 mode, u32 firstStroke, u32 lastStroke, std::span<const Piece> pieces) {
  if (mode != RasterFeatureStage::OwnStrokes && mode != RasterFeatureStage::OtherStrokes) return true;
  for (u32 stroke = firstStroke; stroke <= lastStroke; stroke++) {
    const bool own = std::ranges::any_of(pieces, [&](const Piece& piece) { return piece.stroke == stroke; });
    if (own != (mode == RasterFeatureStage::OwnStrokes)) return false;
  }
  return true;
}

/// The reject class must be an output. Output 0, which carries nothing, will do where the class is neither read nor
/// left out.
bool hasRejectClass(const RasterFeatureStage::Parameters& block, u32 outputCount) {
  // If class 0 were to be left out, addMark would still append every output from 1 on, one more
  // than classCount_, and the rows of probabilities_ would shift.
  if (block.rejectClass == 0) return block.keepRejectClass && block.acceptThreshold >= 0;
  return block.rejectClass < outputCount;
}

}  // namespace

constinit const RasterFeatureStage::Methods RasterFeatureStage::table = {
    .object = objectMethods<RasterFeatureStage>(),
    .attachSource = slot<&RasterFeatureStage::attachSource>,
    .groupClassCount = slot<&RasterFeatureStage::groupClassCount>,
    .scoreHypothesis = slot<&RasterFeatureStage::scoreHypothesis>,
    .groupNetwork = slot<&RasterFeatureStage::groupNetwork>,
    .weightBlob = slot<&RasterFeatureStage::weightBlob>,
    .bitmapExtractor = slot<&RasterFeatureStage::bitmapExtractor>,
};
constinit const SingleRunInterface RasterFeatureStage::singleRun = {.run = slot<&RasterFeatureStage::runRasterStage>};
constinit const InterfaceEntry RasterFeatureStage::interfaces[] = {{SingleRunInterface::interfaceId, &singleRun}, {}};

RasterFeatureStage::RasterFeatureStage() = default;
RasterFeatureStage::~RasterFeatureStage() = default;

bool RasterFeatureStage::init(Context& ctx, const Parameters& block) {
  if (!block.blob) return ctx.fail(ErrorBadInitArguments, &block);
  settings_ = block;
  extractor_ = create<BitmapFeatureExtractor>(
      ctx, BitmapFeatureExtractor::Parameters{BitmapSide, BitmapSide, block.xReferenceMode, block.meanYMode,
                                              block.extendedLayout, block.maxGroupStrokes});
  if (!extractor_ || !features_.resize(ctx, extractor_->bitmapFeatureCount(ctx))) return false;
  network_ = block.blob->createNetwork(ctx);
  if (!network_) return false;
  const NetworkShape& shape = network_->shape();
  // The network may have more inputs than there are features, as findMarks sets those from 0 to
  // features_.count() - 1. The outputs have to fit the 16 bits of classCount_.
  if (shape.inputCount < features_.count() || shape.outputCount > UINT16_MAX ||
      !hasRejectClass(block, shape.outputCount)) {
    return ctx.fail(ErrorBadInitArguments, &block);
  }
  // Output 0 is never a class. Of 12 outputs, 11 are classes if the reject class is kept and 10 if
  // not.
  classCount_ = u16(shape.outputCount - (block.keepRejectClass ? 1 : 2));
  return true;
}

bool RasterFeatureStage::attachSource(Context& ctx, Object* inkProcessor, HypothesisLattice* lattice) {
  view_ = ProcessedInkView::of(ctx, inkProcessor);
  lattice_ = lattice;
  // Marks hold segment and stroke indices of the old ink, so they go before a new source is used.
  // Without a processor the stage is detached, which counts as success.
  marks_.clear();
  probabilities_.clear();
  complete_ = false;
  return !inkProcessor || view_;
}

const LineMetrics* RasterFeatureStage::lineOf(Context& ctx, const InkSegment& segment) const {
  return segment.lineIndex < 0 ? nullptr : view_.lineMetrics(ctx, u32(segment.lineIndex));
}

// ---- finding marks ----

bool RasterFeatureStage::runRasterStage(Context& ctx, Progress, void*) {
  if (!view_) return ctx.fail(ErrorNotReady, this);
  // complete_ stays false until the end of the run. If a run fails halfway, the next one therefore
  // starts from nothing instead of building on a partial set of marks.
  const bool buildOn = std::exchange(complete_, false) && i32(view_.previousSegmentCount(ctx)) >= 1;
  if (buildOn) {
    carryMarksOver(ctx);
  } else {
    marks_.clear();
    probabilities_.clear();
  }
  for (u32 i = 0, count = view_.segmentCount(ctx); i < count; i++) {
    const InkSegment& segment = *view_.segment(ctx, i);
    if (segment.kind() != SegmentKind::StrokeGroup || (buildOn && segment.identicalSegment >= 0)) continue;
    if (!findMarks(ctx, i, buildOn ? u32(std::max(segment.prefixValue, 0)) : 0)) return false;
  }
  complete_ = true;
  return true;
}

/// A segment that did not change keeps all its marks. One that begins as it did keeps those where even the largest
/// group would lie among the strokes that stayed.
void RasterFeatureStage::carryMarksOver(Context& ctx) {
  for (u32 i = 0, count = view_.segmentCount(ctx); i < count; i++) {
    const InkSegment& segment = *view_.segment(ctx, i);
    if (segment.kind() != SegmentKind::StrokeGroup) continue;
    if (segment.identicalSegment >= 0) {
      carryMarks(ctx, u32(segment.identicalSegment), i, INT64_MAX);
    } else if (segment.prefixValue >= 1) {
      // With 10 strokes unchanged and groups of up to 4, marks at offsets up to 6 stay, as the
      // largest group there covers 6 to 9. findMarks goes on at offset 1 + (10 - 4) = 7, so no
      // group is missed or found twice. With 4 or fewer unchanged the limit is at most 0 and
      // nothing stays, since marks begin at offset 1.
      carryMarks(ctx, i, i, segment.prefixValue - settings_.maxGroupStrokes);
    }
  }
  u32 kept = 0;
  for (u32 i = 0; i < marks_.count(); i++) {
    // Closes the gaps in place. kept never runs ahead of i, so no entry is overwritten before it
    // is read, and the flag is cleared for the next run.
    if (!std::exchange(marks_[i].carried, false)) continue;
    for (u32 c = 0; c < classCount_; c++) probabilities_[kept * classCount_ + c] = probabilities_[i * classCount_ + c];
    marks_[kept++] = marks_[i];
  }
  marks_.truncate(kept);
  probabilities_.truncate(kept * classCount_);
}

/// Moves the marks of a previous segment that begin at most `lastOffset` strokes after it to a present segment.
void RasterFeatureStage::carryMarks(Context& ctx, u32 from, u32 to, i64 lastOffset) {
  if (from >= view_.previousSegmentCount(ctx)) return;
  const u32 oldFirst = view_.previousSegment(ctx, from)->firstStroke, newFirst = view_.segment(ctx, to)->firstStroke;
  for (Mark& mark : marks_) {
    // A carried mark already holds its new segment index, which may equal a later `from`. Without
    // this test it would be moved a second time.
    if (mark.carried || mark.segment != from || i64(mark.firstStroke) - oldFirst > lastOffset) continue;
    mark = {to, mark.firstStroke - oldFirst + newFirst, mark.lastStroke - oldFirst + newFirst, mark.meanX, true};
  }
}

/// Tries every group that was not carried over. The first stroke of a segment is never part of a mark.
bool RasterFeatureStage::findMarks(Context& ctx, u32 index, u32 knownStrokes) {
  const InkSegment& segment = *view_.segment(ctx, index);
  const WideSequenceList& ink = *view_.ink(ctx);
  const u32 end = segment.lastStroke + 1, most = settings_.maxGroupStrokes;
  f32 baseline, height;
  if (const LineMetrics* line = lineOf(ctx, segment)) {
    baseline = line->baseline;
    height = line->height;
  } else {
    // Without line metrics the box of the segment stands in: y grows downwards, so its greatest y
    // serves as the baseline.
    const Box box = boundsOfPointsF32(pointsOfStrokes(ink, segment.firstStroke, end));
    baseline = box.maxY;
    height = box.maxY - box.minY;
  }

  const bool fromLeft = settings_.xReferenceMode != 0;
  f32 referenceX = fromLeft ? std::numeric_limits<f32>::max() : std::numeric_limits<f32>::lowest();
  // The comparison comes before the subtraction because both are unsigned and a short known part
  // would wrap around.
  for (u32 first = segment.firstStroke + 1 + (knownStrokes > most ? knownStrokes - most : 0); first < end; first++) {
    for (const Point<f32> point : ink.sequence(first - 1)) {
      referenceX = fromLeft ? std::min(referenceX, point.x) : std::max(referenceX, point.x);
    }
    MeanX meanX;
    // Groups grow by one stroke at a time, so meanX covers just the strokes first to last. With at
    // most 2 strokes, first = 5 and end = 7, the groups are 5, 5-6 and 6.
    for (u32 last = first; last < std::min(first + most, end); last++) {
      meanX.add(ink.sequence(last));
      extractor_->setStrokeRange(ctx, &ink, first, last + 1, height, referenceX, baseline);
      if (!extractor_->runBitmapFeatures(ctx)) return false;
      extractor_->copyBitmapFeatures(ctx, features_.data());
      if (!network_->setInputsF32(ctx, 0, features_.data(), features_.count()) || !network_->evaluateSoftmax(ctx)) {
        return false;
      }
      // addMark reads the outputs of the evaluation just made, so it has to run before the next
      // group is evaluated.
      if (looksLikeMark(ctx) && !addMark(ctx, {index, first, last, meanX.value(), false})) return false;
    }
  }
  return true;
}

bool RasterFeatureStage::looksLikeMark(Context& ctx) const {
  f32 sum = 0;
  for (u32 output = 1; output < network_->shape().outputCount; output++) {
    if (output != settings_.rejectClass) sum += network_->getOutputF32(ctx, output);
  }
  // With reject at 0.4 and the other classes at 0.55 together, a negative threshold accepts the
  // group, while a threshold of 0.6 turns it down.
  if (settings_.acceptThreshold >= 0) return sum > settings_.acceptThreshold;
  return network_->getOutputF32(ctx, settings_.rejectClass) < sum;
}

/// With the network's present outputs.
bool RasterFeatureStage::addMark(Context& ctx, const Mark& mark) {
  // Space for the probabilities is reserved before the mark is appended. Once the mark is in,
  // nothing can fail, and the two arrays cannot get out of step.
  if (!probabilities_.reserve(ctx, u64(probabilities_.count()) + classCount_) || !marks_.append(ctx, mark)) {
    return false;
  }
  for (u32 output = 1; output < network_->shape().outputCount; output++) {
    // Classes keep the order of the outputs. With reject class 3 left out, outputs 1, 2, 4 become
    // classes 0, 1, 2.
    if (settings_.keepRejectClass || output != settings_.rejectClass) {
      probabilities_.appendReserved(network_->getOutputF32(ctx, output));
    }
  }
  return true;
}

// ---- scoring nodes ----

/// The weight of a mark that lies `offset` line heights right of a node.
f32 RasterFeatureStage::nearness(Context& ctx, f32 offset) const {
  if (-settings_.leftOffset < offset && offset < 0) return 1;
  const f32 left = offset + settings_.leftOffset;
  // On the left the distance counts from the edge of the full zone, on the right from the node's
  // middle. With leftOffset 0.5 and leftVariance 0.08, an offset of -0.9 gives left = -0.4,
  // exponent -1 and a weight of about 0.37.
  const f32 exponent =
      left <= 0 ? -0.5f * left * left / settings_.leftVariance : -0.5f * offset * offset / settings_.rightVariance;
  // An exponent that is not a number fails this comparison too and yields 0.
  return exponent >= LowestExponent ? f32(ctx.maths->hostExp(f64(exponent))) : 0;
}

bool RasterFeatureStage::scoreHypothesis(Context& ctx, u32 node, f32* out) const {
  if (!view_ || !lattice_) return ctx.fail(ErrorNotReady, this);
  const u32 index = lattice_->nodeGroup(ctx, node);
  if (index >= view_.segmentCount(ctx)) return false;
  const InkSegment& segment = *view_.segment(ctx, index);
  const LineMetrics* line = segment.kind() == SegmentKind::StrokeGroup ? lineOf(ctx, segment) : nullptr;
  if (!line) return false;

  const WideSequenceList& ink = *view_.ink(ctx);
  const std::span<const Piece> pieces = lattice_->nodePieces(ctx, node);
  MeanX meanX;
  // Only the node's share of each stroke counts, so a stroke divided between nodes does not pull
  // the mean towards the other part.
  for (const Piece& piece : pieces) meanX.add(ink.sequence(piece.stroke).subspan(piece.first, piece.end - piece.first));

  const std::span<f32> scores(out, classCount_);
  std::ranges::fill(scores, 0.0f);
  // All marks are searched, because marks_ need not be sorted by segment: a run appends new ones
  // behind those carried over.
  for (u32 i = 0; i < marks_.count(); i++) {
    const Mark& mark = marks_[i];
    if (mark.segment != index || !isCovered(settings_.coverageMode, mark.firstStroke, mark.lastStroke, pieces))
      continue;
    const f32 weight = nearness(ctx, (mark.meanX - meanX.value()) / line->height);
    // The strongest mark wins for each class. Overlapping groups of the same strokes thus do not
    // add up, and a class without a mark stays at 0, which becomes -1 below.
    for (u32 c = 0; c < classCount_; c++) scores[c] = std::max(scores[c], weight * probabilities_[i * classCount_ + c]);
  }
  for (f32& score : scores) {
    score = 2 * score - 1;
    if (score < FaintestScore) score = -1;
  }
  return true;
}

}  // namespace tavorine
