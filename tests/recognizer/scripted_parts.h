// Stand-ins for what a recognizer is put together from: resources and the recognizers that they name, and a decoder
// that takes lexicons. They note what they were given.
#pragma once

#include <gtest/gtest.h>

#include "decoders/plain/decoder.h"
#include "recognizer/recognizer_port.h"
#include "recognizer/typed_member_list.h"
#include "support/scripted_recognizer.h"
#include "support/test_engine.h"

namespace tavorine {

/// A recognizer that binds one resource, or three when it is a binder. It reads the first label.
template <u32 Id, bool IsBinder = false>
class Reader final : public ScriptedRecognizer {
 public:
  static constexpr u32 typeId = Id;
  // Its script is one position with one label, 0, so whatever resource it gets, it reads the first
  // entry of that resource's alphabet.
  Reader() : ScriptedRecognizer(host::Object()) { positions = {{{.labels = {{0}}}}}; }
  bool init(Context&) { return true; }

  std::vector<ClassifierResource*> bound;
  LabelFilterResource* filter = nullptr;

  // Replaces what was bound before; null leaves bound empty. The resource of the base is set as
  // well, which bindResources leaves as it was.
  bool attachClassifierResource(Context&, ClassifierResource* next) {
    bound.clear();
    if (next) bound.push_back(next);
    resource = next;
    return true;
  }
  bool setLabelFilter(Context&, LabelFilterResource* next) {
    filter = next;
    return true;
  }
  LabelFilterResource* getLabelFilter(Context&) { return filter; }

  // Null arguments are left out, so the indexes close up: (a, null, c) is reported as two
  // resources, a at 0 and c at 1.
  bool bindResources(Context&, ClassifierResource* a, ClassifierResource* b, ClassifierResource* c) {
    bound.clear();
    for (ClassifierResource* each : {a, b, c}) {
      if (each) bound.push_back(each);
    }
    return true;
  }
  u32 boundResourceCount(Context&) { return u32(bound.size()); }
  ClassifierResource* boundResource(Context&, u32 index) { return bound.at(index); }

  static const Methods table;
  static const InterfaceEntry interfaces[];
};
// Starts from the table of ScriptedRecognizer and replaces the slots that a Reader answers itself.
// The object methods have to be among them, since the copied ones know nothing of Reader.
template <u32 Id, bool IsBinder>
inline constinit const CharacterRecognizer::Methods Reader<Id, IsBinder>::table = [] {
  CharacterRecognizer::Methods methods = ScriptedRecognizer::table;
  methods.object = objectMethods<Reader>();
  methods.attachClassifierResource = slot<&Reader::attachClassifierResource>;
  methods.setLabelFilter = slot<&Reader::setLabelFilter>;
  methods.getLabelFilter = slot<&Reader::getLabelFilter>;
  return methods;
}();
template <class T>
inline constexpr ResourceBinder binderOf = {.bindResources = slot<&T::bindResources>,
                                            .boundResourceCount = slot<&T::boundResourceCount>,
                                            .boundResource = slot<&T::boundResource>};
// A reader that is no binder gets the id 0 in its first entry, the same as in the empty entry that
// closes the list, so it offers no ResourceBinder.
template <u32 Id, bool IsBinder>
inline constinit const InterfaceEntry Reader<Id, IsBinder>::interfaces[] = {
    {IsBinder ? ResourceBinder::interfaceId : 0, &binderOf<Reader>}, {}};

using ReaderA = Reader<0x9041>;
using ReaderB = Reader<0x9042>;
using BindingReader = Reader<0x9043, true>;

template <u32 Id, class ReaderType, ClassifierKind Kind>
class ReaderResource final : public ClassifierResource {
 public:
  static constexpr u32 typeId = Id;
  // The classifierId ties a resource to the reader class that goes with it. ResourceB and
  // ResourceC both name ReaderB but differ in kind, so a test can change the resource with or
  // without a change of the reader class.
  static constexpr ClassifierResourceFacts facts = {.versionBits = 3,
                                                    .classifierId = ReaderType::typeId,
                                                    .classifierIndex = ClassifierIndex::AlphabeticInk,
                                                    .kind = Kind};
  // Succeeds without touching the pipeline, so the settings stay as they were.
  bool applyLevelDefaults(Context&, RecognitionPipeline&) { return true; }
  bool applyLevelDefaultsAlternative(Context&, RecognitionPipeline&) { return true; }
  ClassModel compactModel;
  static const Methods table;
};
template <u32 Id, class ReaderType, ClassifierKind Kind>
inline constinit const ClassifierResource::Methods ReaderResource<Id, ReaderType, Kind>::table =
    classifierResourceMethods<ReaderResource>();

using ResourceA = ReaderResource<0x9051, ReaderA, ClassifierKind::Ink>;
using ResourceB = ReaderResource<0x9052, ReaderB, ClassifierKind::Mixed>;
using ResourceC = ReaderResource<0x9053, ReaderB, ClassifierKind::Segments>;

/// The decoder for lexicons, or the one that makes two passes.
template <u32 Id>
class LexiconDecoder final : public RecognitionDecoder {
 public:
  static constexpr u32 typeId = Id;
  LexiconDecoder() : RecognitionDecoder{} {}
  bool init(Context&) { return true; }

  // These are plain pointers: the decoder notes what it was given and does not keep it alive, so
  // whoever attaches the parts has to hold them.
  CharacterRecognizer* recognizer = nullptr;
  std::vector<LabeledResource*> resources;
  SimpleResource317* language = nullptr;
  // Shared by all decoders of the same Id, while the one-pass and the two-pass decoder each have
  // their own. With 9, the tenth resource is refused. A test that lowers it has to put it back, or
  // later tests in the same process see the lower value.
  static inline size_t room = 9;  ///< it refuses more resources

