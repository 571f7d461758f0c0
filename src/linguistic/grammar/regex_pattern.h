// Reads one regular expression into a syntax tree.
//
//   ( )  * + ?  |       groups, repetition, choice
//   [a-z] [^...]        one of these characters; any but these
//   .  %  $             symbols for any character and two kinds of line end
//   \p{Lu}              a symbol for each kind of letter or digit: Lu, Ll, Digit, Lower, Upper, Alpha, Alnum
//   \                   takes the next character as it is
//   {name}  {#0}        a definition; a private symbol
//
// A sign that has no meaning where it stands, such as a star at the beginning, is an ordinary character.
#pragma once

#include "linguistic/grammar/regex_parser.h"

namespace tavorine {

class RegexPattern {
 public:
  /// `self` is the definition that the pattern is for. `former`, when given, is moved to where the pattern names it.
  RegexPattern(Context& ctx, RegexParser& grammar, const TextRef& text, u32 self, RegexNode* former = nullptr)
      : ctx_(ctx), grammar_(grammar), text_(text), self_(self), former_(former) {}

  bool parse(RegexNode& tree);
  u32 selfReferences() const { return selfReferences_; }

 private:
  /// What `next` gives besides code points. Characters of several code points have no special meaning anywhere.
  enum : i32 { Undecodable = -1, ManyCodePoints = -2, AtEnd = -3 };

  /// An open group: its finished choices, the one that is being read, and the last part of that, which a star binds to.
  struct Group {
    RegexNode choices, sequence, last;
    bool add(Context&, RegexNode part);
    bool endSequence(Context&);
  };

  i32 next();
  bool readPart(i32 character, RegexNode& part);
  bool readSymbol(RegexNode& part);
  bool makeSymbol(i32 codePoint, RegexNode& part);
  bool readEscape(RegexNode& part);
  bool readBraces(RegexNode& part);
  bool readClass(RegexNode& part);
  bool addMember(RegexNode& set, Label label);
  bool addRange(RegexNode& set, i32 from, i32 to);
  Label labelOfCodePoint(i32 codePoint);

  Context& ctx_;
  RegexParser& grammar_;
  const TextRef& text_;
  const u32 self_;
  RegexNode* const former_;
  u32 selfReferences_ = 0;
  TextCursor cursor_{};
  Array<char> word_;  ///< what stands in braces
};

/// Reads a definition's name: a number, or ASCII letters, digits and underscores that do not begin with a digit.
bool readDefinitionName(Context&, const TextRef& text, Array<char>& name);

}  // namespace tavorine
