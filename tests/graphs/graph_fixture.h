// Graphs in tests: over real lexicons or over resources that a test draws arc by arc, and asked for their arcs and
// words as text. In that text the reserved labels are  _ space  / line break  ~ no-break space  | word break
// ^ soft break  < enclosure  # class  @ any other.
#pragma once

#include <deque>
#include <map>

#include "graphs/label_path_trie.h"
#include "linguistic/lexicon_fixture.h"
#include "support/graph_types.h"
#include "support/scripted_recognizer.h"

namespace tavorine {

// Splits UTF-8 at each byte that is not a continuation byte: "lö" is 6C C3 B6 and gives "l" and
// "ö". A combining mark becomes a string of its own. The text must not begin with a continuation
// byte, as there would be no string to add it to.
inline std::vector<std::string> charactersOf(std::string_view text) {
  std::vector<std::string> characters;
  for (char byte : text) {
    if ((byte & 0xC0) != 0x80) characters.emplace_back();
    characters.back() += byte;
  }
  return characters;
}

// The symbol is the whole text of one label and may have several characters.
struct DrawnArc {
  u32 from;
  std::string symbol;
  u32 to;
  Cost cost = 0;
};

/// Its scores tell what they were asked: a digit for the operation, one for each class, two for the state.
struct DrawnResource : LabeledResource {
  std::vector<DrawnArc> arcs;
  std::set<u32> finals;
  host::Object symbols;
  // The class of a state is its number modulo classes, so that must not be 0. Tests may change
  // these after construction, as the methods read them at each call.
  u32 states = 0, classes = 1, minShare = 0, failingState = NoStateId, expansions = 0;
  // Each object has its own table, so a test can replace one method without touching other
  // resources.
  Methods operations = {};

  // Valid because the table that calls it is only installed by the constructor below.
  static DrawnResource& of(LabeledResource* self) { return *static_cast<DrawnResource*>(self); }

  // The object must stay where it was built, because methodTable points into it. A copied or moved
  // one would go on using the table of the old one.
  DrawnResource(host::Engine& engine, std::vector<DrawnArc> drawn, std::set<u32> finalStates)
      : LabeledResource{}, arcs(std::move(drawn)), finals(std::move(finalStates)) {
    std::vector<host::AlphabetEntry> texts;
    for (const DrawnArc& arc : arcs) {
      // One more than the highest state on an arc: 0 to 1 and 1 to 3 give 4. Final states do not
      // raise it, and without arcs it stays 0.
      states = std::max({states, arc.from + 1, arc.to + 1});
      // A symbol on several arcs gets one entry, in the order of first use.
      if (!std::ranges::count(texts, arc.symbol, &host::AlphabetEntry::text)) texts.push_back({arc.symbol});
    }
    symbols = engine.makeAlphabet(texts);

    using Self = LabeledResource;
    Methods& m = operations;
    methodTable = &m.base.object;
    m.base.object.getClass = [](Context& ctx, const Object*) { return ctx.classOf(TypeId::LabeledResource); };
    m.resourceAlphabet = [](Context&, Self* self) { return of(self).symbols.as<HostAlphabet>(); };
    m.forEachLabel = [](Context& ctx, Self* self, VisitLabel visit, void* user) -> i32 {
      // Stops at the first visit that returns 0 and then returns 0 itself. A symbol on two arcs is
      // reported twice.
      return std::ranges::all_of(of(self).arcs, [&](const DrawnArc& arc) {
        return visit(ctx, labelOfUtf8(ctx, *of(self).symbols.as<HostAlphabet>(), arc.symbol), user) != 0;
      });
    };
    m.stateCount = [](Context&, Self* self, u32) { return of(self).states; };
    m.classCount = [](Context&, Self* self) { return of(self).classes; };
    m.unitScaleA = [](Context&, Self* self) { return of(self).minShare; };
    m.unitScaleB = always<65536>;
    m.createCostTable = always<nullptr>;
    m.costTableFlag = always<0>;
    m.isAutomaton = m.hasWordAttributeA = m.hasWordAttributeB = m.hasClassTrigrams = m.optionByte = always<0>;
    m.stateIsFinal = [](Context&, Self* self, u32 state) { return u32(of(self).finals.count(state)); };
    // The number of all arcs bounds the successors of each state. That matters because expand
    // writes its results without checking for room.
    m.maxSuccessorCount = [](Context&, Self* self, u8* inRow) { return *inRow = 0, i32(of(self).arcs.size()); };
    m.expandState = [](Context& ctx, Self* self, ResourceExpansion* out) { return of(self).expand(ctx, *out); };
    m.stateAttributeB = [](Context&, Self* self, CostTable*, u32 state) { return state % of(self).classes; };
    // The state can be read back from the last two digits as long as it is below 100: state 7
    // gives 10007 here and 20007 from wordCost.
    m.attributeACost = [](Context&, Self*, CostTable*, u32 state) { return i32(10000 + state); };
    m.wordCost = [](Context&, Self*, CostTable*, u32 state) { return i32(20000 + state); };
    m.wordCostAfterClass = [](Context&, Self*, CostTable*, u8 a, u32 state) { return i32(30000 + a * 100 + state); };
    // Classes 1 and 2 in state 3 give 41203, so a test sees the order in which the classes were
    // passed. This needs classes below 10.
    m.classPairCost = [](Context&, Self*, CostTable*, u8 a, u8 b, u32 state) {
      return i32(40000 + a * 1000 + b * 100 + state);
    };
    m.wordCostAfterClasses = [](Context&, Self*, CostTable*, u8 a, u8 b, u32 state) {
      return i32(50000 + a * 1000 + b * 100 + state);
    };
    m.finalCost = [](Context&, Self*, CostTable*, u32 state) { return i32(60000 + state); };
  }

