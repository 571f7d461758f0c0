/*
 * Checks the packed tree of a lexicon: which encoding is chosen, that each layout says the same,
 * and that malformed trees are refused. A graph is initialised with its header and layout, filled
 * with `setNode` and closed with `finish`, which checks the tree. `StoredGraph` gives it a stored
 * form, so that it can go through the engine's save, load and damage sweeps.
 */
#include "linguistic/lexicon/packed_graph.h"

#include <gtest/gtest.h>

#include "support/stored_form_sweep.h"

namespace tavorine {
namespace {

using Encoding = PackedGraph::Encoding;
using Layout = PackedGraph::Layout;

TEST(PackedGraphTest, TakesTheSmallestEncoding) {
  const auto encoding = [](u32 labels, u32 offsetBits, u32 pageBytes = 0) {
    return PackedGraph::Header{u16(labels), 9, u8(offsetBits)}.layout(pageBytes, false, false).encoding;
  };
  // 128 labels fit seven bits, 129 need eight. With 129, a 16th offset bit leads to the next wider
  // encoding, since `Label8Offset15` has room for 15.
  EXPECT_EQ(encoding(128, 16), Encoding::Label7Offset16);
  EXPECT_EQ(encoding(129, 15), Encoding::Label8Offset15);
  EXPECT_EQ(encoding(129, 16), Encoding::Label8Offset23);
  EXPECT_EQ(encoding(128, 17), Encoding::Label7Offset17);
  EXPECT_EQ(encoding(128, 18), Encoding::Label8Offset23);
  EXPECT_EQ(encoding(254, 24), Encoding::Label16Offset31);
  EXPECT_EQ(encoding(255, 1), Encoding::Label16Offset31);
  // Pages work with `Label7Offset16` alone, and one has to hold at least 3 bytes; 17 offset bits
  // or 129 labels leave no encoding.
  EXPECT_EQ(encoding(128, 16, 3), Encoding::Label7Offset16);
  EXPECT_EQ(encoding(128, 16, 2), Encoding::None);
  EXPECT_EQ(encoding(128, 17, 99), Encoding::None);
  EXPECT_EQ(encoding(129, 16, 99), Encoding::None);
}

/// A graph that can be stored in any layout.
struct StoredGraph : Object {
  static constexpr u32 typeId = 0x9031;
  static constexpr u32 formatVersion = 519;
  // Saving and loading both take the layout from here, so it has to be set before either and stay
  // the same in between.
  static inline Layout layout;

  bool init(Context&) { return true; }
  template <class Form>
  bool storedForm(Form& form) {
    PackedGraph::Header header = graph.header();
    if (!header.storedForm(form)) return false;
    if constexpr (Form::reading) {
      const bool inPlace = form.reader->stream->currentAddress(form.ctx) != nullptr;
      graph = {};
      return graph.loadPacked(form, header, layout, inPlace, nullptr);
    } else {
      return graph.savePacked(form, layout);
    }
  }

