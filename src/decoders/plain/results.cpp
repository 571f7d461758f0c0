// What the plain decoder found, as candidates, words and labels of a result.
#include "decoders/plain/decoder.h"
#include "decoders/result_writer.h"

namespace tavorine {

// Copies what the decoder's search left in its lists into a result store: whole texts, or the word
// or label alternatives of one place. Each decoder slot at the end makes a writer for a single
// call, so the list of taken paths starts empty. Texts and words both come from takeBest(), which
// hands out the cheapest path not yet taken, and are then followed through `previous` from the
// last label to the first. Labels go into the word being built, whose cost must be set before it
// is stored.
class PlainResultWriter : ResultWriter {
 public:
  // The decoder is kept by reference and must outlive the writer. Its recognizer and pipeline are
  // dereferenced here, so both must be set. `classes_` can ask `recognizer_` because the base
  // class is initialised first.
  PlainResultWriter(Context& ctx, LabelHelper627& store, ClassifierResource& resource, PlainDecoder& decoder)
      : ResultWriter(ctx, store, *decoder.recognizer_, resource, *decoder.pipeline),
        decoder_(decoder),
        lists_(decoder.lists_),
        classes_(recognizer_.getLabelClasses(ctx)) {}

  bool addTexts();
  bool addWords(WordPositionNode&);
  bool addLabels(LabelNode&);

 private:
  static constexpr u32 MostTaken = 20;

  template <class Rows, class IsWanted>
  const PlainHypothesis* takeBest(i32 position, const Rows& rowsOf, const IsWanted& isWanted);
  PathCost finalScore(const PlainHypothesis& last) const;

  // Ink gaps are never written, and the gap label only in a raw result.
  bool isWritten(Label label) const { return !decoder_.isInkGap(label) && (isRaw_ || label != decoder_.gapLabel()); }
  bool addText(const PlainHypothesis& last, PathCost score, ItemBoxHelper&);
  bool addSeparator(ItemBoxHelper&, const PlainHypothesis& next, const PlainHypothesis& before);
  bool addLabel(const PlainHypothesis&);
  bool fillEntry(PackedLabelKey, const PlainHypothesis&);
  void setWordCost(PathCost, i32 positions);
  void finishTexts(i32 first);
  f32 lowestScore(const LabelHelper630& word) const;

