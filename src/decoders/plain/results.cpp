// What the plain decoder found, as candidates, words and labels of a result.
#include "decoders/plain/decoder.h"
#include "families/classifier_resource.h"
#include "families/recognition_pipeline.h"
#include "results/store/label_store.h"

namespace tavorine {

/// Writes into a store for one request.
class PlainResultWriter {
 public:
  PlainResultWriter(Context& ctx, PlainDecoder& decoder, LabelHelper627& store)
      : ctx_(ctx), decoder_(decoder), recognizer_(*decoder.recognizer_), lists_(decoder.lists_), store_(store) {}

  bool begin();
  bool addTexts();
  bool addWords(WordPositionNode&);
  bool addLabels(LabelNode&);

 private:
  static constexpr u32 MostTaken = 20;

  template <class Rows, class IsWanted>
  const PlainHypothesis* takeBest(i32 position, const Rows& rowsOf, const IsWanted& isWanted);
  PathCost finalScore(const PlainHypothesis& last) const;

  bool isWritten(Label label) const { return !decoder_.isInkGap(label) && (isRaw_ || label != decoder_.gapLabel()); }
  bool addText(const PlainHypothesis& last, PathCost score, ItemBoxHelper&);
  bool addWord(ItemBoxHelper&, i32 lastKey);
  bool addSeparator(ItemBoxHelper&, const PlainHypothesis& next, const PlainHypothesis& before);
  bool addLabel(const PlainHypothesis&);
  bool fillEntry(PackedLabelKey, const PlainHypothesis&);
  void setWordCost(PathCost, i32 positions);
  void finishTexts(i32 first);
  f32 lowestScore(const LabelHelper630& word) const;

  Context& ctx_;
  PlainDecoder& decoder_;
  CharacterRecognizer& recognizer_;
  PlainLists& lists_;
  LabelHelper627& store_;

  const HostAlphabet* alphabet_ = nullptr;
  const ClassModel* classes_ = nullptr;
  bool isRaw_ = false;          ///< labels as they were read, and absolute costs
  bool isolatesForms_ = false;  ///< labels with joining forms are written as the plain letter
  bool digitsByInk_ = false;
  f64 costScale_ = -1;  ///< of a text's cost in the exponent of its probability