  // Gives the arcs in the order they were drawn. Calls are counted before anything else, failing
  // ones too, so a test can tell whether a graph asked again.
  i32 expand(Context& ctx, ResourceExpansion& out) {
    expansions++;
    i32 count = 0;
    for (const DrawnArc& arc : arcs) {
      if (arc.from != out.state) continue;
      out.targets[count] = arc.to;
      out.costs[count] = arc.cost;
      // The count moves on only here, because the three arrays share an index.
      out.labels[count++] = labelOfUtf8(ctx, *symbols.as<HostAlphabet>(), arc.symbol);
    }
    // Failure is reported after the arrays were filled. While failingState has its default, only a
    // request for NoStateId itself fails.
    return out.state == failingState ? -1 : count;
  }
};

// A test makes resources with lexicon, drawn or keep, stacks a graph over them, and hands it to
// use, which binds it to the recognizer and the trie. Only then can it be asked for arcs. The
// fixture owns the resources, and the graphs refer to them.
class GraphTest : public LexiconTest {
 protected:
  using Graph = Owned<LinguisticGraph>;
  using Texts = std::vector<std::string>;
  using Costs = std::map<std::string, Cost>;
  using ArcList = std::vector<GraphArc>;
  // Pointers to member functions, so that the same question can be put to any of the three
  // expansions.
  static constexpr Expansion Letters = &LinguisticGraph::expandStateArcs,
                             WordEnds = &LinguisticGraph::expandWordEndArcs,
                             Alternates = &LinguisticGraph::expandAlternateArcs;
  static constexpr std::string_view Latin = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789-.,";
  static constexpr std::string_view Joiner = "\u200D";

  struct Question {
    GraphState state = {};
    Expansion expansion = Letters;
    // The default equals the fixture's first position but does not follow it. After allowOnly, a
    // question that is to see the new restriction must name the position itself.
    u32 positionA = 5, positionB = 0, tag = 0;
    LabelPathNode* parent = nullptr;
  };

  void SetUp() override {
    LexiconTest::SetUp();
    ASSERT_TRUE(registerGraphTypes(engine));
    // The parent type is registered before ScriptedResource, which names it, and both before the
    // object is created.
    ASSERT_TRUE(engine.registerType(describe<ClassifierResource>(KindAbstract, TypeId::ResourceBase)));
    ASSERT_TRUE(engine.registerType(describe<ScriptedResource>(KindConcrete, TypeId::ClassifierResource)));
    classifier = engine.create(ScriptedResource::typeId);
    recognizer.emplace(classifier);
    recognizer->available = 10;
    // Comes last, as it writes to the resource of the recognizer.
    useAlphabet(Latin);
  }

  // ---- making ----

