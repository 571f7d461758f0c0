// What the lexical decoder reads from the name of a language, or from its number where the name says nothing.
#pragma once

namespace tavorine {

class SimpleResource317;

/// Not so in Chinese and Japanese. Where it is so, quotes may stand alone, like words.
bool separatesWords(const SimpleResource317&);
/// French sets a space before its high punctuation.
bool isFrench(const SimpleResource317&);
/// Its words are parted by spaces, although the models of its script would run them together.
bool isKoreanGrammar(const SimpleResource317&);

}  // namespace tavorine
