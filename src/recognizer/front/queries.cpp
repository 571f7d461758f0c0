// What a decoder asks of the front. Places and spans are the lattice's to answer, costs of gaps and sizes the
// hypothesis model's, costs of labels the candidate model's.
#include <algorithm>

#include "core/maths/numbers.h"
#include "families/recognition_pipeline.h"
#include "recognizer/front/front.h"
#include "tavorine/properties.h"

namespace tavorine {

bool RecognizerFront::getInkVerticalExtent(Context& ctx, i32* top, i32* bottom) {
  // Before there is any processed ink the extent comes from a default box, and the call still
  // reports success.
  const Box box = inkView_ ? boundsOfPointsF32(inkView_.ink(ctx)->points) : Box{};
  *top = roundTo<i32>(box.minY);
  *bottom = roundTo<i32>(box.maxY);
  return true;
}

// Makes one span of a position ready for the questions that follow. The hypothesis model is
// prepared first, then the candidate model evaluates; if either fails, the label mask keeps what
// it held.
bool RecognizerFront::selectSegment(Context& ctx, i32 position, i32 span, u8 costsOnly, LinguisticGraph* maskObject) {
  // It captures nothing and receives the lattice as a plain pointer, so it can be passed along as
  // a callback. With wanted 2 it accepts just those hypotheses at the position whose spanOf is 2.
  constexpr HypothesisFilter hasSpan = [](Context& context, void* lattice, i32 at, u8 wanted, u16 hypothesis) -> i32 {
    return static_cast<HypothesisLattice*>(lattice)->spanOf(context, at, hypothesis) == wanted;
  };
  if (!hypothesisModel_->preparePosition(ctx, position, u8(span)) ||
      !candidateModel_->evaluatePosition(ctx, position, u8(span), costsOnly, maskObject, hasSpan, lattice_.get())) {
    return false;
  }
  // Done before the costs-only return, so both ways of selecting refresh it. With another sort of
  // candidate model the former labelKinds stay in place.
  if (ctx.isInstanceOf(candidateModel_.get(), TypeId::InkCandidateModel)) labelKinds = hypothesisModel_->labelKinds;
  // A costs-only selection ends here and leaves labelMask_ as the last full one filled it, and
  // isQueryLabelEnabled goes on answering from that.
  if (costsOnly) return true;
  // One mask gathers the labels of all hypotheses of the span, so it has to be emptied first or
  // labels of the span selected before would still count as allowed.
  std::ranges::fill(labelMask_, 0);
  const u16 count = lattice_->hypothesisCount(ctx, position);
  for (u16 hypothesis = 0; hypothesis < count; hypothesis++) {
    if (!hasSpan(ctx, lattice_.get(), position, u8(span), hypothesis)) continue;
    candidateModel_->allowedLabels(ctx, position, hypothesis, labelMask_.data(), i32(labelMask_.count()));
  }
  return true;
}

/// The kind of input group that all hypotheses of the position come from; -1 when they differ.
i32 RecognizerFront::positionGroupAt(Context& ctx, i32 position) {
  // The first stroke group met sets the code that later ones are compared with. Codes 3, 3 give 3;
  // codes 3, 5 give -1; a position without any node also gives -1.
  const InkSegment* first = nullptr;
  const u16 count = lattice_->hypothesisCount(ctx, position);
  for (u16 hypothesis = 0; hypothesis < count; hypothesis++) {
    const u32 node = lattice_->nodeOf(ctx, position, hypothesis);
    if (node == NoNode) continue;
    const InkSegment* segment = inkView_.segment(ctx, lattice_->nodeGroup(ctx, node));
    // One segment of another kind settles the answer as 0, even after stroke groups that agreed.
    // Had two codes differed earlier in the loop, -1 would already have been returned.
    if (segment->kind() != SegmentKind::StrokeGroup) return 0;
    if (!first) first = segment;
    if (segment->inputGroupCode != first->inputGroupCode) return -1;
  }
  return first ? i32(first->inputGroupCode) : -1;
}

/// A word may begin where some hypothesis that begins there begins a stroke.
bool RecognizerFront::checkPosition(Context& ctx, i32 position) {
  // Without a lattice the count is 0, so the range check below turns every position away before
  // the lattice is used.
  const i32 positionCount = lattice_ ? i32(lattice_->positionCount(ctx)) : 0;
  if (position < 0 || position >= positionCount) return false;
  // The second bound keeps position + span inside the lattice. With 10 positions and position 8,
  // at most spans 0 and 1 are tried, which end at 8 and 9.
  const i32 spanCount = std::min<i32>(lattice_->spanClassesAt(ctx, positionCount - 1), positionCount - position);
  for (i32 span = 0; span < spanCount; span++) {
    const i32 end = position + span;
    const u16 count = lattice_->hypothesisCount(ctx, end);
    for (u16 hypothesis = 0; hypothesis < count; hypothesis++) {
      // Hypotheses are filed under the position where they end, and spans count from 0. One that
      // ends at 9 with span 1 therefore begins at 8.
      if (lattice_->spanOf(ctx, end, hypothesis) != span) continue;
      if (hypothesisModel_->startsAtStrokeStart(ctx, end, hypothesis)) return true;
    }
  }
  return false;
}

void RecognizerFront::getFullInputRange(Context& ctx, CallerItemBuffer* out) {
  // On entry count tells whether the caller has room; on return it is 1, the number of items there
  // are to give. A caller with count 0 or no buffer learns just that number.
  const bool hasRoom = std::exchange(out->count, 1) != 0 && out->items;
  if (!hasRoom) return;
  out->items[0] = {};
  // Walks from the last segment to the first. The test comes before the decrement, so three
  // segments give 2, 1, 0 and the unsigned index is never used after wrapping round.
  for (u32 i = inkView_ ? inkView_.segmentCount(ctx) : 0; i-- > 0;) {
    const InkSegment& segment = *inkView_.segment(ctx, i);
    const SourcePosition* end;
    if (segment.kind() == SegmentKind::TypedItem) {
      end = inkView_.unitSourcePosition(ctx, segment.lastStroke);
    } else if (segment.kind() == SegmentKind::StrokeGroup) {
      // Points count from 0, so the end of a stroke group is the last point of its last stroke: a
      // stroke of 40 points asks for number 39.
      const u32 pointCount = u32(inkView_.ink(ctx)->sequence(segment.lastStroke).size());
      end = inkView_.recordedSourcePosition(ctx, segment.lastStroke, pointCount - 1);
    } else {
      // Segments of other kinds give no end, so the search goes on to the one before.
      continue;
    }
    // The last typed item or stroke group decides alone. If it has no source position, the end
    // keeps its default and earlier segments are not tried.
    if (end) out->items[0].end = *end;
    return;
  }
}

bool RecognizerFront::nodeBox(Context& ctx, i32 position, i32 hypothesis, u8* noBox, Box* box) {
  // A hypothesis without a node is no failure: noBox stays 1, box is not written, and the call
  // returns true. Callers must look at noBox before they read the box.
  const u32 node = lattice_->nodeOf(ctx, position, u32(hypothesis));
  *noBox = 1;
  if (node != NoNode) lattice_->nodeBox(ctx, node, noBox, box);
  return true;
}

bool RecognizerFront::beginDecoding(Context& ctx, const u8* hideEnd) {
  // Testing the lattice is enough for the candidate model too, since the four objects exist
  // together or not at all. With none built there is nothing to set, and that counts as success.
  if (!lattice_) return true;
  lattice_->setEndOption(ctx, hideEnd);
  candidateModel_->setEndOption(ctx, hideEnd);
  return true;
}

// ---- the table ----

namespace {

// The cast is unchecked, so this table may serve RecognizerFront objects only.
RecognizerFront& front(CharacterRecognizer* self) {
  return *static_cast<RecognizerFront*>(self);
}

/// The two tables differ in the widths of their numbers, and in whether a record comes by pointer or by reference.
template <class Wanted, class Given>
constexpr Wanted adapt(Given given) {
  // Where the inner method takes a reference, the table's pointer is dereferenced and must not be
  // null. Other values are converted, and may narrow: 258 passed to a u8 parameter arrives as 2.
  if constexpr (std::is_reference_v<Wanted>) {
    return *given;
  } else {
    return Wanted(given);
  }
}

/// Hands a question to an inner object. Before they are built the answer is 0 or null.
template <auto Inner, auto Question>
struct Ask {
  template <class Result, class Answer, class Family, class... Wanted, class... Given>
  static Result ask(Answer (Family::*)(Context&, Wanted...), Context& ctx, Family* inner, Given... arguments) {
    // A question without an answer, put through a slot that expects one, reports 1 for done. The
    // same slot gives 0 while the inner object is missing.
    if constexpr (std::is_void_v<Answer> && !std::is_void_v<Result>) {
      (inner->*Question)(ctx, adapt<Wanted>(arguments)...);
      return 1;
    } else {
      return Result((inner->*Question)(ctx, adapt<Wanted>(arguments)...));
    }
  }
  // The type of the slot being filled fixes Result and Given, so one Ask value fits whatever
  // signature the table declares there.
  template <class Result, class... Given>
  constexpr operator kit::TableFunction<Result, CharacterRecognizer*, Given...>() const {
    return [](Context& ctx, CharacterRecognizer* self, Given... arguments) -> Result {
      auto* inner = (front(self).*Inner).get();
      return inner ? ask<Result>(Question, ctx, inner, arguments...) : Result();
    };
  }
};

}  // namespace

// Designated initializers must follow the order in which Methods declares its fields, so a new
// entry belongs where its field stands. Entries written as Ask tolerate a front that is not built
// yet; several of the others need the lattice or the models to exist.
constinit const RecognizerFront::Methods RecognizerFront::table = [] {
  using Self = CharacterRecognizer;
  using Lattice = HypothesisLattice;
  // These members are private, and Ask stands outside the class. The initializer has the class's
  // access, so it forms the member pointers here and passes them on as template arguments.
  constexpr auto lattice = &RecognizerFront::lattice_;
  constexpr auto model = &RecognizerFront::hypothesisModel_;
  constexpr auto candidates = &RecognizerFront::candidateModel_;
  return Methods{
      .object = objectMethods<RecognizerFront>(),
      .attachClassifierResource = slot<&RecognizerFront::attachClassifierResource>,
      .getClassifierResource = slot<&RecognizerFront::getClassifierResource>,
      .setRecognizerFlags =
          [](Context&, Self* self, u32 flags) {
            front(self).optionBits_ = flags;
            return 1;
          },
      .getRecognizerFlags = [](Context&, Self* self) { return front(self).optionBits_; },
      .setLabelFilter = slot<&RecognizerFront::setLabelFilter>,
      .getLabelFilter = [](Context&, Self* self) { return front(self).labelFilterResource_; },
      .getLabelClasses = Ask<model, &HypothesisModel::classModel>{},
      .configureStepping = slot<&RecognizerFront::configureStepping>,
      .getInkVerticalExtent = slot<&RecognizerFront::getInkVerticalExtent>,
      .prepareRecognition = slot<&RecognizerFront::prepareRecognition>,
      .classifyInk = slot<&RecognizerFront::classifyInk>,
      .getPositionCount = Ask<lattice, &Lattice::positionCount>{},
      .getSpanCount = Ask<lattice, &Lattice::spanLimitAt>{},
      .getSpanCountSecondary = Ask<lattice, &Lattice::spanClassesAt>{},
      .getSpanIndex = Ask<lattice, &Lattice::spanOf>{},
      .hypothesisCount = Ask<lattice, &Lattice::hypothesisCount>{},
      .getCandidateListSize = [](Context&, Self* self) { return self->pipeline->listSetting[ListBeamWidth]; },
      .selectSegment = slot<&RecognizerFront::selectSegment>,
      .classifyStrokeRange = Ask<candidates, &CandidateModel::stateWeight>{},
      .segmentHook = [](Context&, Self*, u32 word) { return word; },
      .positionGroupAt = slot<&RecognizerFront::positionGroupAt>,
      .getQueryCandidateCount = [](Context& ctx, Self* self, const PathStep* step) -> u32 {
        // The step has to be taken apart into position, hypothesis and span, which Ask cannot do.
        // The lattice is used without a test, so it must have been built.
        return front(self).lattice_->successorCount(ctx, step->previousStartPosition, step->previousStartHypothesis,
                                                    u8(step->span));
      },
      .getQueryCandidate = [](Context& ctx, Self* self, const PathStep* step, u32 index) -> u32 {
        // The index is cut to 16 bits on its way, so it should stay below the count that
        // getQueryCandidateCount gives for the same step.
        return front(self).lattice_->successorAt(ctx, step->previousStartPosition, step->previousStartHypothesis,
                                                 u8(step->span), u16(index));
      },
      .checkPosition = slot<&RecognizerFront::checkPosition>,
      .isQueryLabelEnabled = [](Context&, Self* self, const PathStep* step) -> i32 {
        // Answers from the mask that the last full selectSegment left, so that call has to come
        // first. Labels beyond the end of the mask count as not enabled.
        const Array<u8>& mask = front(self).labelMask_;
        return step->label < mask.count() ? mask[step->label] : 0;
      },
      .addBoundaryCost = Ask<model, &HypothesisModel::addStepCost>{},
      .addBoundaryCostSecondary = Ask<model, &HypothesisModel::addStepCostPlain>{},
      .checkBoundary = Ask<model, &HypothesisModel::addStepCost>{},
      .checkBoundarySecondary = Ask<model, &HypothesisModel::addStepCostPlain>{},
      .checkSegmentLabel = Ask<candidates, &CandidateModel::addStepCost>{},
      .checkSegmentLabelSecondary = Ask<candidates, &CandidateModel::addStepCostCapped>{},
      .addContextCost = Ask<model, &HypothesisModel::addStepGeometryCost>{},
      .addContextCostSecondary = Ask<model, &HypothesisModel::addStepGeometryCost>{},
      .getLabelProbability = Ask<candidates, &CandidateModel::candidateProbability>{},
      .getSegmentProbability = Ask<candidates, &CandidateModel::firstCandidateDetail>{},
      .getRankedLabel = Ask<candidates, &CandidateModel::candidateLabel>{},
      .segmentStartKey = Ask<lattice, &Lattice::startKeyOf>{},
      .segmentEndKey = Ask<lattice, &Lattice::endKeyOf>{},
      .positionOfKey = Ask<lattice, &Lattice::positionOfKey>{},
      .isAlternative = Ask<lattice, &Lattice::isAlternative>{},
      .getInputRange = Ask<lattice, &Lattice::inkPointsBetween>{},
      .getFullInputRange = slot<&RecognizerFront::getFullInputRange>,
      .nodeBox = slot<&RecognizerFront::nodeBox>,
      .writeSegmentLabels = Ask<lattice, &Lattice::separatorLabelsBefore>{},
      .getRankedLabelScore =
          [](Context& ctx, Self* self, i32 position, i32 hypothesis, Label label) {
            // Written out because candidateDetail takes one argument more than the slot supplies,
            // fixed here at 0. The candidate model must exist by then.
            return front(self).candidateModel_->candidateDetail(ctx, position, u32(hypothesis), label, 0);
          },
      .getPositionCost = Ask<candidates, &CandidateModel::labelCost>{},
      .hasRecognizerParameters = Ask<candidates, &CandidateModel::groupModelCount>{},
      .parameterHook = Ask<candidates, &CandidateModel::enableGroup>{},
      .parameterHookSecondary = Ask<candidates, &CandidateModel::disableGroup>{},
      .getResourceParameter = Ask<candidates, &CandidateModel::subModelBlobB>{},
      .getRecognizerParameter = Ask<candidates, &CandidateModel::subModelNetB>{},
      .getRecognizerParameterWide = Ask<candidates, &CandidateModel::subModelNetA>{},
      .ink = [](Context& ctx, Self* self) { return front(self).inkView_ ? front(self).inkView_.ink(ctx) : nullptr; },
      .labelSetCount = Ask<candidates, &CandidateModel::labelSetCount>{},
      .labelSets = Ask<candidates, &CandidateModel::labelSets>{},
      .computeInkFeatures = Ask<candidates, &CandidateModel::computeInkFeatures>{},
      .propertyChanged = slot<&RecognizerFront::propertyChanged>,
      .getCandidateModelData = Ask<candidates, &CandidateModel::packLabelKey>{},
      .getLatticeData = Ask<lattice, &Lattice::groupLabelKind>{},
      .beginDecoding = slot<&RecognizerFront::beginDecoding>,
      .getCandidateModelExtra = Ask<candidates, &CandidateModel::workMask>{},
      .groupHasTracer = Ask<candidates, &CandidateModel::groupHasTracer>{},
  };
}();

}  // namespace tavorine
