/*
 * Builds the stack of graphs from the inside out. `makeMemberGraph` starts with the graph of one
 * resource and lays over it the spelling decorators that its name, alphabet and modes call for;
 * `rebuildTopDecorators` does the same over the grammar graph, as the classifier asks. Each
 * `wrapIn` makes the present graph the inner one of a new decorator, so the order of the calls is
 * the order of the layers.
 */
#include "decoders/lexical/decorator_selection.h"

#include "core/remove_prefix.h"
#include "families/graph_option.h"
#include "families/recognition_pipeline.h"
#include "families/resource_name.h"
#include "graphs/grammar_cursor_graph.h"
#include "graphs/label_mapped_graph.h"
#include "graphs/spelling/arabic_form_graph.h"
#include "graphs/spelling/german_transliteration_graph.h"
#include "graphs/spelling/other_case_graph.h"
#include "graphs/spelling/transition_table_graph.h"
#include "graphs/spelling/variant_ring_graph.h"
#include "graphs/spelling/word_end_joiner_graph.h"
#include "linguistic/lexicon/lexicon_resource.h"

namespace tavorine {

namespace {

/// The language, then one of two encodings or none, then the lexicon.
bool isKoreanLexiconName(std::string_view name) {
  // Names are compared whole, so a level that is not listed here does not count.
  constexpr std::string_view Lexicons[] = {"text.lex",
                                           "text.lex.level0",
                                           "text.lex.level1",
                                           "text.lex.level2",
                                           "text.lite.lex",
                                           "text.lite.lex.level0",
                                           "text.lite.lex.level1",
                                           "text.lite.lex.level2",
                                           "standard_lexicon",
                                           "free.lex"};
  constexpr std::string_view OlderLexicons[] = {"free.lex.level1", "free_basic.lex.level1"};
  // Each prefix has its own list: "ko_KR_johab-lk-free.lex" and "korean-lk-free.lex.level1" are
  // accepted, but "korean-lk-free.lex" is not.
  const bool isOlder = removePrefix(name, "korean");
  if (!isOlder && !removePrefix(name, "ko_KR")) return false;
  if (!removePrefix(name, "-lk-") && !removePrefix(name, "_wansung-lk-") && !removePrefix(name, "_johab-lk-")) {
    return false;
  }
  return (isOlder ? std::ranges::count(OlderLexicons, name) : std::ranges::count(Lexicons, name)) != 0;
}

// One of the letters is enough.
bool hasGermanLetter(Context& ctx, const HostAlphabet& alphabet) {
  return std::ranges::any_of(GermanLetters,
                             [&](i32 letter) { return labelOfCodePoint(ctx, alphabet, letter) != LabelNone; });
}

/// With the lexicon's model of how patterns of case follow each other, where it has one.
bool wrapInCasePatterns(Context& ctx, Owned<LinguisticGraph>& graph, const LabeledResource& resource) {
  const WordCostModel::CharacterClasses* classes = nullptr;
  // The cast below holds only for a lexicon; other resources, and lexicons without character
  // classes, get the decorator without a model.
  if (ctx.isInstanceOf(&resource, TypeId::Lexicon)) {
    classes = static_cast<const LexiconResource&>(resource).costModel().characterClasses();
  }
  if (!classes) return wrapIn<TransitionTableGraph>(ctx, graph);
  // The model lives on this function's stack, so the pointer passed on is good only until the
  // return.
  PatternClassModel model;
  std::ranges::copy(classes->offsets, model.classOffsets);
  std::ranges::copy(classes->scales, model.classScales);
  std::ranges::copy(classes->bigram, model.classBigram);
  std::ranges::copy(classes->trigram, model.classTrigram);
  return wrapIn<TransitionTableGraph>(ctx, graph, &model);
}

}  // namespace

Owned<LinguisticGraph> makeMemberGraph(Context& ctx, LabeledResource& resource, const ClassifierResource* classifier,
                                       const RecognitionPipeline& pipeline) {
  const HostAlphabet* alphabet = resource.resourceAlphabet(ctx);
  // Only a missing alphabet is reported here; one whose relations are not known also gives an
  // empty result.
  if (!alphabet) ctx.fail(ErrorNotReady, &resource);
  if (!alphabet || !knowsRelations(ctx, *alphabet)) return {};

  // The pipeline's modes, where they are set, hold for all resources.
  auto matchMode = MatchMode(pipeline.optionalModeA);
  auto caseMode = CaseMode(pipeline.optionalModeB);
  if (u32 modes; resource.matchMode(ctx, &modes)) {
    // The low three bits are the match mode and the next two the case mode: 10 gives match mode 2
    // and case mode 1. Each is taken only where the pipeline leaves its own unset.
    if (matchMode == MatchMode::Unset) matchMode = MatchMode(modes & 7);
    if (caseMode == CaseMode::Unset) caseMode = CaseMode(modes >> 3 & 3);
  }
  // Overrides the pipeline's mode as well, since without case variants there is nothing else to
  // match. The case mode is left alone.
  if (!alphabet->anyCaseVariants(ctx)) matchMode = MatchMode::Exact;
  // Both sides must agree: the classifier's name has the German locale, and the resource's own
  // alphabet has a German letter. Without a classifier this is false.
  const bool isGerman = classifier && localePrefix(nameOf(*classifier)) == "de_DE" && hasGermanLetter(ctx, *alphabet);

  Owned<LinguisticGraph> graph = create<LabelMappedGraph>(ctx, LabelMappedGraph::Parameters{&resource});
  // From here on the first decorator that cannot be made ends the work with an empty result, so a
  // caller does not get a stack that lacks a layer.
  if (!graph) return {};
  if (isKoreanLexiconName(nameOf(resource)) && !wrapIn<WordEndJoinerGraph>(ctx, graph)) return {};
  if (isGerman && !wrapIn<GermanTransliterationGraph>(ctx, graph)) return {};
  if (matchMode == MatchMode::CasePatterns && !wrapInCasePatterns(ctx, graph, resource)) return {};
  if (matchMode == MatchMode::CaseVariants && !wrapIn<StateCacheGraph657>(ctx, graph)) return {};
  if (caseMode == CaseMode::VariantRing && !wrapIn<StateCacheGraph659>(ctx, graph)) return {};
  // Comes last and so lies outermost: requests pass through it before they reach the other
  // decorators.
  if (alphabet->hasLigatures(ctx) && !wrapIn<ArabicFormGraph>(ctx, graph)) return {};
  return graph;
}

// `grammarGraph` must be somewhere in the stack and all above it must be decorators, because the
// loop casts each layer unchecked and stops only at that graph.
bool rebuildTopDecorators(Context& ctx, Owned<LinguisticGraph>& top, const LinguisticGraph* grammarGraph,
                          ClassifierResource& classifier, RecognitionPipeline& pipeline) {
  while (top.get() != grammarGraph) top = static_cast<GraphDecorator&>(*top).detachInner();

  const bool readsGaps = classifier.labelSet && labelOfCodePoint(ctx, *classifier.labelSet, GapLineBreak) != LabelNone;
  // Laid on before the options' graphs, so it lies directly over the grammar graph.
  if (readsGaps && !wrapIn<GrammarCursorGraph>(ctx, top)) return false;

  const ClassifierResource::Methods& operations = classifier.methods();
  // A classifier type may leave this method out, which counts as having no options.
  const u32 optionCount = operations.tuningObjectCount ? operations.tuningObjectCount(ctx, &classifier) : 0;
  for (u32 i = 0; i < optionCount; i++) {
    Object* option = operations.tuningObject(ctx, &classifier, i);
    // Options that are null or do not make graphs are passed over, not treated as failures.
    const auto* factory = option ? interfaceOf<GraphFactoryOption>(ctx, option) : nullptr;
    // The factory is given the address of `top`, so it can put its graph over the stack, and a
    // later option's graph lies over an earlier one's.
    if (factory && !factory->wrapGraph(ctx, option, {&pipeline, &top})) return false;
  }
  return true;
}

}  // namespace tavorine
