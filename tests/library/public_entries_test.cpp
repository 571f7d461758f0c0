// Every function that the library offers to a host's user, with each of its arguments wrong in turn: the stated code
// and failure value, and nothing changed.
#include <cmath>
#include <functional>
#include <tuple>

#include "library_fixture.h"

namespace tavorine {
namespace {

// Drives the library's function tables with one wrong argument at a time and checks that a refused
// call gives its failure value, leaves the expected error code and changes nothing. The fixture
// prepares a recognizer that has run, its result and a compiled lexicon, from which the helpers
// open iterators on a first element. One test varies the engine and object handles, the other the
// remaining arguments. Both pass their calls as closures to refuse(), which compares the engine's
// live objects and memory and the shared text buffer before and after the call.
class PublicEntriesTest : public LibraryTest {
 protected:
  // The order matters: a result can be fetched only after a run, and a word iterator opens on a
  // compiled lexicon, while a new one refuses with ErrorAttachRefused. These are EXPECTs because
  // gtest's fatal assertions cannot be used in a constructor.
  PublicEntriesTest() {
    host::Object signs = engine.create(TypeId::PunctuationResource);
    EXPECT_TRUE(engine.addResource(recognizer, signs) && engine.input(recognizer).text("ab c") &&
                engine.run(recognizer));
    EXPECT_TRUE(lexicons.lexiconAddWords(user, lexicon.handle(), 0, &text) && engine.compile(lexicon));
    result = {user, providers.getRecognitionResult(user, recognizer.handle())};
  }

  // ---- iterators, on their first element ----

  host::Object texts() { return {user, results.resultOpenIterator(user, result.handle())}; }
  // The parent iterator is a temporary that is closed when this statement ends, so the child has
  // to go on working without it. The same holds for the alternatives of a word.
  host::Object words() { return {user, alternatives.scoredIteratorOpenChild(user, texts().handle())}; }
  host::Object wordAlternatives() { return {user, parts.labelIteratorOpenCandidates(user, words().handle())}; }
  host::Object listedWords() { return {user, lexicons.lexiconOpenWordIterator(user, lexicon.handle())}; }

  /// The list's functions serve every iterator.
  host::Object atEnd(host::Object iterator) {
    while (list.wordIteratorIsAtEnd(user, iterator.handle()) == 0) list.wordIteratorNext(user, iterator.handle());
    // The loop stops on a failure too, since the check then gives -1 and not 0; a bad handle
    // therefore cannot make the test hang.
    return iterator;
  }
  // The mark stays in marks_ for the rest of the test, so each later attempt to change the object
  // is answered with ErrorObjectInUse.
  host::Object inUse(host::Object object) {
    marks_.emplace_back(engine.ctx, object.get());
    return object;
  }
  // Gives an entry of the table an owner of its own for an object that the fixture keeps as well.
  // The entry's owner ends with the test body, before the fixture gives up its own.
  host::Object again(const host::Object& object) {
    return {user, engine.ctx.handles->handleOf(engine.ctx, object.get(), 1)};
  }

  /// Makes a call that must fail. Code 0: it says nothing.
  void refuse(const std::string& what, const std::function<f64()>& call, f64 failure, u32 code) {
    // Half-made objects and lost blocks show up in the engine's counts. The text buffer is
    // compared over its full 40 bytes and not just up to the first zero, so that a stray write
    // behind the text is noticed too.
    const auto state = [&] {
      return std::tuple(engine.liveObjects(), engine.liveBlocks(), engine.liveBytes(), std::string(room, sizeof room),
                        buffer.length);
    };
    const auto before = state();
    // Without this the code of the call before would remain, and a call that must say nothing
    // could not be told from one that repeats an error.
    engine.clearError();
    EXPECT_EQ(call(), failure) << what;
    EXPECT_EQ(engine.lastError(), code) << what << std::hex << ": " << engine.lastError();
    EXPECT_EQ(state(), before) << what;
  }

