// Every type that the component offers, in the order in which the host is told. A class that is built has its row from
// `describe`; the others refuse to be created.
#include "type_table.h"

#include "classifiers/alphabetic_ink/classifier.h"
#include "classifiers/typed_text_classifier.h"
#include "core/class_kit.h"
#include "core/task_runner.h"
#include "decoders/plain_decoder.h"
#include "engines/features/feature_stage_a.h"
#include "engines/features/feature_stage_b.h"
#include "engines/networks/packed_weight_blob.h"
#include "engines/networks/weight_matrix_set.h"
#include "linguistic/automaton_resource_316.h"
#include "linguistic/grammar/regex_resource.h"
#include "linguistic/lexicon/lexicon_word_iterator.h"
#include "linguistic/linguistic_resource.h"
#include "linguistic/simple_resource_317.h"
#include "linguistic/symbol_set.h"
#include "recognizer/api/public_tables.h"
#include "recognizer/recognizer_b.h"
#include "recognizer/recognizer_host.h"
#include "resources/classifier_resource_514.h"
#include "resources/keyed_object_table.h"
#include "resources/label_filter_resource.h"
#include "resources/punctuation_resource.h"
#include "results/candidate_iterator.h"
#include "results/label_key_iterator.h"
#include "results/label_result_iterator_625.h"
#include "results/label_result_iterator_626.h"
#include "results/scored_result_iterator_622.h"
#include "results/scored_result_iterator_623.h"

