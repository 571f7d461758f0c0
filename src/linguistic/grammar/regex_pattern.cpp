#include "linguistic/grammar/regex_pattern.h"

#include <algorithm>

#include "core/labels/text_services.h"
#include "core/unicode/utf8.h"

namespace tavorine {

namespace {

constexpr i32 AnyCharacter = 0xF0005, LineEndA = 0xF0006, LineEndB = 0xF0007, FirstPrivateSymbol = 0xF0010,
              FirstCharacterKind = 0xF0020;
constexpr i32 LastPrivateNumber = 8;
constexpr std::string_view characterKinds[] = {"Lu", "Ll", "Digit", "Lower", "Upper", "Alpha", "Alnum"};
/// Each open group keeps three trees.
constexpr u32 MaxOpenGroups = 500;

constexpr bool isDigit(i32 c) {
  return c >= '0' && c <= '9';
}
constexpr bool isNameStart(i32 c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_';
}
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
  if (codePoints > 1) return ManyCodePoints;
  u32 position = cursor_.clusterStart;
  return text_.codec->next(ctx_, &text_, &position);
}

Label RegexPattern::labelOfCodePoint(i32 codePoint) {
  u8 bytes[MaxUtf8Length];
  const u32 length = encodeUtf8(codePoint, bytes);
  const TextRef text = utf8Text(ctx_, {reinterpret_cast<const char*>(bytes), length});
  return grammar_.labelOf(ctx_, wholeTextCursor(text));
}

bool RegexPattern::makeSymbol(i32 codePoint, RegexNode& part) {
  part = RegexNode::ofKind(RegexNode::Kind::Text);
  const Label label = labelOfCodePoint(codePoint);
  return label != LabelNone && part.labels.append(ctx_, label);
}

/// The character at the cursor as it is.
bool RegexPattern::readSymbol(RegexNode& part) {
  part = RegexNode::ofKind(RegexNode::Kind::Text);
  const Label label = grammar_.labelOf(ctx_, cursor_);
  return label != LabelNone && part.labels.append(ctx_, label);
}

// ---- groups ----

bool RegexPattern::Group::add(Context& ctx, RegexNode part) {
  return sequence.concatenate(ctx, std::exchange(last, std::move(part)));
}

bool RegexPattern::Group::endSequence(Context& ctx) {
  return sequence.concatenate(ctx, std::exchange(last, {})) && choices.alternate(ctx, std::exchange(sequence, {}));
}

bool RegexPattern::parse(RegexNode& tree) {
  Array<Group> groups;
  if (!statics<HostTextIterator>(ctx_).startCursor(ctx_, &text_, &cursor_) || !groups.append(ctx_, {})) return false;
  for (;;) {
    Group& group = groups.last();
    const i32 character = next();
    RegexNode part;
    switch (character) {
      case AtEnd:
      case ')':
        if ((character == AtEnd) != (groups.count() == 1)) {
          return ctx_.fail(ErrorSyntaxUnbalancedGroup, cursor_.clusterStart);
        }
        if (!group.endSequence(ctx_)) return false;
        part = std::move(group.choices);
        if (!part) return ctx_.fail(ErrorInvalidArgument, cursor_.clusterStart);
        if (character == AtEnd) {
          tree = std::move(part);
          return true;
        }
        groups.truncate(groups.count() - 1);
        if (!groups.last().add(ctx_, std::move(part))) return false;
        continue;
      case '(':
        if (groups.count() == MaxOpenGroups) return ctx_.fail(ErrorSyntaxTooComplex, cursor_.clusterStart);
        if (!groups.append(ctx_, {})) return false;
        continue;
      case '|':
        if (!group.last) break;
        if (!group.endSequence(ctx_)) return false;
        continue;
      case '*':
      case '+':
      case '?':
        if (!group.last) break;
        if (!group.last.wrap(ctx_, character == '*'   ? RegexNode::Kind::Star
                                   : character == '+' ? RegexNode::Kind::Plus
                                                      : RegexNode::Kind::Optional)) {
          return false;
        }
        continue;
      default:
        break;
    }
    if (!readPart(character, part) || !group.add(ctx_, std::move(part))) return false;
  }
}

bool RegexPattern::readPart(i32 character, RegexNode& part) {
  // Older engines take a closing bracket or brace without an opening one for an ordinary character.
  const bool isStrict = ctx_.engineVersion > 0x04020000;
  switch (character) {
    case Undecodable:
      return ctx_.fail(ErrorSyntaxBadCharacter, cursor_.clusterStart);
    case '.':
      return makeSymbol(AnyCharacter, part);
    case '%':
      return makeSymbol(LineEndA, part);
    case '$':
      return makeSymbol(LineEndB, part);
    case '\\':
      return readEscape(part);
    case '{':
      return readBraces(part);
    case '[':
      return readClass(part);
    case ']':
      return isStrict ? ctx_.fail(ErrorSyntaxStrayBracket, cursor_.clusterStart) : readSymbol(part);
    case '}':
      return isStrict ? ctx_.fail(ErrorSyntaxStrayBrace, cursor_.clusterStart) : readSymbol(part);
    default:
      return readSymbol(part);
  }
}

// ---- escapes and braces ----

bool RegexPattern::readEscape(RegexNode& part) {
  const i32 character = next();
  if (character == AtEnd) return ctx_.fail(ErrorSyntaxEscape, cursor_.clusterStart);
  if (character == Undecodable) return ctx_.fail(ErrorSyntaxBadCharacter, cursor_.clusterStart);
  if (character != 'p') return readSymbol(part);

  if (next() != '{') return ctx_.fail(ErrorSyntaxBadCharacter, cursor_.clusterStart);
  word_.clear();
  for (i32 c = next(); c != '}'; c = next()) {
    if (c == AtEnd) return ctx_.fail(ErrorSyntaxEscape, cursor_.clusterStart);
    if (c < 0) return ctx_.fail(ErrorSyntaxBadCharacter, cursor_.clusterStart);
    if (!word_.append(ctx_, c < 0x80 ? char(c) : '?')) return false;
  }
  const auto kind = std::ranges::find(characterKinds, viewOf(word_));
  if (kind == std::end(characterKinds)) return ctx_.fail(ErrorSyntaxUnknownName, cursor_.clusterStart);
  return makeSymbol(FirstCharacterKind + i32(kind - characterKinds), part);
}

bool RegexPattern::readBraces(RegexNode& part) {
  word_.clear();
  i32 number = -1;  // of a private symbol
  bool isPrivate = false;
  for (i32 c = next(); c != '}'; c = next()) {
    if (c == AtEnd) return ctx_.fail(ErrorSyntaxUnclosedBrace, cursor_.clusterStart);
    if (isPrivate && isDigit(c)) {
      number = std::min(std::max(number, 0) * 10 + c - '0', LastPrivateNumber + 1);
    } else if (c == '#' && !isPrivate && word_.empty()) {
      isPrivate = true;
    } else if (isPrivate || !mayFollowInName(viewOf(word_), c)) {
      return ctx_.fail(ErrorSyntaxBadCharacter, cursor_.clusterStart);
    } else if (!word_.append(ctx_, char(c))) {
      return false;
    }
  }
  if (isPrivate) {
    if (number < 0 || number > LastPrivateNumber) return ctx_.fail(ErrorSyntaxUnknownName, cursor_.clusterStart);
    return makeSymbol(FirstPrivateSymbol + number, part);
  }

  u32 index = ~0u;
  const Counted<RegexNode> definition = grammar_.definitionOf(ctx_, viewOf(word_), index);
  if (index == self_ && ++selfReferences_ && former_) {
    part = std::exchange(*former_, {});
    return true;
  }
  return definition ? part.refer(ctx_, definition) : ctx_.fail(ErrorSyntaxUnknownName, cursor_.clusterStart);
}

bool readDefinitionName(Context& ctx, const TextRef& text, Array<char>& name) {
  for (u32 position = 0; position < text.length;) {
    const i32 c = text.codec->next(ctx, &text, &position);
    if (!mayFollowInName(viewOf(name), c)) return ctx.fail(ErrorSyntaxBadCharacter, position);
    if (!name.append(ctx, char(c))) return false;
  }
  return !name.empty() || ctx.fail(ErrorSyntaxBadCharacter, text.length);
}

// ---- classes ----

bool RegexPattern::readClass(RegexNode& part) {
  part = RegexNode::ofKind(RegexNode::Kind::Class);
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
      if (character == ']') return !inRange || addMember(part, labelOfCodePoint('-'));
      if (character == '^' && part.labels.empty()) {
        part.isNegated = true;
        continue;
      }
      if (character == '-' && previous != None) {
        inRange = true;
        continue;
      }
    }
    if (inRange && previous >= 0 && character >= 0) {
      if (!addRange(part, previous, character)) return false;
      previous = None;
    } else {
      // Only single code points have others between them; else the hyphen stands for itself.
      if ((inRange && !addMember(part, labelOfCodePoint('-'))) || !addMember(part, grammar_.labelOf(ctx_, cursor_))) {
        return false;
      }
      previous = character;
    }
    inRange = false;
  }
}

/// The first one is in the class already. Surrogates and the byte order mark are no text.
bool RegexPattern::addRange(RegexNode& part, i32 from, i32 to) {
  if (u32(std::abs(to - from)) > MaximumLabelCount) return ctx_.fail(ErrorSyntaxTooComplex, cursor_.clusterStart);
  const i32 step = from < to ? 1 : -1;
  for (i32 c = from; c != to;) {
    c += step;
    const bool isText = !(c >= 0xD800 && c <= 0xDFFF) && c != ByteOrderMark;
    if (isText && !addMember(part, labelOfCodePoint(c))) return false;
  }
  return true;
}

bool RegexPattern::addMember(RegexNode& part, Label label) {
  return label != LabelNone && part.addToClass(ctx_, label);
}

}  // namespace tavorine
