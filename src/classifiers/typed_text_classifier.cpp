/*
 * Splits typed UTF-8 text into grapheme clusters, turns each into a segment or a separator, and
 * answers a decoder's steps from the two lists. `addTypedText` gathers each run of separators in
 * `end_`; the next segment takes the run over as its `before`, so what remains in `end_` stands
 * after the text. `prepareRecognition` must follow, since it fills `letters_`, without which no
 * label fits a segment. `classifyInk` then computes nothing: it only raises `positionCount_`, step
 * by step. The step methods answer by charging a cost or by refusing the path.
 */
#include "classifiers/typed_text_classifier.h"

#include <algorithm>

#include "classifiers/common/common_answers.h"
#include "classifiers/common/step_costs.h"
#include "core/labels/text_services.h"
#include "tavorine/ink_input.h"
#include "tavorine/properties.h"

namespace tavorine {

namespace {

constexpr i32 UsualStepSize = 20;

/// Less than to read on over a separator, or the text would lose it.
constexpr Cost WeakBreak = CostCap / 2;

/// Join: the character is none.
StepKind separatorOf(std::string_view character) {
  // A carriage return with its line feed is one grapheme cluster, so the pair arrives here whole
  // and counts as one break. Tabs and a lone carriage return are no separators; they go on to the
  // label lookup like letters.
  if (character == "\n" || character == "\r\n") return StepKind::LineBreak;
  if (character == " ") return StepKind::Space;
  return character == "\u00A0" ? StepKind::NoBreakSpace : StepKind::Join;
}

}  // namespace

// ---- input ----

void TypedTextClassifier::forgetText(Context& ctx, i32 keep) {
  if (pipeline && pipeline->consumer) pipeline->consumer->reset(ctx, keep);
  segments_.clear();
  separators_.clear();
  // With `keep` the arrays hold on to their storage for the next text; without it the memory goes
  // back to the host.
  if (!keep) {
    segments_.release();
    separators_.release();
    letters_.release();
  }
  end_ = {};
  lineBreakCount_ = positionCount_ = 0;
}

bool TypedTextClassifier::resetClassifierInput(Context& ctx, i32 keep) {
  forgetText(ctx, keep);
  allowed_.forget();
  // A result that is still held, of this recognizer or another with the same resource, needs the labels.
  if (!punctuation_ || punctuation_->uses > 1) return true;
  // Both labels refer to the alphabet that is reset next, so they must not outlive it.
  apostrophe_ = quote_ = LabelNone;
  return punctuation_->reinitialisePunctuation(ctx);
}

bool TypedTextClassifier::addTypedText(Context& ctx, const void* text, u32 length) {
  if (!ctx.isReadable(text, length)) return ctx.fail(ErrorBadBuffer, text);
  if (!resource_ && !makeOwnResource(ctx)) return false;
  if (!resource_->labelSet) return ctx.fail(ErrorNotReady, resource_);
  const TextRef typed = utf8Text(ctx, {static_cast<const char*>(text), length});
  TextCursor cursor;
  if (!statics<HostTextIterator>(ctx).startCursor(ctx, &typed, &cursor)) return false;

  // The number follows the last segment's piece, so a piece of separators alone uses none up:
  // after "ab" (piece 0) and " ", a following "c" is still piece 1.
  const u32 oldCount = segments_.count(), piece = segments_.empty() ? 0 : segments_.last().piece + 1;
  // `addCharacter` hands `end_` to the new segment and empties it, so shortening the arrays alone
  // would not bring the old run back after a failure.
  const Break oldEnd = end_;
  const u32 oldSeparatorCount = separators_.count();
  for (u32 ordinal = 1; advanceGraphemeCluster(ctx, cursor) != 0; ordinal++) {
    if (addCharacter(ctx, cursor, piece, ordinal)) continue;
    segments_.truncate(oldCount);
    separators_.truncate(oldSeparatorCount);
    end_ = oldEnd;
    return false;
  }
  return true;
}

bool TypedTextClassifier::addCharacter(Context& ctx, const TextCursor& character, u32 piece, u32 ordinal) {
  const char* text = reinterpret_cast<const char*>(character.text.bytes);
  const StepKind separator = separatorOf({text + character.clusterStart, text + character.position});
  if (separator != StepKind::Join) return addSeparator(ctx, separator);
  // Checked before the label lookup, so that a character beyond the limit does not add a symbol to
  // the alphabet first. Separators do not count towards the limit.
  if (segments_.count() == MostPositions) return ctx.fail(ErrorCountLimitExceeded, this);
  const Label label = labelOrNew(ctx, character);
  // With a punctuation resource a missing label means that the symbol could not be added, which
  // fails the whole piece. With other resources "aéb" becomes "a", a space and "b" if é is
  // lacking, or keeps a segment with `LabelNone`, which `isReadAs` refuses for every label.
  if (label == LabelNone && punctuation_) return false;
  if (label == LabelNone && !readsAllOrNothing_) return addSeparator(ctx, StepKind::Space);
  if (!segments_.append(ctx, {label, piece, ordinal, end_})) return false;
  end_ = {};
  return true;
}

bool TypedTextClassifier::addSeparator(Context& ctx, StepKind kind) {
  const Label label = kind == StepKind::LineBreak ? LabelLineBreak
                      : kind == StepKind::Space   ? LabelSpace
                                                  : LabelNoBreakSpace;
  if (!separators_.append(ctx, label)) return false;
  // The first separator of a run sets the kind outright and notes its own index. The rest of the
  // run follows it directly in `separators_`, because a segment in between would have emptied
  // `end_`.
  if (end_.length == 0) end_ = {kind, separators_.count() - 1, 0};
  // Relies on the stronger separator having the smaller `StepKind` value. A space and then a line
  // break give one run of length 2 that counts as a line break.
  end_.kind = std::min(end_.kind, kind);
  end_.length++;
  return true;
}

/// Only a punctuation resource takes new symbols.
Label TypedTextClassifier::labelOrNew(Context& ctx, const TextCursor& symbol) {
  const Label known = resource_->labelSet->labelOfText(ctx, symbol);
  if (known != LabelNone || !punctuation_) return known;
  // The model belongs to the alphabet as it was, so it goes before the symbol is added;
  // `getClassifierResource` has it built again when it is next needed.
  punctuation_->clearPunctuationModel(ctx);
  return punctuation_->labelSet->addSymbol(ctx, symbol);
}

bool TypedTextClassifier::learnSymbols(Context& ctx, const HostAlphabet& symbols) {
  if (!punctuation_) return true;
  const u32 count = symbols.labelCount(ctx);
  for (u32 label = 0; label < count; label++) {
    OwnedText text(ctx);
    if (!symbols.textOfLabel(ctx, Label(label), text)) return false;
    // The whole text of a label is taken as one symbol, even when it has several characters.
    // Labels without text are passed over, and symbols already known change nothing.
    if (text.length == 0 || labelOrNew(ctx, wholeTextCursor(utf8Text(ctx, text))) != LabelNone) continue;
    // The text has its own symbols already, so a full alphabet is good enough.
    return punctuation_->labelSet->labelCount(ctx) == MaximumLabelCount;
  }
  return true;
}

// ---- resource and label filter ----

bool TypedTextClassifier::makeOwnResource(Context& ctx) {
  Owned<PunctuationResource> made = create<PunctuationResource>(ctx);
  if (!made) return false;
  own_ = Used(ctx, made.give());
  resource_ = punctuation_ = own_.get();
  return true;
}

bool TypedTextClassifier::attachClassifierResource(Context& ctx, ClassifierResource* resource) {
  // Attaching the resource that is already in place keeps the text; any other one drops it, since
  // the segments hold labels of the old alphabet.
  if (resource == resource_) return true;
  forgetText(ctx, 1);
  allowed_.forget();
  resource_ = resource;
  punctuation_ =
      ctx.isInstanceOf(resource, PunctuationResource::typeId) ? static_cast<PunctuationResource*>(resource) : nullptr;
  // Only after `resource_` and `punctuation_` point elsewhere, as both may have pointed to the
  // resource that is let go here.
  own_.reset();
  const HostAlphabet* alphabet = resource ? resource->labelSet.get() : nullptr;
  apostrophe_ = alphabet ? labelOfUtf8(ctx, *alphabet, "'") : LabelNone;
  quote_ = alphabet ? labelOfUtf8(ctx, *alphabet, "\"") : LabelNone;
  return true;
}

ClassifierResource* TypedTextClassifier::getClassifierResource(Context& ctx) {
  return !punctuation_ || punctuation_->buildPunctuationModel(ctx) ? resource_ : nullptr;
}

const ClassModel* TypedTextClassifier::getLabelClasses(Context& ctx) {
  ClassifierResource* resource = getClassifierResource(ctx);
  return resource ? resource->getEmbeddedModel(ctx) : nullptr;
}

bool TypedTextClassifier::isLabelAllowed(Context& ctx, Label label) {
  return resource_ && resource_->labelSet &&
         allowed_.isLabelAllowed(ctx, *resource_->labelSet, label, apostrophe_, quote_);
}

// ---- steps ----

void TypedTextClassifier::configureStepping(Context&) {
  const i32 setting = pipeline->steppingSetting[StepSettleLag];
  pipeline->segmentSpan = 1;
  // A lag of 0 means no steps, and a negative setting asks for the usual size.
  pipeline->settleLag = flags_ & NoStepping ? 0 : setting < 0 ? UsualStepSize : setting;
  pipeline->wordSpan = 0;
}

i32 TypedTextClassifier::getProgressScale(Context&) {
  return stepsFor(segmentCount(), stepSize());
}

i32 TypedTextClassifier::getProgress(Context&) {
  return stepsFor(positionCount_, stepSize());
}

/// 0: everything at once.
i32 TypedTextClassifier::stepSize() const {
  return (flags_ & NoStepping) || !pipeline ? 0 : std::max(pipeline->settleLag, 0);
}

bool TypedTextClassifier::prepareRecognition(Context& ctx) {
  if (!resource_ || !resource_->labelSet) return ctx.fail(ErrorNotReady, this);
  // Counts single line breaks, not runs: two in a row between "a" and "b" give 2.
  lineBreakCount_ = i32(std::ranges::count(separators_, LabelLineBreak));
  const ClassifierResource* resource = getClassifierResource(ctx);
  return resource && learnLetters(ctx, *resource->labelSet) && allowed_.update(ctx, *resource->labelSet);
}

bool TypedTextClassifier::learnLetters(Context& ctx, const HostAlphabet& alphabet) {
  const u32 count = alphabet.labelCount(ctx);
  // Three virtual labels follow the real ones: with 100 labels, entry 100 is the gap, 101 the
  // apostrophe and 102 the quote.
  if (!letters_.resizeForOverwrite(ctx, count + 3)) return false;
  for (u32 label = 0; label < count; label++) {
    Label forms[4];
    if (!alphabet.ligatureParts(ctx, Label(label), forms)) return false;
    letters_[label] = forms[0];
  }
  letters_[count] = LabelNone;  // the gap label
  letters_[count + 1] = apostrophe_;
  letters_[count + 2] = quote_;
  return true;
}

bool TypedTextClassifier::classifyInk(Context&, i32 limit, i32, u8* done) {
  const i32 count = segmentCount(), size = stepSize();
  // Compares with what is left instead of adding first, so a huge step size cannot overflow. With
  // 45 segments and a size of 20, the calls reach 20, 40 and 45.
  i32 reached = size == 0 || size > count - positionCount_ ? count : positionCount_ + size;
  if (limit != -1) reached = std::min(reached, limit);
  // Never moves back: with 40 positions open, a limit of 30 leaves them at 40.
  positionCount_ = std::max(reached, positionCount_);
  *done = positionCount_ == count;
  return true;
}

// ---- what lies between two segments ----

const TypedTextClassifier::Break& TypedTextClassifier::breakBefore(i32 position) const {
  // While there are segments, positions below 0 share the break before the first one, and those
  // from the count on share `end_`.
  return position < segmentCount() ? segments_[u32(std::max(position, 0))].before : end_;
}

/// Whether the separators before a position make a break of this kind; a stronger one will do. Where the text begins
/// and ends it meets other input, and any separator parts it from that.
bool TypedTextClassifier::isParted(i32 position, StepKind kind) const {
  if (segments_.empty()) return true;
  const Break& found = breakBefore(position);
  const bool isOutermost = position <= 0 || position >= segmentCount();
  // A no-break space between two letters does not satisfy a step that asks for a space, but a line
  // break does. At either end of the text the no-break space is enough.
  return found.length > 0 && (isOutermost || found.kind <= kind);
}

/// Where a word begins. Separators of a weaker kind do not quite part words, but better than none.
bool TypedTextClassifier::addBoundaryCost(Context&, PathStep* step) {
  if (!hasWordCategories(*step)) return refuseStep(*step);
  if (isParted(step->position, step->kind)) return chargeStep(*step, 0);
  const Cost cost = unpartedWordCost(step->row, step->column);
  // For a space step, a no-break space caps the cost at `WeakBreak`, while letters with nothing
  // between them pay the full cost of an unparted word.
  return chargeStep(*step, breakBefore(step->position).length > 0 ? std::min(cost, WeakBreak) : cost);
}

/// Within a word. One that goes on over a separator is possible, but two words are the better reading.
bool TypedTextClassifier::checkBoundary(Context&, PathStep* step) {
  const bool joins = step->kind == StepKind::Join;
  // One comparison covers both cases: a join is refused where the text is parted, and any other
  // kind where it is not.
  if (isParted(step->position, step->kind) == joins) return refuseStep(*step);
  // `CostCap` is twice `WeakBreak`, so breaking the word at a weak separator beats reading on over
  // it.
  return chargeStep(*step, joins && breakBefore(step->position).length > 0 ? CostCap : 0);
}

i32 TypedTextClassifier::writeSegmentLabels(Context&, Label* labels, i32 end, i32, u16, Label, i32 position, u16, Label,
                                            MarkerKind) {
  const Break& found = breakBefore(position);
  const u32 count = std::min(found.length, u32(std::max(end, 0)));
  // Fills the buffer from the back but keeps the typed order: with `end` 5 and a run of 2, entries
  // 3 and 4 are written and 3 is returned. If room is short, the first separators of the run are
  // the ones kept.
  std::ranges::copy(separators_.all().subspan(found.first, count), labels + end - count);
  return end - i32(count);
}

// ---- segments ----

/// Labels that show the same letter in one of its joining forms fit as well.
bool TypedTextClassifier::isReadAs(i32 position, Label label) const {
  if (position < 0 || position >= segmentCount() || label >= letters_.count()) return false;
  const Label typed = segments_[u32(position)].label;
  // The test for `LabelNone` must come first: the gap label's entry in `letters_` is `LabelNone`
  // too and would otherwise match a character that the alphabet lacks.
  return typed != LabelNone && (label == typed || letters_[label] == typed);
}

bool TypedTextClassifier::checkSegmentLabel(Context& ctx, PathStep* step) {
  const bool fits = isReadAs(step->position, step->label) && isLabelAllowed(ctx, step->label);
  return fits ? chargeStep(*step, 0) : refuseStep(*step);
}

Label TypedTextClassifier::getRankedLabel(Context&, i32 position, i32, u32 rank) {
  return rank == 0 && position >= 0 && position < segmentCount() ? segments_[u32(position)].label : LabelNone;
}

void TypedTextClassifier::getInputRange(Context&, i32 firstKey, i32 lastKey, u8, CallerItemBuffer* out) {
  const auto placeOf = [this](i32 position) -> SourcePosition {
    // Bounded by `positionCount_`, not by the segment count, so segments that `classifyInk` has
    // not reached yet give an empty place.
    if (position < 0 || position >= positionCount_) return {};
    const Segment& segment = segments_[u32(position)];
    return {0, clampTo<u16>(segment.piece), clampTo<u16>(segment.ordinal)};
  };
  writeInputRange(firstKey, lastKey, *out, placeOf, placeOf);
}

// ---- tables ----

constinit const CharacterRecognizer::Methods TypedTextClassifier::table = [] {
  Methods methods = classifierMethods<TypedTextClassifier>();
  methods.positionGroupAt = slot<&TypedTextClassifier::positionGroupAt>;
  return methods;
}();

namespace {

/// Guides mean nothing to typed text, and strokes are refused.
template <class Coordinate>
constexpr InkInput<Coordinate> textInput = [] {
  using C = Coordinate;
  InkInput<C> table{};
  table.resetInput = slot<&TypedTextClassifier::resetClassifierInput>;
  table.addTypedText = slot<&TypedTextClassifier::addTypedText>;
  // Both guide setters report success and store nothing, so a caller that sets a guide before it
  // adds text can go on.
  table.setGuideByGap = [](Context&, Object*, C, C, C, C) { return 1; };
  table.setGuideByKind = [](Context&, Object*, u32, C, C, C) { return 1; };
  return table;
}();

}  // namespace

// The layouts differ only in their coordinate type, which typed text never uses, so all entries
// lead to the same two input methods.
constinit const InterfaceEntry TypedTextClassifier::interfaces[] = {
    {InkInputFull, &textInput<f32>},    {InkInputFullToo, &textInput<f32>}, {InkInputFullThree, &textInput<f32>},
    {InkInputFullI32, &textInput<i32>}, {InkInputFullI16, &textInput<i16>}, {},
};

}  // namespace tavorine
