// WordListCompiler: collects the words of a lexicon and makes the packed graph of them, with the alphabet that its
// labels index.
#pragma once

#include <string_view>

#include "linguistic/lexicon/packed_graph.h"
#include "linguistic/word_trie.h"

namespace tavorine {

class WordListCompiler final : public Embeddable {
 public:
  static constexpr u32 typeId = TypeId::WordListCompiler;
  using Self = WordListCompiler;

  bool init(Context&);
  /// Goes on with a copy of that alphabet.
  bool setWordListLabels(Context&, const HostAlphabet*);
  /// Adds the words of a graph that has these labels.
  bool importPackedGraph(Context&, const PackedGraph*);

  /// UTF-8. White space around the word is left out. A word that is there already keeps its values.
  bool addWord(Context&, std::string_view text, PackedGraph::WordValues);

  u32 wordCount() const { return wordCount_; }
  u32 longestWord() const { return longestWord_; }  ///< in labels

  Owned<HostAlphabet> makeWordListAlphabet(Context&) const;
  bool compile(Context&, PackedGraph&) const;

  struct Statics {
    i32 (*addCompilerWord)(Context&, Self*, const u8* text, u32 length, u8 level, u8 wordClass);
    HostAlphabet* (*makeWordListAlphabet)(Context&, Self*);
    PackedGraph* (*compileWordList)(Context&, Self*);  ///< in a block of the host's; the caller destroys and frees it
    i32 (*setWordListLabels)(Context&, Self*, const HostAlphabet*);
    i32 (*importPackedGraph)(Context&, Self*, const PackedGraph*);
  };
  static const Statics statics;

 private:
  void markWord(u32 node, u32 length, PackedGraph::WordValues);

  Owned<HostAlphabet> labels_;  ///< grows with the words
  WordTrie trie_;
  u32 wordCount_ = 0, longestWord_ = 0;
  bool hasLevels_ = false, hasClasses_ = false;
};

}  // namespace tavorine