  const TextRecognitionApi& checks = api<TextRecognitionApi>();
  const ResultProviderApi& providers = api<ResultProviderApi>();
  const ResultApi& results = api<ResultApi>();
  const ScoredIteratorApi& alternatives = api<ScoredIteratorApi>();
  const LabelIteratorApi& parts = api<LabelIteratorApi>();
  const GrammarBuilderApi& grammars = api<GrammarBuilderApi>();
  const LexiconBuilderApi& lexicons = api<LexiconBuilderApi>();
  const WordIteratorApi& list = api<WordIteratorApi>();
  const LabelFilterApi& filters = api<LabelFilterApi>();
  const LabelListApi& labels = api<LabelListApi>();

  char room[40] = "untouched";
  CallerTextBuffer buffer{room, sizeof room};
  // Having no room is a proper question here: the fitting call of labelIteratorGetItems passes
  // this buffer and must succeed. A null pointer with a count of 1 is what the other test expects
  // to be refused.
  CallerItemBuffer items{};
  const CallerText text{"abc", 3};

  host::Object recognizer = engine.create(TypeId::SimpleRecognizer), lexicon = engine.create(TypeId::Lexicon), result;

 private:
  // Declared after the objects, so the marks are released before the fixture's own objects go.
  // They also end before the engine, which is a member of the base class.
  std::vector<Used<Object>> marks_;
};

// Tries every entry with an unknown engine, with no object, with an object of another type and,
// where there is one, with an object in the wrong state. The fitting call comes last. Its success
// proves that the earlier refusals were due to the handle and not to the bound arguments, and it
// may then change its object, as scoredIteratorNext or grammarAddPair do.
TEST_F(PublicEntriesTest, refuseObjectsThatDoNotFit) {
  // Binds everything behind the two handles, by value. The answer becomes an f64 so that flags,
  // counts, scores and handles fit one signature; a u32 handle survives this exactly and can be
  // cast back.
  const auto with = [](auto function, auto... arguments) {
    return [=](u32 engine, u32 object) { return f64(function(engine, object, arguments...)); };
  };
  constexpr bool opens = true;
  const CallerText *name = &text, *pattern = &text;
  // The lexicon must be the compiled one, as grammarAddResource answers an open one with
  // ErrorNotReady.
  const u32 other = lexicon.handle();

  // The failure value depends on what a function can answer: wordIteratorIsAtEnd gives 0 for "not
  // yet", so its failure is -1, while lexiconOpenWordIterator gives a handle and can use 0. An
  // entry whose unfit object is empty skips the call for the wrong state, and its code is then not
  // used.
  const struct {
    const char* name;
    f64 failure;
    std::function<f64(u32 engine, u32 object)> call;
    host::Object fitting, unfit;  ///< the second has the right type, but is in no state for it
    u32 code = 0;
    bool opensObject = false;
  } entries[] = {
      {"recognizeText", -1, with(checks.recognizeText, "ab", 2u), engine.create(TypeId::TextRecognizer), {}},
      {"getRecognitionResult", 0, with(providers.getRecognitionResult), again(recognizer),
       engine.create(TypeId::SimpleRecognizer), ErrorNotReady, opens},
      {"getRecognitionResultOfKind", 0, with(providers.getRecognitionResultOfKind, 1u), again(recognizer),
       engine.create(TypeId::SimpleRecognizer), ErrorNotReady, opens},
      {"resultGetScore", 0, with(results.resultGetScore), again(result), {}},
      {"resultOpenIterator", 0, with(results.resultOpenIterator), again(result), {}, 0, opens},

      {"scoredIteratorIsAtEnd", -1, with(alternatives.scoredIteratorIsAtEnd), texts(), {}},
      {"scoredIteratorNext", 0, with(alternatives.scoredIteratorNext), texts(), atEnd(texts()), ErrorIteratorAtEnd},
      {"scoredIteratorGetLabel", 0, with(alternatives.scoredIteratorGetLabel, 0u, &buffer), texts(), atEnd(texts()),
       ErrorIteratorAtEnd},
      {"scoredIteratorGetScore", -1, with(alternatives.scoredIteratorGetScore), texts(), atEnd(texts()),
       ErrorIteratorAtEnd},
      {"scoredIteratorOpenChild", 0, with(alternatives.scoredIteratorOpenChild), texts(), atEnd(texts()),
       ErrorIteratorAtEnd, opens},
      {"scoredIteratorGetSecondScore", -1, with(alternatives.scoredIteratorGetSecondScore), texts(), atEnd(texts()),
       ErrorIteratorAtEnd},
      {"scoredIteratorGetFlags", -1, with(alternatives.scoredIteratorGetFlags), texts(), atEnd(texts()),
       ErrorIteratorAtEnd},
      {"scoredIteratorGetFlagValue", -1, with(alternatives.scoredIteratorGetFlagValue), texts(), atEnd(texts()),
       ErrorIteratorAtEnd},

      {"labelIteratorIsAtEnd", -1, with(parts.labelIteratorIsAtEnd), words(), {}},
      {"labelIteratorNext", 0, with(parts.labelIteratorNext), words(), atEnd(words()), ErrorIteratorAtEnd},
      {"labelIteratorGetItems", 0, with(parts.labelIteratorGetItems, &items), words(), atEnd(words()),
       ErrorIteratorAtEnd},
      {"labelIteratorGetCount", -1, with(parts.labelIteratorGetCount), words(), atEnd(words()), ErrorIteratorAtEnd},
      {"labelIteratorGetScore", -1, with(parts.labelIteratorGetScore), words(), atEnd(words()), ErrorIteratorAtEnd},
      {"labelIteratorOpenCandidates", 0, with(parts.labelIteratorOpenCandidates), words(), atEnd(words()),
       ErrorIteratorAtEnd, opens},

      {"grammarAddPair", 0, with(grammars.grammarAddPair, 0u, 0u, name, pattern, 1.0f), engine.create(TypeId::Grammar),
       inUse(engine.create(TypeId::Grammar)), ErrorObjectInUse},
      {"grammarAddText", 0, with(grammars.grammarAddText, 0u, 0u, pattern, -1.0f), engine.create(TypeId::Grammar),
       inUse(engine.create(TypeId::Grammar)), ErrorObjectInUse},
      {"grammarAddResource", 0, with(grammars.grammarAddResource, 0u, name, other, 1.0f),
       engine.create(TypeId::Grammar), inUse(engine.create(TypeId::Grammar)), ErrorObjectInUse},
      {"lexiconAddWords", 0, with(lexicons.lexiconAddWords, 0u, name), engine.create(TypeId::Lexicon),
       inUse(engine.create(TypeId::Lexicon)), ErrorObjectInUse},
      {"lexiconOpenWordIterator", 0, with(lexicons.lexiconOpenWordIterator), again(lexicon),
       engine.create(TypeId::Lexicon), ErrorAttachRefused, opens},
      {"wordIteratorIsAtEnd", -1, with(list.wordIteratorIsAtEnd), texts(), {}},
      {"wordIteratorNext", 0, with(list.wordIteratorNext), listedWords(), atEnd(listedWords()), ErrorIteratorAtEnd},
      {"wordIteratorGetWord", 0, with(list.wordIteratorGetWord, 0u, &buffer), listedWords(), atEnd(listedWords()),
       ErrorIteratorAtEnd},

      {"labelFilterOpB", 0, with(filters.labelFilterOpB), engine.create(TypeId::LabelFilter),
       inUse(engine.create(TypeId::LabelFilter)), ErrorObjectInUse},
      {"labelFilterOpA", 0, with(filters.labelFilterOpA), engine.create(TypeId::LabelFilter),
       inUse(engine.create(TypeId::LabelFilter)), ErrorObjectInUse},
      {"labelFilterClusterOpD", 0, with(filters.labelFilterClusterOpD, "a", 1u), engine.create(TypeId::LabelFilter),
       inUse(engine.create(TypeId::LabelFilter)), ErrorObjectInUse},
      {"labelFilterClusterOpC", 0, with(filters.labelFilterClusterOpC, "a", 1u), engine.create(TypeId::LabelFilter),
       inUse(engine.create(TypeId::LabelFilter)), ErrorObjectInUse},
      {"labelFilterTextOpD", 0, with(filters.labelFilterTextOpD, "a", 1u), engine.create(TypeId::LabelFilter),
       inUse(engine.create(TypeId::LabelFilter)), ErrorObjectInUse},
      {"labelFilterTextOpC", 0, with(filters.labelFilterTextOpC, "a", 1u), engine.create(TypeId::LabelFilter),
       inUse(engine.create(TypeId::LabelFilter)), ErrorObjectInUse},
      {"getLabelCount", -1, with(labels.getLabelCount), engine.create(TypeId::PunctuationResource), {}},
      {"getLabel", 0, with(labels.getLabel, 0u, 0u, &buffer), engine.create(TypeId::PunctuationResource), {}},
  };

  // A live object whose type fits none of the entries. It must be reported, whereas a handle that
  // leads to nothing is refused without a code.
  const host::Object stranger = engine.create(HostAlphabet::growableId);
  for (const auto& entry : entries) {
    // The returned closure outlives this call, so it copies the two handles. The entry is taken by
    // reference, since it owns objects and stays in the table throughout.
    const auto call = [&](u32 engineHandle, u32 object) {
      return [=, &entry] { return entry.call(engineHandle, object); };
    };
    // The object's handle is good here, so the engine's handle alone must cause the refusal. This
    // engine must not record an error for it.
    refuse(entry.name + std::string(" of no engine"), call(user + 1000, entry.fitting.handle()), entry.failure, 0);
    refuse(entry.name + std::string(" of nothing"), call(user, 0), entry.failure, 0);
    refuse(entry.name + std::string(" of another type"), call(user, stranger.handle()), entry.failure,
           ErrorInvalidOperation);
    if (entry.unfit) {
      refuse(entry.name + std::string(" not possible now"), call(user, entry.unfit.handle()), entry.failure,
             entry.code);
    }
    // The value is only compared with the failure value, as what a function answers in detail is
    // not the subject here.
    const f64 answer = entry.call(user, entry.fitting.handle());
    EXPECT_NE(answer, entry.failure) << entry.name << std::hex << ": " << engine.lastError();
    // Takes over the handle that the call has just made, which nothing else owns, and closes it at
    // once.
    if (entry.opensObject) host::Object(user, u32(answer)).close();
  }
}

TEST_F(PublicEntriesTest, refuseArgumentsThatDoNotFit) {
  // Used here with a null pointer only, which must give ErrorBadBuffer whatever length stands
  // beside it.
  constexpr u32 UpToNul = 0xFFFFFFFF;
  /// What lies here wraps around the end of memory. In 32 bits the items' size would come out as 8.
  void* const highest = reinterpret_cast<void*>(~uintptr_t{15});
  // Sixteen bytes lie between this address and the end of memory, so 100 bytes from it would end
  // at address 84 after wrapping. The second buffer has a good address and no room, which is a
  // different error: ErrorCapacityExhausted.
  CallerTextBuffer wrapping{highest, 100}, small{room, 0};
  // At 12 bytes an item, 0x15555556 items take 0x100000008 bytes, of which 32 bits keep 8. Eight
  // bytes would still fit below the end of memory, so a product that was not widened would let
  // this buffer pass.
  CallerItemBuffer noItems{nullptr, 1}, wrappingItems{static_cast<ResultItem*>(highest), 0x15555556};
  // The byte 0xFF occurs nowhere in valid UTF-8. Grammars and lexicons report it as
  // ErrorSyntaxBadCharacter, filters and the text check as ErrorInvalidArgument.
  const CallerText empty{"", 0}, missing{nullptr, 5}, missingToo{nullptr, UpToNul}, undecodable{"a\xFF", 2};
  // Comparisons with a NaN are false, so a range check that only asks whether a weight is too
  // large or too small would accept it.
  const f32 nan = std::nanf("");

  std::vector<host::Object> objects;
  // Keeps the owner until the test ends and hands out the plain number, which stays good when the
  // vector grows and moves its elements.
  const auto keep = [&](host::Object object) { return objects.emplace_back(std::move(object)).handle(); };
  // The locals hide the fixture's methods of the same names, hence this->. The compiled lexicon is
  // not kept, as the fixture owns it.
  const u32 texts = keep(this->texts()), endOfTexts = keep(atEnd(this->texts())), words = keep(this->words()),
            ofWords = keep(wordAlternatives()), listed = keep(listedWords()), endOfList = keep(atEnd(listedWords())),
            checker = keep(engine.create(TypeId::TextRecognizer)), grammar = keep(engine.create(TypeId::Grammar)),
            open = keep(engine.create(TypeId::Lexicon)), filter = keep(engine.create(TypeId::LabelFilter)),
            signs = keep(engine.create(TypeId::PunctuationResource)), compiled = lexicon.handle();
  // An encoding is named by a handle, and 0 is accepted as well. The wrong one is a live filter,
  // so the refusal must come from its type and not from a dead handle.
  const u32 utf8 = engine.encoding(HostString::Utf8), utf16 = engine.encoding(HostString::Utf16), noEncoding = filter;

  const auto textOf = alternatives.scoredIteratorGetLabel;
  const auto originOf = alternatives.scoredIteratorOpenExtra;
  const auto itemsOf = parts.labelIteratorGetItems;
  const auto wordOf = list.wordIteratorGetWord;
  const auto labelOf = labels.getLabel;
  // Takes the three functions by their position in the table and not by name, so a change of the
  // table's order or size matters here.
  const auto [addPair, addExpression, addResource] = grammars;
  const auto addWord = lexicons.lexiconAddWords;
  const auto call = [&](auto function, auto... arguments) {
    return [=, this] { return f64(function(user, arguments...)); };
  };
  // Some cases have two faults and so fix the order of the checks. At the end and without a
  // buffer, scoredIteratorGetLabel reports the end but wordIteratorGetWord the buffer. Two
  // different encodings are reported before missing texts. The weight of 1.001 lies just above 1,
  // which the other test passes successfully.
  const struct {
    const char* what;
    std::function<f64()> call;
    u32 code;
    f64 failure = 0;
  } cases[] = {
      {"text in no encoding", call(textOf, texts, noEncoding, &buffer), ErrorArgumentMismatch},
      {"text to nowhere", call(textOf, texts, 0, nullptr), ErrorBadBuffer},
      {"text around the end of memory", call(textOf, texts, 0, &wrapping), ErrorBadBuffer},
      {"text without room", call(textOf, texts, 0, &small), ErrorCapacityExhausted},
      {"text of the end, to nowhere", call(textOf, endOfTexts, 0, nullptr), ErrorIteratorAtEnd},
      {"origin of a text", call(originOf, endOfTexts), ErrorInvalidOperation},
      {"origin of a word without lexicon", call(originOf, ofWords), ErrorNotReady},
      {"items to nowhere", call(itemsOf, words, nullptr), ErrorBadBuffer},
      {"items without room", call(itemsOf, words, &noItems), ErrorBadBuffer},
      {"items around the end of memory", call(itemsOf, words, &wrappingItems), ErrorBadBuffer},

      {"listed word in no encoding", call(wordOf, listed, noEncoding, &buffer), ErrorArgumentMismatch},
      {"listed word to nowhere", call(wordOf, listed, 0, nullptr), ErrorBadBuffer},
      {"listed word around the end of memory", call(wordOf, listed, 0, &wrapping), ErrorBadBuffer},
      {"listed word of the end, to nowhere", call(wordOf, endOfList, 0, nullptr), ErrorBadBuffer},
      {"listed word of another iterator", call(wordOf, texts, 0, &buffer), ErrorInvalidOperation},

      {"label in no encoding", call(labelOf, signs, 0, noEncoding, &buffer), ErrorArgumentMismatch},
      {"label to nowhere", call(labelOf, signs, 0, 0, nullptr), ErrorBadBuffer},
      {"label around the end of memory", call(labelOf, signs, 0, utf16, &wrapping), ErrorBadBuffer},
      {"label that is not there", call(labelOf, signs, 1000, 0, &buffer), ErrorIndexOutOfRange},

      {"name in two encodings", call(addPair, grammar, utf8, utf16, nullptr, nullptr, 1), ErrorArgumentMismatch},
      {"name in no encoding", call(addPair, grammar, 0, noEncoding, &text, &text, 1), ErrorArgumentMismatch},
      {"no name", call(addPair, grammar, 0, 0, nullptr, &text, 1), ErrorBadBuffer},
      {"no pattern", call(addPair, grammar, 0, 0, &text, &missingToo, 1), ErrorBadBuffer},
      {"empty name", call(addPair, grammar, 0, 0, &empty, &text, 1), ErrorInvalidArgument},
      {"empty pattern", call(addPair, grammar, 0, 0, &text, &empty, 1), ErrorInvalidArgument},
      {"undecodable pattern", call(addPair, grammar, utf8, utf8, &text, &undecodable, 1), ErrorSyntaxBadCharacter},
      {"large weight", call(addPair, grammar, 0, 0, &text, &text, 1.001f), ErrorInvalidArgument},
      {"weight that is no number", call(addPair, grammar, 0, 0, &text, &text, nan), ErrorInvalidArgument},

      {"expression in two encodings", call(addExpression, grammar, utf16, 0, &text, 1), ErrorArgumentMismatch},
      {"no expression", call(addExpression, grammar, 0, 0, &missing, 1), ErrorBadBuffer},
      {"expression of no weight", call(addExpression, grammar, 0, 0, &text, nan), ErrorInvalidArgument},

      {"resource in no encoding", call(addResource, grammar, noEncoding, &text, compiled, 1), ErrorArgumentMismatch},
      {"resource without name", call(addResource, grammar, 0, &missingToo, compiled, 1), ErrorBadBuffer},
      {"name for nothing", call(addResource, grammar, 0, &text, 0, 1), 0},
      {"name for a filter", call(addResource, grammar, 0, &text, filter, 1), ErrorArgumentMismatch},
      {"name for an open lexicon", call(addResource, grammar, 0, &text, open, 1), ErrorNotReady},
      {"resource of low weight", call(addResource, grammar, 0, &text, compiled, -2), ErrorInvalidArgument},

      {"word in no encoding", call(addWord, open, noEncoding, &text), ErrorArgumentMismatch},
      {"no word", call(addWord, open, 0, &missingToo), ErrorBadBuffer},
      {"empty word", call(addWord, open, 0, &empty), ErrorInvalidArgument},
      {"undecodable word", call(addWord, open, 0, &undecodable), ErrorSyntaxBadCharacter},

      {"nothing to allow", call(filters.labelFilterClusterOpC, filter, "", 0), ErrorInvalidArgument},
      {"nothing to forbid", call(filters.labelFilterTextOpD, filter, "", 0), ErrorInvalidArgument},
      {"missing text to allow", call(filters.labelFilterClusterOpC, filter, nullptr, 3), ErrorBadBuffer},
      {"undecodable text to forbid", call(filters.labelFilterClusterOpD, filter, "a\xFF", 2), ErrorInvalidArgument},
      {"missing text to check", call(checks.recognizeText, checker, nullptr, 3), ErrorBadBuffer, -1},
      {"undecodable text to check", call(checks.recognizeText, checker, "a\xFF", 2), ErrorInvalidArgument, -1},
  };
  // The cases share their objects, so a later one also relies on the refused calls before it
  // having left no trace.
  for (const auto& each : cases) refuse(each.what, each.call, each.failure, each.code);
}

}  // namespace
}  // namespace tavorine
