// What the lexical decoder found, as texts, words and labels of a result. Probabilities come from costs by length here,
// so that long and short words compare.
#include "decoders/lexical/decoder.h"
#include "decoders/lexical/label_chain.h"
#include "decoders/lexical/language.h"
#include "families/recognition_pipeline.h"

namespace tavorine {

namespace {

// Exponents are kept where a float still has room for sums.
constexpr f32 LargestExponent = 75, LargestPower = 3.73e32f, SmallestPower = 2.68e-33f;

// Outside the exponents from -75 to 75 the result is exactly 0 or LargestPower, so that adding up
// several results does not overflow a float.
f32 clampedExp(Context& ctx, f32 x) {
  return x < -LargestExponent ? 0 : x > LargestExponent ? LargestPower : f32(ctx.maths->hostExp(f64(x)));
}

/// Of the confidences of a text's or a word's segments.
class GeometricMean {
 public:
  // Logarithms are summed instead of multiplying the values, since a product of many small
  // confidences would sink to 0. For 0.5 and 0.125 the mean logarithm is about -1.386, which gives
  // 0.25.
  void add(Context& ctx, f32 value) {
    // The comparison is negated so that a NaN takes the lowest exponent too, like 0 and negative
    // values, and never reaches the logarithm.
    sum_ += !(value >= SmallestPower) ? -LargestExponent
            : value > LargestPower    ? LargestExponent
                                      : f32(ctx.maths->hostLog(f64(value)));
    count_++;
  }
  // Without any value there is nothing to divide by, so the caller says what to return.
  f32 value(Context& ctx, f32 ofNone) const { return count_ ? clampedExp(ctx, sum_ / f32(count_)) : ofNone; }

 private:
  f32 sum_ = 0;
  i32 count_ = 0;
};

/// The end of a text.
struct Winner {
  u32 index = 0;
  // Null as long as nothing was found. It points into the position store, so it holds only until
  // that position's place is entered anew.
  const PathAlternative* text = nullptr;
  Cost score = CostImpossible;
};

// Answers one question of the decoder and is then dropped. Each answer reads a path into chain_,
// and the helpers take indices into it. The chain runs backwards: index 0 is the newest label, and
// higher indices lie earlier in the text.
class LexicalResultWriter : ResultWriter {
 public:
  LexicalResultWriter(Context& ctx, LabelHelper627& store, ClassifierResource& resource, Search& search,
                      const RecognitionPipeline& pipeline, const SimpleResource317* language)
      : ResultWriter(ctx, store, *search.recognizer, resource, pipeline),
        search_(search),
        labels_(search.labels),
        language_(language),
        positionCount_(search.backPointers.settledCount()),
        chain_(ctx, search, pipeline) {}

  bool addTexts(bool completesWords);
  bool addWords(WordPositionNode&);
  bool addLabels(LabelNode&);

 private:
  Winner findWinner(std::span<const TextKey> taken, bool completesWords);
  void preferBestLetter(Winner&);
  bool addText(ItemBoxHelper&);
  bool addWordOf(ItemBoxHelper&, u32 last, u32 end);
  bool addSeparator(ItemBoxHelper&, u32 i);
  bool joinsWords(u32 i) const;
  void setCost(i64 cost, i32 positions);

  bool findWordOn(KeyRange, u32& end);
  bool addWordAlternative(WordPositionNode&, u32 end, i32 positions);

  bool addLabel(u32 i, bool isDropped = false);
  bool writeLabel(PackedLabelKey, Label);
  bool writeBlanks(PackedLabelKey, u32 i);
  void describe(LabelEntry&, const BackPointer&);