namespace tavorine {

namespace {

i32 refuse(Context& ctx, Object*) {
  ctx.fail(ErrorNotImplemented);
  return 0;
}

constexpr InitialiserTable refusingInitialisers = {
    .byDefault = &refuse,
    .copy = [](Context& ctx, Object* object, const Object*) { return refuse(ctx, object); },
    .block = [](Context& ctx, Object* object, const void*, u32) { return refuse(ctx, object); },
    .arguments = &refuse,
};
constexpr ObjectMethods missingMethods = {.destroy = [](Context&, Object*) {},
                                          .getClass = [](Context&, const Object*) -> Class* { return nullptr; }};
/// Stands for every class that this version does not have.
constexpr ClassRecord missingClass = {.instanceSize = [] { return u32(sizeof(SharedObject)); },
                                      .methods = &missingMethods,
                                      .initialisers = &refusingInitialisers,
                                      .queryInterface = nullptr,
                                      .findProperty = nullptr,
                                      .sixth = nullptr};

constexpr ExtendedTypeDescriptor notBuilt(u32 id, TypeKind kind, i32 parent, i32 compatible = -1,
                                          u32 flags = UsualFlags) {
  return {
      4, 2, {kind, id, parent, compatible, kind == KindStatic ? nullptr : &missingClass, nullptr, nullptr}, flags, 0};
}

/// The parts of an expression's tree, which only exist within it.
constexpr ExtendedTypeDescriptor expressionPart(u32 id, i32 parent, u32 flags = UsualFlags) {
  return notBuilt(id, KindConcrete, parent, -1, flags);
}

/// A plain class of the component's own that the host can make by its number, though it has no use for it.
template <class T, u32 Id>
struct Hosted final : Object {
  static constexpr u32 typeId = Id;
  bool init(Context& ctx) {
    if constexpr (requires { value.init(ctx); }) return value.init(ctx);
    return true;
  }
  T value;
};

/// A family that exists only as its members' common parent.
constexpr ExtendedTypeDescriptor familyType(u32 id, i32 parent, u32 flags = UsualFlags, const void* statics = nullptr) {
  return {4, 2, {KindAbstract, id, parent, -1, nullptr, statics, nullptr}, flags, 0};
}

/// An interface, with its table when the host's user may call it.
constexpr ExtendedTypeDescriptor interfaceType(u32 id, const void* publicTable = nullptr) {
  return {4, 2, {KindInterface, id, -1, -1, publicTable, nullptr, nullptr}, UsualFlags, 0};
}

}  // namespace

// clang-format off
constinit const TypeRow typeTable[TypeCount] = {
    {Basic, describe<RecognizerBase>(KindAbstract, 31)},
    {Basic, describe<RecognizerWithParts>(KindAbstract, 300)},
    {Basic, describe<RecognizerB>(KindConcrete, 301)},
    {Basic, notBuilt(303, KindConcrete, 301)},
    {Extended, notBuilt(676, KindConcrete, 3)},
    {Extended, describe<RecognizerHost>(KindConcrete, 4, -1, 0x01010000)},
    {Basic, interfaceType(358, &textRecognitionApi)},
    {Basic, describe<ResourceBase>(KindAbstract, 4)},
    {Basic, describe<ClassifierResource>(KindAbstract, 307)},
    {Basic, notBuilt(309, KindConcrete, 308)},
    {Basic, describe<ClassifierResource514>(KindConcrete, 308)},
    {Basic, notBuilt(501, KindConcrete, 308, 310)},
    {Basic, notBuilt(311, KindConcrete, 308)},
    {Basic, notBuilt(500, KindConcrete, 308, 311)},
    {Basic, describe<PunctuationResource>(KindConcrete, 308)},
    {Extended, notBuilt(583, KindConcrete, 308)},
    {Basic, familyType(312, 307)},
    {Extended, familyType(635, 312, 0x01000002)},
    {Extended, describe<LinguisticResource>(KindAbstract, 635, -1, 0x01000001)},
    {Extended, describe<RegexResource>(KindConcrete, 313, -1, 0x01000002)},
    {Extended, describe<LexiconResource>(KindConcrete, 313, -1, 0x01010001)},
    {Basic, interfaceType(351, &lexiconBuilderApi)},
    {Extended, describe<SymbolSetResource>(KindAbstract, 635)},
    {Extended, describe<SymbolSet>(KindConcrete, 636)},
    {Basic, describe<LexiconWordIterator>(KindConcrete, 8)},
    {Basic, interfaceType(353, &wordIteratorApi)},
    {Extended, describe<AutomatonResource316>(KindConcrete, 313, -1, 0x01000001)},
    {Basic, describe<SimpleResource317>(KindConcrete, 312)},
    {Extended, describe<KeyedObjectTable>(KindConcrete, 4)},
    {Basic, describe<LabelFilterResource>(KindConcrete, 307)},
    {Basic, describe<ResourceList>(KindConcrete, 307)},
    {Basic, interfaceType(352, &labelFilterApi)},
    {Basic, interfaceType(400, &labelListApi)},
    {Basic, interfaceType(350, &grammarBuilderApi)},
    {Extended, describe<LabelKeyTree>(KindConcrete, 3)},
    {Extended, describe<LabelHelper627>(KindConcrete, 3)},
    {Basic, describe<IterableResult>(KindConcrete, 4)},
    {Extended, describe<ResultIterator>(KindAbstract, 8)},
    {Extended, describe<ScoredResultIterator>(KindAbstract, 620, -1, 0x01000001)},
    {Extended, describe<CandidateIterator>(KindConcrete, 322, 322)},
    {Extended, describe<ScoredResultIterator622>(KindConcrete, 322, 322)},
    {Extended, describe<ScoredResultIterator623>(KindConcrete, 322, 322)},
    {Extended, describe<LabelHelper629>(KindConcrete, 3)},
    {Extended, describe<LabelHelper630>(KindConcrete, 3)},
    {Extended, describe<LabelHelper632>(KindConcrete, 3)},
    {Extended, describe<ItemBoxHelper>(KindConcrete, 3)},
    {Extended, describe<LabelResultIterator>(KindAbstract, 620)},
    {Extended, describe<LabelKeyIterator>(KindConcrete, 323, 323)},
    {Extended, describe<LabelResultIterator625>(KindConcrete, 323, 323)},
    {Extended, describe<LabelResultIterator626>(KindConcrete, 323, 323)},
    {Basic, interfaceType(354, &resultApi)},
    {Basic, interfaceType(355, &scoredIteratorApi)},
    {Basic, interfaceType(356, &labelIteratorApi)},
    {Extended, interfaceType(401, &resultProviderApi)},
    {Extended, describe<CharacterRecognizerBase>(KindAbstract, 3, -1, 0x01001000)},
    {Basic, notBuilt(513, KindConcrete, 512)},
    {Basic, describe<AlphabeticInkClassifier>(KindConcrete, 512)},
    {Basic, notBuilt(515, KindConcrete, 512)},
    {Basic, notBuilt(516, KindConcrete, 512)},
    {Basic, notBuilt(517, KindConcrete, 512)},
    {Basic, describe<TypedTextClassifier>(KindConcrete, 512)},
    {Basic, notBuilt(519, KindConcrete, 512)},
    {Basic, describe<TypedMemberList>(KindConcrete, 3)},
    {Extended, notBuilt(677, KindConcrete, 512)},
    {Extended, notBuilt(678, KindConcrete, 3)},
    {Extended, familyType(521, 3, 0x01020000)},
    {Basic, describe<PlainDecoder>(KindConcrete, 521)},
    {Basic, notBuilt(576, KindConcrete, 521)},
    {Extended, notBuilt(648, KindConcrete, 521)},
    {Basic, describe<RecognizerPort>(KindConcrete, 3)},
    {Basic, describe<ResourceListOwner>(KindConcrete, 3)},
    {Basic, interfaceType(528)},
    {Basic, notBuilt(504, KindConcrete, 3)},
    {Basic, notBuilt(505, KindConcrete, 4)},
    {Extended, familyType(529, 3)},
    {Extended, describe<FixedPointMlp>(KindConcrete, 529, -1, 0x01010000)},
    {Extended, describe<FloatMlp>(KindConcrete, 529)},
    {Extended, familyType(532, 3, 0x01010000, &WeightBlob::statics)},
    {Extended, describe<WeightMatrixSet>(KindConcrete, 532, -1, 0x02000000)},
    {Extended, describe<PackedWeightBlob>(KindConcrete, 532)},
    {Extended, interfaceType(536)},
    {Extended, notBuilt(537, KindConcrete, 3)},
    {Extended, familyType(615, 3)},
    {Extended, notBuilt(541, KindConcrete, 615)},
    {Extended, notBuilt(616, KindConcrete, 615)},
    {Extended, notBuilt(640, KindConcrete, 615)},
    {Extended, interfaceType(547)},
    {Extended, describe<FeatureStageA>(KindConcrete, 3)},
    {Extended, describe<FeatureStageB>(KindConcrete, 3)},
    {Extended, notBuilt(550, KindConcrete, 3)},
    {Extended, notBuilt(551, KindConcrete, 3)},
    {Extended, notBuilt(597, KindConcrete, 3)},
    {Extended, notBuilt(598, KindConcrete, 584)},
    {Extended, notBuilt(599, KindConcrete, 584)},
    {Extended, notBuilt(664, KindConcrete, 3)},
    {Extended, notBuilt(665, KindConcrete, 3)},
    {Extended, notBuilt(666, KindConcrete, 584)},
    {Extended, familyType(617, 3)},
    {Extended, notBuilt(539, KindConcrete, 617)},
    {Extended, notBuilt(618, KindConcrete, 617)},
    {Extended, notBuilt(634, KindConcrete, 3)},
    {Extended, familyType(577, 3)},
    {Extended, notBuilt(578, KindConcrete, 577)},
    {Extended, notBuilt(619, KindConcrete, 577)},
    {Extended, notBuilt(579, KindConcrete, 577)},
    {Extended, notBuilt(580, KindConcrete, 577)},
    {Extended, notBuilt(581, KindConcrete, 577)},
    {Extended, notBuilt(673, KindConcrete, 577)},
    {Extended, notBuilt(674, KindConcrete, 3)},
    {Extended, notBuilt(582, KindConcrete, 577)},
    {Extended, notBuilt(596, KindConcrete, 577)},
    {Extended, notBuilt(642, KindConcrete, 577)},
    {Extended, notBuilt(663, KindConcrete, 577)},
    {Extended, notBuilt(684, KindConcrete, 577)},
    {Extended, notBuilt(593, KindConcrete, 577, -1, 0x02000000)},
    {Extended, notBuilt(594, KindConcrete, 3, -1, 0x01010000)},
    {Extended, notBuilt(595, KindConcrete, 3, -1, 0x01010000)},
    {Extended, interfaceType(545)},
    {Extended, interfaceType(643)},
    {Extended, notBuilt(546, KindConcrete, 512)},
    {Extended, notBuilt(644, KindConcrete, 3)},
    {Extended, interfaceType(646)},
    {Extended, notBuilt(647, KindConcrete, 3)},
    {Extended, notBuilt(669, KindConcrete, 3)},
    {Extended, familyType(651, 3)},
    {Extended, notBuilt(652, KindConcrete, 651)},
    {Extended, notBuilt(653, KindConcrete, 651)},
    {Extended, notBuilt(654, KindAbstract, 651)},
    {Extended, notBuilt(655, KindConcrete, 654)},
    {Extended, notBuilt(656, KindConcrete, 654)},
    {Extended, notBuilt(657, KindConcrete, 654)},
    {Extended, notBuilt(658, KindConcrete, 654, -1, 0x01000001)},
    {Extended, notBuilt(659, KindConcrete, 654)},
    {Extended, notBuilt(660, KindConcrete, 654)},
    {Extended, notBuilt(661, KindConcrete, 654)},
    {Extended, notBuilt(675, KindConcrete, 654)},
    {Extended, notBuilt(662, KindConcrete, 654)},
    {Extended, notBuilt(670, KindConcrete, 654)},
    {Extended, familyType(552, 3)},
    {Extended, expressionPart(553, 552)},
    {Extended, expressionPart(554, 563)},
    {Extended, expressionPart(555, 563)},
    {Extended, familyType(556, 552)},
    {Extended, expressionPart(557, 556)},
    {Extended, expressionPart(558, 563)},
    {Extended, expressionPart(559, 552)},
    {Extended, expressionPart(560, 552, 0x01000001)},
    {Extended, expressionPart(561, 563)},
    {Extended, expressionPart(562, 552, 0x01000001)},
    {Extended, describe<Hosted<WordTrie, 574>>(KindConcrete, 3)},
    {Extended, familyType(563, 552)},
    {Extended, expressionPart(564, 556)},
    {Extended, describe<Hosted<RegexParser, 565>>(KindConcrete, 3)},
    {Extended, describe<Hosted<WordTrie, 566>>(KindConcrete, 3)},
    {Extended, describe<Hosted<WordListCompiler, 567>>(KindConcrete, 3)},
    {Extended, describe<Hosted<SortedIntSet, 568>>(KindConcrete, 3)},
    {Extended, describe<Hosted<SortedArcSet, 569>>(KindConcrete, 3)},
    {Extended, describe<Hosted<MutableAutomaton, 570>>(KindConcrete, 3)},
    {Extended, describe<Hosted<AutomatonCompiler, 571>>(KindConcrete, 3)},
    {Extended, describe<AutomatonTask572>(KindConcrete, 3)},
    {Extended, notBuilt(1320, KindStatic, 3, -1, 0x01010000)},
    {Extended, familyType(584, 3)},
    {Extended, notBuilt(585, KindConcrete, 584)},
    {Extended, interfaceType(668)},
    {Extended, notBuilt(586, KindConcrete, 584)},
    {Extended, notBuilt(587, KindConcrete, 584)},
    {Extended, notBuilt(612, KindConcrete, 584)},
    {Extended, notBuilt(641, KindConcrete, 584)},
    {Extended, notBuilt(671, KindConcrete, 584)},
    {Extended, notBuilt(588, KindConcrete, 584)},
    {Extended, notBuilt(589, KindConcrete, 584)},
    {Extended, notBuilt(590, KindConcrete, 584)},
    {Extended, notBuilt(667, KindConcrete, 584)},
    {Extended, notBuilt(613, KindConcrete, 584)},
    {Extended, notBuilt(614, KindConcrete, 584)},
    {Extended, notBuilt(672, KindConcrete, 584)},
    {Extended, describe<TaskRunner>(KindConcrete, 3)},
    {Basic, interfaceType(592)},
    {Extended, interfaceType(679)},
    {Extended, notBuilt(324, KindConcrete, 300)},
    {Extended, interfaceType(403)},
    {Extended, notBuilt(325, KindConcrete, 4)},
    {Extended, interfaceType(404)},
    {Extended, notBuilt(326, KindConcrete, 8)},
    {Extended, interfaceType(405)},
    {Extended, notBuilt(610, KindConcrete, 584)},
    {Extended, notBuilt(600, KindAbstract, 3)},
    {Extended, notBuilt(601, KindConcrete, 600)},
    {Extended, notBuilt(602, KindConcrete, 600)},
    {Extended, notBuilt(603, KindConcrete, 600)},
    {Extended, notBuilt(604, KindConcrete, 600)},
    {Extended, notBuilt(605, KindConcrete, 600)},
    {Extended, notBuilt(606, KindConcrete, 600)},
    {Extended, notBuilt(607, KindConcrete, 3, -1, 0x00000000)},
    {Extended, familyType(680, 3)},
    {Extended, notBuilt(608, KindConcrete, 680)},
    {Extended, notBuilt(681, KindConcrete, 680)},
    {Extended, familyType(682, 3)},
    {Extended, notBuilt(609, KindConcrete, 682)},
    {Extended, notBuilt(683, KindConcrete, 682)},
    {Extended, notBuilt(611, KindConcrete, 4)},
};
// clang-format on

}  // namespace tavorine
