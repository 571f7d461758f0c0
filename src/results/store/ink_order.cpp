/*
 * Puts keys and words that run from left to right into the order of their ink. Both functions look
 * at the ink through `InkPlaces`, which joins the store's key tree with the recognizer's boxes and
 * alphabet; when it is not usable, nothing is moved or counted. `orderKeysByInk` classes each key
 * by its single code point and sorts runs of number parts by place, while `countWordsLeftOf`
 * compares whole words by line and middle.
 */
#include "results/store/ink_order.h"

#include <limits>

#include "core/labels/text_services.h"
#include "families/classifier_resource.h"
#include "results/store/label_store.h"

namespace tavorine {

namespace {

enum class Sign : u8 {
  Other,
  Digit,
  ArabicDigit,
  JoinsDigits,     ///< between two digits it belongs to the number
  JoinsAnyDigits,  ///< also between two Arabic ones
  GoesWithNumber,
};

Sign signOf(i32 codePoint) {
  if (codePoint >= '0' && codePoint <= '9') return Sign::Digit;
  if (codePoint >= 0x660 && codePoint <= 0x669) return Sign::ArabicDigit;
  switch (codePoint) {
    case '-':
    case '+':
      return Sign::JoinsDigits;
    case '/':
    case '.':
    case ',':
    case ':':
    case 0x60C:  // Arabic comma
      return Sign::JoinsAnyDigits;
    case '#':
    case '$':
    case '%':
    case 0x20AC:  // euro
    case 0xA2:    // cent
    case 0xA3:    // pound
    case 0xA5:    // yen
    case 0xB1:    // plus-minus
    case 0xB5:    // micro
      return Sign::GoesWithNumber;
  }
  return Sign::Other;
}

// Joining signs count only between two neighbours of the same kind: the point in `1.5` does, the
// last one in `15.` does not, and a minus between two Arabic digits does not either.
bool runsLeftToRight(std::span<const Sign> signs, size_t i) {
  switch (signs[i]) {
    case Sign::Other:
      return false;
    case Sign::JoinsDigits:
    case Sign::JoinsAnyDigits: {
      if (i == 0 || i + 1 == signs.size() || signs[i - 1] != signs[i + 1]) return false;
      return signs[i - 1] == Sign::Digit || (signs[i - 1] == Sign::ArabicDigit && signs[i] == Sign::JoinsAnyDigits);
    }
    default:
      return true;
  }
}

/// Answers for the ink below a store's labels.
class InkPlaces {
 public:
  // `alphabet_` stays null when there is no recognizer, when it cannot give boxes or when it has
  // no classifier resource. Callers must test the object before `alphabet` or `boxOf`, which
  // dereference without a check.
  InkPlaces(Context& ctx, const LabelHelper627& store) : ctx_(ctx), store_(store), recognizer_(store.recognizer) {
    if (!recognizer_ || !recognizer_->has(&CharacterRecognizer::Methods::nodeBox)) return;
    if (ClassifierResource* resource = recognizer_->getClassifierResource(ctx)) alphabet_ = resource->labelSet.get();
    if (alphabet_) labelCount_ = alphabet_->labelCount(ctx);
  }
  explicit operator bool() const { return alphabet_ != nullptr; }
  const HostAlphabet& alphabet() const { return *alphabet_; }

  /// `LabelNone` for what has no ink or is not in the alphabet.
  Label labelOf(PackedLabelKey key) const {
    const LabelEntry* entry = key.isDistance() ? nullptr : store_.keyTree.labelEntryOfKey(ctx_, key);
    // Entries already moved to the store's own alphabet have another kind and are turned away,
    // because their labels no longer index the resource's alphabet.
    const bool isSymbol = entry && (entry->kind & LabelEntry::KindMask) == LabelEntry::Symbol;
    return isSymbol && entry->label < labelCount_ ? entry->label : LabelNone;
  }
  bool boxOf(PackedLabelKey key, Box& box) const {
    u8 noBox = 0;
    recognizer_->methods().nodeBox(ctx_, recognizer_, key.position(), key.hypothesis(), &noBox, &box);
    return noBox == 0;
  }
  i32 lineOf(PackedLabelKey key) const {
    if (!recognizer_->has(&CharacterRecognizer::Methods::positionGroupAt)) return 0;
    return recognizer_->positionGroupAt(ctx_, key.position());
  }

