// What the fuzzer (`make fuzz`) does with one input. Its first bytes say what it is:
//
//   a stored object   is loaded, saved again and used; what follows it are the choices of a session
//   an ink archive    is read, and then appended to
//   "#" and lines     make a grammar, which is used; the first line are the choices of a session
//   anything else     are the choices of a session: ink, settings and calls
//
// Every call may fail. None may crash, trip a check, hang, ask for huge memory or leave anything behind.
// To see a finding again: build/fuzz/tests/fuzzer FILE
#include <cstdlib>
#include <ctime>
#include <numeric>

#include "component.h"
#include "engines/matching/ink_box_quantizer.h"
#include "families/classifier_resource.h"
#include "host/archive_stream.h"
#include "hypothesis_models/cutters/stroke_segment_model.h"
#include "ink/samples/archive.h"
#include "session.h"
#include "support/small_ink_model.h"
#include "tavorine/api.h"

namespace tavorine::fuzz {
namespace {

// ---- stored objects ----

/// The few that a bundle has no place for are called. False for all others.
bool callDirectly(Context& ctx, host::Object& object) {
  WideSequenceList wide;
  PointSequenceList ink;
  copyInk(ctx, drawnText("t"), wide);
  openPointSequence(ctx, ink);
  for (const auto [x, y] : wide.points) appendSequencePoint(ctx, ink, i16(x), i16(y));

  if (object.isA(TypeId::InkInterpolator)) {
    auto& matcher = *object.as<InkInterpolator>();
    std::vector<i16> values(matcher.matcherValueCount(ctx)), others(values.size(), 100);
    if (!matcher.extractMatchFeatures(ctx, &ink, values.data())) return true;
    matcher.warpedDistance(ctx, values.data(), others.data());
    matcher.pointwiseDistance(ctx, values.data(), others.data());
  } else if (object.isA(TypeId::InkBoxQuantizer)) {
    auto& quantizer = *object.as<InkBoxQuantizer>();
    std::vector<i16> values(quantizer.quantizerFeatureCount(ctx));
    if (!quantizer.computeShapeFeatures(ctx, &ink, 300, 100)) return true;
    quantizer.writeQuantizedFeatures(ctx, nullptr, nullptr, values.data());
  } else if (object.isA(TypeId::StrokeSegmentModel)) {
    object.as<StrokeSegmentModel>()->segmentPieces(ctx, wide, 100, std::vector<u8>{1, 1}, {});
  } else {
    return false;
  }
  return true;
}

host::Object bundleAround(host::Engine& engine, host::Object& part, Choices& choices) {
  host::Object bundle = engine.load(stock().classifiers[choices.below(stock().bundleCount)]);
  // Other candidate models have no output for it.
  if (part.isA(TypeId::CandidateModel)) bundle.as<ClassifierResource>()->labelSet->reservedLabel1 = LabelNone;
  host::Object first = choices.yes() ? makeRecognitionFilter(engine, bundle) : host::Object();
  return first ? bundleWith(engine, bundle, {first.get(), part.get()}) : bundleWith(engine, bundle, {part.get()});
}

void useStored(host::Engine& engine, Choices& choices) {
  // The size in the header is made true, so that an input that was cut short gets further than that.
  const u32 tagAndVersion = choices.any<u32>();
  const std::span<const u8> body = choices.bytes(choices.any<u32>());
  const u32 header[] = {tagAndVersion, u32(body.size())};
  Bytes stored(sizeof header + body.size());
  std::memcpy(stored.data(), header, sizeof header);
  std::ranges::copy(body, stored.begin() + sizeof header);

  host::Object object = choices.yes() ? engine.loadResident(stored) : engine.load(stored);
  if (!object) return;
  if (const auto again = engine.save(object, choices.any<u8>())) engine.load(*again);
  if (!object.isA(TypeId::ResourceBase)) {
    if (callDirectly(engine.context(), object)) return;
    object = bundleAround(engine, object, choices);
  }
  if (object) Session(engine, choices).play(std::move(object));
}

// ---- ink archives ----

void useArchive(Context& ctx, std::span<const u8> bytes) {
  constexpr u64 MostSamples = 8;
  Owned<InkSample> sample = create<InkSample>(ctx);
  host::MemoryArchive stream({bytes.begin(), bytes.end()});
  for (const u8 append : {0, 1, 0}) {
    stream.methods->seek(ctx, &stream, 0, ArchiveStream::FromStart);
    Owned<InkArchive> archive = create<InkArchive>(ctx, 0u, &stream, u8(0), append);
    for (u64 i = 0; archive && i < std::min(archive->archiveSampleCount(ctx), MostSamples); i++) {
      archive->readArchivedSample(ctx, i, sample.get());
    }
    if (archive) archive->addArchivedSample(ctx, sample.get());
  }
}

// ---- grammars ----

/// A line is "+word" for the lexicon that goes by the name "words", "?text" to be typed, "name=expression", or else the
/// grammar's own expression.
void useGrammar(host::Engine& engine, std::string_view text) {
  const auto nextLine = [&] {
    const std::string_view line = text.substr(0, text.find('\n'));
    text.remove_prefix(std::min(line.size() + 1, text.size()));
    return line;
  };
  const auto given = [](std::string_view part) { return CallerText{part.data(), u32(part.size())}; };
  const std::string_view first = nextLine().substr(1);
  Choices choices({reinterpret_cast<const u8*>(first.data()), first.size()});
  host::Object grammar = engine.create(TypeId::Grammar), lexicon = engine.create(TypeId::Lexicon);
  engine.set(grammar, SkipDeterminizeProperty, u8(choices.yes()));
  engine.set(grammar, SkipMinimizeProperty, u8(choices.yes()));
  const f32 weight = f32(choices.any<i8>()) / 127;

  const auto& builder = *engine.publicTable<GrammarBuilderApi>();
  const u32 user = engine.handle();
  std::string_view typed;
  while (!text.empty()) {
    const std::string_view line = nextLine();
    const size_t equals = line.find('=');
    if (line.starts_with('?')) {
      typed = line.substr(1);
    } else if (line.starts_with('+')) {
      const CallerText word = given(line.substr(1)), name = given("words");
      engine.reopen(lexicon);
      engine.publicTable<LexiconBuilderApi>()->lexiconAddWords(user, lexicon.handle(), 0, &word);
      engine.compile(lexicon);
      builder.grammarAddResource(user, grammar.handle(), 0, &name, lexicon.handle(), weight);
    } else if (equals != line.npos) {
      const CallerText name = given(line.substr(0, equals)), expression = given(line.substr(equals + 1));
      builder.grammarAddPair(user, grammar.handle(), 0, 0, &name, &expression, weight);
    } else {
      const CallerText expression = given(line);
      builder.grammarAddText(user, grammar.handle(), 0, 0, &expression, weight);
    }
  }
  if (!engine.compile(grammar)) return;
  // What the library has written it must be able to read.
  const auto stored = engine.save(grammar);
  if (stored && !engine.load(*stored)) std::abort();
  Session(engine, choices).play(std::move(grammar), typed);
}

void use(host::Engine& engine, std::span<const u8> input) {
  constexpr u16 ArchiveTag = 0xFEBA;
  const u16 tag = Choices(input).any<u16>();
  Choices choices(input);
  if (tag == NestedObjectTag) return useStored(engine, choices);
  if (tag == ArchiveTag) return useArchive(engine.context(), input);
  if (u8(tag) == '#') return useGrammar(engine, {reinterpret_cast<const char*>(input.data()), input.size()});
  // Now and then a shipped model reads in place of the small one.
  const size_t lot = std::accumulate(input.begin(), input.end(), size_t(0)) % 200;
  Session(engine, choices)
      .play(lot < std::size(shippedModels) ? loadShipped(engine, shippedModels[lot]) : host::Object());
}

}  // namespace
}  // namespace tavorine::fuzz

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
  tavorine::host::Engine engine;
  engine.loadComponent(TavorineHWR);
  const auto alive = [&] { return std::pair(engine.liveObjects(), engine.liveBlocks()); };
  const auto atStart = alive();
  tavorine::fuzz::stock();
  const std::clock_t start = std::clock();
  tavorine::fuzz::use(engine, {bytes, size});
  if (alive() != atStart) std::abort();  // something was not let go
  // The fuzzer is not to build on slow inputs.
  return std::clock() - start < CLOCKS_PER_SEC / 20 ? 0 : -1;
}
