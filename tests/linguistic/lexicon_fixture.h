// Lexicons in tests: made from words, and asked for them in both ways.
#pragma once

#include "linguistic/grammar_fixture.h"
#include "linguistic/lexicon/lexicon_word_iterator.h"

namespace tavorine {

// Both types have to be registered before a test creates a lexicon, so a fixture with its own
// SetUp has to call this one.
class LexiconTest : public GrammarTest {
 protected:
  using Words = std::set<std::string>;

  void SetUp() override {
    ASSERT_TRUE(engine.registerType(describe<LexiconResource>(KindConcrete, TypeId::LinguisticResource)));
    ASSERT_TRUE(engine.registerType(describe<LexiconWordIterator>(KindConcrete, 8)));
  }

  template <class List>
  host::Object compiledLexicon(const List& list) {
    host::Object object = engine.create(LexiconResource::typeId);
    // Compiles only if every word was taken; an empty handle stands for either failure.
    return addAll(object, list) && engine.compile(object) ? std::move(object) : host::Object();
  }
  template <class List>
  bool addAll(host::Object& object, const List& list) {
    const auto add = [&](std::string_view word) {
      return object.as<LexiconResource>()->addLexiconWord(engine.ctx, word);
    };
    // A null object is ruled out before `add` reaches into it, and the first refused word ends the
    // adding.
    return object && std::ranges::all_of(list, add);
  }

  /// Through the word iterator, where each word comes once.
  Words listed(const host::Object& object) {
    Words found;
    // A marker instead of an empty set, so a missing lexicon cannot pass for one without words.
    if (!object) return {"no lexicon"};
    const auto iterator = object.as<LexiconResource>()->openLexiconWordIterator(engine.ctx);
    HostTextEncoding* utf8 = statics<HostTextEncoding>(engine.ctx).defaultTextEncoding(engine.ctx, 1);
    for (; iterator && !iterator->isAtEnd(engine.ctx); iterator->next(engine.ctx)) {
      char room[200];
      // The length goes in as the room and comes out as the length of the word.
      CallerTextBuffer text = {room, sizeof room};
      if (!iterator->getWord(engine.ctx, utf8, &text)) return {"unreadable"};
      EXPECT_TRUE(found.emplace(room, text.length).second) << "twice";
    }
    return found;
  }
};

}  // namespace tavorine
