// Settling keeps of the stored positions what can still be part of a result, so that their places in the ring come
// free. It is a mark and a copy, as in a garbage collector. The roots are the hypotheses of the newest positions, those
// that later segments can begin after; from them the texts are followed back. Where such a text ends a word, the words
// that end there are roots too, for a result's alternatives. Each chain is walked once, and far back few are left.
#include "decoders/decoding.h"
#include "decoders/lexical/search.h"

namespace tavorine {

namespace {

// Selects one of the two lists of alternatives that a hypothesis has. A chain stays in the same
// kind of list all the way back, as `parentIndex` and `rank` are looked up there.
enum class Chain { Texts, Words };

// Call `mark` once, then `settle` for each position in ascending order. Both passes use the
// alternatives' `backPointer`: `mark` sets it to Unreached or Reached, and writing replaces
// Reached with the number of the record made, where later steps find their `previous`. So a parent
// must be written before its children.
class Settler {
 public:
  Settler(Context& ctx, Search& search, i32 last)
      : ctx_(ctx),
        search_(search),
        recognizer_(*search.recognizer),
        store_(search.store),
        records_(search.backPointers),
        first_(records_.settledCount()),
        last_(last),
        keepsAllCandidates_(ctx.isInstanceOf(&search.graphs.top(), TypeId::LookaheadGraph)) {}

  void mark();
  bool settle(i32 position);

 private:
  PathAlternatives listOf(Chain chain, i32 position, u32 index) {
    return chain == Chain::Texts ? store_[position].texts(index) : store_[position].words(index);
  }
  void markChains(Chain, i32 position, u32 index);
  bool canEndWord(i32 position, u32 index);

  bool settleWords(i32 position);
  Cost costOfWord(i32 position, const SearchHypothesis&, const PathAlternative&);
  bool settleTexts(i32 position);
  bool write(Chain, i32 position, u32 index, PathAlternative&, BackPointer);
  bool writeCandidates(i32 position, u16 hypothesis);

