// Where characters stand on a line, in heights of an x: how far below the base line they reach and how tall they are.
#pragma once

#include <string_view>

#include "tavorine/types.h"

namespace tavorine::train {

struct LetterShape {
  u32 code;  ///< 11, 13 and 14 are also compared by their width
  f32 bottom, height;
  bool isReliable;              ///< the height tells that of the line
  std::string_view characters;  ///< that usually look so
  std::string_view others;      ///< that some people write so
};

/// Medians over the words of the training ink.
inline constexpr LetterShape letterShapes[] = {
    {0, 0, 1, true, "acemnorsuvwxz", ""},   {1, 0, 2, true, "bdhklABCDEFGHIJKLMNOPRSTUVWXZ/", "f"},
    {4, 0, 1.6f, true, "i0123456789&", ""}, {2, 1.1f, 2.2f, true, "gpqy", ""},
    {3, 1.1f, 2.7f, true, "j", "f"},        {7, 0.3f, 2.4f, true, "fQY()@", ""},
    {5, 0, 2.3f, true, "!?", ""},           {8, 0, 1.85f, true, "t", ""},
    {10, -1.4f, 0.7f, false, "'\"", ""},    {11, -0.7f, 0.12f, false, "-", ""},
    {13, 0.5f, 0.6f, false, ",", ""},       {14, 0, 0.15f, false, ".", ""},
    {19, -0.2f, 0.8f, true, ":+", ""},      {30, 0.5f, 1.5f, false, ";", ""},
    {31, -0.2f, 0.6f, false, "=", ""},
};

/// Indices of `letterShapes`, -1 for none. Letters that are written as one have the shape that is closest to both.
struct LabelShapes {
  i8 usual, other;
};
LabelShapes shapesOf(std::string_view label);

}  // namespace tavorine::train
