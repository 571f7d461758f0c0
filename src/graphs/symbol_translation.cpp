/*
 * Maps the symbols of a resource to the labels of a recognizer's alphabet, first by fixed meaning,
 * then by equal text, and last by the text without accents. It also derives a search group's kind
 * from a resource name, and tells which labels a class label stands for. For the latter, lookUp
 * must run before belongs, which relies on the alphabet and the runs stored there.
 */
#include "graphs/symbol_translation.h"

#include <algorithm>
#include <optional>

#include "core/unicode/composition.h"
#include "graphs/label_table.h"

namespace tavorine {

namespace {

/// The label of a symbol that means the same under every alphabet. Gaps and unreadable ink are no part of any word.
std::optional<Label> fixedLabelOf(i32 symbol) {
  constexpr i32 WordBreak = 0xF000C;
  if (symbol == WordBreak) return LabelWordBreak;
  // LabelNone is a final answer here, while an empty optional below sends the caller on to compare
  // texts.
  if (symbol == Unreadable || (symbol >= GapLineBreak && symbol <= GapNoBreakSpace)) return LabelNone;
  const Label reserved = reservedLabelOf(symbol);
  return reserved == LabelNone ? std::nullopt : std::optional(reserved);
}

// Returns false just for a failure. A text with an unreadable code point leaves the label as it
// was, and the result is still true.
bool findWithoutAccents(Context& ctx, const HostAlphabet& symbols, Label symbol, const HostAlphabet& alphabet,
                        Label& label) {
  Array<i32> text, room;
  if (!codePointsOfLabel(ctx, symbols, symbol, text)) return false;
  if (std::ranges::count(text, -1) != 0) return true;
  if (!room.resizeForOverwrite(ctx, u64(text.count()) * MaxDecomposedLength)) return false;
  OwnedText plain(ctx);
  for (i32 codePoint : composeWithoutAccents(text, room.data())) {
    if (!emitCodePoint(ctx, plain, codePoint)) return false;
  }
  label = labelOfUtf8(ctx, alphabet, plain);
  return true;
}

}  // namespace

bool translateSymbols(Context& ctx, const HostAlphabet& symbols, const HostAlphabet& alphabet, bool foldDiacritics,
                      Array<Label>& labels) {
  if (!labels.assign(ctx, symbols.labelCount(ctx), LabelNone)) return false;
  for (Label symbol = 0; symbol < labels.count(); symbol++) {
    // Hidden symbols keep the LabelNone that assign gave them.
    if (symbols.isHiddenLabel(ctx, symbol)) continue;
    OwnedText text(ctx);
    if (!symbols.textOfLabel(ctx, symbol, text)) return false;
    u32 end = 0;
    const std::optional<Label> fixed = fixedLabelOf(decodeUtf8(text.data, text.length, &end));
    Label& label = labels[symbol];
    // The fixed meaning counts when that one code point is the whole text; a longer text that
    // begins with it is looked up as text.
    if (fixed && end == text.length) {
      label = *fixed;
      continue;
    }
    label = labelOfUtf8(ctx, alphabet, text);
    if (label == LabelNone && foldDiacritics && !findWithoutAccents(ctx, symbols, symbol, alphabet, label))
      return false;
  }
  return true;
}

SearchGroupKind groupKindOfName(std::string_view name) {
  using enum SearchGroupKind;
  // What follows the last dot decides, so "a.b.email" is Email. A name without a dot is a Pattern
  // if it is one of the four below, and otherwise Ordinary.
  if (const size_t dot = name.rfind('.'); dot != name.npos) {
    name.remove_prefix(dot + 1);
    if (name == "ool_lower") return OutOfLexiconLower;
    if (name == "ool_upper") return OutOfLexiconUpper;
    if (name == "ool_any") return OutOfLexiconAny;
    return name == "email" ? Email : name == "uri" ? Uri : Ordinary;
  }
  const bool isPattern =
      name == "mul-lk-email" || name == "mul-lk-number" || name == "mul-lk-phone_number" || name == "mul-lk-uri";
  return isPattern ? Pattern : Ordinary;
}

void LabelClassMembers::lookUp(Context& ctx, const HostAlphabet& alphabet) {
  alphabet_ = &alphabet;
  std::ranges::transform(NoText, noText_, [&](i32 symbol) { return labelOfCodePoint(ctx, alphabet, symbol); });
  digits_ = runOf(ctx, alphabet, '0', '9');
  lower_ = runOf(ctx, alphabet, 'a', 'z');
  upper_ = runOf(ctx, alphabet, 'A', 'Z');
}

LabelClassMembers::Run LabelClassMembers::runOf(Context& ctx, const HostAlphabet& alphabet, char first, char last) {
  const Run run = {labelOfCodePoint(ctx, alphabet, first), Label(last - first + 1)};
  // If '0' has label 10, then '1' must have 11 and so on up to 19 for '9'. One label out of step
  // makes the run empty, and its class then has no members.
  for (i32 i = 1; i < run.count; i++) {
    if (labelOfCodePoint(ctx, alphabet, first + i) != run.first + i) return {};
  }
  return run;
}

bool LabelClassMembers::isOwnVariant(Context& ctx, Label label, u32 variant) const {
  Label variants[3];
  // The order matters, since the variants are filled in by the second test and read by the third.
  // A failed lookup counts as not belonging.
  return alphabet_->labelTest(ctx, label) && alphabet_->labelPairOf(ctx, label, 0, variants) &&
         variants[variant] == label;
}

bool LabelClassMembers::belongs(Context& ctx, Label label, Label classLabel) const {
  switch (classLabel) {
    case LabelAnyClass:
      // Everything belongs here except the labels of the symbols in NoText.
      return std::ranges::count(noText_, label) == 0;
    case LabelLowerClass:
      return isOwnVariant(ctx, label, 0);
    case LabelUpperClass:
      return isOwnVariant(ctx, label, 1);
    case LabelDigitClass:
      return digits_.has(label);
    case LabelLatinLowerClass:
      return lower_.has(label);
    case LabelLatinUpperClass:
      return upper_.has(label);
    case LabelLatinClass:
      return lower_.has(label) || upper_.has(label);
    case LabelLatinDigitClass:
      return digits_.has(label) || lower_.has(label) || upper_.has(label);
    default:
      return false;
  }
}

}  // namespace tavorine
