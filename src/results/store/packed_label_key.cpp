/*
 * Turns a key into its two vertex keys, by arithmetic alone for a label without ink and by asking
 * the recognizer for one read from ink.
 */
#include "results/store/packed_label_key.h"

#include "families/character_recognizer.h"

namespace tavorine {

KeyRange inkRangeOfKey(Context& ctx, PackedLabelKey key, CharacterRecognizer* recognizer) {
  const i32 position = key.position();
  // The distance is negative, so the sum is the lower end: position 7 with distance -3 gives {4,
  // 7}. This case returns before the recognizer is touched, so a distance key can be resolved with
  // a null one.
  if (key.isDistance()) return {position + key.distance(), position};
  return {recognizer->segmentStartKey(ctx, position, key.hypothesis()),
          recognizer->segmentEndKey(ctx, position, key.hypothesis())};
}

}  // namespace tavorine
