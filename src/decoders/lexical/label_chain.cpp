/*
 * Turns a chain of back pointers into the labels of a result, last label first, so that a higher
 * index lies earlier in the text. A first pass collects the records, drops silent ones and merges
 * blanks. A second pass decides what each label shows and where it is placed; it has to wait for
 * the first because both depend on neighbours on either side.
 */
#include "decoders/lexical/label_chain.h"

#include "families/recognition_pipeline.h"

namespace tavorine {

LabelChain::LabelChain(Context& ctx, Search& search, const RecognitionPipeline& pipeline)
    : ctx_(ctx),
      search_(search),
      isRaw_(pipeline.wantsRawResults()),
      showsLineBreaks_((pipeline.flags & RecognitionPipeline::LineBreaksOn) != 0) {}

bool LabelChain::read(i32 last) {
  BackPointers& records = search_.backPointers;
  labels_.clear();
  i32 wordBefore = NoBackPointer;
  BackPointer atPosition = {.position = -1};
  for (i32 index = last; index >= 0; index = records[index].previous) {
    if (records[index].endsWord) {
      // A word end may name another word end before it than the one its own steps lead back to,
      // and the path then jumps there. If word end 40 names 25 and its steps reach word end 27,
      // reading goes on from 25.
      if (wordBefore >= 0) index = wordBefore;
      wordBefore = records[index].wordBefore;
    }
    BackPointer record = records[index];
    // The first record met at a position is the last one of the path there, and its cost goes to
    // the others at that position. A word end of cost 120 after a letter of cost 110 gives both
    // 120. Only the copies change.
    if (record.position != atPosition.position) atPosition = record;
    record.cost = atPosition.cost;
    if (!add(record, index)) return false;
  }
  bool hasInkAfter = false;
  for (u32 i = 0; i < count(); i++) {
    labels_[i].shown = shownLabel(i);
    if (labels_[i].shown != LabelSilent) labels_[i].place = placeOf(i, hasInkAfter);
  }
  return true;
}

/// Blanks in a row become one.
bool LabelChain::add(BackPointer record, i32 index) {
  if (record.hasLabel()) {
    // Where the recognizer has no end-of-text label, endOfText is LabelNone, and records with
    // LabelNone must not be dropped for matching it.
    if (record.label == LabelSilent || (record.label == search_.labels.endOfText && record.label != LabelNone)) {
      return true;
    }
    if (record.label == LabelBreakF0006 || record.label == LabelBreakF0007) record.label = LabelLineBreak;
    if (TextKey::isBlank(record.label) && count() > 0 && TextKey::isBlank(labels_.last().record.label)) {
      // Reading runs backwards, so the last entry is the blank that follows in the text. The entry
      // takes the stronger label, and the earlier record only if that alone has ink.
      BackPointer& next = labels_.last().record;
      const Label blank = TextKey::strongerBlank(record.label, next.label);
      if (record.hasInk() && !next.hasInk()) next = record;
      next.label = blank;
      return true;
    }
  }
  return labels_.append(ctx_, {.record = record, .index = index});
}

bool LabelChain::isSeparator(const ChainLabel& each) const {
  const Label label = each.record.label;
  if (label >= LabelPrivate8 && label <= LabelPrivate0) return search_.rules.isSegmentModel;
  return label == LabelJoinedLineBreak || label == LabelSoftBreak || (label >= LabelLineBreak && label <= LabelSpace);
}

const ChainLabel* LabelChain::textBefore(u32 i) const {
  while (++i < count()) {
    if (!isSeparator(labels_[i]) && labels_[i].record.role != InkRole::Between) return &labels_[i];
  }
  return nullptr;
}

const ChainLabel* LabelChain::stepBefore(u32 i) const {
  const i16 position = labels_[i].record.position;
  while (++i < count()) {
    // Labels at the same position are passed over, not just the next entry.
    if (labels_[i].record.position < position) return &labels_[i];
  }
  return nullptr;
}

/// LabelSilent: it is not shown.
Label LabelChain::shownLabel(u32 i) const {
  const ChainLabel& each = labels_[i];
  Label label = each.record.label;
  if (!each.record.hasLabel()) return label;
  if (label == LabelNone)
    return isRaw_ && search_.labels.writtenGap != LabelNone ? search_.labels.writtenGap : LabelSilent;
  // The highest index is the start of the text, where a separator parts nothing.
  if (isSeparator(each) && i + 1 == count()) return LabelSilent;
  if (label == LabelJoinedLineBreak && !showsLineBreaks_) return LabelSilent;
  if (label == LabelJoinedLineBreak || label == LabelSoftBreak || label == LabelLineBreak) {
    label = showsLineBreaks_ ? LabelLineBreak : LabelSpace;
  }
  // Tested after the conversion above, so that a soft break turned into a space is also hidden at
  // the end of the text.
  if (TextKey::isBlank(label) && (i == 0 || !textBefore(i))) return LabelSilent;
  return search_.labels.withoutLoneQuotes(label);
}

i32 LabelChain::startKey(const ChainLabel& each) const {
  return search_.recognizer->segmentStartKey(ctx_, each.record.inkPosition, each.record.inkHypothesis);
}

i32 LabelChain::endKey(const ChainLabel& each) const {
  return search_.recognizer->segmentEndKey(ctx_, each.record.inkPosition, each.record.inkHypothesis);
}

/// A label without ink is placed before the next ink of its word, or else after the last.
PackedLabelKey LabelChain::placeOf(u32 i, bool& hasInkAfter) const {
  const ChainLabel& own = labels_[i];
  const BackPointer& record = own.record;
  const auto between = [&](const ChainLabel& before) {
    // At the end of the text nothing follows, so the gap has no width. If the text before ends at
    // key 6 and the next label starts at 9, the distance is -3 from 9; with no next label it is 0
    // from 6.
    const i32 start = i > 0 ? startKey(labels_[i - 1]) : endKey(before);
    return PackedLabelKey::ofDistance(start, endKey(before) - start);
  };
  const auto beside = [&](const ChainLabel& ink, bool isBefore) {
    return PackedLabelKey::ofDistance(endKey(ink), startKey(ink) - endKey(ink), isBefore);
  };

  const ChainLabel* before = textBefore(i);
  if (record.hasInk()) {
    const SearchLabels& labels = search_.labels;
    // Becomes false only if there is text before, which makes the use of `before` below valid. Ink
    // whose best label is a gap then counts as empty space, and labels earlier in the text no
    // longer lean on it.
    hasInkAfter =
        labels.lineBreakGap == LabelNone || !before ||
        !labels.isInkGap(search_.recognizer->getRankedLabel(ctx_, record.inkPosition, record.inkHypothesis, 0));
    return hasInkAfter ? PackedLabelKey::ofHypothesis(record.inkPosition, record.inkHypothesis) : between(*before);
  }
  if (!before) return beside(own, record.role != InkRole::After);
  if (TextKey::isBlank(own.shown) && record.role != InkRole::Missing) return between(*before);
  if (record.role == InkRole::After) return beside(i > 0 ? *before : own, false);
  return hasInkAfter ? beside(own, true) : beside(*before, false);
}

}  // namespace tavorine
