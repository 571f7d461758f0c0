// Turns one step of a path into back pointers. Mostly that is one label on one segment. But a step may write separators
// before its label, or no label at all; and where the graphs skip letters and the recognizer skips ink, labels and
// pieces of ink must be dealt out to each other:
//
//   labels   (space)   t         h                   e
//   ink                x                   (scrawl)  e
//   roles    Between   Replaced  Missing   LeftOut   Read
#include "decoders/decoding.h"
#include "decoders/lexical/search.h"
#include "results/store/packed_label_key.h"

namespace tavorine {

namespace {

/// Of a SegmentEntry.
constexpr u8 IsLeftOut = 1, IsStruckOut = 2, IsRetraced = 4;

// Turns one step into a chain of records: `addLabels` and `findSegments` fill the two lists,
// `dealSegments` pairs them, and `write` links the records and leaves the last one's number in the
// step. The lists are buffers of the search, shared by successive writers, so only one may be at
// work at a time. `last_` is a reference and must outlive the writer.
class StepWriter {
 public:
  StepWriter(Context& ctx, Search& search, const SearchHypothesis& made, PathAlternative& step, const BackPointer& last)
      : ctx_(ctx),
        search_(search),
        labels_(search.stepLabels),
        segments_(search.stepSegments),
        made_(made),
        step_(step),
        last_(last) {}

  bool write();

 private:
  bool endsWord() const { return step_.span < 0; }
  bool addLabels(const LabelPathNode*);
  bool findSegments();
  bool dealSegments();
  void describeLastLabel(BackPointer&);

