/*
 * Makes the fuzzer's seed resources once per process and keeps them as stored bytes, so that no
 * seed depends on the engine that built it. makeStock builds small classifiers, a word list, a
 * language, a grammar and a label filter in an engine of its own, and saves each one. Two of its
 * bundles go through bundleWith, which starts from an existing bundle, puts given parts in their
 * places, and returns what a round of saving and loading gives back. The target uses the same
 * function to give a loaded part a bundle around it. Parts are passed as plain pointers and
 * copied, so their owners must live until bundleWith returns.
 */
#include "stock.h"

#include "component.h"
#include "recognizer/recognition_filter/filter.h"
#include "support/fixed_output_model.h"
#include "support/small_mixed_models.h"
#include "support/small_segment_model.h"
#include "tavorine/api.h"
#include "word_list.h"
// After the segment model, whose `joinedText` it would make ambiguous.
#include "support/small_bundle.h"

namespace tavorine::fuzz {

namespace {

// The array comes from the environment of the context, since it goes into a parameter block. Only
// the pointers are copied, not the objects. An empty list gives null, to go with a count of 0.
template <class T>
T** hostArray(Context& ctx, const std::vector<T*>& objects) {
  if (objects.empty()) return nullptr;
  auto** array = static_cast<T**>(ctx.environment->allocate(ctx, sizeof(T*), objects.size()));
  std::ranges::copy(objects, array);
  return array;
}

/// With as many labels as the hypothesis models of the tests have, and those that bring rules of their own.
SmallBundle manyLabels(f32 direction) {
  // Several texts share a letter: "l", "L", "1" and "ل" all have 'l'. "لا" is a label beside its
  // two single letters, so one word can be spelled in more than one way. The sign of the direction
  // also picks the kind: -1 gives Mixed, 1 gives Segments.
  return {.labels = {{"l", 'l'},
                     {"o", 'o'},
                     {"v", 'v'},
                     {"-", 'j'},
                     {"L", 'l'},
                     {"1", 'l'},
                     {".", 0},
                     {"ö", 'o'},
                     {"ل", 'l'},
                     {"ا", 'v'},
                     {"لا", 'j'},
                     {"\uFFFD", 0},
                     {"\U000F0001", 0},
                     {" ", 0},
                     {"\u00A0", 0}},
          .kind = direction < 0 ? ClassifierKind::Mixed : ClassifierKind::Segments,
          .direction = direction};
}

/// The small bundle with a small filter that reads, and with the shipped one's other filters and ways to find lines.
host::Object withFilters(host::Engine& engine, host::Object small) {
  // Both are locals because the list below only borrows from them until bundleWith has made its
  // copies.
  host::Object shipped = loadShipped(engine, shippedModels[0]), reading = makeRecognitionFilter(engine, small);
  InkProcessorParams ink = {};
  auto* pattern = shipped.as<ClassifierResource>();
  pattern->methods().fillInkBlock(engine.context(), pattern, &ink);
  // The reading filter stands first and bundleWith keeps the order, so it comes before the filters
  // that need what it finds.
  std::vector<Object*> parts = {reading.get(), ink.firstSegmenter, ink.secondSegmenter};
  for (InkFilter* filter : std::span(ink.filters, ink.filterCount)) {
    // The shipped model's own recognition filters stay out, as the small one reads in their place.
    if (!engine.context().isInstanceOf(filter, TypeId::SegmentRecognitionFilter)) parts.push_back(filter);
  }
  // A model may lack either segmenter, and bundleWith asks each part for its type.
  std::erase(parts, nullptr);
  return bundleWith(engine, small, parts);
}

/// With the three views that split lam-alef.
host::Object splittingLamAlef(host::Engine& engine, host::Object small) {
  Context& ctx = engine.context();
  auto* pattern = small.as<ClassifierResource>();
  const auto wrapped = [&](Object* inner, u32 viewId) {
    // A copy is wrapped, so the bundle keeps its own object as it was. If wrapping fails, the
    // result is empty.
    Owned<Object> copy = createInnerObject(ctx, inner, pattern);
    return wrapObject(ctx, copy, viewId) ? std::move(copy) : Owned<Object>();
  };
  const ClassifierResource::Methods& own = pattern->methods();
  // The three wrapped objects are temporaries that last until the end of this statement, which is
  // long enough for bundleWith to copy them.
  return bundleWith(engine, small,
                    {wrapped(own.hypothesisModel(ctx, pattern), TypeId::LamAlefModelView).get(),
                     wrapped(own.lattice(ctx, pattern), TypeId::LamAlefLatticeView).get(),
                     wrapped(own.candidateModel(ctx, pattern), TypeId::SpecialLabelCandidateModel).get()});
}

Stock makeStock() {
  host::Engine engine;
  engine.loadComponent(TavorineHWR);
  // Takes the object by value, so it is released as soon as its bytes exist. A failed save throws
  // from value() and does not leave a gap in the stock.
  const auto stored = [&](host::Object object) { return engine.save(object).value(); };
  const FixedOutputModel fixed = {.labels = {"l", "o", "<junk>", "<bar>", "<round>", "-", "\n", " ", "\u00A0"},
                                  .outputs = {{16384, 8192, 4096, 2048, 2048}},
                                  .lookalikes = {0, 1}};
  Stock made;
  for (const SmallBundle& bundle :
       {manyLabels(1), manyLabels(-1), SmallBundle{.hasTuningTable = true}, SmallBundle{.kind = ClassifierKind::Ink}}) {
    made.classifiers.push_back(stored(makeSmallBundle(engine, bundle)));
  }
  made.classifiers.push_back(stored(withFilters(engine, makeSmallBundle(engine, {}))));
  made.classifiers.push_back(stored(splittingLamAlef(engine, makeSmallBundle(engine, manyLabels(-1)))));
  SmallBundle readingGaps = {.hasTuningTable = true};
  // These labels are added behind those that the bundle has by default.
  for (const char* gap : {"\U000F0009", "\U000F000A", "\U000F000B"}) readingGaps.labels.push_back({gap, 0});
  made.classifiers.push_back(stored(makeSmallBundle(engine, readingGaps)));
  // Must be taken between the bundles and the other classifiers: 4 + 1 + 1 + 1 = 7 here. The
  // target draws an index below it when it needs a bundle, so a new bundle belongs above this
  // line.
  made.bundleCount = made.classifiers.size();
  made.classifiers.insert(
      made.classifiers.end(),
      {stored(makeSmallInkModel(engine, {"l", "o", "t"})), stored(makeSmallSegmentModel(engine)),
       stored(makeSmallMixedModel(engine, {"l", "o"}, {"?"})),
       stored(makeSmallIdeographicMixedModel(engine, {"l", "o", "v"}, {"?"})),
       stored(fixed.make<ClassifierResource513>(engine)), stored(fixed.make<ClassifierResource514>(engine)),
       stored(fixed.make<ClassifierResource516>(engine)), stored(fixed.make<ClassifierResource517>(engine))});

  // "nil" has letters for which manyLabels has no label, and "لال" can be spelled with or without
  // the joined label.
  const CountedWord words[] = {{"lo", 9}, {"vol", 5}, {"Lol", 1}, {"löl", 1}, {"o-l o", 2}, {"لال", 1}, {"nil", 3}};
  host::Object grammar = engine.create(TypeId::Grammar), filter = engine.create(TypeId::LabelFilter);
  // After the separator only an l and then any number of o's may follow: "lo" and "lo-loo" fit,
  // "lo-vol" does not.
  const CallerText expression = {"[lov]+([-. \n]l?o*)?", 0xFFFFFFFF};
  engine.publicTable<GrammarBuilderApi>()->grammarAddText(engine.handle(), grammar.handle(), 0, 0, &expression, 0.5f);
  engine.publicTable<LabelFilterApi>()->labelFilterClusterOpD(engine.handle(), filter.handle(), "vt", 2);
  // Compiled after its text was added and before it is saved below.
  engine.compile(grammar);
  // The order is word list, language, grammar, label filter.
  made.others = {stored(compileWordList(engine, words)), stored(makeLanguage(engine, "en_US")),
                 stored(std::move(grammar)), stored(std::move(filter))};
  return made;
}

}  // namespace

const Stock& stock() {
  // Built at the first call and then shared by all inputs. The target calls this before it starts
  // its clock, so the building does not count as a slow input.
  static const Stock once = makeStock();
  return once;
}

host::Object loadShipped(host::Engine& engine, const std::string& name) {
  return engine.loadFile(TAVORINE_SOURCE_DIR "/models/" + name);
}

host::Object bundleWith(host::Engine& engine, host::Object& bundle, const std::vector<Object*>& parts) {
  Context& ctx = engine.context();
  auto* pattern = bundle.as<ClassifierResource>();
  const ClassifierResource::Methods& own = pattern->methods();
  CompositeParameterBlock block = {.reportedKind = pattern->getResourceKind(ctx),
                                   .options = {.classifierIndex = ClassifierIndex::AlphabeticInk},
                                   .memberCount = 5,
                                   .memberLabel = LabelNone,
                                   .hypothesisModel = own.hypothesisModel(ctx, pattern),
                                   .lattice = own.lattice(ctx, pattern),
                                   .candidateModel = own.candidateModel(ctx, pattern),
                                   .levels = {.levelBoxThreshold = 16},
                                   .precisionBoxDefaults = {8, 8, 8, 8, 8, 8}};
  std::ranges::fill(block.levels.levelOptionMasks, CompositeClassifierResource::AllSources);
  std::ranges::fill(block.levels.levelRecordDefaults, 30);
  InkProcessorParams& ink = block.inkBlock;
  own.fillInkBlock(ctx, pattern, &ink);
  HostAlphabet* alphabet = pattern->labelSet.get();
  std::vector<InkFilter*> filters;
  std::vector<Object*> tuning;

  for (Object* part : parts) {
    // On a match the part replaces what the pattern had there, and the true result ends the chain
    // of tests. Of two parts for the same place the later one wins.
    const auto takes = [&]<class T>(T*& place, u32 family) {
      return ctx.isInstanceOf(part, family) && (place = static_cast<T*>(part));
    };
    if (ctx.isInstanceOf(part, TypeId::InkFilter)) {
      filters.push_back(static_cast<InkFilter*>(part));
    } else if (takes(ink.firstSegmenter, TypeId::LineSegmenter)) {
      ink.useFirstSegmenter = 1;
    } else if (takes(ink.secondSegmenter, TypeId::LineAssembler)) {
      // A part that replaces a segmenter also switches it on, whatever the pattern's flags were.
      ink.useSecondSegmenter = ink.orderBySecondSegmenter = 1;
    } else if (!takes(block.hypothesisModel, TypeId::HypothesisModel) &&
               !takes(block.lattice, TypeId::HypothesisLattice) && !takes(block.lattice, TypeId::LatticeRangeView) &&
               !takes(block.candidateModel, TypeId::CandidateModel) && !takes(alphabet, HostAlphabet::growableId) &&
               !takes(alphabet, HostAlphabet::compactId)) {
      tuning.push_back(part);
    }
  }
  filters.insert(filters.end(), ink.filters, ink.filters + ink.filterCount);

  // The new bundle takes what its block names, so that must be copies.
  bool isCopied = true;
  const auto copy = [&]<class T>(T*& object) {
    // Null stays null. A failed copy leaves null behind, never the pattern's own pointer, which
    // the new bundle would otherwise take as well.
    if (object && !(object = createInnerObject(ctx, object, pattern).give())) isCopied = false;
  };
  // The tie holds references, so each copy is written back to the block or to the alphabet.
  std::apply([&](auto&... each) { (copy(each), ...); },
             std::tie(block.hypothesisModel, block.lattice, block.candidateModel, ink.firstSegmenter,
                      ink.secondSegmenter, alphabet));
  std::ranges::for_each(filters, copy);
  std::ranges::for_each(tuning, copy);
  std::erase(filters, nullptr);
  ink.filterCount = u32(filters.size());
  ink.filters = hostArray(ctx, filters);
  std::erase(tuning, nullptr);
  block.tuningObjectCount = u32(tuning.size());
  block.tuningObjects = hostArray(ctx, tuning);

  // Made even after a failed copy, so that the copies that did succeed get an owner.
  host::Object made = engine.create(TypeId::ModelBundle, &block, sizeof block);
  // The block has no field for the alphabet, so its copy is handed over separately.
  made.as<ClassifierResource>()->labelSet = {ctx, alphabet};
  const auto bytes = isCopied ? engine.save(made) : std::nullopt;
  return bytes ? engine.load(*bytes) : host::Object();
}

host::Object makeRecognitionFilter(host::Engine& engine, host::Object& bundle) {
  // The bundle must be a CompositeClassifierResource, since the filter is built from a reference
  // to one.
  return engine.adopt(create<InkFilter585>(engine.context(), *bundle.as<CompositeClassifierResource>(), 1.0f).give());
}

}  // namespace tavorine::fuzz