  // The answer is the stored pointer turned into a bool, so taking the recognizer away with null
  // works but returns false.
  bool attachRecognizer(Context&, CharacterRecognizer* next) { return (recognizer = next); }
  bool addResource(Context&, LabeledResource* resource) {
    if (resources.size() >= room) return false;
    resources.push_back(resource);
    return true;
  }
  void removeResource(Context&, i32 index) {
    // A negative index becomes a huge size_t and is caught here too. When the assertion fails it
    // leaves the function, so erase does not run past the end.
    ASSERT_LT(size_t(index), resources.size());
    resources.erase(resources.begin() + index);
  }
  i32 resourceCount(Context&) { return i32(resources.size()); }
  LabeledResource* resourceAt(Context&, i32 index) { return resources.at(size_t(index)); }
  bool setLanguage(Context&, SimpleResource317* next) {
    language = next;
    return true;
  }
  SimpleResource317* getLanguage(Context&) { return language; }
  void reset(Context&, i32) {}

  static const Methods table;
};
template <u32 Id>
inline constinit const RecognitionDecoder::Methods LexiconDecoder<Id>::table = {
    .object = objectMethods<LexiconDecoder>(),
    .attachRecognizer = slot<&LexiconDecoder::attachRecognizer>,
    .addResource = slot<&LexiconDecoder::addResource>,
    .removeResource = slot<&LexiconDecoder::removeResource>,
    .resourceCount = slot<&LexiconDecoder::resourceCount>,
    .resourceAt = slot<&LexiconDecoder::resourceAt>,
    .setLanguage = slot<&LexiconDecoder::setLanguage>,
    .getLanguage = slot<&LexiconDecoder::getLanguage>,
    .reset = slot<&LexiconDecoder::reset>,
};
using OnePassDecoder = LexiconDecoder<TypeId::LexicalDecoder>;
using TwoPassDecoder = LexiconDecoder<TypeId::TwoPassDecoder>;

/// A lexicon without words.
struct EmptyLexicon final : LabeledResource {
  static constexpr u32 typeId = 0x9054;
  static const ResourceBase::Methods table;
};
inline constinit const ResourceBase::Methods EmptyLexicon::table = resourceMethods<EmptyLexicon>();

/// Knows the stand-ins and the parts of recognizers.
class PartsEngine final : public TestEngine {
 public:
  // Parents are given by id. The families stand for abstract types that others here name as their
  // parent: EmptyLexicon leads to LabeledResource, from there to PropertyResource and on to
  // ResourceBase.
  PartsEngine()
      : TestEngine{describe<ResourceBase>(KindAbstract, 4),
                   describe<ClassifierResource>(KindAbstract, TypeId::ResourceBase),
                   family(TypeId::PropertyResource, TypeId::ResourceBase),
                   family(TypeId::LabeledResource, TypeId::PropertyResource),
                   family(TypeId::CharacterRecognizer, 3),
                   describe<ResourceA>(KindConcrete, TypeId::ClassifierResource),
                   describe<ResourceB>(KindConcrete, TypeId::ClassifierResource),
                   describe<ResourceC>(KindConcrete, TypeId::ClassifierResource),
                   describe<ReaderA>(KindConcrete, TypeId::CharacterRecognizer),
                   describe<ReaderB>(KindConcrete, TypeId::CharacterRecognizer),
                   describe<BindingReader>(KindConcrete, TypeId::CharacterRecognizer),
                   describe<EmptyLexicon>(KindConcrete, TypeId::LabeledResource),
                   describe<SimpleResource317>(KindConcrete, TypeId::PropertyResource),
                   describe<LabelFilterResource>(KindConcrete, TypeId::ResourceBase),
                   describe<ResourceList>(KindConcrete, TypeId::ResourceBase),
                   describe<ResourceListOwner>(KindConcrete, 3),
                   describe<RecognizerPort>(KindConcrete, 3),
                   describe<TypedMemberList>(KindConcrete, 3),
                   describe<PlainDecoder>(KindConcrete, 3),
                   describe<OnePassDecoder>(KindConcrete, 3),
                   describe<TwoPassDecoder>(KindConcrete, 3)} {}

 private:
  // An abstract entry needs no class behind it: its three pointers are null, and it serves as a
  // parent in the tree of types.
  static constexpr ExtendedTypeDescriptor family(u32 id, i32 parent) {
    return {4, 2, {KindAbstract, id, parent, -1, nullptr, nullptr, nullptr}, UsualFlags, 0};
  }
};

/// Resources of each sort, for tests of what takes them.
class PartsTest : public testing::Test {
 protected:
  host::Object listOf(std::initializer_list<const host::Object*> resources) {
    host::Object list = engine.create(ResourceList::typeId);
    for (const host::Object* each : resources) EXPECT_TRUE(list.as<ResourceList>()->add(ctx, each->get()));
    return list;
  }
  // The error is cleared first, so that one left by an earlier call cannot pass for the expected
  // one.
  template <class F>
  void expectRefused(u32 error, F operation) {
    engine.clearError();
    EXPECT_FALSE(operation());
    EXPECT_EQ(engine.lastError(), error);
  }

  // The engine comes first because it makes the handles below. Members are destroyed in reverse
  // order, so it also outlives them.
  PartsEngine engine;
  Context& ctx = engine.ctx;
  // Two lexicons of one type let a test tell objects apart by identity and not just by type.
  host::Object a = engine.create(ResourceA::typeId), b = engine.create(ResourceB::typeId),
               filter = engine.create(LabelFilterResource::typeId), lexicon = engine.create(EmptyLexicon::typeId),
               otherLexicon = engine.create(EmptyLexicon::typeId), language = engine.create(SimpleResource317::typeId);
};

}  // namespace tavorine
