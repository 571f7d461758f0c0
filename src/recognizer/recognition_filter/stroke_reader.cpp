/*
 * Builds a small recognizer over one bundle, feeds it chosen strokes as a single line and turns
 * its best reading into segment results. `prepare` must succeed before `read`, and `read` before
 * `appendResults`, which asks the decoder for what that reading left. The parts stay between runs,
 * and `connect` makes a front or decoder only where the present one no longer fits. The recognizer
 * numbers strokes by their place in `fed`, so both later calls need the same list.
 */
#include "recognizer/recognition_filter/stroke_reader.h"

#include "recognizer/recognition_filter/segment_results.h"
#include "tavorine/ink_input.h"
#include "tavorine/properties.h"

namespace tavorine {

namespace {

constexpr u32 ModeFlags = 8;  ///< they let a bundle of any kind read
constexpr u16 BundleInkMode = 1;

const InkInput<f32>& inputOf(Context& ctx, CharacterRecognizer& front) {
  return *interfaceOf<InkInput<f32>>(ctx, &front, InkInputFullThree);
}

}  // namespace

// ---- getting ready ----

bool StrokeReader::build(Context& ctx, ClassifierResource& bundle) {
  if (!members_.init(ctx, ctx.classOf(TypeId::RecognizerFront)) || !members_->attachResource(ctx, &bundle, nullptr) ||
      !port_.init(ctx) || !pipeline_.init(ctx)) {
    // `prepare` takes the pipeline as the sign that all parts are there, so a failed build leaves
    // none behind.
    release();
    return false;
  }
  pipeline_->ownerFlag = 1;
  return true;
}

void StrokeReader::release() {
  // The pipeline refers to the decoder in the port and to the front in the member list, so it goes
  // before both.
  pipeline_.reset();
  port_.reset();
  members_.reset();
}

/// Makes front and decoder, where they are not there yet.
bool StrokeReader::connect(Context& ctx, u8 speedQuality) {
  const TypedMemberList::State state = members_->isMemberCurrent(ctx);
  if (state == TypedMemberList::State::NoResource) return false;
  const bool lacksFront = state == TypedMemberList::State::Outdated, lacksDecoder = !port_->isDecoderCurrent(ctx);

  const PropertyRecord* speed;
  void* target;
  // The speed has to be in the pipeline before the front is made from it.
  if (lacksFront && lacksDecoder && findPipelineProperty(SpeedQualityProperty, *pipeline_, &speed, &target) &&
      !speed->set(ctx, target, &speedQuality)) {
    // A refused speed is no reason to fail: the error is cleared and the parts are made without
    // it.
    ctx.environment->clearError(ctx);
  }
  // The front comes before the decoder, because `prepareDecoder` attaches the decoder to the
  // recognizer of the pipeline.
  if (lacksFront &&
      !(members_->prepareMemberList(ctx, *pipeline_) &&
        interfaceOf<RecognitionModeInterface>(ctx, &front())->setRecognitionMode(ctx, &front(), ModeFlags))) {
    return false;
  }
  return !lacksDecoder || port_->prepareDecoder(ctx, *pipeline_);
}

bool StrokeReader::prepare(Context& ctx, ClassifierResource& bundle, u8 speedQuality, u32 inputFlags) {
  // The bundle counts when the parts are built. A later call with another one goes on with the
  // first, unless `release` came between.
  if ((!pipeline_ && !build(ctx, bundle)) || !connect(ctx, speedQuality)) return false;
  // One line, one reading, and all the alternatives of each character that a result has room for.
  pipeline_->flags = BundleInkMode | RecognitionPipeline::AltPath;
  pipeline_->candidateCountA = SegmentResult::MostLabels;
  pipeline_->candidateCountB = pipeline_->candidateCountC = 1;
  pipeline_->pipelineFlag4 = 0;
  if (!pipeline_->applyResourceDefaults(ctx) || !inputOf(ctx, front()).setInputValue(ctx, &front(), inputFlags) ||
      !front().prepareRecognition(ctx)) {
    return false;
  }
  // Results are measured with this model, so a bundle that gives none is refused here and not in
  // the middle of a run.
  return classModel(ctx) || ctx.fail(ErrorNotReady, &bundle);
}

// ---- reading ----

bool StrokeReader::read(Context& ctx, const WideSequenceList& ink, std::span<const u16> fed, Progress progress,
                        void* user) {
  // Clears the strokes of the run before, so that the numbers of the new ones match their places
  // in `fed`.
  if (!pipeline_->resetPipelineInput(ctx, 1)) return false;
  const InkInput<f32>& input = inputOf(ctx, front());
  // x and y lie side by side in each point, so both are read in steps of a whole point.
  constexpr i32 stride = sizeof(Point<f32>);
  for (const u16 stroke : fed) {
    const std::span<const Point<f32>> points = ink.sequence(stroke);
    // The call below takes the address of the first point, which an empty stroke does not have.
    if (points.empty()) return ctx.fail(ErrorInvalidArgument, stroke);
    if (!input.addStroke(ctx, &front(), &points[0].x, stride, &points[0].y, stride, i32(points.size()))) return false;
  }
  return pipeline_->runPipeline(ctx, progress, user);
}

bool StrokeReader::findRanges(Context& ctx, PackedLabelKey key, const WideSequenceList& ink, std::span<const u16> fed,
                              Array<ResultItem>& out) {
  const i32 start = front().segmentStartKey(ctx, key.position(), key.hypothesis());
  const i32 end = front().segmentEndKey(ctx, key.position(), key.hypothesis());
  // The ranges are asked for twice: first without room, to learn their count, then with a buffer
  // of that size.
  CallerItemBuffer buffer = {};
  front().getInputRange(ctx, start, end, 0, &buffer);
  // Every character has ink: the front answers with no range only for want of memory.
  if (buffer.count == 0 || !frontRanges_.resize(ctx, buffer.count)) return false;
  buffer.items = frontRanges_.data();
  front().getInputRange(ctx, start, end, 0, &buffer);
  const auto append = [&](const ResultItem& range) { return appendInkRanges(ctx, ink, fed, range, out); };
  // The second answer must have the count of the first, or the buffer would not hold just what was
  // asked for.
  return buffer.count == frontRanges_.count() && std::ranges::all_of(frontRanges_, append);
}

bool StrokeReader::appendResults(Context& ctx, ProcessedInk& ink, std::span<const u16> fed, f32 scoreExponent) {
  Part<LabelHelper627> store;
  if (!store.init(ctx) || !port_->decoder()->buildResult(ctx, store.get(), 1, 0)) return false;
  // No reading is a success without results.
  if (store->candidates.empty()) return true;
  // Walks the first candidate alone, segment by segment and then along the chain of each word, so
  // the results come in reading order.
  for (const WordSegment& place : store->candidates[0].segments) {
    const LabelHelper630& word = place.word();
    for (i32 i = 0, count = word.chainLength(ctx, *store); i < count; i++) {
      const PackedLabelKey key = word.wordKeyAt(ctx, *store, i);
      // Distance keys stand for spaces and have no label to look up. A key without a node is
      // passed over too.
      LabelNode* node = key.isDistance() ? nullptr : store->keyTree.findLabelNode(ctx, key);
      if (!node) continue;
      SegmentResult result;
      // The node must be completed before its entries are taken below.
      if (!findRanges(ctx, key, ink.ink, fed, result.ranges) || !store->completeLabelNode(ctx, *node)) return false;
      takeCandidates(ctx, node->entries, scoreExponent, result);
      measureResult(ink.ink, classModel(ctx), result);
      // If a later character fails, earlier results stay in the list; the caller then leaves the
      // segment's end where it was.
      if (!ink.segmentResults.append(ctx, std::move(result))) return false;
    }
  }
  return true;
}

}  // namespace tavorine
