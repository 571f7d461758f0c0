// How a host's user fills a lexicon with words and lists them.
#include "core/labels/text_services.h"
#include "linguistic/lexicon/lexicon_word_iterator.h"
#include "recognizer/api/call.h"
#include "recognizer/api/public_tables.h"

namespace tavorine {

namespace {

// Refuses a lexicon that is in use, because adding words changes it. The text is decoded
// completely into a buffer of its own before the lexicon sees it, so a bad character partway adds
// nothing.
i32 lexiconAddWords(u32 engine, u32 handle, u32 encodingHandle, const CallerText* words) {
  const Call<LexiconResource> lexicon(engine, handle);
  if (!lexicon || !lexicon.isFree()) return 0;
  Context& ctx = lexicon.ctx();
  const HostTextEncoding* encoding = encodingOf(ctx, encodingHandle);
  OwnedText text(ctx);
  return encoding && isReadableText(ctx, words) && readText(ctx, *words, encoding->codec, text) &&
         lexicon->addLexiconWord(ctx, text);
}

u32 lexiconOpenWordIterator(u32 engine, u32 handle) {
  const Call<LexiconResource> lexicon(engine, handle);
  if (!lexicon) return 0;
  // Being a LexiconResource is not enough: the class covers other kinds too, and only LexiconKind
  // can be listed.
  if (lexicon->kindWord != LexiconResource::LexiconKind) {
    lexicon.ctx().fail(ErrorInvalidOperation, handle);
    return 0;
  }
  return handOut(lexicon.ctx(), lexicon->openLexiconWordIterator(lexicon.ctx()));
}

i32 wordIteratorGetWord(u32 engine, u32 handle, u32 encodingHandle, CallerTextBuffer* word) {
  const Call<LexiconWordIterator> iterator(engine, handle);
  if (!iterator) return 0;
  HostTextEncoding* encoding = encodingOf(iterator.ctx(), encodingHandle);
  // The buffer's record and the position are both checked before getWord, so an iterator at its
  // end reports ErrorIteratorAtEnd.
  return encoding && isWritableRecord(iterator.ctx(), word) && iterator.isBeforeEnd() &&
         iterator->getWord(iterator.ctx(), encoding, word);
}

}  // namespace

constinit const LexiconBuilderApi lexiconBuilderApi = {
    .lexiconAddWords = &lexiconAddWords,
    .lexiconOpenWordIterator = &lexiconOpenWordIterator,
};

// Testing and moving work for any HostIterator; only fetching the word needs a
// LexiconWordIterator.
constinit const WordIteratorApi wordIteratorApi = {
    .wordIteratorIsAtEnd = &isIteratorAtEnd<HostIterator>,
    .wordIteratorNext = &moveIterator<HostIterator>,
    .wordIteratorGetWord = &wordIteratorGetWord,
};

}  // namespace tavorine
