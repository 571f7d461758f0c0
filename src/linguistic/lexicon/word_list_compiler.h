// Collects the words of a lexicon and makes the packed graph of them, with the alphabet that its labels index.
#pragma once

#include <string_view>

#include "linguistic/lexicon/packed_graph.h"
#include "linguistic/word_trie.h"

namespace tavorine {

class WordListCompiler {
 public:
  bool init(Context&);
  /// Begins with the words of a graph, without their values.
  bool init(Context&, const HostAlphabet&, const PackedGraph&);

  /// UTF-8. White space around the word is left out. A word that is there already keeps its values.
  bool addWord(Context&, std::string_view text, PackedGraph::WordValues);

  u32 wordCount() const { return wordCount_; }
  u32 longestWord() const { return longestWord_; }  ///< in labels

  Owned<HostAlphabet> makeAlphabet(Context&) const;
  bool compile(Context&, PackedGraph&) const;

 private:
  Owned<HostAlphabet> labels_;  ///< grows with the words
  WordTrie trie_;
  u32 wordCount_ = 0, longestWord_ = 0;
  bool hasLevels_ = false, hasClasses_ = false;
};

}  // namespace tavorine