  Context& ctx_;
  Search& search_;
  Array<StepLabel>& labels_;
  Array<SegmentEntry>& segments_;
  const SearchHypothesis& made_;
  PathAlternative& step_;
  const BackPointer& last_;
};

// The path is linked from its last label to its first, so the parent is added before the label
// itself to get reading order. Blanks that would open the whole text are dropped: nothing has been
// added yet and the step is a root.
bool StepWriter::addLabels(const LabelPathNode* path) {
  if (!path) return true;
  if (!addLabels(path->parent)) return false;
  const Label label = path->label;
  if (step_.isRoot() && labels_.empty() && TextKey::isBlank(label)) return true;
  // Where gaps have labels, separators are read like letters.
  const bool isRead = label < LabelPrivate8 || (search_.labels.spaceGap != LabelNone && label != LabelWordBreak &&
                                                label >= LabelLineBreak && label <= LabelNoBreakSpace);
  return labels_.append(ctx_, {label, endsWord() ? InkRole::After : isRead ? InkRole::Read : InkRole::Between, 0});
}

// Leaves at least one segment, which `dealSegments` and `write` rely on. If the recognizer reports
// 27 pieces and there is room for 20, the list grows and it is asked again. Without an answer, the
// hypothesis stands for its own ink.
bool StepWriter::findSegments() {
  constexpr u32 UsualCount = 20;
  CharacterRecognizer& recognizer = *search_.recognizer;
  if (!segments_.reserve(ctx_, UsualCount)) return false;
  u32 count = 0;
  if (!endsWord() && recognizer.has(&CharacterRecognizer::Methods::getCandidateModelData)) {
    const auto ask = [&] {
      return recognizer.getCandidateModelData(ctx_, last_.position, made_.hypothesis, step_.skipCount, segments_.data(),
                                              segments_.capacity());
    };
    count = ask();
    if (count > segments_.capacity()) {
      if (!segments_.reserve(ctx_, count)) return false;
      count = std::min(ask(), segments_.capacity());
    }
  }
  segments_.resizeForOverwriteReserved(count);
  if (count == 0)
    segments_.appendReserved({.key = PackedLabelKey::ofHypothesis(last_.position, made_.hypothesis).bits()});
  return true;
}

/// The last piece of ink belongs to the last label that can be read.
bool StepWriter::dealSegments() {
  // Three readable labels on two pieces, none left out: the first is Replaced on piece 0, the
  // second Missing, the third Read on piece 1. One label on three pieces reads the last, and the
  // first two go before it as ink without a label.
  const u32 lastSegment = segments_.count() - 1;
  auto toRead = std::ranges::count(labels_, InkRole::Read, &StepLabel::role);
  u32 segment = 0;
  for (u32 i = 0; i < labels_.count(); i++) {
    const bool isRead = labels_[i].role == InkRole::Read, isLast = isRead && --toRead == 0;
    for (; isRead && segment < lastSegment && (isLast || (segments_[segment].flags & IsLeftOut)); segment++) {
      const InkRole role = segments_[segment].flags & IsStruckOut ? InkRole::StruckOut : InkRole::LeftOut;
      // Inserting moves the current label up by one, and `i++` follows it, so `labels_[i]` is the
      // same label after the loop.
      if (!labels_.insert(ctx_, i++, {0, role, segment})) return false;
    }
    labels_[i].segment = segment;
    if (!isRead || isLast) continue;
    labels_[i].role = segment < lastSegment ? InkRole::Replaced : InkRole::Missing;
    if (segment < lastSegment) segment++;
  }
  return true;
}

// Describes only the record that stands for the step's own segment.
void StepWriter::describeLastLabel(BackPointer& record) {
  const SearchLabels& labels = search_.labels;
  const bool readsLabel = made_.labelPosition == last_.position;
  const bool isGap = !readsLabel && made_.state.has(LabelAccepted);
  record.confidence =
      confidenceIn(ctx_, *search_.recognizer, last_.position, made_.hypothesis, isGap ? labels.gap() : step_.label);
  // The slot must be applied first, as the class is judged below by the label that results.
  if (readsLabel && record.label == step_.label) record.label = labels.inSlot(record.label, made_.slot);
  record.isOtherClass =
      labels.isLoneQuote(record.label) || (!isGap && !labels.needsLetterBefore(record.label) &&
                                           record.label < LabelPrivate8 && labels.slotOf(record.label) != made_.slot);
}

bool StepWriter::write() {
  labels_.clear();
  if (!addLabels(step_.written) || !findSegments()) return false;
  if (labels_.empty()) {
    // Its children need something to point at.
    const bool isGap = !endsWord() && !step_.written;
    if (!labels_.append(ctx_, isGap ? StepLabel{LabelNone, InkRole::Read} : StepLabel{LabelSilent, InkRole::After})) {
      return false;
    }
  }
  // A single label on a single piece already has segment 0 and its role, so there is nothing to
  // deal out.
  if ((labels_.count() > 1 || segments_.count() > 1) && !dealSegments()) return false;

  BackPointers& records = search_.backPointers;
  i32 previous = last_.previous;
  for (const StepLabel& each : labels_) {
    const bool isLast = &each == &labels_.last();
    const SegmentEntry& segment = segments_[each.segment];
    const PackedLabelKey ink = PackedLabelKey::ofBits(segment.key);
    // Only the last record takes over all that the caller filled in, such as the ends of words and
    // alternatives, so that these are marked once per step.
    BackPointer record = isLast ? last_ : BackPointer{.cost = last_.cost, .position = last_.position};
    record.previous = previous;
    record.inkPosition = i16(ink.position());
    record.inkHypothesis = ink.hypothesis();
    record.label = each.label;
    record.role = each.role;
    record.confidence = 255;
    record.group = u8(made_.group());
    // Where labels share a segment, as a Missing one does with the label read after it, only the
    // last of them carries the mark.
    record.isRetraced = (segment.flags & IsRetraced) && (isLast || (&each + 1)->segment != each.segment);
    if (isLast && !endsWord()) describeLastLabel(record);
    // The number that the new record will have, so it must be taken before appending.
    previous = records.count();
    if (!records.append(ctx_, record)) return false;
  }
  // Set only when all records are written. From here on the mark is gone, and children find their
  // `previous` here.
  step_.backPointer = previous;
  return true;
}

}  // namespace

bool writeStep(Context& ctx, Search& search, const SearchHypothesis& made, PathAlternative& step, BackPointer record) {
  return StepWriter(ctx, search, made, step, record).write();
}

}  // namespace tavorine
