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

#include "linguistic/grammar/nodes/leaf_nodes.h"
#include "linguistic/grammar/regex_parser.h"

namespace tavorine {

class RegexPattern {
 public:
  RegexPattern(Context& ctx, RegexParser& grammar, const TextRef& text) : ctx_(ctx), grammar_(grammar), text_(text) {}

  /// Empty after a failure, as are the trees of all steps below.
  RegexTree parse();

 private:
  /// What `next` gives besides code points. Characters of several code points have no special meaning anywhere.
  enum : i32 { Undecodable = -1, ManyCodePoints = -2, AtEnd = -3 };

  /// An open group: its finished choices, the one that is being read, and the last part of that, which a star binds to.
  struct Group {
    RegexTree choices, sequence, last;
    bool add(Context&, RegexTree part);
    bool endSequence(Context&);

   private:
    bool moveLastToSequence(Context&);
  };

  i32 next();
  RegexTree refuse(u32 error);
  RegexTree closeGroup(Group&);
  RegexTree readPart(i32 character);
  RegexTree readSymbol() { return makeSymbol(grammar_.labelOf(ctx_, cursor_)); }
  RegexTree makeSymbol(Label label) { return label == LabelNone ? RegexTree() : makeSymbolNode(ctx_, label); }
  RegexTree makeSign(i32 codePoint) { return makeSymbol(labelOfCodePoint(codePoint)); }
  RegexTree readEscape();
  RegexTree readBraces();
  RegexTree readClass();
  bool readMembers(RegexNode560& set);
  bool addMember(RegexNode560& set, Label label);
  bool addRange(RegexNode560& set, i32 from, i32 to);
  Label labelOfCodePoint(i32 codePoint);

  Context& ctx_;
  RegexParser& grammar_;
  const TextRef& text_;
  TextCursor cursor_{};
  Array<char> word_;  ///< what stands in braces
};

/// Reads a definition's name: a number, or ASCII letters, digits and underscores that do not begin with a digit.
bool readDefinitionName(Context&, const TextRef& text, Array<char>& name);

}  // namespace tavorine
