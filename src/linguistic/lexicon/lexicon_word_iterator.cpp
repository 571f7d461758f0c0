/*
 * Walks the words of a compiled lexicon for the host: init sets a cursor on the lexicon's graph,
 * next moves it on, and getWord turns the nodes on the cursor's path into text through the
 * lexicon's alphabet.
 */
#include "linguistic/lexicon/lexicon_word_iterator.h"

#include "core/labels/text_services.h"
#include "tavorine/api.h"

namespace tavorine {

bool LexiconWordIterator::init(Context& ctx, LexiconResource* lexicon) {
  if (!lexicon) return ctx.fail(ErrorInvalidArgument);
  // Until it is compiled, a lexicon has an empty graph, with no node to set the cursor on.
  if (!lexicon->isLexiconCompiled(ctx)) return ctx.fail(ErrorAttachRefused, lexicon);
  source_ = Used(ctx, lexicon);
  return cursor_.init(ctx, lexicon->graph());
}

bool LexiconWordIterator::next(Context& ctx) {
  if (cursor_.isAtEnd()) return ctx.fail(ErrorIteratorAtEnd, this);
  cursor_.next();
  return true;
}

bool LexiconWordIterator::getWord(Context& ctx, HostTextEncoding* encoding, CallerTextBuffer* buffer) {
  if (cursor_.isAtEnd()) return ctx.fail(ErrorIteratorAtEnd, this);
  OwnedText text(ctx);
  // The caller's buffer is written only after every label has been turned into text, so a failing
  // label leaves it untouched.
  for (u32 node : cursor_.word()) {
    if (!source_->alphabet->textOfLabel(ctx, source_->graph().node(node).label, text)) return false;
  }
  return writeCallerText(ctx, text, encoding, *buffer);
}

constinit const LexiconWordIterator::Methods LexiconWordIterator::table = {
    .base = {.object = objectMethods<LexiconWordIterator>(),
             .isAtEnd = slot<&LexiconWordIterator::isAtEnd>,
             .next = slot<&LexiconWordIterator::next>},
    .getWord = slot<&LexiconWordIterator::getWord>,
};
constinit const InterfaceEntry LexiconWordIterator::interfaces[] = {{WordIteratorApi::interfaceId, nullptr}, {}};

}  // namespace tavorine
