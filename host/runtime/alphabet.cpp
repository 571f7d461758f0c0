/*
 * Keeps an alphabet: a list of distinct texts in which a text's position is its label, the labels
 * with a special part, and the relations between the texts. Loading and copying add the texts in
 * their old order, which keeps the labels the same. Relations are worked out when first asked for,
 * kept in the contents and dropped as soon as a text is added. GrowableAlphabet and
 * CompactAlphabet share all this but differ in addSymbol, and callers reach either one through the
 * method tables at the end.
 */
#include "host/runtime/alphabet.h"

#include <algorithm>
#include <new>

#include "host/runtime/memory.h"
#include "host/runtime/text.h"

namespace tavorine::runtime {

// The classes may add no fields to the public struct; whatever else they need hangs from `state`.
static_assert(sizeof(GrowableAlphabet) == sizeof(HostAlphabet) && sizeof(CompactAlphabet) == sizeof(HostAlphabet));

namespace {

// The results of find are cast straight to Label, which works only while both values for "not
// there" agree.
static_assert(Label(TextTable::Unknown) == LabelNone, "an unknown text has no label");
constexpr Label EmptyRange[2] = {LabelNone, 0};

// A range names its first and last label, both included, and is empty when the first is greater.
// With first ≤ last the end alone needs a check: {3, 7} fits 8 labels but not 7.
bool isWithin(const Label (&range)[2], u32 count) {
  return range[0] > range[1] || range[1] < count;
}

}  // namespace

// ---- life ----

Alphabet::Alphabet() {
  state = nullptr;
}

bool Alphabet::init(Context&) {
  state = new (std::nothrow) Contents;
  if (!state) return false;
  // This has to follow the allocation, because clear assigns to the contents.
  clear();
  return true;
}

bool Alphabet::init(Context& ctx, const HostAlphabet* source, u32) {
  if (!source) return ctx.fail(ErrorBadInitArguments);
  if (!init(ctx)) return false;
  const TextTable& theirs = static_cast<const Alphabet*>(source)->texts();
  for (u32 label = 0; label < theirs.count(); label++) {
    // The texts are copied one by one, in order, into this alphabet's own table. The relations are
    // not copied; they are worked out again when needed.
    if (!contents().texts.add(ctx, theirs[label])) return false;
  }
  // The assignment below brings over the special labels, ranges and marker, but also the source's
  // method table and state. Without putting these two back, both alphabets would share one set of
  // contents, and a compact copy would act like its growable source.
  const ObjectMethods* const ownTable = methodTable;
  void* const ownState = state;
  HostAlphabet::operator=(*source);
  methodTable = ownTable;
  state = ownState;
  return true;
}

void Alphabet::clear() {
  reservedLabel1 = dashClass = roundClass = reservedLabel2 = LabelNone;
  lineBreakLabel = spaceLabel = markLabel = LabelNone;
  std::ranges::copy(EmptyRange, labelRangeA);
  std::ranges::copy(EmptyRange, labelRangeB);
  marker = 0;
  contents() = {};
}

// ---- texts ----

Label Alphabet::add(Context& ctx, std::string_view text) {
  const u32 label = texts().count();
  // Labels count from 0, so the highest one is MaximumLabelCount - 1.
  if (label == MaximumLabelCount) return ctx.fail(ErrorCapacityExhausted, label);
  if (!contents().texts.add(ctx, text)) return LabelNone;
  // The old relations do not know the new text. Pointers and spans taken from them end here.
  contents().relations.reset();
  return Label(label);
}

Label Alphabet::labelOfText(Context& ctx, const TextCursor* cursor) const {
  return orOutOfMemory(
      [&] {
        // The text may be a view into `converted`, which must therefore live until the search is
        // done.
        std::string converted;
        const auto text = textOf(ctx, *cursor, converted);
        return text ? Label(texts().find(*text)) : LabelNone;
      },
      LabelNone);
}

Label GrowableAlphabet::addSymbol(Context& ctx, const TextCursor* cursor) {
  return orOutOfMemory(
      [&]() -> Label {
        std::string converted;
        const auto text = textOf(ctx, *cursor, converted);
        if (!text || text->empty() || text->size() >= NoStoredText) return ctx.fail(ErrorInvalidArgument, cursor);
        const u32 known = texts().find(*text);
        // A known text gives back its label and adds nothing, so each text has one label and may
        // be added repeatedly.
        if (known != TextTable::Unknown) return Label(known);
        const Label label = add(ctx, *text);
        // A special label that is already set stays. If add failed, `label` is LabelNone and these
        // assignments change nothing.
        if (*text == "\n" && lineBreakLabel == LabelNone) lineBreakLabel = label;
        if (*text == " " && spaceLabel == LabelNone) spaceLabel = label;
        if (*text == "\u00A0" && markLabel == LabelNone) markLabel = label;
        return label;
      },
      LabelNone);
}

// A compact alphabet takes no new texts: a known one gives its label, an unknown one is an error.
Label CompactAlphabet::addSymbol(Context& ctx, const TextCursor* text) {
  const Label label = labelOfText(ctx, text);
  return label != LabelNone ? label : Label(ctx.fail(ErrorInvalidOperation, this));
}

bool Alphabet::textOfLabel(Context& ctx, Label label, TextBuffer* out) const {
  if (label >= texts().count()) return ctx.fail(ErrorIndexOutOfRange, label);
  return appendBytes(ctx, *out, texts()[label]);
}

// ---- relations ----

const LabelRelations* Alphabet::relations(Context& ctx) const {
  std::optional<LabelRelations>& relations = contents().relations;
  // When relating fails, the half-made relations are dropped, so they are never handed out and the
  // next question tries again.
  if (!relations && !relations.emplace().relate(ctx, texts())) relations.reset();
  return relations ? &*relations : nullptr;
}

// Null stands for a label that is not visible as well as for relations that could not be made. The
// callers then give their plain answer, such as false.
const LabelRelations::Relatives* Alphabet::relativesOf(Context& ctx, Label label) const {
  const LabelRelations* all = isVisible(label) ? relations(ctx) : nullptr;
  return all ? &all->ofLabel[label] : nullptr;
}

bool Alphabet::mayTakeUnlabelledInk(Context& ctx, Label label) const {
  const auto* relatives = reservedLabel2 == LabelNone ? nullptr : relativesOf(ctx, label);
  return relatives && !relatives->hasPositionalForms();
}

bool Alphabet::labelTest(Context& ctx, Label label) const {
  const auto* relatives = relativesOf(ctx, label);
  return relatives && relatives->isCased;
}

bool Alphabet::anyCaseVariants(Context& ctx) const {
  const LabelRelations* all = relations(ctx);
  return all && all->anyCased;
}

bool Alphabet::labelPairOf(Context& ctx, Label label, u32 set, Label* out) const {
  // Unlike the questions through relativesOf, this one does not ask whether the label is visible.
  // A label beyond the end is an error, and `out` stays untouched on failure.
  if (label >= texts().count()) return ctx.fail(ErrorIndexOutOfRange, label);
  if (set >= LabelRelations::CaseSets) return ctx.fail(ErrorInvalidArgument, set);
  const LabelRelations* all = relations(ctx);
  if (all) std::ranges::copy(all->ofLabel[label].cases[set], out);
  return all != nullptr;
}

u32 Alphabet::hasLigatures(Context& ctx) const {
  const LabelRelations* all = relations(ctx);
  return all && all->anyArabic;
}

bool Alphabet::ligatureParts(Context& ctx, Label label, Label* out) const {
  if (label >= texts().count()) return ctx.fail(ErrorIndexOutOfRange, label);
  const LabelRelations* all = relations(ctx);
  if (all) std::ranges::copy(all->ofLabel[label].forms, out);
  return all != nullptr;
}

Label Alphabet::nextInRing(Context& ctx, Label label) const {
  const auto* relatives = relativesOf(ctx, label);
  // A label without relatives is a ring of its own, so a walk that ends on returning to its start
  // still ends.
  return relatives ? relatives->nextInRing : label;
}

bool Alphabet::hasPositionalForms(Context& ctx, Label label) const {
  const auto* relatives = relativesOf(ctx, label);
  return relatives && relatives->hasPositionalForms();
}

bool Alphabet::caseTriples(Context& ctx, std::span<const CaseTriple>* out) const {
  const LabelRelations* all = relations(ctx);
  // The span points into the kept relations and is valid only until a text is added or the
  // alphabet is cleared.
  if (all) *out = all->caseTriples;
  return all != nullptr;
}

// ---- stored form ----

template <class Form>
bool Alphabet::storedForm(Form& form) {
  // One function both reads and writes, so the order of this chain is the stored format. When
  // reading, the first step replaces `count`, which storedTexts then uses.
  u32 count = texts().count();
  return form.number(count) && form.number(reservedLabel1) && form.number(dashClass) && form.number(roundClass) &&
         form.number(reservedLabel2) && form.number(lineBreakLabel) && form.number(spaceLabel) &&
         form.number(markLabel) && form.values(std::span<Label>(labelRangeA)) &&
         form.values(std::span<Label>(labelRangeB)) && form.number(marker) && storedTexts(form, count);
}

template <class Form>
bool Alphabet::storedTexts(Form& form, u32 count) {
  Array<u8> room;
  if constexpr (Form::reading) {
    // Each text takes at least two bytes, so a count of 1000 needs 2000 more bytes in the input. A
    // damaged count thus fails before any text is read.
    if (count > MaximumLabelCount || !form.canHold(count, sizeof(u16))) return form.ctx.fail(ErrorBadFormat, count);
    contents() = {};
    for (u32 label = 0; label < count; label++) {
      std::string_view text;
      if (!storedText(form, text, room)) return false;
      // A text that came twice would have two labels, while find can give only one.
      if (texts().find(text) != TextTable::Unknown) return form.ctx.fail(ErrorBadFormat, label);
      if (!contents().texts.add(form.ctx, text)) return false;
    }
  } else {
    for (u32 label = 0; label < count; label++) {
      std::string_view text = texts()[label];
      if (!storedText(form, text, room)) return false;
    }
  }
  return true;
}

bool Alphabet::finishLoading(Context& ctx, bool complete) {
  const u32 count = texts().count();
  if (complete) {
    // This has to wait for the texts, since the labels and ranges are stored ahead of them and are
    // measured against their number.
    bool isSound = isWithin(labelRangeA, count) && isWithin(labelRangeB, count);
    for (Label label : {reservedLabel1, dashClass, roundClass, reservedLabel2, lineBreakLabel, spaceLabel, markLabel}) {
      isSound &= label < count || label == LabelNone;
    }
    complete = isSound || ctx.fail(ErrorBadFormat, count);
  }
  // A load that failed at any step leaves an empty alphabet instead of a partly filled one.
  if (!complete) clear();
  return complete;
}

bool Alphabet::memorySize(Context&, u32* bytes) {
  *bytes = u32(sizeof *this + sizeof(Contents)) + texts().memorySize();
  // Relations count only once they exist, so the size can grow after a mere question.
  if (const auto& relations = contents().relations) {
    *bytes += relations->ofLabel.memorySize() + relations->caseTriples.memorySize();
  }
  return true;
}

// ---- tables ----

constinit const InterfaceEntry Alphabet::interfaces[] = {{Persistable::interfaceId, &persistable<Alphabet>}, {}};
constinit const PropertyRecord Alphabet::properties[] = {
    property<&Alphabet::memorySize, nullptr>(MemoryFootprintProperty), {}};

namespace {

// T is the final class, so `&T::addSymbol` finds that class's own version; the two tables differ
// through this. The initialisers must keep the order in which Methods declares its fields.
template <class T>
constexpr HostAlphabet::Methods methodsFor() {
  return {.object = objectMethods<T>(),
          .labelCount = slot<&T::labelCount>,
          .addSymbol = slot<&T::addSymbol>,
          .addReservedLabel = slot<&T::addReservedLabel>,
          .labelOfText = slot<&T::labelOfText>,
          .textOfLabel = slot<&T::textOfLabel>,
          .isHiddenLabel = slot<&T::isHiddenLabel>,
          .mayTakeUnlabelledInk = slot<&T::mayTakeUnlabelledInk>,
          .labelTest = slot<&T::labelTest>,
          .anyCaseVariants = slot<&T::anyCaseVariants>,
          .labelPairOf = slot<&T::labelPairOf>,
          .hasLigatures = slot<&T::hasLigatures>,
          .ligatureParts = slot<&T::ligatureParts>,
          .nextInRing = slot<&T::nextInRing>,
          .hasPositionalForms = slot<&T::hasPositionalForms>,
          .countsAsText = slot<&T::countsAsText>,
          .caseTriples = slot<&T::caseTriples>};
}

}  // namespace

// Both tables are built at compile time, so they are ready before any constructor of a global
// object runs.
constinit const HostAlphabet::Methods GrowableAlphabet::table = methodsFor<GrowableAlphabet>();
constinit const HostAlphabet::Methods CompactAlphabet::table = methodsFor<CompactAlphabet>();

}  // namespace tavorine::runtime
