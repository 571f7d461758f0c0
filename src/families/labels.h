// Labels, code points and small enumerations that several folders speak of.
//
// A label is an index into an alphabet of N labels. N, N + 1 and N + 2 are virtual labels: they exist in class models,
// cost vectors and decoders and never leave them. Values from 65507 up are reserved for steps that write no letter.
#pragma once

#include "tavorine/type_ids.h"
#include "tavorine/types.h"

namespace tavorine {

inline constexpr Label LabelSilent = 65533;           ///< the byte 0 in a grammar: no text, no path node
inline constexpr Label LabelNoBreakSpace = 65532;     ///< U+00A0
inline constexpr Label LabelSpace = 65531;            ///< one space between words
inline constexpr Label LabelWordBreak = 65530;        ///< U+F000C: words part here without a space
inline constexpr Label LabelLineBreak = 65529;        ///< line feed
inline constexpr Label LabelBreakF0006 = 65528;       ///< U+F0006, treated like a line feed
inline constexpr Label LabelBreakF0007 = 65527;       ///< U+F0007, the same
inline constexpr Label LabelEncloseBegin = 65526;     ///< U+F0000
inline constexpr Label LabelSoftBreak = 65525;        ///< a line break that the ink has and the text may drop
inline constexpr Label LabelJoinedLineBreak = 65524;  ///< before a label whose word goes on across a line break
inline constexpr Label LabelPrivate0 = 65523;         ///< U+F0010; LabelPrivate8 is U+F0018
inline constexpr Label LabelPrivate8 = 65515;
inline constexpr Label LabelAnyClass = 65514;         ///< U+F0005
inline constexpr Label LabelUpperClass = 65513;       ///< U+F0020: letters by the alphabet's case variants
inline constexpr Label LabelLowerClass = 65512;       ///< U+F0021
inline constexpr Label LabelDigitClass = 65511;       ///< U+F0022
inline constexpr Label LabelLatinLowerClass = 65510;  ///< U+F0023: a to z
inline constexpr Label LabelLatinUpperClass = 65509;  ///< U+F0024: A to Z
inline constexpr Label LabelLatinClass = 65508;       ///< U+F0025: both
inline constexpr Label LabelLatinDigitClass = 65507;  ///< U+F0026: letters and digits
inline constexpr Label FirstReservedLabel = LabelLatinDigitClass;

/// Such a label of a graph stands for every candidate of its class.
constexpr bool isClassLabel(Label label) {
  return label >= LabelLatinDigitClass && label <= LabelAnyClass;
}

/// The reserved label of a resource's symbol of one code point; `LabelNone` for ordinary ones. The graphs add a few.
constexpr Label reservedLabelOf(i32 symbol) {
  if (symbol >= 0xF0010 && symbol <= 0xF0018) return Label(LabelPrivate0 - (symbol - 0xF0010));
  if (symbol >= 0xF0020 && symbol <= 0xF0026) return Label(LabelUpperClass - (symbol - 0xF0020));
  switch (symbol) {
    case 0:
      return LabelSilent;
    case 0xA0:
      return LabelNoBreakSpace;
    case ' ':
      return LabelSpace;
    case '\n':
      return LabelLineBreak;
    case 0xF0000:
      return LabelEncloseBegin;
    case 0xF0005:
      return LabelAnyClass;
    case 0xF0006:
      return LabelBreakF0006;
    case 0xF0007:
      return LabelBreakF0007;
    default:
      return LabelNone;
  }
}

inline constexpr i32 EndOfText = 0x0003;         ///< label of the extra end position of terminal-label views
inline constexpr i32 EncloseBegin = 0xF0000;     ///< opening of an enclosure
inline constexpr i32 EnclosingSymbol = 0xF0001;  ///< the symbol drawn round or over a run of text
inline constexpr i32 BarDrawnLeft = 0xF0002;     ///< a bar by its drawing direction
inline constexpr i32 BarDrawnRight = 0xF0003;
inline constexpr i32 InkSymbol4 = 0xF0004;  ///< ink that is no text
inline constexpr i32 InkSymbol8 = 0xF0008;
inline constexpr i32 GapLineBreak = 0xF0009;  ///< ink gaps that a graph may name
inline constexpr i32 GapSpace = 0xF000A;
inline constexpr i32 GapNoBreakSpace = 0xF000B;
inline constexpr i32 Unreadable = 0xFFFD;  ///< ink that is no character
inline constexpr i32 Shadda = 0x0651;
inline constexpr i32 ZeroWidthJoiner = 0x200D;
inline constexpr i32 SoftHyphen = 0x00AD;

/// What lies between two labels.
enum class StepKind : u32 { Join, LineBreak, Space, NoBreakSpace, Gap, Enclose };
/// How a word ends; equals the first step kinds.
enum class EndKind : u8 { None, LineBreak, Space, NoBreakSpace };
/// Which reserved label a run of separators replaces.
enum class MarkerKind : i32 { NoBreakSpace, Space, WordBreak };
enum class SearchGroupKind : u32 {
  Ordinary,
  OutOfLexiconLower,
  OutOfLexiconUpper,
  OutOfLexiconAny,
  Lexicon,
  Email,
  Uri,
  Pattern
};
/// The first six index the 6 x 6 step tables.
enum class LabelCategory : u32 { Plain, Opening, Closing, Joiner, Separator, AltQuote, Gap };
/// What a classifier resource stands for.
enum class ClassifierKind : u32 {
  Segments = TypeId::SegmentClassifierResource,
  Ink = TypeId::AlphabeticInkResource,
  Mixed = TypeId::AlphabeticMixedResource
};
inline constexpr u32 ClassifierKindCount = 3;
/// Where a kind's values stand among those of all. Callers may also give that place itself; what lies beyond is no
/// kind.
constexpr u32 placeOfKind(ClassifierKind kind) {
  const u32 beforeMixed = u32(ClassifierKind::Mixed) - u32(kind);
  return beforeMixed < ClassifierKindCount ? beforeMixed : u32(kind);
}
enum class ClassifierIndex : i32 {
  TypedText = -1,
  AlphabeticMixed,
  AlphabeticInk,
  Segments,
  IdeographicMixed,
  IdeographicInk
};
/// Letter case in which a word may be read.
enum class MatchMode : i32 { Unset = -1, Exact, CasePatterns, CaseVariants };
/// Whether a letter may stand for others of its variant ring.
enum class CaseMode : i32 { Unset = -1, AsWritten, VariantRing };
enum class InkMark : u32 { StruckOut = 4, Retraced = 11 };

}  // namespace tavorine
