// A set of words, kept as a tree in which words share their beginnings. It stands for a large choice of words in an
// expression: a word that is already there costs nothing.
#pragma once

#include "core/array.h"
#include "core/held.h"

namespace tavorine {

class AutomatonBuilder {
 public:
  struct Node {
    u32 parent;
    Label label;
    bool isFinal;  ///< a word ends here
  };

  bool init(Context& ctx) { return children_.init(ctx) && nodes_.append(ctx, {0, LabelNone, false}); }

  bool addWord(Context&, std::span<const Label> word);
  bool merge(Context&, const AutomatonBuilder& other);

  /// Node 0 is the root; parents come before their children.
  std::span<const Node> nodes() const { return nodes_; }

 private:
  /// The child's number, made when it is missing; 0 without memory.
  u32 findOrAddChild(Context&, u32 parent, Label label);

  Part<HostStringMap> children_;  ///< by the parent's number and the label
  Array<Node> nodes_;
};

}  // namespace tavorine
