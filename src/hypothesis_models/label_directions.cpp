#include "hypothesis_models/label_directions.h"

#include "core/labels/text_services.h"
#include "core/unicode/character_data.h"

namespace tavorine {
namespace {

constexpr std::string_view HamzaText = "\u0621", ShaddaText = "\u0651";
constexpr i32 Fathatan = 0x064B;

bool isLeftwardText(std::string_view text) {
  const auto liesWithin = [&](std::string_view first, std::string_view last) { return first <= text && text <= last; };
  return text == HamzaText || text == ShaddaText || liesWithin("\u0590", "\u05FF") || liesWithin("\uFB1D", "\uFB4F");
}

}  // namespace

bool LabelDirections::classify(Context& ctx, const HostAlphabet& alphabet) {
  const u32 count = alphabet.labelCount(ctx);
  if (!directions_.assign(ctx, count, Direction::Either) || !kinds_.assign(ctx, count, 0)) return false;
  OwnedText text(ctx);
  for (Label label = 0; label < directions_.count(); label++) {
    text.length = 0;
    if (!alphabet.textOfLabel(ctx, label, text)) return false;
    if (isLeftwardText(text)) {
      directions_[label] = Direction::Leftward;
    } else if (!markIfJoinedForm(ctx, alphabet, label, text)) {
      return false;
    }
  }
  for (Label label = 0; label < directions_.count(); label++) {
    const bool hasCase = alphabet.labelTest(ctx, label);
    if (directions_[label] == Direction::Either && hasCase) directions_[label] = Direction::Rightward;
    kinds_[label] = u8(2 * u8(directions_[label]) + hasCase);
  }
  return true;
}

// The plain letter of a joined form runs leftward too.
bool LabelDirections::markIfJoinedForm(Context& ctx, const HostAlphabet& alphabet, Label label, std::string_view text) {
  constexpr u32 joined = DecompositionInitial | DecompositionMedial | DecompositionFinal;
  const TextRef reference = utf8Text(ctx, text);
  u32 position = 0;
  Decomposition form;
  if (text.empty() || !decompositionOf(reference.codec->next(ctx, &reference, &position), &form) ||
      !(form.tag & joined)) {
    return true;
  }
  directions_[label] = Direction::Leftward;

  OwnedText plain(ctx);
  for (i32 codePoint : form.mapping()) {
    if (!emitCodePoint(ctx, plain, codePoint)) return false;
  }
  if (std::string_view(text.data() + position, text.size() - position) == "\u064B" &&
      !emitCodePoint(ctx, plain, Fathatan))
    return false;
  const Label letter = labelOfUtf8(ctx, alphabet, plain);
  if (letter < directions_.count()) directions_[letter] = Direction::Leftward;
  return true;
}

}  // namespace tavorine
