#include "recognizer/reuse/candidate_decoder.h"

#include "decoders/lexical/decoder.h"
#include "families/candidate_model.h"
#include "families/recognition_pipeline.h"
#include "graphs/label_table.h"
#include "ink/processor/ink_processor.h"
#include "results/store/label_store.h"

namespace tavorine {

namespace {

constexpr i8 NoShape = -1;

/// The hypotheses that these views make up are priced from the nodes around them, which the candidate model must have
/// read itself. So nothing of such a lattice is reused.
bool makesUpHypotheses(Context& ctx, HypothesisLattice& lattice) {
  return ctx.isInstanceOf(&lattice, TypeId::LatticeRangeView) || ctx.isInstanceOf(&lattice, TypeId::LamAlefLatticeView);
}

const WeightedTask& taskOf(Context& ctx, CharacterRecognizer* front) {
  return *interfaceOf<WeightedTask>(ctx, front);
}

constexpr WeightedTask task = {
    .weight =
        [](Context& ctx, Object* self) {
          CharacterRecognizer* front = static_cast<CandidateDecoder*>(self)->front;
          return taskOf(ctx, front).weight(ctx, front);
        },
    .begin =
        [](Context& ctx, Object* self, TaskRunner* runner) {
          CharacterRecognizer* front = static_cast<CandidateDecoder*>(self)->front;
          return taskOf(ctx, front).begin(ctx, front, runner);
        },
    .run = [](Context& ctx, Object* self, TaskRunner* runner, void* params) -> i32 {
      return static_cast<CandidateDecoder*>(self)->runCandidateDecoder(ctx, runner, static_cast<RunParams*>(params));
    },
};

}  // namespace

constinit const InterfaceEntry CandidateDecoder::interfaces[] = {{WeightedTask::interfaceId, &task}, {}};

bool CandidateDecoder::init(Context& ctx, const Parameters& block) {
  if (!ctx.isInstanceOf(block.front, FrontOperations::typeId)) return ctx.fail(ErrorInvalidArgument, block.front);
  front = block.front;
  const HostAlphabet* alphabet = alphabetOf(ctx, *front);
  if (!alphabet) return false;
  labelAlphabetEnd_ = Label(alphabet->labelCount(ctx));
  labelApostrophe_ = labelOfCodePoint(ctx, *alphabet, '\'');
  labelQuote_ = labelOfCodePoint(ctx, *alphabet, '"');
  labelHyphen_ = labelOfCodePoint(ctx, *alphabet, '-');
  labelSoftHyphen_ = labelOfCodePoint(ctx, *alphabet, SoftHyphen);
  labelF0001_ = labelOfCodePoint(ctx, *alphabet, EnclosingSymbol);

  ClassifierResource* resource = front->getClassifierResource(ctx);
  const ClassifierIndex index = resource->classifierIndex(ctx);
  const bool isIdeographic = index == ClassifierIndex::IdeographicMixed || index == ClassifierIndex::IdeographicInk;
  blockCrossWord_ = !isIdeographic || resource->grammarLabel(ctx) == LabelNoBreakSpace;

  for (Owned<DecoderWorkspace>* workspace : {&previousWorkspace_, &currentWorkspace_}) {
    if (!(*workspace = create<DecoderWorkspace>(ctx))) return false;
    (*workspace)->separatorLabel = alphabet->reservedLabel2;
    (*workspace)->labelHyphen = labelHyphen_;
    (*workspace)->labelSoftHyphen = labelSoftHyphen_;
  }
  const u32 labelCount = labelAlphabetEnd_ + 3u;
  return labelMask_.resize(ctx, labelCount) && graphMask_.resize(ctx, labelCount);
}

void CandidateDecoder::forgetSnapshots() {
  previousWorkspace_->resetWorkspace();
  currentWorkspace_->resetWorkspace();
  frontHasRead_ = false;
  words_.clear();
  positionWord_.clear();
  preparedPosition_ = -1;
  entries_.clear();
}

bool CandidateDecoder::captureLattice(Context& ctx, HypothesisLattice& lattice) {
  return currentWorkspace_->captureLattice(ctx, lattice, frontParts(ctx).inkProcessor(ctx, front)->view());
}

// ---- a run ----

bool CandidateDecoder::runCandidateDecoder(Context& ctx, TaskRunner* runner, RunParams* params) {
  if (!taskOf(ctx, front).run(ctx, front, runner, params)) return false;
  frontParts(ctx).candidateModel(ctx, front)->costThresholds(ctx, costLimits_);
  if (!captureLattice(ctx, *frontParts(ctx).lattice(ctx, front)) ||
      !matchWorkspaces(ctx, *currentWorkspace_, *previousWorkspace_) || !mapUnchangedWords(ctx)) {
    forgetSnapshots();
    return false;
  }
  frontHasRead_ = true;
  return !pipeline || !pipeline->consumer || rewindDecoder(ctx, params->offset);
}

bool CandidateDecoder::mapUnchangedWords(Context& ctx) {
  positionWord_.clear();
  if (words_.count() < 2) return true;
  const bool isLexical = ctx.isInstanceOf(pipeline->consumer, TypeId::LexicalDecoder);
  std::span<const i32> reach;
  if (isLexical) reach = static_cast<LexicalDecoder*>(pipeline->consumer)->candidateReach();
  const i32 positionCount = currentWorkspace_->positionCount();
  if (!markChangedWords(ctx, *currentWorkspace_, *previousWorkspace_, words_, isLexical ? &reach : nullptr,
                        currentWorkspace_->spanMargin) ||
      !positionWord_.resize(ctx, u32(positionCount))) {
    return false;
  }
  for (u32 i = 0; i < words_.count(); i++) {
    const auto& [start, end, kept, shift] = words_[i];
    if (!kept) continue;
    for (i32 at = std::max(start + shift, 0); at <= end + shift && at < positionCount; at++) {
      positionWord_[u32(at)] = i32(i);
    }
  }
  return true;
}

/// A decoder can go back only over the positions that it has not settled.
bool CandidateDecoder::rewindDecoder(Context& ctx, i32 offset) {
  RecognitionDecoder& decoder = *pipeline->consumer;
  const i32 unchanged = currentWorkspace_->unchangedPositions, decoded = decoder.positionCount(ctx);
  if (unchanged > decoded || unchanged < std::max(0, decoded - pipeline->settleLag)) {
    decoder.reset(ctx, 1);
    return true;
  }
  // The hypothesis model measures a gap from what it has noted about the ink before it, and it has forgotten that.
  HypothesisModel& geometry = *frontParts(ctx).hypothesisModel(ctx, front);
  for (i32 position = 0; position < unchanged; position++) {
    const i32 spanCount = std::min(front->getSpanCount(ctx, position), position + 1);
    for (i32 span = 0; span < spanCount; span++) {
      if (!geometry.preparePosition(ctx, position, u8(span))) return false;
    }
  }
  decoder.setPositionCount(ctx, unchanged + offset, currentWorkspace_->positionCount() + offset, INT32_MAX);
  return true;
}

// ---- the commit ----

bool CandidateDecoder::commitCandidateResult(Context& ctx) {
  HypothesisLattice* lattice = frontParts(ctx).lattice(ctx, front);  // null after a setting that rebuilds the front
  if (!frontHasRead_ || !lattice || makesUpHypotheses(ctx, *lattice)) {
    forgetSnapshots();
    if (pipeline) pipeline->forgetReading(ctx);
    return true;
  }
  const bool hasRun = currentWorkspace_->matchedWorkspace != nullptr;
  if (!hasRun && !captureLattice(ctx, *lattice)) return false;
  if (!extractCandidates(ctx) || (hasRun && !commitResult(ctx, *lattice))) return false;

  std::swap(previousWorkspace_, currentWorkspace_);
  currentWorkspace_->resetWorkspace();
  preparedPosition_ = -1;
  entries_.clear();
  return true;
}

/// A node gets the candidates of the first of its hypotheses that has any, and the gap cost of the last.
bool CandidateDecoder::extractCandidates(Context& ctx) {
  DecoderWorkspace& workspace = *currentWorkspace_;
  workspace.spanMargin = front->getSpanCountSecondary(ctx, workspace.positionCount() - 1);
  workspace.candidatePool.clear();
  struct Slice {
    u32 first, count;
  };
  Array<Slice> slices;  // the pool moves while it grows
  if (!workspace.candidates.assign(ctx, workspace.nodes.count(), {}) || !slices.resize(ctx, workspace.nodes.count())) {
    return false;
  }
  for (const SnapshotHypothesis& each : workspace.hypotheses) {
    if (each.node == NoNode) continue;
    if (Slice& slice = slices[each.node]; slice.count == 0) {
      slice.first = workspace.candidatePool.count();
      if (!appendCandidates(ctx, each)) return false;
      slice.count = workspace.candidatePool.count() - slice.first;
    }
    workspace.candidates[each.node].extraCost =
        getPositionCost(ctx, {this, each.position, each.index, LabelCostQuery::ByLabel, labelAlphabetEnd_, 0, 0});
  }
  for (u32 node = 0; node < slices.count(); node++) {
    workspace.candidates[node].items = workspace.candidatePool.all().subspan(slices[node].first, slices[node].count);
  }
  return true;
}

bool CandidateDecoder::appendCandidates(Context& ctx, const SnapshotHypothesis& at) {
  Array<CandidateItem>& pool = currentWorkspace_->candidatePool;
  const NodeCandidates* known = currentWorkspace_->lookupCandidates(at.position, at.index);
  if (!pool.reserve(ctx, u64(pool.count()) + NodeCandidates::MostItems)) return false;
  const auto withValues = [&](Label label, Cost cost) {
    return CandidateItem{label, false, cost, getLabelProbability(ctx, at.position, at.index, label),
                         getRankedLabelScore(ctx, at.position, at.index, label)};
  };
  if (known) {
    for (CandidateItem item : known->items) {
      item.excluded = false;
      const bool hasOwnValues = item.label != labelSoftHyphen_ && item.label != labelAlphabetEnd_;
      pool.appendReserved(hasOwnValues ? item : withValues(item.label, item.cost));
    }
    return true;
  }
  for (u16 rank = 0; rank < NodeCandidates::MostItems; rank++) {
    const Label label = front->getRankedLabel(ctx, at.position, at.index, rank);
    if (label == LabelNone) break;
    pool.appendReserved(
        withValues(label, getPositionCost(ctx, {this, at.position, at.index, rank, labelF0001_, NoShape, 0})));
  }
  return true;
}

/// Without a result the words stay as they were.
bool CandidateDecoder::commitResult(Context& ctx, HypothesisLattice& lattice) {
  if (!pipeline || !pipeline->consumer) return true;
  Part<LabelHelper627> result;
  if (!result.init(ctx)) return false;
  const u8 rawResults = std::exchange(pipeline->option65, 1);
  const bool hasText = pipeline->consumer->buildResult(ctx, result.get(), 1, 1) && result->candidateCount(ctx) > 0;
  pipeline->option65 = rawResults;
  return !hasText || commitWords(ctx, lattice, *result);
}

/// The lattice is told each label of a word, and then visits all hypotheses under that word.
bool CandidateDecoder::commitWords(Context& ctx, HypothesisLattice& lattice, LabelHelper627& result) {
  constexpr HypothesisVisitor record = [](Context&, void* workspace, i32 position, u16 hypothesis, i32 word,
                                          u8 unmarked, Label label) {
    static_cast<DecoderWorkspace*>(workspace)->recordCommittedLabel(position, hypothesis, word, unmarked, label);
  };
  const std::span<const WordSegment> text = result.candidates[0].segments;
  if (!words_.assign(ctx, text.size() + 1, {})) return false;
  for (i32 word = 1; word <= i32(text.size()); word++) {
    const WordSegment& segment = text[u32(word - 1)];
    bool hasInk = false;
    for (const PackedLabelKey key : segment.word().keys) {
      if (key.isDistance()) continue;
      const Label label = result.keyTree.labelEntryOfKey(ctx, key)->label;
      lattice.setHypothesisMark(ctx, word, key.position(), key.hypothesis(), label);
      hasInk = true;
    }
    if (!hasInk) continue;
    const auto [first, last] = segment.position->range;
    const WordSpan span = {lattice.positionOfKey(ctx, first), lattice.positionOfKey(ctx, last)};
    lattice.forEachHypothesis(ctx, word, span.start, span.end, record, currentWorkspace_.get());
    words_[u32(word)] = span;
  }
  return true;
}

}  // namespace tavorine
