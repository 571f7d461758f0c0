#include "core/unicode/composition.h"

#include <algorithm>
#include <compare>
#include <iterator>
#include <utility>

#include "core/unicode/character_tables.h"

namespace tavorine {

namespace {

bool isAccent(i32 codePoint) {
  const i32 combiningClass = combiningClassOf(codePoint);
  return combiningClass >= 200 && combiningClass <= 234;
}

i32* appendDecomposed(i32 codePoint, i32* out) {
  Decomposition parts;
  if (!standardDecompositionOf(codePoint, &parts) || parts.tag != DecompositionCanonical) {
    *out++ = codePoint;
    return out;
  }
  for (i32 part : parts.mapping()) out = appendDecomposed(part, out);
  return out;
}

/// Merges two neighbouring runs of marks, each in order. Works without memory and stays fast for texts that are nothing
/// but marks: the longer run is halved, what belongs before its second half moves there, and both sides go on alike.
void mergeMarks(i32* first, i32* middle, i32* last) {
  if (first == middle || middle == last || combiningClassOf(middle[-1]) <= combiningClassOf(*middle)) return;
  if (last - first == 2) {
    std::swap(*first, *middle);
    return;
  }
  i32 *leftCut, *rightCut;
  if (middle - first > last - middle) {
    leftCut = first + (middle - first) / 2;
    rightCut = std::lower_bound(middle, last, combiningClassOf(*leftCut),
                                [](i32 mark, i32 wanted) { return combiningClassOf(mark) < wanted; });
  } else {
    rightCut = middle + (last - middle) / 2;
    leftCut = std::upper_bound(first, middle, combiningClassOf(*rightCut),
                               [](i32 wanted, i32 mark) { return wanted < combiningClassOf(mark); });
  }
  middle = std::rotate(leftCut, middle, rightCut);
  mergeMarks(first, leftCut, middle);
  mergeMarks(middle, rightCut, last);
}

/// Marks of one class keep their order: they stack.
void sortMarks(i32* first, i32* last) {
  if (last - first < 2) return;
  i32* middle = first + (last - first) / 2;
  sortMarks(first, middle);
  sortMarks(middle, last);
  mergeMarks(first, middle, last);
}

/// What two neighbours become, or -1.
i32 composedPair(i32 first, i32 second) {
  if (second < 0x300) return -1;  // nothing below the first combining mark joins a letter
  if (first >= 0x1100 && first <= 0x1112 && second >= 0x1161 && second <= 0x1175) {
    return 0xAC00 + ((first - 0x1100) * 21 + second - 0x1161) * 28;
  }
  if (second > 0x11A7 && second <= 0x11C2 && graphemeBreakOf(first) == GraphemeBreakLv) return first + second - 0x11A7;

  const auto isBefore = [=](const CompositionPair& pair) {
    return pair.first != first ? pair.first < first : pair.second < second;
  };
  const auto* pair = std::partition_point(std::begin(CompositionPairs), std::end(CompositionPairs), isBefore);
  const bool found = pair != std::end(CompositionPairs) && pair->first == first && pair->second == second;
  return found ? pair->composed : -1;
}

/// Puts a decomposed text together again, in place.
std::span<i32> composeDecomposed(std::span<i32> text) {
  i32* end = text.data();
  i32* letter = nullptr;  // what later marks may join
  i32 classBetween = -1;  // of the last mark that stayed behind the letter, -1 when nothing did
  for (i32 codePoint : text) {
    const i32 combiningClass = std::max(combiningClassOf(codePoint), 0);
    if (letter && classBetween < combiningClass) {
      const i32 composed = composedPair(*letter, codePoint);
      if (composed >= 0) {
        *letter = composed;
        continue;
      }
    }
    if (combiningClass == 0) {
      letter = end;
      classBetween = -1;
    } else {
      classBetween = combiningClass;
    }
    *end++ = codePoint;
  }
  return {text.data(), end};
}

}  // namespace

std::span<i32> decomposeText(std::span<const i32> text, i32* out) {
  i32* end = out;
  i32* marks = out;  // where the marks after the last letter start
  for (i32 codePoint : text) {
    i32* part = end;
    end = appendDecomposed(codePoint, end);
    for (; part != end; ++part) {
      if (combiningClassOf(*part) > 0) continue;
      sortMarks(marks, part);
      marks = part + 1;
    }
  }
  sortMarks(marks, end);
  return {out, end};
}

std::span<i32> composeText(std::span<const i32> text, i32* out) {
  return composeDecomposed(decomposeText(text, out));
}

std::span<i32> composeWithoutAccents(std::span<const i32> text, i32* out) {
  const std::span<i32> parts = decomposeText(text, out);
  return composeDecomposed({out, std::remove_if(parts.data(), parts.data() + parts.size(), isAccent)});
}

i32 presentationFormOf(std::span<const i32> letter, DecompositionTag form) {
  // Compared as the table is sorted: by the code points of the letter, then by the form.
  const auto isBefore = [&](i32 candidate) {
    Decomposition parts;
    standardDecompositionOf(candidate, &parts);
    const auto order = std::lexicographical_compare_three_way(parts.mapping().begin(), parts.mapping().end(),
                                                              letter.begin(), letter.end());
    return order != 0 ? order < 0 : parts.tag < form;
  };
  const u16* found = std::partition_point(std::begin(PresentationForms), std::end(PresentationForms), isBefore);
  Decomposition parts;
  if (found == std::end(PresentationForms) || !standardDecompositionOf(*found, &parts)) return -1;
  return parts.tag == form && std::ranges::equal(parts.mapping(), letter) ? *found : -1;
}

}  // namespace tavorine
