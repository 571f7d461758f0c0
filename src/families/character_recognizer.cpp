#include "families/character_recognizer.h"

namespace tavorine {

constinit const CharacterRecognizer::Methods CharacterRecognizerBase::table = {
    .object = {.destroy = [](Context&, Object*) {}, .getClass = nullptr},
};

}  // namespace tavorine
