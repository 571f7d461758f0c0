/*
 * Plays one session against the engine: it sets up a recognizer with resources, feeds it ink and
 * typed text, runs it and reads the answers. The fuzzer's bytes steer every decision, so a draw
 * added, dropped or moved changes what all later bytes of an input mean. play first does the usual
 * things and then loops over call, whose cases work on the same recognizer_, resources_ and
 * results_. Refusals by the engine are mostly ignored, because odd arguments are expected here and
 * a failed call is no finding.
 */
#include "session.h"

#include <ctime>

#include "families/labels.h"
#include "families/resource_base.h"
#include "support/small_bundle.h"
#include "tavorine/analysis.h"
#include "tavorine/api.h"

namespace tavorine::fuzz {

namespace {

/// They keep a session short, so that one which does not end is a finding.
constexpr u32 MostCalls = 48, MostPoints = 40, MostLooks = 40;
// std::clock counts processor time and is read only between calls, so a single long call is not
// cut off by it.
constexpr std::clock_t MostTime = CLOCKS_PER_SEC / 4;

// clang-format off
constexpr u32 settings[] = {
    CandidateCountAProperty, CandidateCountBProperty, CandidateCountCProperty, SpeedQualityProperty,
    PrecisionStepProperty, InkModeProperty, AltPathProperty, PipelineFlag4Property, PipelineFlag5Property,
    PipelineFlag8Property, StrokeGapThresholdProperty, Tolerance50Property, OptionalModeAProperty,
    OptionalModeBProperty, TwoPassProperty, Flag4InvertedProperty, Option65Property, Option66Property, Option67Property,
    Option68Property, Option69Property, Option6aProperty, LevelProperty, SteppingSettingProperty, ListSettingProperty,
    ResourceNameProperty, ResourceWordProperty, ResourceGroupProperty, ClassifierScaleProperty, ResourceWeightProperty,
    UnitScaleAProperty, UnitScaleBProperty, MatchModeProperty, ExactMatchProperty, CaseModeProperty, WordCountProperty,
    LongestWordProperty, AutomatonWeightProperty, SkipDeterminizeProperty, SkipMinimizeProperty,
    MemoryFootprintProperty};
constexpr const char* namesWithRules[] = {
    "fr_FR", "de_DE", "ja_JP", "ko_KR-lk-grm", "ko_KR-lk-text.lex", "mul-lk-email", "mul-lk-number", "mul-lk-uri",
    "ool_lower", "ool_upper", "ool_any", "email", "uri", ""};
// clang-format on

/// Room for an answer, often too little.
struct Room {
  char bytes[24];
  ResultItem ranges[3];
  // Both views point into this same Room, so a copy of it would still write into the first one.
  CallerTextBuffer text = {bytes, sizeof bytes};
  CallerItemBuffer items = {ranges, u32(std::size(ranges))};
};

}  // namespace

// The first draws are the recognizer type, the classifier and the wanted bits, and the seeds for
// sessions are laid out in that order. An input without bytes gives 0 for each: a full recognizer,
// the first classifier, no settings and no other resources, but a guide and ink, and it ends after
// the one run.
void Session::play(host::Object resource, std::string_view typed) {
  newRecognizer();
  lookIntoResource(resource);
  const Bytes& classifier = stock().classifiers[choices_.below(stock().classifiers.size())];
  // The low bits ask for the other resources of the stock.
  enum { WithoutGuide = 16, WithoutInk = 32, WithTypedText = 64, WithSettings = 128 };
  const u8 wanted = choices_.any<u8>();
  const auto prepare = [&](host::Object& object) {
    if (!(wanted & WithSettings)) return;
    for (const u32 id : settings) changeSetting(object, id);
  };
  const auto prepareAndAdd = [&](host::Object object) {
    prepare(object);
    add(std::move(object));
  };
  prepare(recognizer_);
  // Asked before the resource is moved away in the next line, after which its type could no longer
  // be relied on.
  const bool needsClassifier = !resource.isA(TypeId::ClassifierResource);
  if (resource) prepareAndAdd(std::move(resource));
  if (needsClassifier) prepareAndAdd(engine_.load(classifier));
  for (size_t i = 0; i < stock().others.size(); i++) {
    // Resource i takes bit i. The named flags begin at bit 4, so a fifth resource here would share
    // its bit with WithoutGuide.
    if (wanted >> i & 1) prepareAndAdd(engine_.load(stock().others[i]));
  }

  if (!(wanted & WithoutGuide)) setGuideLine(engine_, recognizer_);
  if (!(wanted & WithoutInk)) {
    // With this baseline and line height writeText scales by 1 and shifts by 0, so the ink keeps
    // the coordinates of the small bundles.
    writeText("lo v", 0, small_bundle::Baseline, small_bundle::LineHeight, 0);
    run();
  }
  if (wanted & WithTypedText) {
    add(engine_.create(TypeId::PunctuationResource));
    // Takes away the ink written above, so that the next run is about the typed text.
    engine_.clearInput(recognizer_);
    input().text(typed);
    api<TextRecognitionApi>().recognizeText(user_, recognizer_.handle(), typed.data(), u32(typed.size()));
    run();
  }
  if (!choices_.areLeft()) return;
  const std::clock_t end = std::clock() + MostTime;
  // The bytes are checked only between calls, so a call that starts on the last one gets 0 for its
  // remaining draws. The run after the loop covers input that no later call has run.
  for (u32 i = 0; i < MostCalls && choices_.areLeft() && std::clock() < end; i++) call(Call(choices_.below(CallCount)));
  run();
}

void Session::add(host::Object resource) {
  // The resource stays in resources_ even if the recognizer refuses it, so later calls can still
  // pick, edit or add it.
  engine_.addResource(recognizer_, resources_.emplace_back(std::move(resource)));
}

// The caller takes one byte modulo CallCount, so a new or moved entry in Call gives existing
// inputs another meaning.
void Session::call(Call chosen) {
  using enum InkGroupClass;
  switch (chosen) {
    case Run:
      // With steps at 3 the answers are true, true, false, and true again from then on; with 0
      // they are true throughout.
      return run([steps = choices_.any<u8>()](i32, i32) mutable { return steps == 0 || --steps > 0; });
    case WriteText: {
      // Drawn into an array because a braced list is evaluated from left to right, while the order
      // of function arguments is left to the compiler. The same bytes must give the same place in
      // every build.
      const f32 place[] = {choices_.coordinate(), choices_.coordinate(), choices_.coordinate()};
      const std::string text = choices_.text().substr(0, 6);
      return writeText(text, place[0], place[1], place[2], choices_.below(4));
    }
    case WriteStroke: {
      const u32 type = choices_.below(3);
      return type == 0 ? writeStroke<f32>() : type == 1 ? writeStroke<i32>() : writeStroke<i16>();
    }
    case Type: {
      const std::string text = choices_.text();
      api<TextRecognitionApi>().recognizeText(user_, recognizer_.handle(), text.data(), u32(text.size()));
      return void(input().text(text));
    }
    case TypeAlternatives: {
      const std::string texts[] = {choices_.text(), choices_.text()};
      // Both entries point into texts, which therefore has to live until the call below is done.
      // The usual coordinates end at 239 * 5 = 1195, so dividing by 1000 gives mostly 0 to 1.195.
      const Alternative both[] = {{texts[0].data(), u32(texts[0].size()), choices_.coordinate() / 1000},
                                  {texts[1].data(), u32(texts[1].size()), choices_.coordinate() / 1000}};
      const f32 box[] = {choices_.coordinate(), choices_.coordinate(), choices_.coordinate(), choices_.coordinate()};
      return void(input().alternatives({both, choices_.below(3)}, box[0], box[1], box[2], box[3]));
    }
    case Group: {
      const u32 kind = u32(choices_.oneOf({Character, Word, Line, Text, Enclosure, None, InkGroupClass()}));
      // Beginning and end are drawn independently, so ends without a beginning and groups left
      // open occur as well.
      return void(choices_.yes() ? input().endGroup(kind) : input().beginGroup(kind));
    }
    case Guide:
      return setGuide();
    case InputSetting:
      switch (choices_.below(4)) {
        case 0:
          return void(input().modeFlags(choices_.any<u8>()));
        case 1:
          return void(input().inputFlags(choices_.any<u32>()));
        case 2:
          return void(input().resolution(choices_.coordinate()));
        default:
          return void(input().endSection());
      }
    case Setting: {
      host::Object& object = choices_.yes() ? anyResource() : recognizer_;
      return changeSetting(object, choices_.oneOf(settings));
    }
    case StartAgain:
      return void(choices_.yes() ? engine_.restart(recognizer_) : engine_.clearInput(recognizer_, choices_.yes()));
    case NewRecognizer:
      return newRecognizer();
    case NewResource:
      return add(newResource());
    case AddOrRemove: {
      // Lists hold resources too.
      host::Object& holder = choices_.yes() ? anyResource() : recognizer_;
      host::Object& resource = anyResource();
      // Works as a switch: a resource that the holder has is removed, and only if that fails is it
      // added. Both are picked independently, so a resource may also be offered to itself.
      return void(engine_.removeResource(holder, resource) || engine_.addResource(holder, resource));
    }
    case EditResource:
      return editResource(anyResource());
    case AnalyzerParameter: {
      const u32 analyzer = (choices_.yes() ? anyResource() : recognizer_).handle();
      // The extra 1 lets the index reach AnalysisParameterCount itself, one past the last
      // parameter.
      const u32 index = choices_.below(AnalysisParameterCount + 1);
      return void(api<AnalyzerParamApi>().setParameter(user_, analyzer, index, choices_.coordinate() / 1000));
    }
    case LookAgain:
      // Without results there is nothing to pick, and below(0) would divide by zero.
      if (!results_.empty()) lookAt(results_[choices_.below(results_.size())]);
      return;
    default:
      return engine_.failAllocation(choices_.any<u8>(), choices_.yes());
  }
}

// ---- recognizers and resources ----

void Session::newRecognizer() {
  // The first type is the one that used-up input gets.
  recognizer_ = engine_.create(choices_.oneOf<u32>(
      {TypeId::FullRecognizer, TypeId::SimpleRecognizer, TypeId::TextRecognizer, TypeId::InkAnalyzer}));
  for (host::Object& resource : resources_) engine_.addResource(recognizer_, resource);
}

host::Object Session::newResource() {
  if (choices_.yes()) {
    const std::vector<Bytes>& stored = choices_.yes() ? stock().others : stock().classifiers;
    return engine_.load(stored[choices_.below(stored.size())]);
  }
  const u32 type = choices_.oneOf<u32>({TypeId::InkAnalyzer, TypeId::PunctuationResource, TypeId::Lexicon,
                                        TypeId::Grammar, TypeId::Language, TypeId::LabelFilter, TypeId::ResourceList});
  host::Object made = engine_.create(type);
  // A type that cannot be made the plain way gets a second try with a null pointer and size 0. If
  // that fails too, the empty object is returned, and the NewResource call keeps it like any
  // other.
  return made ? std::move(made) : engine_.create(type, nullptr, 0);
}

/// Each function gets resources of every type, and those that are in use.
void Session::editResource(host::Object& resource) {
  // Drawn ahead of the switch, so every case costs these bytes whether it uses the text or not.
  // The views in the next line point into it.
  const std::string text = choices_.text();
  const CallerText given = {text.data(), u32(text.size())}, name = {"n", 1};
  const auto& filters = api<LabelFilterApi>();
  const u32 handle = resource.handle();
  switch (choices_.below(10)) {
    case 0:
      return void(engine_.compile(resource) && engine_.addResource(recognizer_, resource));
    case 1:
      return void(engine_.reopen(resource));
    case 2:
      return void(api<LexiconBuilderApi>().lexiconAddWords(user_, handle, 0, &given));
    case 3:
      return void(api<GrammarBuilderApi>().grammarAddText(user_, handle, 0, 0, &given, 0));
    case 4:
      return void(api<GrammarBuilderApi>().grammarAddResource(user_, handle, 0, &name, anyResource().handle(), 0));
    case 5:
      return void(choices_.oneOf({filters.labelFilterOpA, filters.labelFilterOpB})(user_, handle));
    case 6:
      return void(
          choices_.oneOf({filters.labelFilterClusterOpC, filters.labelFilterClusterOpD, filters.labelFilterTextOpC,
                          filters.labelFilterTextOpD})(user_, handle, text.data(), given.length));
    case 7:
      // The parameter refers to the caller's own object, so the reloaded one takes its place for
      // later calls. If loading fails, an empty object does.
      if (const auto stored = engine_.save(resource, choices_.any<u8>())) resource = engine_.loadResident(*stored);
      return;
    case 8:
      // The object stays where it is, so later calls meet it closed as well.
      return resource.close();
    default:
      return lookIntoResource(resource);
  }
}

/// Takes no choices for a setting that the object does not have.
void Session::changeSetting(host::Object& object, u32 id) {
  // Of eight answers two set the usual value, one sets any value and one resets; the other four, 0
  // among them, leave the setting alone. The usual value is an argument, so its draw is made even
  // when it goes unused.
  const auto change = [&]<class T>(T usual) {
    switch (choices_.below(8)) {
      case 1:
      case 2:
        return void(engine_.set(object, id, usual));
      case 3:
        return void(engine_.set(object, id, choices_.any<T>()));
      case 4:
        return void(engine_.reset(object, id));
    }
  };
  const auto small = [&] { return choices_.oneOf({1, 2, 0, -1, 5, 20}); };
  const auto fraction = [&] { return choices_.oneOf({0.5f, 0.0f, 1.0f, 1e-30f, 3e38f}); };
  if (id == ResourceNameProperty) {
    if (!object.isA(TypeId::ResourceBase)) return;
    const std::string_view name = choices_.oneOf(namesWithRules);
    if (choices_.yes()) engine_.set(object, id, ResourceBase::Name{name.data(), u32(name.size())});
  } else if (id == ClassifierScaleProperty) {  // it cannot be read
    if (object.isA(TypeId::ClassifierResource)) change(fraction());
  } else if (engine_.get<u8>(object, id)) {
    // The first read that succeeds tells the type of the property: a byte, a word, four words or
    // five. If none does, the object lacks the setting and nothing is drawn.
    change(choices_.oneOf<u8>({1, 0, 50, 150, 51, 255, 17}));
  } else if (engine_.get<i32>(object, id)) {
    // A read as i32 does not tell whether the word is meant as an integer or a float, so a draw
    // decides which is written.
    choices_.yes() ? change(fraction()) : change(small());
  } else if (engine_.get<std::array<i32, 4>>(object, id)) {
    change(std::array{small(), small(), small(), small()});
  } else if (engine_.get<std::array<i32, 5>>(object, id)) {
    // A wide beam rightly takes hundreds of megabytes.
    const std::array words = {small(), small(), small(), choices_.yes() ? choices_.any<i32>() : small(), small()};
    if (choices_.yes()) engine_.set(object, id, words);
  }
}

// ---- ink ----

/// Hands 0 and 1 are those of the small bundles, joined and apart; the others print.
void Session::writeText(std::string_view text, f32 x, f32 y, f32 height, u32 hand) {
  std::string known(text);
  // Letters without a glyph in the small bundles become 'j'. This matters for hands 0 and 1 only,
  // since the others draw the text as it came.
  for (char& letter : known) letter = letter == ' ' || small_bundle::glyphs.contains(letter) ? letter : 'j';
  for (DrawnStroke& stroke : hand < 2 ? joinedText(known, hand == 1) : drawnText(text)) {
    const f32 scale = height / small_bundle::LineHeight;
    // Heights are measured from the baseline: at twice LineHeight a point 10 from it ends up 20
    // from y. A height of 0 puts every point at (x, y).
    for (auto& point : stroke) point = {x + point.x * scale, y + (point.y - small_bundle::Baseline) * scale};
    input().stroke<f32>(stroke);
  }
}

/// A start, and from there steps of one byte each way.
template <class T>
void Session::writeStroke() {
  host::Point<f32> pen = {choices_.coordinate(), choices_.coordinate()};
  // A byte of 20 makes a coordinate of 100 and so a step of 1, with which the pen moves by -128 to
  // 127 each way per point.
  const f32 step = choices_.coordinate() / 100;
  const auto converted = [](f32 value) {
    using Limits = std::numeric_limits<T>;
    // Casting a number that T cannot hold is undefined, so it is clamped first, and in f64,
    // because f32 would round the largest i32 up to 2147483648. NaN passes through a clamp
    // unchanged and is made 0 before.
    return std::isnan(value) ? T() : T(std::clamp<f64>(value, Limits::lowest(), Limits::max()));
  };
  std::vector<host::Point<T>> points(choices_.below(MostPoints));
  for (host::Point<T>& point : points) {
    point = {converted(pen.x), converted(pen.y)};
    pen = {pen.x + step * choices_.any<i8>(), pen.y + step * choices_.any<i8>()};
  }
  input().stroke<T>(points, choices_.yes() ? std::optional<u32>(choices_.any<u8>()) : std::nullopt);
}

void Session::setGuide() {
  // All four are drawn even for the guides that take three, which keeps the draws alike in each
  // case.
  const f32 numbers[] = {choices_.coordinate(), choices_.coordinate(), choices_.coordinate(), choices_.coordinate()};
  const auto [a, b, c, d] = numbers;
  switch (choices_.below(4)) {
    case 0:
      return void(input().guideByGap(a, b, c, d));
    case 1:
      return void(input().guideByKind(choices_.any<u8>(), a, b, c));
    case 2:
      // Here the first argument stays between 0 and 4, while the last case passes any u32 along
      // with five numbers.
      return void(input().guideLines(choices_.below(5), a, b, c));
    default:
      const f32 fifth = choices_.coordinate();
      return void(input().guideLines(choices_.any<u32>(), a, b, c, d, fifth));
  }
}

// ---- answers ----

/// Results are kept, because they complete themselves when they are looked at, however much later.
void Session::run(const host::Progress& progress) {
  engine_.run(recognizer_, progress);
  const u32 kind = choices_.below(4);
  results_.emplace_back(user_, api<ResultProviderApi>().getRecognitionResultOfKind(user_, recognizer_.handle(), kind));
  // Turned round so that used-up input, which answers no, still reads the result. The others wait
  // in results_ for LookAgain.
  if (!choices_.yes()) lookAt(results_.back());

  const auto lookAtAnalysis = [&](const host::Object& analyzer) {
    if (!analyzer.isA(TypeId::InkAnalyzer)) return;
    const auto& records = api<ResultCursorApi>();
    const host::Object list(user_, api<AnalyzerParamApi>().getResultList(user_, analyzer.handle()));
    const host::Object cursor(user_, api<ResultListApi>().createCursor(user_, list.handle()));
    for (Room room; records.cursorGetKind(user_, cursor.handle()) >= 0; records.cursorNext(user_, cursor.handle())) {
      // Set back for each record, because the call gets a pointer to it and may change it. If a
      // larger number were left there, the next copy could run past the three ranges.
      room.items.count = std::size(room.ranges);
      records.cursorCopyItems(user_, cursor.handle(), &room.items);
    }
  };
  lookAtAnalysis(recognizer_);
  std::ranges::for_each(resources_, lookAtAnalysis);
}

void Session::lookAt(const host::Object& result) {
  // The allowance is shared by all the nested levels below this result. Counted per level, it
  // would multiply with each one.
  looksLeft_ = MostLooks;
  api<ResultApi>().resultGetScore(user_, result.handle());
  lookAtAlternatives({user_, api<ResultApi>().resultOpenIterator(user_, result.handle())});
}

// Calls itself: each alternative has a row of parts, and each part has candidates that are
// alternatives again. Only alternatives use up looksLeft_; a row ends at its own end, when it
// cannot move on, or when the allowance is gone.
void Session::lookAtAlternatives(const host::Object& iterator) {
  const auto& scored = api<ScoredIteratorApi>();
  const auto& parts = api<LabelIteratorApi>();
  // Only an answer of exactly 0 goes on, so any other value, not just a plain yes, ends the walk.
  for (const u32 each = iterator.handle(); looksLeft_ > 0 && scored.scoredIteratorIsAtEnd(user_, each) == 0;) {
    looksLeft_--;
    Room room;
    scored.scoredIteratorGetLabel(user_, each, 0, &room.text);
    scored.scoredIteratorGetScore(user_, each);
    scored.scoredIteratorGetSecondScore(user_, each);
    scored.scoredIteratorGetFlags(user_, each);
    scored.scoredIteratorGetFlagValue(user_, each);
    const host::Object source(user_, scored.scoredIteratorOpenExtra(user_, each));
    const host::Object row(user_, scored.scoredIteratorOpenChild(user_, each));
    for (const u32 part = row.handle(); looksLeft_ > 0 && parts.labelIteratorIsAtEnd(user_, part) == 0;) {
      room.items.count = std::size(room.ranges);
      parts.labelIteratorGetItems(user_, part, &room.items);
      parts.labelIteratorGetCount(user_, part);
      parts.labelIteratorGetScore(user_, part);
      lookAtAlternatives({user_, parts.labelIteratorOpenCandidates(user_, part)});
      if (!parts.labelIteratorNext(user_, part)) break;
    }
    if (!scored.scoredIteratorNext(user_, each)) break;
  }
}

void Session::lookIntoResource(const host::Object& resource) {
  const auto& words = api<WordIteratorApi>();
  const host::Object word(user_, api<LexiconBuilderApi>().lexiconOpenWordIterator(user_, resource.handle()));
  const i32 labelCount = api<LabelListApi>().getLabelCount(user_, resource.handle());
  engine_.get<u32>(resource, MemoryFootprintProperty);
  // Without a word iterator this goes one label past the end: with 3 labels i runs from 0 to 3,
  // and with a count of -1 the loop does not start. With an iterator it makes all 40 rounds,
  // whatever the number of words or labels.
  for (i32 i = 0; i < i32(MostLooks) && (word || i <= labelCount); i++) {
    Room forWord, forLabel;
    words.wordIteratorGetWord(user_, word.handle(), 0, &forWord.text);
    words.wordIteratorNext(user_, word.handle());
    api<LabelListApi>().getLabel(user_, resource.handle(), u32(i), 0, &forLabel.text);
  }
}

}  // namespace tavorine::fuzz