  PlainDecoder& decoder_;
  PlainLists& lists_;
  const ClassModel* classes_;
  // Only the first `takenCount_` entries have values. takeBest() does not check for room, so its
  // callers stop at MostTaken.
  LabelPathNode* taken_[MostTaken];
  u32 takenCount_ = 0;
};

// ---- choosing ----

/// A last letter that reaches for the next one does not belong at an end.
PathCost PlainResultWriter::finalScore(const PlainHypothesis& last) const {
  // Trailing shadda records are skipped, since the joining forms that matter at an end are those
  // of the letter before them. If there is nothing but shadda, the first record counts.
  const PlainHypothesis* letter = &last;
  while (letter->label == decoder_.shadda_ && letter->previous) letter = letter->previous;
  return last.score + letter->forms.penaltyApart({});
}

/// The best item of a position's rows whose path is not taken yet; null when nothing possible is left.
template <class Rows, class IsWanted>
const PlainHypothesis* PlainResultWriter::takeBest(i32 position, const Rows& rowsOf, const IsWanted& isWanted) {
  const PlainHypothesis* best = nullptr;
  PathCost bestScore = NoPath;
  // Rows run parallel to the hypotheses of the position, as findPaths() filled them: row 0 belongs
  // to the first hypothesis, and so on.
  u32 row = 0;
  for (const PlainHypothesis& made : lists_.hypotheses(position)) {
    if (made.isEnd()) break;
    for (const PlainHypothesis& item : rowsOf(row++)) {
      if (item.isEnd()) break;
      const PathCost score = finalScore(item);
      // Paths are compared by pointer. A tie keeps the item found first, and an item that costs
      // NoPath is never chosen. `isWanted` comes last because it may have to ask the recognizer.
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
  // The store may already hold candidates. Their number tells finishTexts() where the new ones
  // begin.
  const i32 positions = decoder_.positionCount_, firstText = store_.candidateCount(ctx_);
  const u32 most = std::min(lists_.lengths().texts, MostTaken);
  const auto textsOf = [&](u32 row) { return lists_.texts(positions - 1, row); };
  const auto any = [](const PlainHypothesis&) { return true; };
  PathCost lowest = 0;
  // Without positions there is no last position to look up, and the loop must not ask for position
  // -1.
  while (positions > 0 && takenCount_ < most) {
    const PlainHypothesis* last = takeBest(positions - 1, textsOf, any);
    if (!last) break;
    const PathCost score = finalScore(*last);
    // The first text taken is the cheapest, so no later distance is negative. With scores 700 and
    // 900, `lowest` stays 700 and the distances are 0 and 200.
    if (takenCount_ == 1) lowest = score;
    ItemBoxHelper* text = store_.addCandidate(ctx_);
    if (!text) return false;
    text->attribute = costByLength(isRaw_ ? score : score - lowest, positions);
    // Only their proportions count, and those of the distances do not vanish however long the text is.
    text->score = f32(ctx_.maths->hostExp(f64(costScale_) * f64(score - lowest) / CostUnit));
    if (!addText(*last, score, *text)) return false;
  }
  finishTexts(firstText);
  return fetchTextItems();
}

/// Goes from the last label back to the first and adds each word as it is complete.
bool PlainResultWriter::addText(const PlainHypothesis& last, PathCost score, ItemBoxHelper& text) {
  // `wordEnd` and `score` belong to the word being built and move back each time one is complete.
  i32 wordEnd = last.position, lastKey = -1;
  for (const PlainHypothesis* record = &last; record;) {
    if (isWritten(record->label)) {
      // Going backwards, the first written label met is the last one of its word, so the end key
      // is taken before that label is added.
      if (!hasWord()) lastKey = recognizer_.segmentEndKey(ctx_, record->position, record->hypothesis);
      if (!addLabel(*record)) return false;
    }
    const PlainHypothesis* before = record->previous;
    // If nothing of a word was written, no word is added, and its cost and positions fall to the
    // word before it.
    if ((!before || record->wordStart) && hasWord()) {
      while (before && decoder_.isInkGap(before->label) && before->previous) before = before->previous;
      // A word pays for everything after the last record of the word before, ink gaps between them
      // included. With a score of 900 at position 9 and 400 at position 4, it costs 500 over 5
      // positions. The first word uses -1, so one ending at position 4 also has 5.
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
  // The attribute is relative to length, the score is not: its exponent is 0 for a cost of 0 and
  // -1 for a cost of CostUnit.
  word_.attribute = costByLength(cost, positions);
  word_.score = f32(ctx_.maths->hostExp(-f64(cost) / CostUnit));
}

/// What stands between two words is a word of its own, without ink.
bool PlainResultWriter::addSeparator(ItemBoxHelper& text, const PlainHypothesis& next, const PlainHypothesis& before) {
  constexpr i32 SeparatorTag = -2;
  // The keys frame the space from the start of the later word to the end of the earlier one. With
  // start 12 and end 10, the distance is -2.
  const i32 start = recognizer_.segmentStartKey(ctx_, next.position, next.hypothesis);
  const i32 end = recognizer_.segmentEndKey(ctx_, before.position, before.hypothesis);
  bool isNew = false;
  const PackedLabelKey key = addToWord(PackedLabelKey::ofDistance(start, end - start), SeparatorTag, isNew);
  if (key.isNone()) return false;
  // Texts that share a separator share its entry, which is filled only the first time.
  if (isNew) {
    const Separators found(ctx_, recognizer_, {before.position, before.hypothesis, before.label},
                           {next.position, next.hypothesis, next.label}, MarkerKind::Space);
    if (!store_.keyTree.setLabelEntryLabel(ctx_, key, found.labels())) return false;
    // A score of 1 keeps separators from lowering the minimum in lowestScore().
    entryOf(key).score = entryOf(key).secondScore = 1;
    store_.keyTree.findLabelNode(ctx_, key)->score = 1;
  }
  return addSeparatorWord(text);
}

f32 PlainResultWriter::lowestScore(const LabelHelper630& word) const {
  // A word is as sure as its weakest label: 0.9, 0.6 and 0.8 give 0.6. Without keys the result is
  // 1.
  f32 lowest = 1;
  for (PackedLabelKey key : word.keys) lowest = std::min(lowest, store_.keyTree.findLabelNode(ctx_, key)->score);
  return lowest;
}

/// Turns the probabilities of the texts from `first` on into shares, and tells how sure their words are.
void PlainResultWriter::finishTexts(i32 first) {
  const std::span<ItemBoxHelper> texts = store_.candidates.all().subspan(u32(first));
  if (texts.empty()) return;
  shareProbabilities(texts);
  for (ItemBoxHelper& text : texts) {
    for (const WordSegment& segment : text.segments) {
      // A negative score means that none has been set yet; others are kept.
      if (segment.position->score < 0) segment.position->score = lowestScore(segment.word());
    }
  }
  // The score of the whole store comes from its first text, so texts added behind earlier ones
  // leave it alone.
  if (first > 0) return;
  store_.score = 1;
  for (const WordSegment& segment : texts[0].segments) {
    store_.score = std::min(store_.score, lowestScore(segment.word()));
  }
}

// ---- labels ----

bool PlainResultWriter::addLabel(const PlainHypothesis& record) {
  const PackedLabelKey place = PackedLabelKey::ofHypothesis(record.position, record.hypothesis);
  bool isNew = false;
  // The tag is the record's number in the lists, moved up by the decoder's base. addWords()
  // recognizes its own entries by it.
  const PackedLabelKey key = addToWord(place, decoder_.itemIdBase + lists_.numberOf(record), isNew);
  // An entry that is already there counts as success and is not filled again; only a missing key
  // is a failure.
  if (key.isNone() || !isNew) return !key.isNone();

  if (!fillEntry(key, record)) return false;
  // Marks a reading in a class other than the label's first one. The gap label is exempt.
  const bool isOtherClass =
      record.label != decoder_.gapLabel() && record.labelClass != classOfLabel(classes_, record.label, 0);
  if (isOtherClass) entryOf(key).kind |= LabelEntry::OtherShapeClass;
  return true;
}

bool PlainResultWriter::fillEntry(PackedLabelKey key, const PlainHypothesis& record) {
  const i32 position = record.position;
  const u16 hypothesis = record.hypothesis;
  Label written = record.label;
  // The gap label is not a letter and has a reserved label to stand for it. Any other label must
  // convert to a plain letter, or the whole call fails.
  if (written == decoder_.gapLabel()) {
    written = alphabet_.reservedLabel2;
  } else if (!toPlainLetter(written)) {
    return false;
  }
  if (!store_.keyTree.setLabelEntryLabel(ctx_, key, {&written, 1})) return false;

  LabelEntry& entry = entryOf(key);
  // Confidence is a byte, so 51 becomes 0.2.
  entry.score = f32(record.confidence) / 255.0f;
  entry.secondScore = recognizer_.getRankedLabelScore(ctx_, position, hypothesis, written);
  entry.cost = CostImpossible;
  if (decoder_.ranksLabels_) {
    // The step is rebuilt from the record, with the decoder's own label, not the written one. The
    // rank was not kept, hence Unranked.
    PathStep step = decoder_.stepOnto(position, record.span(), hypothesis);
    step.label = record.label;
    const LabelClass ownClass = classOfLabel(classes_, record.label, 0);
    entry.cost = decoder_.labelCost(ctx_, step, ownClass, PlainDecoder::Unranked);
  }
  if (record.label == decoder_.unreadable_) entry.flags |= LabelEntry::IsUnreadable;
  InkMark mark{};
  f32 weight;
  // Not every recognizer has this method, so it is looked for before the call.
  if (recognizer_.has(&CharacterRecognizer::Methods::getLatticeData) &&
      recognizer_.getLatticeData(ctx_, position, hypothesis, &mark, &weight)) {
    if (mark == InkMark::StruckOut) entry.flags |= LabelEntry::IsStruckOut;
    if (mark == InkMark::Retraced) entry.flags |= LabelEntry::IsRetraced;
  }
  // This probability belongs to the segment, not the label, and is what lowestScore() reads later.
  store_.keyTree.findLabelNode(ctx_, key)->score = recognizer_.getSegmentProbability(ctx_, position, hypothesis);
  return true;
}

// ---- what is added when somebody looks at a place ----

bool PlainResultWriter::addWords(WordPositionNode& place) {
  const KeyRange range = place.range;
  if (!fetchWordItems(place)) return false;
  // Only where a text of this decoder has a word.
  const auto isOwnKey = [&](PackedLabelKey key) {
    const LabelEntry* entry = store_.keyTree.labelEntryOfKey(ctx_, key);
    // With a base of 1000 and 50 text numbers, tags 1000 to 1049 count as this decoder's own.
    return entry && entry->tag >= decoder_.itemIdBase && entry->tag - decoder_.itemIdBase < lists_.textNumbers();
  };
  const auto isOwnWord = [&](const LabelHelper630& word) { return std::ranges::any_of(word.keys, isOwnKey); };
  // Having nothing to add is success; false is kept for failures.
  if (range.first > range.last || std::ranges::none_of(place.words, isOwnWord)) return true;
  const i32 position = recognizer_.positionOfKey(ctx_, range.last);
  if (position < 0 || position >= decoder_.positionCount_) return true;

  const auto wordsOf = [&](u32 row) { return lists_.words(position, row); };
  // A word fits only if it covers the range exactly, from the start of its first label to the end
  // of its last.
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
      // Checked after adding, so that the word's first label is included.
      if (first->wordStart || !first->previous) break;
    }
    const PlainHypothesis* before = first->previous;
    // Scores in the word lists count from the start of the input, so what came before the word is
    // taken off.
    setWordCost(finalScore(*last) - (before ? before->score : 0), position - (before ? before->position : -1));
    if (place.addWordAlternative(ctx_, store_, word_, digitsByInk_) < 0) return false;
    // Empties the word, or the next alternative would continue this one.
    beginWord();
  }
  place.rankWordAlternatives(ctx_, store_);
  return true;
}

bool PlainResultWriter::addLabels(LabelNode& node) {
  const PackedLabelKey place = node.key.node();
  const i32 position = place.position();
  const u16 hypothesis = place.hypothesis();
  if (!isDecoded(place, decoder_.positionCount_)) return true;
  if (!fetchLabelItems(node)) return false;
  // A distance has no ink to read in other ways.
  if (place.isDistance()) {
    node.score = 1;
    return true;
  }
  for (u32 row = 0; row < lists_.lengths().hypotheses; row++) {
    const std::span<PlainHypothesis> alternatives = lists_.alternatives(position, row);
    if (alternatives.empty() || alternatives[0].isEnd()) break;
    // All records of a row share one hypothesis, so looking at the first is enough.
    if (alternatives[0].hypothesis != hypothesis) continue;
    for (const PlainHypothesis& alternative : alternatives) {
      if (alternative.isEnd()) break;
      bool isNew = false;
      const PackedLabelKey key = addAlternative(place, decoder_.itemIdBase + lists_.numberOf(alternative), isNew);
      if (key.isNone() || (isNew && !fillEntry(key, alternative))) return false;
    }
    break;
  }
  return true;
}

// ---- the decoder's slots ----

bool PlainDecoder::buildResult(Context& ctx, LabelHelper627* store, u8 fresh, u8) {
  // Without `fresh` the result is not begun anew, and texts are added behind those already there.
  ClassifierResource* resource = beginQuestions(ctx, *this, recognizer_, EndPosition::Hidden);
  return resource && (!fresh || beginResult(ctx, *store, *this, recognizer_)) &&
         PlainResultWriter(ctx, *store, *resource, *this).addTexts();
}

bool PlainDecoder::expandResultItem(Context& ctx, LabelHelper627* store, WordPositionNode* place) {
  ClassifierResource* resource = beginQuestions(ctx, *this, recognizer_, EndPosition::Hidden);
  return resource && PlainResultWriter(ctx, *store, *resource, *this).addWords(*place);
}

bool PlainDecoder::fillItemCandidates(Context& ctx, LabelHelper627* store, LabelNode* node) {
  ClassifierResource* resource = beginQuestions(ctx, *this, recognizer_, EndPosition::Hidden);
  // The null check must come first, because the writer takes the resource by reference.
  return resource && PlainResultWriter(ctx, *store, *resource, *this).addLabels(*node);
}

}  // namespace tavorine
