// The training ink has each character once, written with care. From it come the ways in which others may write it.
#pragma once

#include "labelled_ink.h"
#include "train/random.h"

namespace tavorine::train {

using Ink = std::vector<Stroke>;

/// Keeps the points that lie farther than `tolerance` from the line through their neighbours.
void keepCorners(Stroke&, f32 tolerance);

/// Kana and the like. Writers take more liberties with them, and most of a text is made of them.
inline bool isSimple(const Ink& character) {
  return character.size() <= 4;
}

/// The character with other proportions, perhaps in straight lines, with strokes joined or in another order.
Ink inAnotherHand(Ink character, Random&);

/// What lies between two cuts in a row when one of them is wrong: a part of a character, or ink of both.
Ink badlyCut(const Ink& character, const Ink& next, Random&);

}  // namespace tavorine::train
