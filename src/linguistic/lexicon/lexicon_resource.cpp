/*
 * Keeps a word list in one of two states: a compiler that takes words, or a packed graph that can
 * be searched, costed and stored. Compiling moves from the first to the second and reopening goes
 * back, each replacing the old state only when the new one is complete. In the graph the children
 * of a state lie side by side, which is why successors are given as a range. Costs come from the
 * cost model, by the level and class that the graph keeps for a word.
 */
#include "linguistic/lexicon/lexicon_resource.h"

#include "linguistic/lexicon/lexicon_word_iterator.h"
#include "tavorine/api.h"
#include "tavorine/properties.h"

namespace tavorine {

namespace {

// The table must have been made by createCostTable of this class; the cast does not check it.
const WordCosts& wordCosts(const CostTable* table) {
  return *static_cast<const WordCosts*>(static_cast<const void*>(table));
}

/// Streams up to here have no alphabet, but a code unit for each label.
constexpr u32 LastVersionWithoutAlphabet = 512;

/// What a stream has besides the words. Only one of the first three is set.
enum ContentFlag : u32 { HasLevels = 1, HasBigrams = 4, HasTrigrams = 8, IsNodeByNode = 2 };

/// What whoever opened the writer wants: a packed graph, and in the higher bits the size of its pages. Sizes are given
/// before there is a writer, and suffice for whatever it wants.
constexpr u32 WantsPackedGraph = 4, PageBytesShift = 3;
u32 writerOption(const FormWriter& form) {
  return form.writer->option;
}
u32 writerOption(const FormSizer&) {
  return 0;
}

}  // namespace

// ---- filling ----

bool LexiconResource::addLexiconWord(Context& ctx, std::string_view word, PackedGraph::WordValues values) {
  if (isLexiconCompiled(ctx)) return ctx.fail(ErrorNotReady, this);
  // The compiler is made for the first word. If its setup fails it is thrown away at once, so the
  // next call starts afresh instead of using a half-made one.
  if (!compiler_ && !compiler_.emplace().init(ctx)) compiler_.reset();
  return compiler_ && compiler_->addWord(ctx, word, values);
}

bool LexiconResource::compileLexicon(Context& ctx, Progress, void*) {
  // Repeating the call is harmless.
  if (isLexiconCompiled(ctx)) return true;
  // A lexicon without words cannot be compiled.
  if (!compiler_ || compiler_->wordCount() == 0) return ctx.fail(ErrorNotReady, this);
  // Alphabet and graph are built in local variables. If either fails, the compiler still has its
  // words, and more can be added or the call repeated.
  Owned<HostAlphabet> labels = compiler_->makeWordListAlphabet(ctx);
  PackedGraph graph;
  if (!labels || !compiler_->compile(ctx, graph)) return false;
  alphabet = std::move(labels);
  graph_ = std::move(graph);
  compiler_.reset();
  return true;
}

bool LexiconResource::reopenLexicon(Context& ctx) {
  if (!isLexiconCompiled(ctx)) return true;
  // Whoever uses the lexicon holds state numbers and costs that refer to the graph, which is about
  // to go.
  if (ctx.uses->isInUse(ctx, this)) return ctx.fail(ErrorObjectInUse, this);
  // Lexicons with either attribute stay compiled.
  if (hasWordAttributeA(ctx) || hasWordAttributeB(ctx)) return ctx.fail(ErrorInvalidOperation, this);
  // The new compiler takes over the labels before the graph, whose words are written in them. On
  // failure it is dropped, while graph and alphabet are still untouched.
  if (!compiler_.emplace().init(ctx) || !compiler_->setWordListLabels(ctx, alphabet.get()) ||
      !compiler_->importPackedGraph(ctx, &graph_)) {
    compiler_.reset();
    return false;
  }
  // Only now are the words safely in the compiler, so the compiled form can go.
  alphabet.reset();
  graph_ = {};
  return true;
}

Owned<LexiconWordIterator> LexiconResource::openLexiconWordIterator(Context& ctx) {
  return create<LexiconWordIterator>(ctx, this);
}

// Answers in both states: from the graph once compiled, before that from the compiler, and 0 if no
// word was ever added.
bool LexiconResource::getWordCount(Context& ctx, u32* count) {
  *count = isLexiconCompiled(ctx) ? graph_.wordCount() : compiler_ ? compiler_->wordCount() : 0;
  return true;
}

bool LexiconResource::getLongestWord(Context& ctx, u32* length) {
  *length = isLexiconCompiled(ctx) ? graph_.longestWord() : compiler_ ? compiler_->longestWord() : 0;
  return true;
}

// ---- as a graph ----

bool LexiconResource::isSuccessorInRange(Context&, u32 state, u32 other) const {
  return other >= graph_.firstChild(state) && other <= graph_.firstChild(state + 1);
}

// Announces consecutive successors, so a caller has to count on from the first target instead of
// reading a list.
i32 LexiconResource::maxSuccessorCount(Context&, u8* consecutive) const {
  *consecutive = 1;
  return i32(graph_.mostChildren());
}

i32 LexiconResource::expandState(Context&, ResourceExpansion* expansion) const {
  // The children end where those of the next state begin. With 5 for this state and 8 for the next
  // they are 5, 6 and 7, and the result is 3; equal values mean no children.
  const u32 first = graph_.firstChild(expansion->state), end = graph_.firstChild(expansion->state + 1);
  *expansion->consecutive = 1;
  // One target and one cost stand for the whole range, but labels, if wanted, are written for each
  // child.
  expansion->targets[0] = first;
  expansion->costs[0] = 0;
  if (expansion->labels) graph_.copyLabels(first, end, expansion->labels);
  return i32(end - first);
}

CostTable* LexiconResource::createCostTable(Context& ctx, ClassifierKind kind) {
  const PackedGraph::Layout& values = graph_.layout();
  // Null means here that there is nothing to cost, not that something failed. The cost methods
  // below accept a null table and answer 0.
  if (!values.hasLevels && !values.hasClasses && !hasClassTrigrams(ctx)) return nullptr;
  return makeCostTable<WordCosts>(ctx, kind,
                                  [&](WordCosts& costs) { return costModel_.fillCosts(kind, weight, values, costs); });
}

Cost LexiconResource::attributeACost(Context&, const CostTable* costs, u32 state) const {
  return costs ? wordCosts(costs).levels[WordCostModel::Word][graph_.wordValues(state).level] : 0;
}

Cost LexiconResource::wordCost(Context&, const CostTable* costs, u32 state) const {
  return costs ? costModel_.wordCost(wordCosts(costs), graph_.wordValues(state)) : 0;
}

Cost LexiconResource::wordCostAfterClass(Context&, const CostTable* costs, u8 previous, u32 state) const {
  return costs ? costModel_.wordCostAfterClass(wordCosts(costs), previous, graph_.wordValues(state)) : 0;
}

Cost LexiconResource::classPairCost(Context&, const CostTable* costs, u8 a, u8 b, u32) const {
  return costs ? costModel_.classPairCost(wordCosts(costs), a, b) : 0;
}

Cost LexiconResource::wordCostAfterClasses(Context&, const CostTable* costs, u8 a, u8 b, u32 state) const {
  return costs ? costModel_.wordCostAfterClasses(wordCosts(costs), a, b, graph_.wordValues(state)) : 0;
}

// ---- stored form ----

template <class Form>
bool LexiconResource::storedForm(Form& form) {
  if constexpr (Form::reading) {
    // Old streams name their labels by code units, which are gathered while the graph is read and
    // then made into an alphabet.
    if (form.version <= LastVersionWithoutAlphabet) {
      Array<u16> labelCodes;
      return readOldForm(form, [&](FormReader& contents) { return storedContents(contents, &labelCodes); }) &&
             buildResourceAlphabet(form.ctx, labelCodes);
    }
  } else if (graph_.isEmpty()) {
    // Words that were added but not compiled cannot be stored.
    return form.ctx.fail(ErrorAttachRefused, this);
  }
  if (!storedBase(form) || !storedContents(form)) return false;
  // Only a stream that was read can disagree with its alphabet; a label without a text is refused.
  if (!Form::reading || graph_.labelCount() <= alphabet->labelCount(form.ctx)) return true;
  return form.ctx.fail(ErrorBadFormat, graph_.labelCount());
}

template <class Form>
bool LexiconResource::storedContents(Form& form, Array<u16>* labelCodes) {
  using Model = WordCostModel;
  // One body serves sizing, writing and reading, so the order of the fields is the same for all.
  // Changing it, or a version limit, makes existing streams unreadable.
  u32 flags = 0, pageBytes = 0;
  PackedGraph::Header header;
  if constexpr (!Form::reading) {
    const u32 option = writerOption(form);
    constexpr u32 modelFlags[] = {0, HasBigrams, HasTrigrams};
    // The detail of the model picks the flag: 0 for none, 1 for bigrams, 2 for trigrams. Plain
    // levels are noted only if the model has no classes.
    flags = modelFlags[costModel_.detail()];
    if (flags == 0 && graph_.layout().hasLevels) flags = HasLevels;
    // Node by node is the default if the graph fits that form in this version, unless the writer
    // asks for a packed one.
    if (!(option & WantsPackedGraph) && graph_.fitsNodeStream(form.version)) flags |= IsNodeByNode;
    // An option of 32772, for example, is 4096 * 8 + 4: a packed graph with pages of 4096 bytes.
    pageBytes = option >> PageBytesShift;
    header = graph_.header();
  }

  // Up to version 256 the header opens the contents and there is no page size; later it follows
  // the cost model.
  const bool headerComesFirst = form.version <= 256;
  if (headerComesFirst && !header.storedForm(form)) return false;
  if (!form.template numberAs<u8>(flags) || (!headerComesFirst && !form.number(pageBytes))) return false;
  u8 one = 1;
  // Versions 257 to 513 have a byte here that must be 1. Outside them nothing is read, and the
  // preset value passes the test.
  if (!headerComesFirst && form.version < 514 && !form.number(one)) return false;
  if (one != 1) return form.ctx.fail(ErrorBadFormat, one);
  // At most one of the three model parts is written. Floors exist from version 519 and the option
  // byte from 515; older streams leave both as they were.
  if (((flags & HasLevels) && !costModel_.storedForm(form, Model::Words)) ||
      ((flags & HasBigrams) && !costModel_.storedForm(form, Model::Bigrams)) ||
      ((flags & HasTrigrams) && !costModel_.storedForm(form, Model::Trigrams)) ||
      (form.version >= 519 && !costModel_.storedFloors(form)) || (form.version >= 515 && !form.number(optionByte_)) ||
      (!headerComesFirst && !header.storedForm(form))) {
    return false;
  }
  u8 unused = 0;
  // The mask looks at 16, 8, 4 and 1, so this byte is there only if 16 is set without levels,
  // bigrams or trigrams. A flag value of 18 has it, 20 does not. It is read merely to reach what
  // follows.
  if (Form::reading && form.version >= 262 && (flags & 0x1D) == 0x10 && !form.number(unused)) return false;

  const bool nodeByNode = flags & IsNodeByNode, hasClasses = flags & (HasBigrams | HasTrigrams);
  // Pages exist only in the packed form. Classes always bring levels with them, even if HasLevels
  // is not set.
  const auto layout = header.layout(nodeByNode ? 0 : pageBytes, hasClasses || flags & HasLevels, hasClasses);
  if constexpr (Form::reading) {
    return loadGraph(form, header, layout, nodeByNode, labelCodes);
  } else if constexpr (std::is_same_v<Form, FormSizer>) {
    // The writer's wishes are not known while sizing, so the largest form counts.
    return graph_.addLargestSize(form, layout);
  } else {
    return nodeByNode ? graph_.saveNodeStream(form, layout) : graph_.savePacked(form, layout);
  }
}

bool LexiconResource::loadGraph(FormReader& form, const PackedGraph::Header& header, const PackedGraph::Layout& layout,
                                bool nodeByNode, Array<u16>* labelCodes) {
  // Borrowed data is used where it lies, which only the packed form allows.
  if (nodeByNode && borrowedData) return form.ctx.fail(ErrorBadFormat, this);
  if (!(nodeByNode ? graph_.loadNodeStream(form, header, layout, labelCodes)
                   : graph_.loadPacked(form, header, layout, borrowedData, labelCodes))) {
    return false;
  }
  // Class numbers index the model's costs, so with 5 classes the highest may be 4. Without classes
  // the limit is 0, not -1, since words then have class 0.
  if (graph_.highestClass() <= std::max(costModel_.classCount() - 1, 0)) return true;
  return form.ctx.fail(ErrorBadFormat, graph_.highestClass());
}

// ---- tables ----

template <WordCostModel::Group Group>
static LexiconResource::Statics::QuantizedCost* quantize(Context& ctx, LexiconResource* lexicon, ClassifierKind kind,
                                                         Cost cost, LexiconResource::Statics::QuantizedCost* out) {
  // Uses the lexicon's present weight. The caller provides the result's memory and gets the same
  // pointer back, or null if the model cannot express the cost.
  if (lexicon->costModel().quantize(Group, kind, lexicon->weight, cost, *out)) return out;
  return ctx.fail(ErrorInvalidArgument, u32(kind));
}

constinit const LexiconResource::Statics LexiconResource::statics = {
    .addLexiconWord = [](Context& ctx, Self* self, const u8* text, u32 length, u8 level, u8 wordClass) -> i32 {
      return self->addLexiconWord(ctx, {reinterpret_cast<const char*>(text), length}, {level, wordClass});
    },
    .openLexiconWordIterator = slot<&LexiconResource::openLexiconWordIterator>,
    .isLexiconCompiled = slot<&LexiconResource::isLexiconCompiled>,
    .compileLexicon = slot<&LexiconResource::compileLexicon>,
    .reopenLexicon = slot<&LexiconResource::reopenLexicon>,
    .findClassTrigram = [](Context&, Self* self, u8 a, u8 b, u8 c, u8* level) -> i32 {
      return self->costModel_.findClassTrigram(a, b, c, *level);
    },
    .quantizeAttributeACost = &quantize<WordCostModel::Word>,
    .quantizeUnigramCost = &quantize<WordCostModel::Unigram>,
    .quantizeBigramCost = &quantize<WordCostModel::Bigram>,
    .quantizePairCost = &quantize<WordCostModel::Pair>,
    .quantizeTrigramCost = &quantize<WordCostModel::Trigram>,
};

// Entries that are not set here keep what linguisticMethods gives them.
constinit const LabeledResource::Methods LexiconResource::table = [] {
  auto methods = linguisticMethods<LexiconResource>();
  methods.stateCount = slot<&LexiconResource::stateCount>;
  methods.createCostTable = slot<&LexiconResource::createCostTable>;
  methods.costTableFlag = slot<&LexiconResource::costTableFlag>;
  methods.hasWordAttributeA = slot<&LexiconResource::hasWordAttributeA>;
  methods.hasWordAttributeB = slot<&LexiconResource::hasWordAttributeB>;
  methods.hasClassTrigrams = slot<&LexiconResource::hasClassTrigrams>;
  methods.stateLabel = slot<&LexiconResource::stateLabel>;
  methods.stateIsFinal = slot<&LexiconResource::stateIsFinal>;
  methods.isSuccessorInRange = slot<&LexiconResource::isSuccessorInRange>;
  methods.maxSuccessorCount = slot<&LexiconResource::maxSuccessorCount>;
  methods.expandState = slot<&LexiconResource::expandState>;
  methods.classCount = slot<&LexiconResource::classCount>;
  methods.stateAttributeB = slot<&LexiconResource::stateAttributeB>;
  methods.attributeACost = slot<&LexiconResource::attributeACost>;
  methods.wordCost = slot<&LexiconResource::wordCost>;
  methods.wordCostAfterClass = slot<&LexiconResource::wordCostAfterClass>;
  methods.classPairCost = slot<&LexiconResource::classPairCost>;
  methods.wordCostAfterClasses = slot<&LexiconResource::wordCostAfterClasses>;
  methods.optionByte = slot<&LexiconResource::optionByte>;
  return methods;
}();

// Unlike a grammar, a lexicon can be reopened to take more words.
static constexpr AttachableInterface attachable = {
    .isReady = slot<&LexiconResource::isLexiconCompiled>,
    .compile = slot<&LexiconResource::compileLexicon>,
    .reopen = slot<&LexiconResource::reopenLexicon>,
};
constinit const InterfaceEntry LexiconResource::interfaces[] = {
    {Persistable::interfaceId, &persistableResource<LexiconResource>},
    {AttachableInterface::interfaceId, &attachable},
    {LexiconBuilderApi::interfaceId, nullptr},
    {}};
// Both can be read but not set, as they follow from the words.
constinit const PropertyRecord LexiconResource::properties[] = {
    property<&LexiconResource::getWordCount, nullptr>(WordCountProperty),
    property<&LexiconResource::getLongestWord, nullptr>(LongestWordProperty),
    {}};

}  // namespace tavorine