  /// One label for each character, then for each longer text.
  void useAlphabet(std::string_view characters, const Texts& longer = {}) {
    std::vector<host::AlphabetEntry> entries;
    for (const std::string& text : charactersOf(characters)) entries.push_back({text});
    for (const std::string& text : longer) entries.push_back({text});
    // Replaces the whole alphabet and hands it to the resource. A graph that was bound before must
    // be bound again, because the trie was sized for the old labels.
    recognizer->resource->labelSet = {ctx, static_cast<HostAlphabet*>(engine.makeAlphabet(entries).give())};
  }
  void useLatinAnd(std::string_view more) { useAlphabet(std::string(Latin) + std::string(more)); }
  const HostAlphabet& alphabet() { return *recognizer->resource->labelSet; }
  Label label(std::string_view text) { return labelOfUtf8(ctx, alphabet(), text); }

  LabeledResource& keep(host::Object resource) {
    return *kept_.emplace_back(std::move(resource)).as<LabeledResource>();
  }
  LabeledResource& lexicon(const Texts& list) { return keep(compiledLexicon(list)); }
  // The deque builds the resource in place and does not move earlier ones when it grows, which
  // their pointers into themselves require.
  DrawnResource& drawn(std::vector<DrawnArc> arcs, std::set<u32> finals) {
    return drawn_.emplace_back(engine, std::move(arcs), std::move(finals));
  }
  // The name must be shorter than the field: the zeros written first then end it, and nothing of a
  // longer earlier name remains.
  static void setName(ResourceBase& resource, std::string_view name) {
    std::ranges::fill(resource.name, '\0');
    std::ranges::copy(name, resource.name);
  }

  /// The resource's graph under these decorators, the innermost first.
  template <class... Decorators>
  Graph stack(LabeledResource& resource) {
    Graph made = create<LabelMappedGraph>(ctx, LabelMappedGraph::Parameters{&resource});
    // The fold wraps from left to right, so stack<A, B> puts B around A, and it stops at the first
    // failure with an empty graph. Without decorators the mapped graph is returned as it is.
    return made && (wrapIn<Decorators>(ctx, made) && ...) ? std::move(made) : Graph();
  }
  // The trie is sized for the current alphabet before the graph gets to see it.
  bool bind() { return trie.reset(ctx, alphabet().labelCount(ctx)) && graph->bindRecognizer(ctx, *recognizer, trie); }
  /// Makes it the graph that is asked.
  void use(Graph made) {
    graph = std::move(made);
    // A failed assertion leaves only this function, not the test that called it.
    ASSERT_TRUE(graph && bind());
  }
  // Each character must have a label in the alphabet, as the label is the index into the mask. The
  // graph must leave the caller's mask unchanged.
  void allowOnly(std::string_view characters) {
    std::vector<u8> mask(alphabet().labelCount(ctx));
    for (const std::string& text : charactersOf(characters)) mask[label(text)] = 1;
    const std::vector<u8> before = mask;
    graph->restrictLabels(ctx, mask.data());
    EXPECT_EQ(mask, before);
    // Moves on, so that accepted asks at a position for which nothing was answered under the old
    // restriction.
    position++;
  }

  // ---- asking ----

  std::string textOf(Label of) {
    static const std::map<Label, std::string> marks = {{LabelSpace, "_"},     {LabelLineBreak, "/"},
                                                       {LabelWordBreak, "|"}, {LabelNoBreakSpace, "~"},
                                                       {LabelSoftBreak, "^"}, {LabelEncloseBegin, "<"}};
    if (of >= FirstReservedLabel) return marks.count(of) ? marks.at(of) : isClassLabel(of) ? "#" : "@";
    OwnedText text(ctx);
    EXPECT_TRUE(alphabet().textOfLabel(ctx, of, text));
    return std::string(std::string_view(text));
  }
  // Goes up to the root first, so the text reads from the first label to the last. No path gives
  // an empty text.
  std::string textOf(const LabelPathNode* path) { return path ? textOf(path->parent) + textOf(path->label) : ""; }

  /// The path, the label where the path does not end with it, "." when accepting, and what is not 0 of cost, kind, tag.
  std::string textOf(const GraphArc& arc) {
    // A path "lo" that ends with the arc's label, accepting, with cost 12 and tag 1, gives "lo.
    // +12 t1". If the arc's label is a space instead, it begins "lo(_)".
    const auto field = [](const std::string& name, i32 value) { return value ? name + std::to_string(value) : ""; };
    const bool endsWithLabel = arc.path && arc.path->label == arc.label;
    return textOf(arc.path) + (endsWithLabel ? "" : std::string("(") + textOf(arc.label) + ")") +
           (arc.state().has(Accepting) ? "." : "") + field(" +", arc.cost) + field(" k", arc.kind) +
           field(" t", arc.tag);
  }

