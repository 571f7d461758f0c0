/*
 * Defines the abstract recognizer's method table, which fills only the object's slots and leaves
 * the others null.
 */
#include "families/character_recognizer.h"

namespace tavorine {

constinit const CharacterRecognizer::Methods CharacterRecognizerBase::table = {
    .object = objectMethods<CharacterRecognizerBase>(),
};

}  // namespace tavorine
