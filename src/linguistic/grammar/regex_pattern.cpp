/*
 * Builds a syntax tree in one pass over the grapheme clusters of an expression, without recursion:
 * open groups lie on a stack, and whatever does not group, repeat or separate goes to readPart,
 * which makes a single node of it. The steps share cursor_, which stands on the cluster that next
 * gave last, so a symbol must get its label before the cursor moves on. A step that fails gives an
 * empty tree or false, and that ends the whole parse.
 */
#include "linguistic/grammar/regex_pattern.h"

#include <algorithm>

#include "core/labels/text_services.h"
#include "core/unicode/utf8.h"
#include "linguistic/grammar/grammar_symbols.h"

namespace tavorine {

namespace {

// The order matters: readEscape adds the index found here to FirstCharacterKind, so Digit, at
// index 2, becomes FirstCharacterKind + 2.
constexpr std::string_view characterKinds[] = {"Lu", "Ll", "Digit", "Lower", "Upper", "Alpha", "Alnum"};
/// Each open group keeps three trees.
constexpr u32 MaxOpenGroups = 500;

constexpr bool isDigit(i32 c) {
  return c >= '0' && c <= '9';
}
constexpr bool isNameStart(i32 c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_';
}
// The first character decides what kind of name it is. After a letter or underscore both letters
// and digits may follow, as in a12; after a digit only digits, so 12a is refused at the a. The
// negative results of next fit neither case.
bool mayFollowInName(std::string_view name, i32 c) {
  return isDigit(c) || (isNameStart(c) && (name.empty() || isNameStart(name[0])));
}
std::string_view viewOf(const Array<char>& word) {
  return {word.data(), word.count()};
}

}  // namespace

// ---- characters ----

i32 RegexPattern::next() {
  const u32 codePoints = advanceGraphemeCluster(ctx_, cursor_);
  if (codePoints == 0) return AtEnd;
  // A star with a combining accent, for example, ends up here, and so is not taken for a
  // repetition.
  if (codePoints > 1) return ManyCodePoints;
  // Decoding runs on a copy of the position, so cursor_ keeps the whole cluster for labelOf and
  // for error positions.
  u32 position = cursor_.clusterStart;
  return text_.codec->next(ctx_, &text_, &position);
}

Label RegexPattern::labelOfCodePoint(i32 codePoint) {
  u8 bytes[MaxUtf8Length];
  const u32 length = encodeUtf8(codePoint, bytes);
  const TextRef text = utf8Text(ctx_, {reinterpret_cast<const char*>(bytes), length});
  return grammar_.labelOf(ctx_, wholeTextCursor(text));
}

RegexTree RegexPattern::refuse(u32 error) {
  ctx_.fail(error, cursor_.clusterStart);
  return {};
}

// ---- groups ----

bool RegexPattern::Group::moveLastToSequence(Context& ctx) {
  // An empty last is no failure: it is so at the start of a group and after each choice. The
  // newest part stays out of the sequence until another one follows, because a star may still come
  // and must bind to that part alone.
  if (!last) return true;
  sequence = sequence ? concatRegexNodes(ctx, std::move(sequence), std::move(last)) : std::move(last);
  return bool(sequence);
}

bool RegexPattern::Group::add(Context& ctx, RegexTree part) {
  if (!part || !moveLastToSequence(ctx)) return false;
  last = std::move(part);
  return true;
}

// Ends one choice. With nothing read since the last bar there is nothing to add, so a| gives the
// same tree as a.
bool RegexPattern::Group::endSequence(Context& ctx) {
  if (!moveLastToSequence(ctx)) return false;
  if (!sequence) return true;
  choices = choices ? alternateRegexNodes(ctx, std::move(choices), std::move(sequence)) : std::move(sequence);
  return bool(choices);
}

// A group without any choice, as in () or an empty expression, is refused here.
RegexTree RegexPattern::closeGroup(Group& group) {
  if (!group.endSequence(ctx_)) return {};
  return group.choices ? std::move(group.choices) : refuse(ErrorInvalidArgument);
}

// The first entry on the stack is the expression itself, so a count of 1 means that no bracket is
// open. In ab* the a moves to the sequence when b arrives, the star then replaces b in last, and
// the end joins a with b*.
RegexTree RegexPattern::parse() {
  Array<Group> groups;
  if (!statics<HostTextIterator>(ctx_).startCursor(ctx_, &text_, &cursor_) || !groups.append(ctx_, {})) return {};
  for (bool isSound = true; isSound;) {
    // Fetched anew in each round, since append and truncate change the array that the reference
    // points into.
    Group& group = groups.last();
    const i32 character = next();
    if (character == AtEnd) return groups.count() == 1 ? closeGroup(group) : refuse(ErrorSyntaxUnbalancedGroup);
    if (character == '(') {
      if (groups.count() == MaxOpenGroups) return refuse(ErrorSyntaxTooComplex);
      isSound = groups.append(ctx_, {});
    } else if (character == ')') {
      if (groups.count() == 1) return refuse(ErrorSyntaxUnbalancedGroup);
      // The tree has to leave the group before truncate drops it. Then it becomes the last part of
      // the group around it, so a star after the bracket repeats the whole group.
      RegexTree part = closeGroup(group);
      groups.truncate(groups.count() - 1);
      isSound = groups.last().add(ctx_, std::move(part));
    } else if (group.last && character == '|') {
      // Without a last part these signs fall through to readPart as ordinary characters. Thus a||b
      // means a, or the two characters |b.
      isSound = group.endSequence(ctx_);
    } else if (group.last && (character == '*' || character == '+' || character == '?')) {
      const auto make = character == '*' ? &makeStarNode : character == '+' ? &makePlusNode : &makeOptionalNode;
      group.last = make(ctx_, std::move(group.last));
      isSound = bool(group.last);
    } else {
      isSound = group.add(ctx_, readPart(character));
    }
  }
  return {};
}

RegexTree RegexPattern::readPart(i32 character) {
  // Older engines take a closing bracket or brace without an opening one for an ordinary character.
  const bool isStrict = ctx_.engineVersion > 0x04020000;
  switch (character) {
    case Undecodable:
      return refuse(ErrorSyntaxBadCharacter);
    case '.':
      return makeSign(GrammarSymbol::AnyCharacter);
    case '%':
      return makeSign(GrammarSymbol::LineEndA);
    case '$':
      return makeSign(GrammarSymbol::LineEndB);
    case '\\':
      return readEscape();
    case '{':
      return readBraces();
    case '[':
      return readClass();
    case ']':
      return isStrict ? refuse(ErrorSyntaxStrayBracket) : readSymbol();
    case '}':
      return isStrict ? refuse(ErrorSyntaxStrayBrace) : readSymbol();
    default:
      return readSymbol();
  }
}

// ---- escapes and braces ----

RegexTree RegexPattern::readEscape() {
  const i32 character = next();
  if (character == AtEnd) return refuse(ErrorSyntaxEscape);
  if (character == Undecodable) return refuse(ErrorSyntaxBadCharacter);
  // The cursor is on the escaped cluster now, so its label comes from there, even if it has
  // several code points.
  if (character != 'p') return readSymbol();

  if (next() != '{') return refuse(ErrorSyntaxBadCharacter);
  word_.clear();
  for (i32 c = next(); c != '}'; c = next()) {
    if (c == AtEnd) return refuse(ErrorSyntaxEscape);
    if (c < 0) return refuse(ErrorSyntaxBadCharacter);
    // No kind contains a question mark, so a name with other than ASCII characters is read to its
    // end and then found unknown.
    if (!word_.append(ctx_, c < 0x80 ? char(c) : '?')) return {};
  }
  const auto kind = std::ranges::find(characterKinds, viewOf(word_));
  if (kind == std::end(characterKinds)) return refuse(ErrorSyntaxUnknownName);
  return makeSign(GrammarSymbol::FirstCharacterKind + i32(kind - characterKinds));
}

RegexTree RegexPattern::readBraces() {
  word_.clear();
  i32 number = -1;  // of a private symbol
  bool isPrivate = false;
  for (i32 c = next(); c != '}'; c = next()) {
    if (c == AtEnd) return refuse(ErrorSyntaxUnclosedBrace);
    if (isPrivate && isDigit(c)) {
      // Stopping one above the last valid number keeps long rows of digits from overflowing, and
      // the check after the loop still refuses them. From -1, the digits 1 and 2 give 1 and then
      // 12; {#} leaves -1 and is refused too.
      number = std::min(std::max(number, 0) * 10 + c - '0', GrammarSymbol::LastPrivateNumber + 1);
    } else if (c == '#' && !isPrivate && word_.empty()) {
      isPrivate = true;
    } else if (isPrivate || !mayFollowInName(viewOf(word_), c)) {
      return refuse(ErrorSyntaxBadCharacter);
    } else if (!word_.append(ctx_, char(c))) {
      return {};
    }
  }
  if (isPrivate) {
    if (number < 0 || number > GrammarSymbol::LastPrivateNumber) return refuse(ErrorSyntaxUnknownName);
    return makeSign(GrammarSymbol::FirstPrivate + number);
  }

  const DefinitionEntry definition = grammar_.definitionOf(ctx_, viewOf(word_));
  return definition ? makeReferenceNode(ctx_, definition) : refuse(ErrorSyntaxUnknownName);
}

// Appends to the name and judges each character by what is there already, so the array must come
// in empty. Because next has moved on, an error position lies behind the bad character.
bool readDefinitionName(Context& ctx, const TextRef& text, Array<char>& name) {
  for (u32 position = 0; position < text.length;) {
    const i32 c = text.codec->next(ctx, &text, &position);
    if (!mayFollowInName(viewOf(name), c)) return ctx.fail(ErrorSyntaxBadCharacter, position);
    if (!name.append(ctx, char(c))) return false;
  }
  return !name.empty() || ctx.fail(ErrorSyntaxBadCharacter, text.length);
}

// ---- classes ----

RegexTree RegexPattern::readClass() {
  Owned<RegexNode560> set = create<RegexNode560>(ctx_);
  if (!set || !readMembers(*set)) return {};
  return set;
}

bool RegexPattern::readMembers(RegexNode560& set) {
  // The end of the text is refused before it could become a member, so its value is free to mean
  // that no range can begin.
  constexpr i32 None = AtEnd;
  i32 previous = None;  // the member before, from which a range may begin
  bool inRange = false;
  for (;;) {
    i32 character = next();
    const bool isEscaped = character == '\\';
    if (isEscaped) {
      character = next();
      if (character == AtEnd) return ctx_.fail(ErrorSyntaxEscape, cursor_.clusterStart);
    }
    if (character == AtEnd) return ctx_.fail(ErrorSyntaxUnclosedClass, cursor_.clusterStart);
    if (character == Undecodable) return ctx_.fail(ErrorSyntaxBadCharacter, cursor_.clusterStart);
    if (!isEscaped) {
      // A hyphen just before the bracket has no upper end and joins the class as itself, as in
      // [a-].
      if (character == ']') return !inRange || addMember(set, labelOfCodePoint('-'));
      if (character == '^' && !set.hasLabels()) {
        set.negate();
        continue;
      }
      if (character == '-' && previous != None) {
        inRange = true;
        continue;
      }
    }
    // For [a-c] the a was added when it was read, and addRange adds b and c. Clearing previous
    // makes the next hyphen an ordinary member, so [a-c-e] holds a, b, c, the hyphen and e.
    if (inRange && previous >= 0 && character >= 0) {
      if (!addRange(set, previous, character)) return false;
      previous = None;
    } else {
      // Only single code points have others between them; else the hyphen stands for itself.
      if ((inRange && !addMember(set, labelOfCodePoint('-'))) || !addMember(set, grammar_.labelOf(ctx_, cursor_))) {
        return false;
      }
      previous = character;
    }
    inRange = false;
  }
}

/// The first one is in the class already. Surrogates and the byte order mark are no text.
bool RegexPattern::addRange(RegexNode560& set, i32 from, i32 to) {
  // Checked before any label is made, so that a huge range does not first fill the grammar with
  // symbols.
  if (u32(std::abs(to - from)) > MaximumLabelCount) return ctx_.fail(ErrorSyntaxTooComplex, cursor_.clusterStart);
  const i32 step = from < to ? 1 : -1;
  // Runs either way: [c-a] adds b and then a. Equal ends add nothing more.
  for (i32 c = from; c != to;) {
    c += step;
    const bool isText = !(c >= 0xD800 && c <= 0xDFFF) && c != ByteOrderMark;
    if (isText && !addMember(set, labelOfCodePoint(c))) return false;
  }
  return true;
}

bool RegexPattern::addMember(RegexNode560& set, Label label) {
  return label != LabelNone && set.addClassLabel(ctx_, label);
}

}  // namespace tavorine