  // The request points into the buffer, which must outlive it and keep its size.
  ExpansionRequest requestFor(const Question& question, ArcList& buffer) {
    return {.state = question.state,
            .pathTrie = &trie,
            .pathParent = question.parent,
            .tag = question.tag,
            .positionA = question.positionA,
            .positionB = question.positionB,
            .arcs = buffer.data(),
            .capacity = i32(buffer.size())};
  }
  /// Nothing: the expansion failed.
  std::optional<ArcList> tryArcs(const Question& question) {
    ArcList buffer(ArcBufferSize), all;
    ExpansionRequest request = requestFor(question, buffer);
    // Asks again with skip raised by what has come so far, until an answer is 0. With 5 arcs and
    // room for 2 the counts would be 2, 2, 1, 0. A failure drops the arcs already collected.
    for (i32 count; (count = (graph.get()->*question.expansion)(ctx, request)) != 0; request.skip += count) {
      if (count < 0) return std::nullopt;
      all.insert(all.end(), buffer.begin(), buffer.begin() + count);
    }
    return all;
  }
  // Throws when the expansion fails, which ends the test.
  ArcList arcs(const Question& question) { return tryArcs(question).value(); }
  Texts shown(const Question& question) {
    Texts texts;
    for (const GraphArc& arc : arcs(question)) texts.push_back(textOf(arc));
    return texts;
  }
  /// The state behind the first arcs with these labels.
  GraphState after(std::string_view characters, GraphState state = {}) {
    for (const std::string& text : charactersOf(characters)) {
      const ArcList all = arcs({state});
      // When no arc has the label, the index equals the size and at() throws. Of several arcs with
      // this label the first is followed.
      state = all.at(size_t(std::ranges::find(all, label(text), &GraphArc::label) - all.begin())).state();
    }
    return state;
  }

  /// Every string that is accepted, with its cost. None may be there twice.
  Costs accepted(GraphState state = {}, const std::string& before = "", Cost cost = 0) {
    // Follows every arc to its end, so the graph must have no cycle within reach. Costs add up
    // along the way: "l" at 3 and then "o" at 4 give "lo" with 7.
    Costs found;
    if (state.has(Accepting)) found[before] = cost;
    // Uses the current position, so restrictions set by allowOnly apply.
    for (const GraphArc& arc : arcs({.state = state, .positionA = position})) {
      for (const auto& word : accepted(arc.state(), before + textOf(arc.path), cost + arc.cost)) {
        // If two ways spell the same string, the check fails and the first cost stays.
        EXPECT_TRUE(found.insert(word).second) << word.first;
      }
    }
    return found;
  }

  /// In the order of their first report.
  std::string reportedLabels() {
    std::vector<Label> labels;
    // Has no captures, so that it can be passed as a plain function; the list comes in through the
    // user pointer. Returning 1 asks for the next label.
    const auto note = [](Context&, Label each, void* user) {
      auto& list = *static_cast<std::vector<Label>*>(user);
      if (each != LabelNone && !std::ranges::count(list, each)) list.push_back(each);
      return 1;
    };
    EXPECT_TRUE(graph->forEachLabel(ctx, note, &labels));
    // A visitor that returns 0 must make the whole walk return false. This needs a graph that
    // reports at least one label.
    EXPECT_FALSE(graph->forEachLabel(ctx, always<0>, nullptr));
    std::string text;
    for (Label each : labels) text += textOf(each);
    return text;
  }

  /// The recognizer's candidates for the only segment, and what the class label makes of them.
  std::string resolved(Label classLabel, std::string_view candidates, GraphState state = {1, 0}, size_t capacity = 16) {
    // A small capacity forces the answer to come in several requests. The arcs remain in classArcs
    // for closer checks.
    recognizer->positions = {{{}}};
    for (const std::string& text : charactersOf(candidates))
      recognizer->positions[0][0].labels.push_back({label(text)});
    std::vector<ClassArc> buffer(capacity);
    ClassRequest request = {state, classLabel, &trie, nullptr, 0, 0, buffer.data(), 0, i32(capacity)};
    std::string text;
    classArcs.clear();
    // Ends on 0 and on failure alike, so a failure shows only as missing candidates.
    for (i32 count; (count = graph->expandLabelClass(ctx, request)) > 0; request.skip += count) {
      classArcs.insert(classArcs.end(), buffer.begin(), buffer.begin() + count);
    }
    for (const ClassArc& arc : classArcs) text += arc.path->label == arc.label ? textOf(arc.path) : "?";
    return text;
  }