  Search& search_;
  const SearchLabels& labels_;
  const SimpleResource317* language_;
  // Counts settled positions only, and only once at construction, so settling has to come before
  // the writer is made.
  const i32 positionCount_;
  LabelChain chain_;
};

// ---- choosing texts ----

Winner LexicalResultWriter::findWinner(std::span<const TextKey> taken, bool completesWords) {
  // A word that is not complete has not paid for being rare yet.
  constexpr u32 WithWordScores = GroupHasWordLevels | GroupHasWordClasses | GroupHasClassTrigrams;
  // Without word scores the penalty of 1 merely breaks ties: at equal scores a complete word wins
  // over an incomplete one.
  const Cost completionPenalty = search_.rules.groupFlags & WithWordScores ? CostUnit : 1;
  StoredPosition& last = search_.store[positionCount_ - 1];
  Winner best;
  last.forEachIndex([&](u32 index) {
    // A word end that is in the state JoinerRestart does not count as complete. Like a hypothesis
    // within a word, it is taken only if completesWords is set and the word is known.
    const bool isComplete = last.isWordEnd(index) && !last[index].state.has(JoinerRestart);
    if (!isComplete && !(completesWords && search_.isKnownWord(last[index]))) return;
    for (const PathAlternative& text : filled(last.texts(index))) {
      const Cost score = text.score + (isComplete ? 0 : completionPenalty);
      // Several hypotheses can carry the same text, so texts of better ranks are passed over by
      // their key. Among equal scores the first one visited stays.
      if (score < best.score && std::ranges::find(taken, text.text) == taken.end()) best = {index, &text, score};
    }
  });
  return best;
}

/// When the whole input is one letter, how it looks counts and not how frequent it is as a word.
void LexicalResultWriter::preferBestLetter(Winner& winner) {
  StoredPosition& last = search_.store[positionCount_ - 1];
  // A span counts the positions before its last one: an input of 3 positions is covered by a span
  // of 2.
  const auto coversInput = [&](u32 index) { return last[index].span == positionCount_ - 1; };
  if (!search_.rules.scoresLoneLetters || !search_.rules.usesWordClasses || !last.isWordEnd(winner.index) ||
      !(search_.graphs.group(last[winner.index].group()).flags & GroupHasWordClasses) ||
      !coversInput(last[winner.index].parentIndex)) {
    return;
  }
  Winner best;
  // Only accepting hypotheses within words that cover the whole input compete, by their own
  // scores. If there is none, the winner stays. The new text is not compared with those taken,
  // which is enough because startSearch allows just one text when word classes are used.
  for (u32 index = 0; index < last.inWordEnd; index++) {
    if (coversInput(index) && last[index].state.has(Accepting) && last[index].score < best.score) {
      best = {index, last.texts(index).data(), last[index].score};
    }
  }
  if (best.text) winner = best;
}

// ---- texts ----

bool LexicalResultWriter::addTexts(bool completesWords) {
  // The store may hold candidates from before if the result was not begun afresh; only those added
  // from here on share probabilities below.
  const u32 firstText = store_.candidates.count();
  // There is room for every rank, as startSearch limits the count of texts to MostAlternatives.
  TextKey taken[MostAlternatives];
  GeometricMean confidence;
  i64 lowest = 0;
  for (u32 rank = 0; positionCount_ > 0 && rank < search_.rules.textCount; rank++) {
    Winner winner = findWinner({taken, rank}, completesWords);
    if (!winner.text) break;
    preferBestLetter(winner);
    taken[rank] = winner.text->text;
    const i64 cost = search_.store[positionCount_ - 1].costOfText(winner.score);
    if (rank == 0) lowest = cost;

    ItemBoxHelper* text = store_.addCandidate(ctx_);
    if (!text || !chain_.read(winner.text->backPointer) || !addText(*text)) return false;
    // Unless raw results are wanted, costs count from the first text's: 900 and 960 become 0 and
    // 60 before they are divided up by length.
    text->attribute = costByLength(isRaw_ ? cost : cost - lowest, positionCount_);
    text->score = clampedExp(ctx_, costScale_ * text->attribute);
    // Only the best text tells the confidence of the whole result, and only by labels that have a
    // place and ink.
    for (u32 i = 0; rank == 0 && i < chain_.count(); i++) {
      const BackPointer& record = chain_[i].record;
      if (chain_[i].place.isNone() || !record.hasInk()) continue;
      confidence.add(ctx_, recognizer_.getSegmentProbability(ctx_, record.inkPosition, record.inkHypothesis));
    }
  }
  if (positionCount_ > 0) store_.score = confidence.value(ctx_, -1);
  const std::span<ItemBoxHelper> texts = store_.candidates.all().subspan(firstText);
  if (texts.empty()) return true;
  const f32 best = texts[0].score;
  // The best text's score also caps the confidence. The two branches meet at 0.9 for a score of 1;
  // a score of 2 gives 0.95 and one of 0.5 gives 0.45.
  store_.score = std::min(store_.score, best >= 1 ? 1 - 0.1f / best : 0.9f * best);
  shareProbabilities(texts);
  return fetchTextItems();
}

/// A word ends at a separator, and after a zero-width joiner.
bool LexicalResultWriter::addText(ItemBoxHelper& text) {
  // The newest label of the word being gathered. For "ab cd" the chain is d, c, separator, b, a:
  // the word from 0 to 2 is added first, then the separator at 2, then the word from 3 to 5.
  u32 last = 0;
  for (u32 i = 0; i < chain_.count(); i++) {
    const BackPointer& record = chain_[i].record;
    if (chain_.isSeparator(chain_[i])) {
      if (!addWordOf(text, last, i) || !addSeparator(text, i)) return false;
      last = i + 1;
    } else if (record.hasLabel() && record.label == labels_.joiner && record.label != LabelNone) {
      if (!addWordOf(text, last, i)) return false;
      // The joiner itself goes to the earlier word, as its last label, so the next range begins
      // with it and not after it.
      last = i;
    }
  }
  return addWordOf(text, last, chain_.count());
}

void LexicalResultWriter::setCost(i64 cost, i32 positions) {
  // A word that took up no position of its own is counted as one position long.
  word_.attribute = costByLength(cost, std::max(positions, 1));
  word_.score = clampedExp(ctx_, costScale_ * word_.attribute);
}

/// The labels of the chain from `last` up to `end`.
bool LexicalResultWriter::addWordOf(ItemBoxHelper& text, u32 last, u32 end) {
  for (u32 i = last; i < end; i++) {
    if (!addLabel(i)) return false;
  }
  // An empty range, as between two separators, has to leave here, because chain_[last] and end - 1
  // below need at least one label.
  if (!hasWord()) return true;
  const BackPointer& record = chain_[last].record;
  const ChainLabel* before = chain_.stepBefore(end - 1);
  // Costs add up along the path, so a word's own cost is a difference: 700 at position 9 after 450
  // at position 5 is 250 over 4 positions. At the start of the input -1 stands for the position
  // before, so that a word ending at position 3 has 4.
  setCost(record.cost - (before ? before->record.cost : 0), record.position - (before ? before->record.position : -1));
  word_.resourceIndex = record.group;
  return addWord(text, recognizer_.segmentEndKey(ctx_, record.inkPosition, record.inkHypothesis));
}

bool LexicalResultWriter::addSeparator(ItemBoxHelper& text, u32 i) {
  // A separator that joins words is still added, but as dropped, which leaves its place in the
  // result without text.
  if (!addLabel(i, joinsWords(i))) return false;
  if (!hasWord()) return true;
  word_.resourceIndex = LabelHelper630::FromLanguage;
  return addSeparatorWord(text);
}

/// Marks are words of their own to the search, but no space is written after an opening one or before a closing one.
bool LexicalResultWriter::joinsWords(u32 i) const {
  if (!language_) return false;
  const auto isLetter = [&](u32 at) { return chain_[at].record.hasLabel() && chain_[at].record.label != LabelNone; };
  // Labels from labelCount on have no slot to look up and get category 0.
  const auto categoryOf = [&](Label label) {
    return LabelCategory(label < labels_.labelCount ? labels_.classOf(labels_.slotOf(label)).category : 0);
  };
  // Both searches skip steps without a letter. Since indices are unsigned, `after` is one more
  // than the index looked at, and 0 means that nothing follows.
  u32 before = i + 1, after = i;
  while (before < chain_.count() && !isLetter(before)) before++;
  while (after > 0 && !isLetter(after - 1)) after--;
  // At either edge of the chain there are no two marks to compare, and the separator is kept.
  if (before == chain_.count() || after == 0) return false;

  const Label last = chain_[before].record.label, next = chain_[after - 1].record.label;
  if (labels_.isLoneQuote(last) || categoryOf(last) == LabelCategory::Opening) return true;
  const bool closes = categoryOf(next) == LabelCategory::Closing || categoryOf(next) == LabelCategory::Separator;
  // French keeps the space before high punctuation, even though such a mark closes.
  return closes && !(labels_.isHighPunctuation(next) && isFrench(*language_));
}

// ---- labels ----

/// Adds a label of the chain to the present word. A separator that is dropped stays as a place without text, unless it
/// is a line break.
bool LexicalResultWriter::addLabel(u32 i, bool isDropped) {
  const ChainLabel& each = chain_[i];
  if (each.place.isNone()) return true;
  // The same record may be dropped in one text and not in another.
  const i32 tag = isDropped ? -3 - each.index : each.index;
  bool isNew = false;
  // Tags of kept and dropped records never meet: index 5 gives 5 if kept and -8 if dropped.
  const PackedLabelKey key = addToWord(each.place, tag, isNew);
  // An entry that was there already has its label and description; only a key that is none means
  // failure.
  if (key.isNone() || !isNew) return !key.isNone();

  const bool isBlank = each.shown >= LabelWordBreak && each.shown <= LabelNoBreakSpace;
  if (each.record.hasLabel() && !(isBlank ? writeBlanks(key, i) : writeLabel(key, each.shown))) return false;
  LabelEntry& entry = entryOf(key);
  // This can be asked only after the label was written, because writeBlanks may put a line break
  // where the chain shows another blank.
  const bool isLineBreak =
      labelCountOfEntry(ctx_, entry) > 0 && codeOfResultItem(ctx_, entry, store_) == LabelLineBreak;
  if (!each.record.hasLabel() || (isDropped && !isLineBreak)) store_.keyTree.setLabelEntryLabel(ctx_, key, {});
  describe(entry, each.record);
  return true;
}

// A label that toPlainLetter refuses counts as a failure, which the callers pass on up to the
// decoder.
bool LexicalResultWriter::writeLabel(PackedLabelKey key, Label label) {
  return toPlainLetter(label) && store_.keyTree.setLabelEntryLabel(ctx_, key, {&label, 1});
}

/// The recognizer knows what the input has there.
bool LexicalResultWriter::writeBlanks(PackedLabelKey key, u32 i) {
  // The kinds run against the labels: LabelNoBreakSpace gives kind 0, and the label just below it
  // gives 1.
  const MarkerKind kind = MarkerKind(LabelNoBreakSpace - chain_[i].shown);
  // The blank is looked for between the ink on its two sides, so it must not be the newest step of
  // the chain (i is above 0) and needs a text before it.
  const Separators found(ctx_, recognizer_, chain_.textBefore(i)->onInk(), chain_[i - 1].onInk(), kind);
  return store_.keyTree.setLabelEntryLabel(ctx_, key, found.labels());
}

void LexicalResultWriter::describe(LabelEntry& entry, const BackPointer& record) {
  using enum InkRole;
  const Label label = labels_.withoutLoneQuotes(record.label);
  const bool isReserved = label >= LabelPrivate8 || (label == labels_.writtenGap && record.role != Candidate);
  if (record.isOtherClass) entry.kind |= LabelEntry::OtherShapeClass;
  if (record.isRetraced) entry.flags |= LabelEntry::IsRetraced;
  if (record.role == Replaced) entry.flags |= LabelEntry::Replaced;
  if (record.role == LeftOut) entry.flags |= LabelEntry::LeftOut;
  if (record.role == StruckOut) entry.flags |= LabelEntry::IsStruckOut;
  if (record.role == Missing || (record.role == After && !isReserved)) entry.flags |= LabelEntry::WithoutInk;
  // Roles whose flags are in the mask get no score, and the recognizer is not asked about them.
  if (entry.flags & LabelEntry::NoSecondScoreMask) {
    entry.score = entry.secondScore = 0;
    return;
  }
  // Reserved labels keep this full score, as the return below comes before the recognizer is
  // asked.
  entry.score = entry.secondScore = 1;
  if (isReserved) return;

  // A confidence of 204 becomes 0.8.
  entry.score = f32(record.confidence) / 255.0f;
  entry.secondScore = recognizer_.getRankedLabelScore(ctx_, record.inkPosition, record.inkHypothesis, label);
  if (!recognizer_.has(&CharacterRecognizer::Methods::getPositionCost)) return;
  // Falls back to the ordinary slot of the label if it has no secondary one. The enclosing symbol
  // is asked about without a slot.
  const i8 otherSlot = record.isOtherClass ? labels_.slotOf(label, SearchLabels::Secondary) : i8(-1);
  const i8 slot = label == labels_.enclosingSymbol ? i8(-1) : otherSlot >= 0 ? otherSlot : labels_.slotOf(label);
  entry.cost = recognizer_.getPositionCost(ctx_, {.recognizer = &recognizer_,
                                                  .position = record.inkPosition,
                                                  .hypothesis = record.inkHypothesis,
                                                  .rank = LabelCostQuery::ByLabel,
                                                  .label = label,
                                                  .classIndex = labels_.classOf(slot).shape,
                                                  .rankLimit = 0});
}

// ---- what is added when somebody looks at a place ----

/// Whether the chain's last word covers just this ink. It has the labels up to `end`.
bool LexicalResultWriter::findWordOn(KeyRange range, u32& end) {
  const i32 firstPosition = recognizer_.positionOfKey(ctx_, range.first);
  PackedLabelKey first;
  // Walks back from the newest label to the separator before the word; a joined line break does
  // not end it. On success `end` is the count of the word's steps, and `first` is the place of its
  // oldest label.
  for (end = 0; end < chain_.count(); end++) {
    const ChainLabel& each = chain_[end];
    if (chain_.isSeparator(each) && each.record.label != LabelJoinedLineBreak) break;
    // The word has ink before the range, so it covers more than was asked for.
    if (each.record.inkPosition < firstPosition) return false;
    if (!each.place.isNone()) first = each.place;
  }
  // Only the start is compared here; addWords has already matched the end of the range.
  return !first.isNone() && inkRangeOfKey(ctx_, first, &recognizer_).first == range.first;
}

bool LexicalResultWriter::addWordAlternative(WordPositionNode& place, u32 end, i32 positions) {
  beginWord();
  for (u32 i = 0; i < end; i++) {
    if (!addLabel(i)) return false;
  }
  const ChainLabel* before = chain_.stepBefore(end - 1);
  setCost(chain_[0].record.cost - (before ? before->record.cost : 0), positions);
  word_.resourceIndex = chain_[0].record.group;
  // If the word is already listed, its entry takes over the new cost and group, and the list does
  // not grow.
  for (LabelHelper630& known : place.words) {
    if (!known.sameWord(ctx_, word_, store_)) continue;
    // Of the copies that several texts have left here, this one is to stay.
    constexpr f32 JustAbove = 1.000001f;
    known.attribute = word_.attribute;
    known.score = word_.score * JustAbove;
    known.resourceIndex = word_.resourceIndex;
    return true;
  }
  return place.addWordAlternative(ctx_, store_, word_, digitsByInk_) >= 0;
}

bool LexicalResultWriter::addWords(WordPositionNode& place) {
  const KeyRange range = place.range;
  // The place of a separator is recognised by its range, which runs backwards.
  const bool isSeparator = range.last < range.first;
  const i32 position =
      positionCount_ > 0 ? recognizer_.positionOfKey(ctx_, isSeparator ? range.first : range.last) : -1;
  // Positions that are not settled yet have no records; such a place is left as it is, and that is
  // no failure.
  if (position < 0 || position >= positionCount_) return true;
  if (!fetchWordItems(place)) return false;
  if (isSeparator) {
    place.score = 1;
    return true;
  }

  BackPointers& records = search_.backPointers;
  // Both ends count: a range from position 3 to position 7 has 5 positions.
  const i32 positions = position + 1 - recognizer_.positionOfKey(ctx_, range.first);
  // The texts may have left words here before, so their number is added to that of the
  // alternatives wanted.
  const u32 most = std::max(search_.shape().wordCount, 1u) + search_.rules.textCount;
  GeometricMean confidence;
  bool isFirst = true;
  for (i32 index = records.first(position); index < records.first(position + 1); index++) {
    const BackPointer& record = records[index];
    // The cheap tests come before the chain is read: a word must end with this record, and its ink
    // must end exactly where the range does.
    if (!record.endsAlternative || record.inkPosition != position ||
        recognizer_.segmentEndKey(ctx_, position, record.inkHypothesis) != range.last) {
      continue;
    }
    u32 end = 0;
    if (!chain_.read(index)) return false;
    if (!findWordOn(range, end)) continue;
    // Only the first fitting path gives the confidence of the place. Distances have no segment to
    // ask about and count as 1.
    for (u32 i = 0; isFirst && i < end; i++) {
      const PackedLabelKey key = chain_[i].place;
      if (key.isNone()) continue;
      confidence.add(ctx_,
                     key.isDistance() ? 1 : recognizer_.getSegmentProbability(ctx_, key.position(), key.hypothesis()));
    }
    isFirst = false;
    if (!addWordAlternative(place, end, positions)) return false;
    if (place.words.count() >= most) break;
  }
  place.score = confidence.value(ctx_, 0);
  place.rankWordAlternatives(ctx_, store_);
  return true;
}

bool LexicalResultWriter::addLabels(LabelNode& node) {
  if (!isDecoded(node.key, positionCount_)) return true;
  if (!fetchLabelItems(node)) return false;
  if (node.key.isDistance()) {
    node.score = 1;
    return true;
  }
  const i32 position = node.key.position();
  node.score = recognizer_.getSegmentProbability(ctx_, position, node.key.hypothesis());
  BackPointers& records = search_.backPointers;
  for (i32 index = records.first(position); index < records.first(position + 1); index++) {
    const BackPointer& record = records[index];
    if (record.role != InkRole::Candidate || record.inkHypothesis != node.key.hypothesis()) continue;
    bool isNew = false;
    // Unlike in addLabel, isNew is not looked at: an entry that was there is written and described
    // again.
    const PackedLabelKey key = addAlternative(node.key, index, isNew);
    if (key.isNone() || !writeLabel(key, labels_.withoutLoneQuotes(record.label))) return false;
    describe(entryOf(key), record);
  }
  return true;
}

}  // namespace

// ---- the decoder's slots ----

bool LexicalDecoder::buildResult(Context& ctx, LabelHelper627* store, u8 fresh, u8 kind) {
  // The order matters: settling up to the last position comes first, as the writer counts settled
  // positions when it is made. Without `fresh` the texts are added to those in the store, and a
  // `kind` other than 0 lets known words that are not complete end a text.
  ClassifierResource* resource = beginQuestions(ctx);
  return resource && settlePositions(ctx, search_, positionCount_ - 1) &&
         (!fresh || beginResult(ctx, *store, *this, search_.recognizer)) &&
         LexicalResultWriter(ctx, *store, *resource, search_, *pipeline, language_).addTexts(kind != 0);
}

// Nothing is settled here, so places beyond the settled positions stay as they are.
bool LexicalDecoder::expandResultItem(Context& ctx, LabelHelper627* store, WordPositionNode* place) {
  ClassifierResource* resource = beginQuestions(ctx);
  return resource && LexicalResultWriter(ctx, *store, *resource, search_, *pipeline, language_).addWords(*place);
}

bool LexicalDecoder::fillItemCandidates(Context& ctx, LabelHelper627* store, LabelNode* node) {
  ClassifierResource* resource = beginQuestions(ctx);
  return resource && LexicalResultWriter(ctx, *store, *resource, search_, *pipeline, language_).addLabels(*node);
}

}  // namespace tavorine