  PackedGraph graph;
  static const InterfaceEntry interfaces[];
};
constinit const InterfaceEntry StoredGraph::interfaces[] = {{Persistable::interfaceId, &persistable<StoredGraph>}, {}};

/// Everything that the graph says, but for the root's label.
std::vector<u32> contentsOf(const PackedGraph& graph, bool withLevels, bool withClasses) {
  std::vector<u32> contents = {graph.nodeCount(), graph.wordCount(), graph.longestWord(), graph.mostChildren()};
  for (u32 i = 0; i < graph.nodeCount(); i++) {
    const PackedGraph::Node node = graph.node(i);
    const PackedGraph::WordValues values = graph.wordValues(i);
    contents.insert(contents.end(), {node.firstChild, i > 0 ? node.label : 0u, node.isFinal,
                                     withLevels ? values.level : 0u, withClasses ? values.wordClass : 0u});
  }
  return contents;
}

TEST(PackedGraphTest, HoldsTheSameInEachLayout) {
  TestEngine engine{describe<StoredGraph>(KindConcrete, 3)};
  Context& ctx = engine.ctx;
  // Child counts, level by level. Node 0 has nodes 1 to 3, node 1 has 4 and 5, node 3 has 6 to 9,
  // and so on; the counts add up to 13, all nodes but the root.
  constexpr u32 nodeCount = 14, children[nodeCount] = {3, 2, 0, 4, 0, 1, 0, 0, 2, 0, 0, 1, 0, 0};
  PackedGraph graph;
  ASSERT_TRUE(graph.init(ctx, {100, nodeCount, 3}, {Encoding::Label16Offset31, 0, true, true}));
  // `next` is the first child of node i: 1, 4, 6, 6, 10 for the first five. A node without
  // children gets the same number as the node after it, so the children of i end where those of i
  // + 1 begin.
  for (u32 i = 0, next = 1; i < nodeCount; next += children[i++]) {
    graph.setNode(i, {next, Label(99 - i), i % 3 == 1}, {u8(10 * i + 1), u8(7 * i + 2)});
  }
  ASSERT_TRUE(graph.finish(ctx));
  // The deepest path is 0, 3, 8, 11, 13, four arcs long, and 13 is final since 13 % 3 is 1.
  EXPECT_EQ(contentsOf(graph, false, false)[2], 4u);

  for (const u32 values : {0, 1, 2, 3}) {
    const bool hasLevels = values & 1, hasClasses = values & 2;
    std::vector<Layout> layouts;
    for (const Encoding encoding : {Encoding::Label8Offset15, Encoding::Label7Offset16, Encoding::Label7Offset17,
                                    Encoding::Label8Offset23, Encoding::Label16Offset31}) {
      layouts.push_back({encoding, 0, hasLevels, hasClasses});
    }
    for (const u32 pageBytes : {5, 15, 1000}) {
      layouts.push_back({Encoding::Label7Offset16, pageBytes, hasLevels, hasClasses});
    }
    for (const Layout& layout : layouts) {
      SCOPED_TRACE(testing::Message() << "encoding " << int(layout.encoding) << ", pages of " << layout.pageBytes
                                      << ", values " << values);
      StoredGraph::layout = layout;
      host::Object object = engine.create(StoredGraph::typeId);
      PackedGraph& copy = object.as<StoredGraph>()->graph;
      ASSERT_TRUE(graph.copyTo(ctx, layout, copy));
      const auto expected = contentsOf(graph, hasLevels, hasClasses);
      // Both values are asked for even if the layout leaves them out, and then they have to read
      // as zero.
      ASSERT_EQ(contentsOf(copy, true, true), expected);
      host::Object loaded = engine.loadResident(*engine.save(object));
      ASSERT_EQ(contentsOf(loaded.as<StoredGraph>()->graph, true, true), expected);
      const auto use = [](host::Object& any) { contentsOf(any.as<StoredGraph>()->graph, true, true); };
      sweepStoredForm(engine, object, use, 0, Residence::AlsoDamaged);
    }
  }
}

TEST(PackedGraphTest, RefusesWhatIsNoTree) {
  TestEngine engine;
  struct Case {
    const char* what;
    u32 firstChildren[4];
    Label label;
  };
  // Accepted first children start at 1, never decrease and never pass the node count of 4; labels
  // stay below 10. In {1, 3, 4, 4} the root has 1 and 2, node 1 has 3 and the others have none,
  // while "late start" leaves node 1 without a parent.
  for (const auto& [what, firstChildren, label] : std::initializer_list<Case>{{"a tree", {1, 3, 4, 4}, 9},
                                                                              {"its own child", {1, 3, 2, 4}, 9},
                                                                              {"its own parent", {1, 1, 4, 4}, 9},
                                                                              {"backwards", {1, 4, 3, 4}, 9},
                                                                              {"too far", {1, 3, 5, 5}, 9},
                                                                              {"late start", {2, 3, 4, 4}, 9},
                                                                              {"unknown label", {1, 3, 4, 4}, 10}}) {
    PackedGraph graph;
    ASSERT_TRUE(graph.init(engine.ctx, {10, 4, 2}, {Encoding::Label8Offset15}));
    for (u32 i = 0; i < 4; i++) graph.setNode(i, {firstChildren[i], label, true}, {});
    EXPECT_EQ(graph.finish(engine.ctx), std::string_view(what) == "a tree") << what;
  }
}

}  // namespace
}  // namespace tavorine