  Context& ctx_;
  Search& search_;
  CharacterRecognizer& recognizer_;
  PositionStore& store_;
  BackPointers& records_;
  // Both ends are included. Positions before `first_` are settled already, and the alternatives
  // there hold record numbers that marking must not overwrite.
  const i32 first_, last_;
  const bool keepsAllCandidates_;  ///< its paths leave ink out, which may still be looked at
  Array<bool> isUsed_;             ///< of the recognizer's hypotheses at a position
};

// ---- marking ----

/// Also where a grammar has a separator next.
bool Settler::canEndWord(i32 position, u32 index) {
  const SearchHypothesis& last = store_[position][index];
  if (last.enclosureKey != NoKey) return false;
  if (last.state.has(Accepting)) return true;
  if (!search_.graphs.mayHideArcs()) return false;
  bool found = false;
  // `found` is overwritten at each arc, so the walk has to end at the first hit; hence the
  // callback returns false then.
  search_.graphs.forEachArcOf(ctx_, last.state, 0, position, last.span, [&](const GraphArc& arc) {
    found = arc.endKind() == EndKind::LineBreak || arc.endKind() == EndKind::Space;
    return !found;
  });
  return found;
}

// Follows each alternative back until it meets one that is Reached, whose way back has been walked
// before. A step of span 2 at position 9 has its parent at 6; one of span -1, as at a word's end,
// has it at the same position.
void Settler::markChains(Chain chain, i32 lastPosition, u32 lastIndex) {
  for (PathAlternative& last : filled(listOf(chain, lastPosition, lastIndex))) {
    i32 position = lastPosition;
    for (PathAlternative* each = &last; each->backPointer == PathAlternative::Unreached;) {
      each->backPointer = PathAlternative::Reached;
      position -= each->span + 1;
      // A root has no parent to look up, and a parent before `first_` has its record already.
      if (each->isRoot() || position < first_) break;
      // `mark` has not gone past this position yet, so the flag still makes it look for roots
      // here.
      if (store_[position].isWordEnd(each->parentIndex)) store_[position].endsLiveWord = true;
      each = &listOf(chain, position, each->parentIndex)[each->rank];
    }
  }
}

// The first pass clears the marks, and with them record numbers left by a batch that was rolled
// back. The second goes from the newest position to the oldest, since walks set `endsLiveWord` at
// their own position or earlier ones, and it must be complete when its position is looked at.
void Settler::mark() {
  const i32 reach = std::max(recognizer_.getSpanCountSecondary(ctx_, last_), 1);
  for (i32 position = first_; position <= last_; position++) {
    StoredPosition& stored = store_[position];
    // With `last_` 40 and a reach of 5, positions 36 to 40 stay open. The reach is at least 1, so
    // `last_` itself is always among them.
    stored.mayGoOn = stored.endsLiveWord = position > last_ - reach;
    stored.forEachIndex([&](u32 index) {
      for (PathAlternative& text : filled(stored.texts(index))) text.backPointer = PathAlternative::Unreached;
      if (stored.isWordEnd(index)) return;
      for (PathAlternative& word : filled(stored.words(index))) word.backPointer = PathAlternative::Unreached;
    });
  }
  for (i32 position = last_; position >= first_; position--) {
    const StoredPosition& stored = store_[position];
    if (!stored.endsLiveWord) continue;
    // With classes, a word that ends later may turn out to follow any of these.
    const bool marksTexts = stored.mayGoOn || search_.rules.usesWordClasses;
    const bool marksWords = search_.shape().wordCount > 0;
    stored.forEachIndex([&](u32 index) {
      const bool isWordEnd = stored.isWordEnd(index);
      // Within a word, each hypothesis of an open position is a root, as letters may still be
      // added. At older positions it must be able to end the word, and texts or words must be
      // wanted.
      if (!isWordEnd && !stored.mayGoOn && !((marksTexts || marksWords) && canEndWord(position, index))) return;
      if (!isWordEnd) markChains(Chain::Words, position, index);
      if (marksTexts) markChains(Chain::Texts, position, index);
    });
  }
}

// ---- copying ----

bool Settler::write(Chain chain, i32 position, u32 index, PathAlternative& step, BackPointer record) {
  const SearchHypothesis& made = store_[position][index];
  // `settle` reads this afterwards to choose whose candidates to write.
  if (made.hypothesis < isUsed_.count()) isUsed_[made.hypothesis] = true;
  record.position = i16(position);
  // The parent's `backPointer` must be a record number by now, not a mark. A parent at the same
  // position must therefore have been written earlier in the same pass.
  record.previous =
      step.isRoot() ? NoBackPointer : listOf(chain, position - step.span - 1, step.parentIndex)[step.rank].backPointer;
  TAVORINE_CHECK(step.isRoot() || record.previous >= 0);
  return writeStep(ctx_, search_, made, step, record);
}

/// A word that is complete has its gain, as it will have in a text.
Cost Settler::costOfWord(i32 position, const SearchHypothesis& last, const PathAlternative& word) {
  // A span equal to the position means that the segment starts the input, so this word is a single
  // letter with nothing before it. It gets no gain.
  const bool isLoneLetter = last.span == position && last.state.has(WordInitial);
  const bool gains =
      search_.rules.usesWordScores && last.state.has(Accepting) && last.enclosureKey == NoKey && !isLoneLetter;
  const i64 gain = gains ? search_.graphs.top().stateScore(ctx_, last.state) : 0;
  // A score of 900 with a first free score of 500 and a gain of 150 costs 250. The sum is taken in
  // 64 bits and clamped only at the end, so it cannot overflow.
  return clampTo<Cost>(i64(word.score) - store_[position].firstFreeScore - gain);
}

/// Of the words on the same ink, the best few that are complete and differ are offered as alternatives.
bool Settler::settleWords(i32 position) {
  // Index and rank share one number: index 3 with rank 2 is 770, and shifting and masking give
  // both back. Ranks must stay below 256.
  constexpr u32 RankBits = 8, RankMask = 0xFF;
  StoredPosition& stored = store_[position];
  Array<SortKey<3>>& order = search_.wordOrder;
  order.clear();
  for (u32 index = 0; index < stored.inWordEnd; index++) {
    const SearchHypothesis& last = stored[index];
    const PathAlternatives words = filled(stored.words(index));
    for (u32 rank = 0; rank < words.size(); rank++) {
      if (words[rank].backPointer == PathAlternative::Unreached) continue;
      const i32 endKey = recognizer_.segmentEndKey(ctx_, position, last.hypothesis);
      const Cost cost = costOfWord(position, last, words[rank]);
      // Sorting by word, then end of ink, then cost brings the rivals for the same ink together,
      // cheapest first.
      if (!order.append(ctx_,
                        {{signedWord(last.wordKey), signedWord(endKey), signedWord(cost)}, index << RankBits | rank})) {
        return false;
      }
    }
  }
  if (!search_.wordSorter.reserve(ctx_, order.count())) return false;
  search_.wordSorter.sort(order);

  TextKey offered[MostAlternatives];
  u32 offeredCount = 0;
  for (u32 i = 0; i < order.count(); i++) {
    const auto [wordKey, endKey, cost] = order[i].words;
    if (i > 0 && (wordKey != order[i - 1].words[0] || endKey != order[i - 1].words[1])) offeredCount = 0;
    const u32 index = order[i].index >> RankBits;
    PathAlternative& word = stored.words(index)[order[i].index & RankMask];
    // With `wordCount` 2 and the sorted texts A, A, B, C in one group, the first A and B are
    // offered. The others still get records, as chains may run through them. `canEndWord` comes
    // last because it may have to search arcs.
    const bool isOffered = offeredCount < search_.shape().wordCount &&
                           std::find(offered, offered + offeredCount, word.text) == offered + offeredCount &&
                           canEndWord(position, index);
    if (isOffered) offered[offeredCount++] = word.text;
    // The sort key holds the cost as `signedWord` made it, and applying that again restores it.
    const BackPointer record = {.cost = i32(signedWord(i32(cost))), .endsAlternative = isOffered};
    if (!write(Chain::Words, position, index, word, record)) return false;
  }
  return true;
}

// The callback cannot leave the walk over the indices, so after a failure `written` makes it skip
// whatever is left.
bool Settler::settleTexts(i32 position) {
  StoredPosition& stored = store_[position];
  bool written = true;
  stored.forEachIndex([&](u32 index) {
    for (PathAlternative& text : filled(stored.texts(index))) {
      if (!written || text.backPointer == PathAlternative::Unreached) continue;
      const SearchHypothesis& made = stored[index];
      BackPointer record = {.cost = stored.costOfText(text.score), .wordBefore = NoBackPointer};
      record.endsWord = stored.isWordEnd(index);
      if (made.wordBefore != NoIndex) {
        // The word before belongs to the hypothesis, so each of its texts gets the same one, taken
        // from rank 0 there.
        record.wordBefore = store_[made.positionBefore].texts(made.wordBefore)[0].backPointer;
      }
      written = write(Chain::Texts, position, index, text, record);
    }
  });
  return written;
}

/// The recognizer's best labels there. Those that count as one share a record and add up their confidences.
bool Settler::writeCandidates(i32 position, u16 hypothesis) {
  const SearchLabels& labels = search_.labels;
  const i32 first = records_.count();
  for (u16 rank = 0; rank < search_.rules.labelCount; rank++) {
    const Label label = recognizer_.getRankedLabel(ctx_, position, hypothesis, rank);
    if (label == LabelNone) break;
    if (label == labels.gap() || label == labels.spaceGap) continue;
    const u8 confidence = confidenceIn(ctx_, recognizer_, position, hypothesis, label);
    // Only records from `first` on are compared, those of this hypothesis. If two labels of
    // confidence 120 and 90 fold to the same, the record keeps the better ranked label and gets
    // `confidenceByte(210)`.
    i32 same = first;
    while (same < records_.count() && labels.folded(records_[same].label) != labels.folded(label)) same++;
    if (same < records_.count()) {
      records_[same].confidence = confidenceByte(records_[same].confidence + confidence);
    } else if (!records_.append(ctx_, {.position = i16(position),
                                       .inkPosition = i16(position),
                                       .inkHypothesis = hypothesis,
                                       .label = label,
                                       .role = InkRole::Candidate,
                                       .confidence = confidence})) {
      return false;
    }
  }
  return true;
}

// Words and texts go first, as writing them fills `isUsed_`, which selects the candidates. On
// failure, records already written stay until the caller rolls back.
bool Settler::settle(i32 position) {
  if (!isUsed_.assign(ctx_, recognizer_.hypothesisCount(ctx_, position), keepsAllCandidates_) ||
      !records_.beginPosition(ctx_, first_) || !settleWords(position) || !settleTexts(position)) {
    return false;
  }
  // With a `labelCount` of 1 no candidates are written at all.
  for (u16 hypothesis = 0; search_.rules.labelCount > 1 && hypothesis < isUsed_.count(); hypothesis++) {
    if (isUsed_[hypothesis] && !writeCandidates(position, hypothesis)) return false;
  }
  return true;
}

}  // namespace

// Settles all positions up to `last` or none: after a failure the whole batch is undone and can be
// tried again. If `last` is settled already, there is nothing to do.
bool settlePositions(Context& ctx, Search& search, i32 last) {
  const i32 first = search.backPointers.settledCount();
  if (last < first) return true;
  // Cleared first so that an older failure does not count. Walking arcs returns no error to this
  // code, so the flag is checked again at the end, even if each position was written.
  search.graphs.paths.outOfMemory = false;
  Settler settler(ctx, search, last);
  settler.mark();
  i32 position = first;
  while (position <= last && settler.settle(position)) position++;
  if (position > last && !search.graphs.paths.outOfMemory) return true;
  unsettleFrom(search, first, last + 1);
  return false;
}

// `end` is not included. Marking had closed the older positions, so they are opened again; the
// other marks can stay, as the next `mark` sets them anew.
void unsettleFrom(Search& search, i32 batchStart, i32 end) {
  search.backPointers.rollBack(batchStart);
  for (i32 position = batchStart; position < end; position++) search.store[position].mayGoOn = true;
}

}  // namespace tavorine
