// Lists the words of a lexicon.
#pragma once

#include "linguistic/lexicon/lexicon_resource.h"
#include "linguistic/lexicon/word_cursor.h"

namespace tavorine {

class LexiconWordIterator final : public HostIterator {
 public:
  static constexpr u32 typeId = TypeId::LexiconWordIterator;
  using Arguments = void(LexiconResource*);

  struct Methods {
    HostIterator::Methods base;
    i32 (*getWord)(Context&, LexiconWordIterator*, HostTextEncoding*, CallerTextBuffer*);
  };

  /// On the first word. The lexicon must be compiled; it stays in use as long as it is listed.
  bool init(Context&, LexiconResource*);

  bool isAtEnd(Context&) const { return cursor_.isAtEnd(); }
  bool next(Context&);
  bool getWord(Context&, HostTextEncoding*, CallerTextBuffer*);

  static const Methods table;
  static const InterfaceEntry interfaces[];

 private:
  Used<LexiconResource> source_;
  WordCursor cursor_;
};

}  // namespace tavorine