  LabelHelper630 word_;         ///< the one that labels are added to
  PackedLabelKey previousKey_;  ///< of the label that was added last to it
  LabelPathNode* taken_[MostTaken];
  u32 takenCount_ = 0;
};

bool PlainResultWriter::begin() {
  ClassifierResource* resource = decoder_.beginQuestions(ctx_);
  if (!resource) return false;
  alphabet_ = resource->labelSet.get();
  isRaw_ = decoder_.pipeline->wantsRawResults();
  isolatesForms_ = !isRaw_ && alphabet_->hasLigatures(ctx_);
  digitsByInk_ = resource->modelSettingC(ctx_);
  costScale_ = resource->getResourceKind(ctx_) == ClassifierKind::Segments ? -5 : -1;
  classes_ = recognizer_.getLabelClasses(ctx_);
  return true;
}

// ---- choosing ----

/// A last letter that reaches for the next one does not belong at an end.
PathCost PlainResultWriter::finalScore(const PlainHypothesis& last) const {
  const PlainHypothesis* letter = &last;
  while (letter->label == decoder_.shadda_ && letter->previous) letter = letter->previous;
  return last.score + letter->forms.penaltyApart({});
}

/// The best item of a position's rows whose path is not taken yet; null when nothing possible is left.
template <class Rows, class IsWanted>
const PlainHypothesis* PlainResultWriter::takeBest(i32 position, const Rows& rowsOf, const IsWanted& isWanted) {
  const PlainHypothesis* best = nullptr;
  PathCost bestScore = NoPath;
  u32 row = 0;
  for (const PlainHypothesis& made : lists_.hypotheses(position)) {
    if (made.isEnd()) break;
    for (const PlainHypothesis& item : rowsOf(row++)) {
      if (item.isEnd()) break;
      const PathCost score = finalScore(item);
      if (score >= bestScore || std::find(taken_, taken_ + takenCount_, item.path) != taken_ + takenCount_ ||
          !isWanted(item)) {
        continue;
      }
      best = &item;
      bestScore = score;
    }
  }
  if (best) taken_[takenCount_++] = best->path;
  return best;
}

// ---- texts ----

bool PlainResultWriter::addTexts() {
  const i32 positions = decoder_.positionCount_, firstText = store_.candidateCount(ctx_);
  const u32 most = std::min(lists_.lengths().texts, MostTaken);
  const auto textsOf = [&](u32 row) { return lists_.texts(positions - 1, row); };
  const auto any = [](const PlainHypothesis&) { return true; };
  PathCost lowest = 0;
  while (positions > 0 && takenCount_ < most) {
    const PlainHypothesis* last = takeBest(positions - 1, textsOf, any);
    if (!last) break;
    const PathCost score = finalScore(*last);
    if (takenCount_ == 1) lowest = score;
    ItemBoxHelper* text = store_.addCandidate(ctx_);
    if (!text) return false;
    text->attribute = f32(f64(isRaw_ ? score : score - lowest) / (f64(CostUnit) * positions));
    // Only their proportions count, and those of the distances do not vanish however long the text is.
    text->score = f32(ctx_.maths->hostExp(costScale_ * f64(score - lowest) / CostUnit));
    if (!addText(*last, score, *text)) return false;
  }
  if (store_.candidateCount(ctx_) > 0 && store_.items.empty() &&
      !fetchItems(ctx_, store_.items, [&](CallerItemBuffer* out) { recognizer_.getFullInputRange(ctx_, out); })) {
    return false;
  }
  finishTexts(firstText);
  return true;
}

/// Goes from the last label back to the first and adds each word as it is complete.
bool PlainResultWriter::addText(const PlainHypothesis& last, PathCost score, ItemBoxHelper& text) {
  i32 wordEnd = last.position, lastKey = -1;
  for (const PlainHypothesis* record = &last; record;) {
    if (isWritten(record->label)) {
      if (previousKey_.isNone()) lastKey = recognizer_.segmentEndKey(ctx_, record->position, record->hypothesis);
      if (!addLabel(*record)) return false;
    }
    const PlainHypothesis* before = record->previous;
    if ((!before || record->wordStart) && !previousKey_.isNone()) {
      while (before && decoder_.isInkGap(before->label) && before->previous) before = before->previous;
      setWordCost(score - (before ? before->score : 0), wordEnd - (before ? before->position : -1));
      if (!addWord(text, lastKey)) return false;
      if (before) {
        if (!addSeparator(text, *record, *before)) return false;
        score = before->score;
        wordEnd = before->position;
      }
    }
    record = before;
  }
  return true;
}

void PlainResultWriter::setWordCost(PathCost cost, i32 positions) {
  word_.attribute = f32(f64(cost) / (f64(CostUnit) * positions));
  word_.score = f32(ctx_.maths->hostExp(-f64(cost) / CostUnit));
}

/// `lastKey` is where the word ends, -1 for a separator.
bool PlainResultWriter::addWord(ItemBoxHelper& text, i32 lastKey) {
  if (!text.addWordToCandidate(ctx_, store_, word_, lastKey, digitsByInk_)) return false;
  word_.resetWord(ctx_);
  previousKey_ = {};
  return true;
}

/// What stands between two words is a word of its own, without ink.
bool PlainResultWriter::addSeparator(ItemBoxHelper& text, const PlainHypothesis& next, const PlainHypothesis& before) {
  constexpr i32 SeparatorTag = -2;
  const i32 start = recognizer_.segmentStartKey(ctx_, next.position, next.hypothesis);
  const i32 end = recognizer_.segmentEndKey(ctx_, before.position, before.hypothesis);
  const PackedLabelKey place = PackedLabelKey::ofDistance(start, end - start);
  u8 existed = 0;
  const i32 index = word_.addWordKey(ctx_, store_, place, SeparatorTag, &existed);
  if (index < 0) return false;
  if (!existed) {
    constexpr i32 Room = 256;
    Label labels[Room];
    const i32 first =
        recognizer_.writeSegmentLabels(ctx_, labels, Room, before.position, before.hypothesis, before.label,
                                       next.position, next.hypothesis, next.label, MarkerKind::Space);
    const PackedLabelKey key = place.withAlternative(index);
    if (!store_.keyTree.setLabelEntryLabel(ctx_, key, std::span(labels).subspan(u32(std::clamp(first, 0, Room))))) {
      return false;
    }
    LabelEntry& entry = *store_.keyTree.labelEntryOfKey(ctx_, key);
    entry.score = entry.secondScore = 1;
    store_.keyTree.findLabelNode(ctx_, key)->score = 1;
  }
  word_.score = 1;
  word_.attribute = 0;
  return addWord(text, -1);
}

f32 PlainResultWriter::lowestScore(const LabelHelper630& word) const {
  f32 lowest = 1;
  for (PackedLabelKey key : word.keys) lowest = std::min(lowest, store_.keyTree.findLabelNode(ctx_, key)->score);
  return lowest;
}

/// Turns the probabilities of the texts from `first` on into shares, and tells how sure their words are.
void PlainResultWriter::finishTexts(i32 first) {
  const std::span<ItemBoxHelper> texts = store_.candidates.all().subspan(u32(first));
  if (texts.empty()) return;
  const f32 best = texts[0].score, second = texts.size() > 1 ? texts[1].score : 0;
  for (ItemBoxHelper& text : texts.subspan(1)) text.score /= text.score + best;
  texts[0].score = best / (best + second);

  for (ItemBoxHelper& text : texts) {
    for (const WordSegment& segment : text.segments) {
      if (segment.position->score < 0) segment.position->score = lowestScore(segment.word());
    }
  }
  if (first > 0) return;
  store_.score = 1;
  for (const WordSegment& segment : texts[0].segments) {
    store_.score = std::min(store_.score, lowestScore(segment.word()));
  }
}

// ---- labels ----

bool PlainResultWriter::addLabel(const PlainHypothesis& record) {
  const PackedLabelKey place = PackedLabelKey::ofHypothesis(record.position, record.hypothesis);
  u8 existed = 0;
  const i32 index = word_.addWordKey(ctx_, store_, place, decoder_.itemIdBase + lists_.numberOf(record), &existed);
  if (index < 0) return false;
  const PackedLabelKey key = place.withAlternative(index);
  if (!previousKey_.isNone()) store_.keyTree.labelEntryOfKey(ctx_, previousKey_)->nextKey = key;
  previousKey_ = key;
  if (existed) return true;

  if (!fillEntry(key, record)) return false;
  const bool isOtherClass =
      record.label != decoder_.gapLabel() && record.labelClass != classOfLabel(classes_, record.label, 0);
  if (isOtherClass) store_.keyTree.labelEntryOfKey(ctx_, key)->kind |= LabelEntry::OtherShapeClass;
  return true;
}

bool PlainResultWriter::fillEntry(PackedLabelKey key, const PlainHypothesis& record) {
  const i32 position = record.position;
  const u16 hypothesis = record.hypothesis;
  Label written = record.label;
  if (written == decoder_.gapLabel()) {
    written = alphabet_->reservedLabel2;
  } else if (isolatesForms_) {
    Label forms[4];
    if (!alphabet_->ligatureParts(ctx_, written, forms)) return false;
    if (forms[0] != LabelNone) written = forms[0];
  }
  if (!store_.keyTree.setLabelEntryLabel(ctx_, key, {&written, 1})) return false;

  LabelEntry& entry = *store_.keyTree.labelEntryOfKey(ctx_, key);
  entry.score = f32(record.confidence) / 255.0f;
  entry.secondScore = recognizer_.getRankedLabelScore(ctx_, position, hypothesis, written);
  entry.cost = CostImpossible;
  if (decoder_.ranksLabels_) {
    PathStep step = decoder_.stepOnto(position, record.span(), hypothesis);
    step.label = record.label;
    const LabelClass ownClass = classOfLabel(classes_, record.label, 0);
    entry.cost = decoder_.labelCost(ctx_, step, ownClass, PlainDecoder::Unranked);
  }
  if (record.label == decoder_.unreadable_) entry.flags |= LabelEntry::IsUnreadable;
  InkMark mark{};
  f32 weight;
  if (recognizer_.has(&CharacterRecognizer::Methods::getLatticeData) &&
      recognizer_.getLatticeData(ctx_, position, hypothesis, &mark, &weight)) {
    if (mark == InkMark::StruckOut) entry.flags |= LabelEntry::IsStruckOut;
    if (mark == InkMark::Retraced) entry.flags |= LabelEntry::IsRetraced;
  }
  store_.keyTree.findLabelNode(ctx_, key)->score = recognizer_.getSegmentProbability(ctx_, position, hypothesis);
  return true;
}

// ---- what is added when somebody looks at a place ----

bool PlainResultWriter::addWords(WordPositionNode& place) {
  const KeyRange range = place.range;
  if (place.items.empty() && !fetchItems(ctx_, place.items, [&](CallerItemBuffer* out) {
        recognizer_.getInputRange(ctx_, range.first, range.last, 0, out);
      })) {
    return false;
  }
  // Only where a text of this decoder has a word.
  const auto isOwnKey = [&](PackedLabelKey key) {
    const LabelEntry* entry = store_.keyTree.labelEntryOfKey(ctx_, key);
    return entry && entry->tag >= decoder_.itemIdBase && entry->tag - decoder_.itemIdBase < lists_.textNumbers();
  };
  const auto isOwnWord = [&](const LabelHelper630& word) { return std::ranges::any_of(word.keys, isOwnKey); };
  if (range.first > range.last || std::ranges::none_of(place.words, isOwnWord)) return true;
  const i32 position = recognizer_.positionOfKey(ctx_, range.last);
  if (position < 0 || position >= decoder_.positionCount_) return true;

  const auto wordsOf = [&](u32 row) { return lists_.words(position, row); };
  const auto fits = [&](const PlainHypothesis& last) {
    if (recognizer_.segmentEndKey(ctx_, position, last.hypothesis) != range.last) return false;
    const PlainHypothesis* first = &last;
    while (!first->wordStart && first->previous) first = first->previous;
    return isWritten(first->label) &&
           recognizer_.segmentStartKey(ctx_, first->position, first->hypothesis) == range.first;
  };
  const u32 most = std::min(lists_.lengths().words, MostTaken);
  while (takenCount_ < most) {
    const PlainHypothesis* last = takeBest(position, wordsOf, fits);
    if (!last) break;
    const PlainHypothesis* first = last;
    for (;; first = first->previous) {
      if (isWritten(first->label) && !addLabel(*first)) return false;
      if (first->wordStart || !first->previous) break;
    }
    const PlainHypothesis* before = first->previous;
    setWordCost(finalScore(*last) - (before ? before->score : 0), position - (before ? before->position : -1));
    if (place.addWordAlternative(ctx_, store_, word_, digitsByInk_) < 0) return false;
    word_.resetWord(ctx_);
    previousKey_ = {};
  }
  place.rankWordAlternatives(ctx_, store_);
  return true;
}

bool PlainResultWriter::addLabels(LabelNode& node) {
  const PackedLabelKey place = node.key.node();
  const i32 position = place.position();
  const u16 hypothesis = place.hypothesis();
  if (!place.isDistance() && (position < 0 || position >= decoder_.positionCount_ ||
                              hypothesis >= recognizer_.hypothesisCount(ctx_, position))) {
    return true;
  }
  KeyRange range = inkRangeOfKey(ctx_, place, &recognizer_);
  if (place.isDistance()) std::swap(range.first, range.last);  // the input is asked for as that of a separator
  if (node.items.empty() && !fetchItems(ctx_, node.items, [&](CallerItemBuffer* out) {
        recognizer_.getInputRange(ctx_, range.first, range.last, place.beforeInk(), out);
      })) {
    return false;
  }
  if (place.isDistance()) {
    node.score = 1;
    return true;
  }
  for (u32 row = 0; row < lists_.lengths().hypotheses; row++) {
    const std::span<PlainHypothesis> alternatives = lists_.alternatives(position, row);
    if (alternatives.empty() || alternatives[0].isEnd()) break;
    if (alternatives[0].hypothesis != hypothesis) continue;
    for (const PlainHypothesis& alternative : alternatives) {
      if (alternative.isEnd()) break;
      u8 existed = 0;
      const i32 index =
          store_.keyTree.addLabelEntry(ctx_, place, decoder_.itemIdBase + lists_.numberOf(alternative), &existed);
      if (index < 0) return false;
      if (!existed && !fillEntry(place.withAlternative(index), alternative)) return false;
    }
    break;
  }
  return true;
}

// ---- the decoder's slots ----

bool PlainDecoder::buildResult(Context& ctx, LabelHelper627* store, u8 fresh, u8) {
  if (!recognizer_ || !pipeline) return ctx.fail(ErrorNotReady, this);
  if (fresh) {
    if (!store->resetLabelStore(ctx)) return false;
    store->recognizer = recognizer_;
    store->decoder = this;
  }
  PlainResultWriter writer(ctx, *this, *store);
  return writer.begin() && writer.addTexts();
}

bool PlainDecoder::expandResultItem(Context& ctx, LabelHelper627* store, WordPositionNode* place) {
  if (!recognizer_ || !pipeline) return ctx.fail(ErrorNotReady, this);
  PlainResultWriter writer(ctx, *this, *store);
  return writer.begin() && writer.addWords(*place);
}

bool PlainDecoder::fillItemCandidates(Context& ctx, LabelHelper627* store, LabelNode* node) {
  if (!recognizer_ || !pipeline) return ctx.fail(ErrorNotReady, this);
  PlainResultWriter writer(ctx, *this, *store);
  return writer.begin() && writer.addLabels(*node);
}

}  // namespace tavorine