 private:
  Context& ctx_;
  const LabelHelper627& store_;
  CharacterRecognizer* recognizer_;
  const HostAlphabet* alphabet_ = nullptr;
  u32 labelCount_ = 0;
};

/// A word that runs from left to right.
struct PlacedWord {
  i32 line;
  f32 place;  ///< twice the middle of its ink
};

/// False for other words, and where the ink does not tell.
bool placeWord(Context& ctx, const InkPlaces& ink, const LabelHelper630& word, PlacedWord& placed) {
  constexpr f32 far = std::numeric_limits<f32>::max();
  f32 left = far, right = -far;
  bool hasCase = false;
  for (PackedLabelKey key : word.keys) {
    const Label label = ink.labelOf(key);
    if (label == LabelNone) continue;
    Box box;
    if (!ink.boxOf(key, box)) return false;
    const i32 line = ink.lineOf(key);
    // `left <= right` holds only once a label with ink has been seen, so the first one sets the
    // line and later ones must agree with it.
    if (left <= right && line != placed.line) return false;
    placed.line = line;
    left = std::min(left, box.minX);
    right = std::max(right, box.maxX);
    hasCase |= ink.alphabet().labelTest(ctx, label);
  }
  placed.place = left + right;
  return hasCase;
}

}  // namespace

bool orderKeysByInk(Context& ctx, const LabelHelper627& store, std::span<PackedLabelKey> keys) {
  const InkPlaces ink(ctx, store);
  if (!ink) return true;
  Array<Sign> signs;
  Array<i32> codePoints;
  for (PackedLabelKey key : keys) {
    const Label label = ink.labelOf(key);
    codePoints.clear();
    if (label != LabelNone && !codePointsOfLabel(ctx, ink.alphabet(), label, codePoints)) return false;
    if (!signs.append(ctx, codePoints.count() == 1 ? signOf(codePoints[0]) : Sign::Other)) return false;
  }

  constexpr f32 anywhere = std::numeric_limits<f32>::max();
  Array<f32> places;
  if (!places.assign(ctx, keys.size(), anywhere)) return false;
  // An insertion sort from the back: each step shifts only indices from `i` on, so `keys[i]` still
  // belongs to `signs[i]`. Keys that are not placed keep `anywhere`, the largest finite number,
  // and act as walls that nothing moves past. Three digits at places 30, 20, 10 end up as 10, 20,
  // 30.
  for (size_t i = keys.size(); i-- > 0;) {
    Box box;
    if (!runsLeftToRight(signs, i) || !ink.boxOf(keys[i], box)) continue;
    const PackedLabelKey key = keys[i];
    const f32 place = (box.minX + box.maxX) * 0.5f;
    size_t at = i;
    for (; at + 1 < keys.size() && places[at + 1] < place; at++) {
      keys[at] = keys[at + 1];
      places[at] = places[at + 1];
    }
    keys[at] = key;
    places[at] = place;
  }
  return true;
}

u32 countWordsLeftOf(Context& ctx, const LabelHelper627& store, const LabelHelper630& word,
                     std::span<const WordSegment> text) {
  const InkPlaces ink(ctx, store);
  PlacedWord mine{}, other{};
  if (!ink || !placeWord(ctx, ink, word, mine)) return 0;
  u32 count = 0;
  for (u32 i = 0; i < text.size(); i++) {
    if (text[i].word().headKey.isDistance()) continue;  // a space
    if (!placeWord(ctx, ink, text[i].word(), other) || other.line != mine.line || other.place >= mine.place) break;
    // Spaces are counted only when a matching word follows: for word, space, word, space and then
    // a word that fails, the result is 3.
    count = i + 1;
  }
  return count;
}

}  // namespace tavorine
