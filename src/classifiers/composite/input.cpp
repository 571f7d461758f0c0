// Which child gets a stroke or a text, and the tables through which they arrive.
#include <cstring>

#include "classifiers/composite/composite.h"
#include "core/maths/numbers.h"
#include "tavorine/ink_input.h"

namespace tavorine {

namespace {

/// Why a mixed classifier is told to close the character that it collects.
enum Closing : u32 { BeforeStroke = 1, BeforeGroup = 2, AtEndOfPart = 3 };

// The child answers with a number, and any but nought counts as done. Callers pass a refusal up as
// it is and add no error of their own.
bool closeGroupOf(Context& ctx, CharacterRecognizer& child, Closing closing) {
  return child.methods().closeInputGroup(ctx, &child, closing) != 0;
}

// The number under which a child is asked for its table of coordinate type T. f32 has several such
// numbers in the interface list below; this one is used for strokes.
template <class T>
constexpr u32 inputIdOf = std::is_same_v<T, f32>   ? InkInputFullThree
                          : std::is_same_v<T, i32> ? InkInputFullI32
                                                   : InkInputFullI16;

/// Towards zero; what does not fit 16 bits keeps its low ones.
template <class To, class From>
To convertCoordinate(From value) {
  // A float goes through i32 first, since casting one straight to 16 bits is undefined when it
  // does not fit. So 70000.9 becomes 70000 and then, as an i16, 4464.
  if constexpr (std::is_floating_point_v<From> && std::is_integral_v<To>) {
    return To(truncateTo<i32>(value));
  } else {
    return To(value);
  }
}

template <class To, class From>
void convertCoordinates(const void* from, i32 stride, std::span<To> to) {
  const u8* next = static_cast<const u8*>(from);
  for (size_t i = 0; i < to.size(); i++) {
    From value;
    // The stride counts bytes and may leave a value unaligned, so each is copied out and not read
    // through a cast pointer. The index is signed before it is multiplied, so that a negative
    // stride walks backwards.
    std::memcpy(&value, next + ptrdiff_t(i) * stride, sizeof value);
    to[i] = convertCoordinate<To>(value);
  }
}

}  // namespace

bool CompositeRecognizer::setChildInputWord(Context&, u32 word) {
  childWord_ = word;
  return true;
}

// ---- groups and parts ----

bool CompositeRecognizer::beginInputGroup(Context& ctx, u32 kind) {
  if (mode_ == Mode::None) return ctx.fail(ErrorNotReady, this);
  // Recorded with the number of the unit that comes next. A group that gets no unit therefore
  // shares its firstUnit with its successor.
  if (!groups_.append(ctx, {InkGroupClass(kind), unitCount_})) return false;
  // An enclosure is only recorded. The kind and the guides of the group around it stay in force,
  // and the mixed child goes on with its character.
  if (InkGroupClass(kind) == InkGroupClass::Enclosure) return true;
  // In mixed mode a stroke or a text clears groupKind_. If it is still set, neither has been taken
  // up since the last group began, and the closing that was put off until then is made up for
  // here.
  if (mode_ == Mode::Mixed && groupKind_ != 0 && !children_.empty() &&
      !closeGroupOf(ctx, *children_.last().recognizer, BeforeGroup)) {
    return false;
  }
  groupKind_ = kind;
  // Guides hold for one group, so they have to be set after it begins; any set earlier are dropped
  // here.
  gapGuide_.reset();
  kindGuide_.reset();
  return true;
}

/// A group reaches to the beginning of the next one, whatever its kind.
bool CompositeRecognizer::endInputGroup(Context& ctx, u32) {
  return mode_ != Mode::None || ctx.fail(ErrorNotReady, this);
}

bool CompositeRecognizer::endInputPart(Context& ctx) {
  if (mode_ == Mode::None) return ctx.fail(ErrorNotReady, this);
  // Mixed mode keeps a single child for all parts, so the child itself has to finish its
  // character.
  if (mode_ == Mode::Mixed) return children_.empty() || closeGroupOf(ctx, *children_.last().recognizer, AtEndOfPart);
  // In ink mode the mark waits for the next stroke, which then gets a new child. Ending a part
  // twice with no unit between leaves one mark, not two.
  wantsNewPart_ = true;
  return true;
}

// ---- units ----

/// After a refusal: a child that was made for the refused unit would stand between its neighbours with nothing to say.
void CompositeRecognizer::dropEmptyChild() {
  // Only a child that began with the refused unit has this number: with five units taken, a new
  // child has firstUnit 5 and goes, while one that began at 3 stays. Hence it must run before
  // unitCount_ rises, and with at least one child present.
  if (children_.last().firstUnit == unitCount_) children_.truncate(children_.count() - 1);
}

bool CompositeRecognizer::addTypedText(Context& ctx, const void* text, u32 byteLength) {
  if (mode_ == Mode::None) return ctx.fail(ErrorNotReady, this);
  // Ink mode keeps text and strokes in separate children, so text goes on only in a typed child; a
  // mixed child takes both.
  const bool goesOn = !children_.empty() && (mode_ == Mode::Mixed || children_.last().isTyped);
  const Child* child = goesOn ? &children_.last() : addChild(ctx, true);
  if (!child) return false;
  if (mode_ == Mode::Mixed) groupKind_ = 0;
  CharacterRecognizer* reader = child->recognizer.get();
  if (!interfaceOf<InkInput<f32>>(ctx, reader, InkInputFullToo)->addTypedText(ctx, reader, text, byteLength)) {
    dropEmptyChild();
    return false;
  }
  // Cleared only once the unit is taken: after a refusal the next stroke still starts a new part.
  wantsNewPart_ = false;
  unitCount_++;
  return true;
}

// Finds or makes the child for the next stroke. Null means that the stroke is refused.
CompositeRecognizer::Child* CompositeRecognizer::childForStroke(Context& ctx) {
  if (mode_ == Mode::None) return ctx.fail(ErrorNotReady, this);
  Child* last = children_.empty() ? nullptr : &children_.last();
  if (mode_ == Mode::Ink) {
    // Free text and strokes in any other kind of group never share a child, even within one part:
    // a stroke in a Text group after one in a box gets a child of its own.
    const bool isFreeText = groupKind_ == u32(InkGroupClass::Text);
    return last && !last->isTyped && !wantsNewPart_ && last->isFreeText == isFreeText ? last : addChild(ctx, false);
  }
  if (!last && !(last = addChild(ctx, false))) return nullptr;
  // A new group closes the character only now that a stroke follows. Clearing the kind afterwards
  // lets the further strokes of the group add to one character.
  if (groupKind_ != 0 && !closeGroupOf(ctx, *last->recognizer, BeforeStroke)) return nullptr;
  groupKind_ = 0;
  return last;
}

// Kept as f32 whatever T is, because the type that the child takes is known only when a stroke is
// handed on.
template <class T>
bool CompositeRecognizer::setGuideByGap(Context&, T x, T top, T width, T gap) {
  gapGuide_ = {f32(x), f32(top), f32(width), f32(gap)};
  return true;
}

// Does not replace a guide by gap: the two are kept side by side, and addStroke hands on both.
template <class T>
bool CompositeRecognizer::setGuideByKind(Context&, u32 kind, T baseline, T third, T height) {
  kindGuide_ = {kind, f32(baseline), f32(third), f32(height)};
  return true;
}

// Offers the stroke in the caller's own type first and converts only if the child has no table for
// it. The strides count bytes.
template <class T>
bool CompositeRecognizer::addStroke(Context& ctx, const void* xs, i32 xStride, const void* ys, i32 yStride, i32 count) {
  // Checked before a child is sought, so that an empty stroke neither closes a group nor makes a
  // child.
  if (count < 1) return ctx.fail(ErrorInvalidArgument, u32(count));
  const Child* child = childForStroke(ctx);
  if (!child) return false;
  CharacterRecognizer* reader = child->recognizer.get();

  // Gives nothing when the child takes no coordinates of that type.
  const auto handOn = [&]<class Own>(Own) -> std::optional<bool> {
    const auto* input = interfaceOf<InkInput<Own>>(ctx, reader, inputIdOf<Own>);
    if (!input) return std::nullopt;
    constexpr auto own = convertCoordinate<Own, f32>;
    // Sent again before every stroke, as the stroke may go to a child that has not seen the guide.
    // A child without such an entry is passed over, which is no failure.
    if (const auto& guide = gapGuide_; guide && input->setGuideByGap) {
      if (!input->setGuideByGap(ctx, reader, own(guide->x), own(guide->top), own(guide->width), own(guide->gap)))
        return false;
    }
    if (const auto& guide = kindGuide_; guide && input->setGuideByKind) {
      if (!input->setGuideByKind(ctx, reader, guide->kind, own(guide->baseline), own(guide->third), own(guide->height)))
        return false;
    }
    // With equal types the caller's pointers and strides go through uncopied.
    if constexpr (std::is_same_v<Own, T>) return input->addStroke(ctx, reader, xs, xStride, ys, yStride, count) != 0;
    Array<Own> both;
    // One array holds both axes: for three points the xs take 0 to 2 and the ys 3 to 5. The count
    // is widened before doubling, so that it cannot overflow.
    if (!both.resizeForOverwrite(ctx, 2 * u64(count))) return false;
    const std::span ownXs = both.all().first(u32(count)), ownYs = both.all().last(u32(count));
    convertCoordinates<Own, T>(xs, xStride, ownXs);
    convertCoordinates<Own, T>(ys, yStride, ownYs);
    return input->addStroke(ctx, reader, ownXs.data(), sizeof(Own), ownYs.data(), sizeof(Own), count) != 0;
  };
  using Second = std::conditional_t<std::is_same_v<T, i32>, f32, i32>;
  using Third = std::conditional_t<std::is_same_v<T, i16>, f32, i16>;
  // The other two types follow in turn: after i16 come i32 and f32, after f32 come i32 and i16.
  // Only a missing table leads on to the next type; a child that refuses the stroke is not asked
  // again.
  std::optional<bool> taken = handOn(T());
  if (!taken) taken = handOn(Second());
  if (!taken) taken = handOn(Third());
  if (!taken) ctx.fail(ErrorNotImplemented, reader);
  if (!taken.value_or(false)) {
    dropEmptyChild();
    return false;
  }
  wantsNewPart_ = false;
  unitCount_++;
  return true;
}

// ---- tables ----

namespace {

using Composite = CompositeRecognizer;

// One set of methods serves all coordinate types, and only guides and strokes depend on T. Single
// input coordinates are accepted and ignored.
template <class T>
constexpr InkInput<T> compositeInput = {
    .resetInput = slot<&Composite::resetClassifierInput>,
    .setInputValue = slot<&Composite::setChildInputWord>,
    .beginInkGroup = slot<&Composite::beginInputGroup>,
    .endInkGroup = slot<&Composite::endInputGroup>,
    .addTypedText = slot<&Composite::addTypedText>,
    .setInputCoordinate = [](Context&, Object*, T) { return 1; },
    .setGuideByGap = slot<&Composite::setGuideByGap<T>>,
    .setGuideByKind = slot<&Composite::setGuideByKind<T>>,
    .addStroke = slot<&Composite::addStroke<T>>,
};
constexpr RecognitionModeInterface modes = {
    .setRecognitionMode = slot<&Composite::setInputMode>,
    .endSection = slot<&Composite::endInputPart>,
    .recognitionMode = slot<&Composite::getInputMode>,
};
constexpr ResourceBinder binder = {
    .bindResources = slot<&Composite::bindResources>,
    .boundResourceCount = slot<&Composite::countBoundResources>,
    .boundResource = slot<&Composite::getBoundResource>,
};

}  // namespace

// Three numbers lead to the same f32 table. The empty entry closes the list, so new ones belong
// before it.
constinit const InterfaceEntry CompositeRecognizer::interfaces[] = {{RecognitionModeInterface::interfaceId, &modes},
                                                                    {ResourceBinder::interfaceId, &binder},
                                                                    {InkInputFull, &compositeInput<f32>},
                                                                    {InkInputFullToo, &compositeInput<f32>},
                                                                    {InkInputFullThree, &compositeInput<f32>},
                                                                    {InkInputFullI32, &compositeInput<i32>},
                                                                    {InkInputFullI16, &compositeInput<i16>},
                                                                    {}};

}  // namespace tavorine
