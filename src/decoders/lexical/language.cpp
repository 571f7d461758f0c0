/*
 * Answers three yes-or-no questions about a language by comparing its name with fixed lists. The
 * first two look at the locale prefix and use the number only if that is empty; the Korean test
 * needs the whole name and ignores the number.
 */
#include "decoders/lexical/language.h"

#include <algorithm>

#include "families/resource_name.h"
#include "linguistic/language_resource.h"

namespace tavorine {

namespace {

// The range includes both ends: 10 and 11 have no separators, 9 and 12 do.
enum LanguageNumber : u16 { French = 2, FirstWithoutSeparators = 10, LastWithoutSeparators = 11 };

constexpr const char* withoutSeparators[] = {"ja_JP",
                                             "zh_CN",
                                             "zh_TW",
                                             "japanese",
                                             "simplified_chinese",
                                             "traditional_chinese",
                                             "traditional_chinese_hong_kong"};
constexpr const char* koreanGrammarNames[] = {"ko_KR-lk-grm",          "korean-lk-grm",      "ko_KR_wansung-lk-grm",
                                              "korean_wansung-lk-grm", "ko_KR_johab-lk-grm", "korean_johab-lk-grm"};

bool isAmong(std::string_view name, std::span<const char* const> names) {
  // Compares the characters, not the pointers, and only a full match counts, case included.
  return std::ranges::any_of(names, [&](const char* each) { return name == each; });
}

}  // namespace

bool separatesWords(const SimpleResource317& language) {
  const std::string_view locale = localePrefix(nameOf(language));
  if (locale.empty()) return language.value < FirstWithoutSeparators || language.value > LastWithoutSeparators;
  // A locale that is not listed separates words, even if its number is 10 or 11.
  return !isAmong(locale, withoutSeparators);
}

bool isFrench(const SimpleResource317& language) {
  const std::string_view locale = localePrefix(nameOf(language));
  return locale.empty() ? language.value == French : locale == "fr_FR";
}

bool isKoreanGrammar(const SimpleResource317& language) {
  return isAmong(nameOf(language), koreanGrammarNames);
}

}  // namespace tavorine