  /// Every state within reach gives the same arcs in small buffers as in one large one: alone, and with more requests
  /// taking turns than the graphs have places for. "No state" has none.
  void expectResumable(size_t smallestBuffer, std::initializer_list<Expansion> expansions = {Letters},
                       std::vector<GraphState> states = {{}, {StartStateId, AtWordStart}}) {
    std::vector<Question> questions;
    // The list grows while it is walked, hence the index in place of an iterator. At most 40
    // states are tried, which also ends the walk in graphs with very many states.
    for (size_t i = 0; i < states.size() && i < 40; i++) {
      for (const GraphArc& arc : arcs({states[i]})) {
        if (!std::ranges::count(states, arc.state())) states.push_back(arc.state());
      }
      for (Expansion expansion : expansions) {
        questions.push_back({states[i], expansion});
        // The same state under a parent path of one label, and next at other positions with a tag,
        // so that an answer kept for one request and given to another would show.
        questions.push_back({states[i], expansion, 5, 0, 0, trie.cacheCellForLabel(ctx, nullptr, 0)});
        questions.push_back({states[i], expansion, 6, 6, 1});
      }
    }
    for (size_t atOnce : {1, 3, 19}) {
      for (size_t i = 0; i < questions.size(); i += atOnce) {
        // The last group may be smaller: 7 questions taken 3 at a time make groups of 3, 3 and 1.
        expectSameInTurns(std::span(questions).subspan(i, std::min(atOnce, questions.size() - i)), smallestBuffer);
      }
    }
    for (GraphState none : {NoState, {NoStateId, 0}, {NoStateId, ~SeparatorKindBits::mask}}) {
      // An expansion that fails does not pass as empty here, because arcs throws.
      for (Expansion expansion : expansions) EXPECT_EQ(arcs({none, expansion}).size(), 0u);
    }
  }

  // Bound when the fixture is constructed, which works because engine belongs to the base class
  // and exists by then.
  Context& ctx = engine.ctx;
  host::Object classifier;
  // Optional because it needs the classifier, which exists only from SetUp on.
  std::optional<ScriptedRecognizer> recognizer;
  LabelPathTrie trie;
  u32 position = 5;
  std::vector<ClassArc> classArcs;

 private:
  void expectSameInTurns(std::span<const Question> questions, size_t smallestBuffer) {
    std::vector<ArcList> buffers, found(questions.size());
    std::vector<ExpansionRequest> requests;
    for (size_t i = 0; i < questions.size(); i++) {
      // The sizes alternate between the smallest and one more. When the outer vector grows, the
      // inner ones are moved and keep their storage, so the pointers in earlier requests stay
      // valid.
      requests.push_back(requestFor(questions[i], buffers.emplace_back(smallestBuffer + i % 2)));
    }
    // Runs until a whole round brings no arc. Questions that are finished are asked again in each
    // round and must go on answering 0.
    for (bool more = true; std::exchange(more, false);) {
      for (size_t i = 0; i < questions.size(); i++) {
        const i32 count = (graph.get()->*questions[i].expansion)(ctx, requests[i]);
        ASSERT_GE(count, 0);
        found[i].insert(found[i].end(), buffers[i].begin(), buffers[i].begin() + count);
        requests[i].skip += count;
        more |= count > 0;
      }
    }
    const auto fields = [](const GraphArc& arc) {
      // The path is compared by address, so the trie must give the same node each time the same
      // path is asked for.
      return std::tuple(arc.target, arc.targetWord, arc.path, arc.cost, arc.label, arc.tag, arc.kind);
    };
    for (size_t i = 0; i < questions.size(); i++) {
      ASSERT_TRUE(std::ranges::equal(found[i], arcs(questions[i]), {}, fields, fields)) << questions[i].state.id;
    }
  }

  std::deque<host::Object> kept_;
  std::deque<DrawnResource> drawn_;

 protected:
  Graph graph;  ///< last: it ends before its resources
};

}  // namespace tavorine
