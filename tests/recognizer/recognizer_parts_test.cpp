// How resources find their way to a recognizer's parts, and what the parts make of them.
#include "graphs/graph_union.h"
#include "scripted_parts.h"

namespace tavorine {
namespace {

// Holds an owner of resources and the parts that can be fed from it. SetUp leaves them
// unconnected: each test passes the parts it needs to owner->addPart, and resources added to the
// owner then reach those parts.
class RecognizerPartsTest : public PartsTest {
 protected:
  void SetUp() override {
    // Without a class, members makes the recognizer that fits the resource, ReaderA for a and
    // ReaderB for b. The binders are given a class, so they make a BindingReader whatever the
    // resource is.
    ASSERT_TRUE(owner.init(ctx) && port.init(ctx) && members.init(ctx, static_cast<Class*>(nullptr)) &&
                binders.init(ctx, ctx.classOf(BindingReader::typeId)) && pipeline.init(ctx));
  }

  /// In a list of its own, so that it can be told apart from what was added directly.
  bool addTogether(std::initializer_list<const host::Object*> resources) {
    return owner->add(ctx, listOf(resources).get());
  }
  bool add(const host::Object& resource) { return owner->add(ctx, resource.get()); }
  bool remove(const host::Object& resource) { return owner->remove(ctx, resource.get()); }
  bool has(const host::Object& resource) { return owner->resources().holds(ctx, resource.get()); }

  // These are created together with the fixture, before SetUp runs, so their types must be
  // registered by then.
  host::Object c = engine.create(ResourceC::typeId), otherLanguage = engine.create(SimpleResource317::typeId);
  Part<ResourceListOwner> owner;
  Part<RecognizerPort> port;
  Part<TypedMemberList> members, binders;
  LightPart<RecognitionPipeline> pipeline;
};

// ---- the owner ----

/// Takes everything of one family and notes it; refuses what it is told to.
struct Taker final : Object {
  static constexpr u32 typeId = 0x9061;
  bool init(Context&) { return true; }
  // The answer does not depend on refused. A refusal therefore shows up at attachResource, when
  // other resources or parts may already be attached and have to be detached again.
  bool acceptsResource(Context& ctx, ResourceBase* resource, ResourceListOwner*) {
    return ctx.isInstanceOf(resource, SimpleResource317::typeId);
  }
  bool attachResource(Context&, ResourceBase* resource, ResourceListOwner*) {
    if (resource == refused) return false;
    taken.push_back(resource);
    return true;
  }
  void detachResource(Context&, ResourceBase* resource, ResourceListOwner*) { std::erase(taken, resource); }

  std::vector<const Object*> taken;
  const Object* refused = nullptr;
  static const InterfaceEntry interfaces[];
};
// The empty entry closes the table.
constinit const InterfaceEntry Taker::interfaces[] = {{ResourceConsumer::interfaceId, &resourceConsumer<Taker>}, {}};

TEST_F(RecognizerPartsTest, GetWhatComesWithinReach) {
  ASSERT_TRUE(engine.registerType(describe<Taker>(KindConcrete, 3)));
  host::Object first = engine.create(Taker::typeId), second = engine.create(Taker::typeId);
  // Gives a copy, so it has to be called again after each change.
  const auto taken = [&](const host::Object& taker) { return taker.as<Taker>()->taken; };
  using Taken = std::vector<const Object*>;
  expectRefused(ErrorArgumentMismatch, [&] { return owner->addPart(ctx, a.get()); });
  // Adding a part a second time succeeds but has no effect: each resource is noted once below, and
  // a single removePart is enough to take second out.
  for (i32 twice = 0; twice < 2; twice++) {
    ASSERT_TRUE(owner->addPart(ctx, first.get()) && owner->addPart(ctx, second.get()));
  }

  // Both takers want SimpleResource317 alone, so nobody accepts a. On its own that is an error;
  // inside a list it is passed over.
  expectRefused(ErrorArgumentMismatch, [&] { return add(a); });
  EXPECT_TRUE(addTogether({})) << "an empty list does no harm";
  EXPECT_TRUE(addTogether({&language, &a, &otherLanguage})) << "nor does something that nobody wants";
  EXPECT_EQ(taken(first), (Taken{language.get(), otherLanguage.get()}));
  EXPECT_TRUE(add(language));
  EXPECT_EQ(taken(second).size(), 2u) << "it was there already";
  EXPECT_TRUE(remove(language));
  EXPECT_EQ(taken(second).size(), 2u) << "it still is, in the list";
  expectRefused(ErrorArgumentMismatch, [&] { return remove(language); });
  engine.clearError();
  // Language is no longer added directly but is still in the list. Dropping it detaches it from
  // the takers all the same, and the list stays with the owner.
  owner->dropResource(ctx, static_cast<ResourceBase*>(language.get()));
  EXPECT_EQ(engine.lastError(), 0u) << "no error of its own";
  EXPECT_EQ(taken(first), (Taken{otherLanguage.get()}));
  // Entry 0 is the empty list and entry 1 the list of three. The handle made in addTogether is
  // gone, so the owner's hold is the last one. The empty list is what count finds further down.
  EXPECT_TRUE(owner->remove(ctx, owner->get(ctx, 1))) << "the list ends while it is taken back";
  EXPECT_TRUE(taken(first).empty());

  second.as<Taker>()->refused = otherLanguage.get();
  EXPECT_FALSE(addTogether({&language, &otherLanguage}));
  EXPECT_TRUE(taken(first).empty() && taken(second).empty()) << "all or nothing";
  EXPECT_EQ(owner->count(ctx), 1u);
  EXPECT_TRUE(owner->removePart(ctx, second.get()));
  expectRefused(ErrorArgumentMismatch, [&] { return owner->removePart(ctx, second.get()); });
  forEachFailingAllocation(engine, [&] {
    const bool added = add(otherLanguage);
    // One taker is left, so it has noted one resource after a success and none after a failure.
    // The removal below lets every round start from the same state.
    EXPECT_EQ(taken(first).size(), added);
    if (added) remove(otherLanguage);
    Part<ResourceListOwner> another;
    return added && another.init(ctx) && another->addPart(ctx, first.get());
  });
}

// ---- members ----

TEST_F(RecognizerPartsTest, MakeTheRecognizerThatTheResourceNames) {
  ASSERT_TRUE(owner->addPart(ctx, members.get()));
  using State = TypedMemberList::State;
  // An earlier error would hide whether isMemberCurrent sets ErrorNoTarget itself.
  engine.clearError();
  EXPECT_EQ(members->isMemberCurrent(ctx), State::NoResource);
  EXPECT_EQ(engine.lastError(), ErrorNoTarget);
  expectRefused(ErrorNoTarget, [&] { return members->prepareMemberList(ctx, *pipeline); });

  ASSERT_TRUE(add(a) && add(filter));
  EXPECT_EQ(members->isMemberCurrent(ctx), State::Outdated);
  ASSERT_TRUE(members->prepareMemberList(ctx, *pipeline));
  EXPECT_EQ(members->isMemberCurrent(ctx), State::Current);
  auto* reader = static_cast<ReaderA*>(members->member());
  EXPECT_EQ(pipeline->recognizer, reader);
  EXPECT_EQ(pipeline->flags & RecognitionPipeline::InkModeMask, 2);
  EXPECT_EQ(reader->resource, a.get());
  EXPECT_EQ(reader->filter, filter.get());

  host::Object otherFilter = engine.create(LabelFilterResource::typeId);
  // A new filter pushes out the old one. The reader loses its pointer at once but gets the new
  // filter no sooner than the next prepareMemberList.
  ASSERT_TRUE(add(otherFilter));
  EXPECT_FALSE(has(filter));
  EXPECT_EQ(reader->filter, nullptr) << "the old one may end now";
  ASSERT_TRUE(add(b));
  EXPECT_FALSE(has(a)) << "there is room for one";
  EXPECT_EQ(reader->resource, nullptr);
  EXPECT_EQ(members->isMemberCurrent(ctx), State::Outdated);
  // ReaderA ends here, so the variable reader must not be used any more; the lines below ask for
  // member() again.
  ASSERT_TRUE(members->prepareMemberList(ctx, *pipeline));
  EXPECT_EQ(engine.liveObjects(ReaderA::typeId), 0u);
  EXPECT_EQ(pipeline->recognizer->methodTable, &ReaderB::table.object);
  EXPECT_EQ(static_cast<ReaderB*>(members->member())->filter, otherFilter.get());

  ASSERT_TRUE(remove(otherFilter) && remove(b));
  EXPECT_EQ(static_cast<ReaderB*>(members->member())->filter, nullptr);
  EXPECT_EQ(members->isMemberCurrent(ctx), State::NoResource);
  ASSERT_TRUE(add(a));
  // A ReaderB is in place while a needs a ReaderA. The old recognizer is given up before the new
  // one is made, so a failure in between leaves null in the pipeline, not a pointer to an ended
  // object. The next call recovers.
  engine.failAllocation(1);
  EXPECT_FALSE(members->prepareMemberList(ctx, *pipeline));
  engine.failAllocation(0);
  EXPECT_EQ(pipeline->recognizer, nullptr) << "the old one is gone";
  EXPECT_TRUE(members->prepareMemberList(ctx, *pipeline));
}

TEST_F(RecognizerPartsTest, BindResourcesThatBelongTogether) {
  ASSERT_TRUE(owner->addPart(ctx, binders.get()));
  // ASSERT_TRUE leaves just this lambda, so the test itself goes on after a failure here.
  const auto setGroup = [&](host::Object& resource, u32 group) {
    ASSERT_TRUE(engine.set(resource, ResourceGroupProperty, group));
  };
  ASSERT_TRUE(add(a) && add(b));
  EXPECT_FALSE(has(a)) << "they name no group";
  for (host::Object* each : {&a, &b, &c}) setGroup(*each, 5);
  ASSERT_TRUE(add(a) && add(c));
  ASSERT_TRUE(binders->prepareMemberList(ctx, *pipeline));
  // A reference, so that the change made by the owner further down is seen without another
  // prepareMemberList. The order is that of adding: b stayed from the start, then came a and c.
  const auto& bound = static_cast<BindingReader*>(binders->member())->bound;
  EXPECT_EQ(bound, (std::vector{b.as<ClassifierResource>(), a.as<ClassifierResource>(), c.as<ClassifierResource>()}));
  EXPECT_EQ(binders->isMemberCurrent(ctx), TypedMemberList::State::Current);

  host::Object another = engine.create(ResourceA::typeId);
  setGroup(another, 5);
  // Within a group there is one place for each kind. The new ResourceA takes the place of a, which
  // is unbound at once, but is not bound itself yet; hence two bound resources and the state
  // Outdated.
  ASSERT_TRUE(add(another));
  EXPECT_FALSE(has(a)) << "of the same kind";
  EXPECT_EQ(bound, (std::vector{b.as<ClassifierResource>(), c.as<ClassifierResource>()}));
  EXPECT_EQ(binders->isMemberCurrent(ctx), TypedMemberList::State::Outdated);
}

// ---- decoders ----

TEST_F(RecognizerPartsTest, ChooseTheDecoder) {
  ASSERT_TRUE(owner->addPart(ctx, port.get()));
  const auto prepare = [&] { return port->prepareDecoder(ctx, *pipeline); };
  const auto isA = [&](u32 typeId) { return ctx.isInstanceOf(pipeline->consumer, typeId); };
  // The cast holds while the decoder is a OnePassDecoder, so this is not called before a lexicon
  // has been prepared.
  const auto given = [&] { return static_cast<OnePassDecoder*>(port->decoder())->resources; };
  using Lexicons = std::vector<LabeledResource*>;
  auto *one = lexicon.as<LabeledResource>(), *two = otherLexicon.as<LabeledResource>();

  EXPECT_FALSE(port->isDecoderCurrent(ctx));
  ASSERT_TRUE(prepare());
  EXPECT_TRUE(isA(PlainDecoder::typeId) && port->isDecoderCurrent(ctx));

  ASSERT_TRUE(add(lexicon) && add(otherLexicon));
  EXPECT_FALSE(port->isDecoderCurrent(ctx));
  ASSERT_TRUE(prepare());
  EXPECT_TRUE(isA(OnePassDecoder::typeId) && port->isDecoderCurrent(ctx));
  EXPECT_EQ(engine.liveObjects(PlainDecoder::typeId), 0u);
  EXPECT_EQ(given(), (Lexicons{one, two}));

  // A decoder that refuses a lexicon has fewer than the port.
  OnePassDecoder::room = 1;
  EXPECT_FALSE(prepare());
  EXPECT_FALSE(port->isDecoderCurrent(ctx));
  ASSERT_TRUE(remove(otherLexicon));
  EXPECT_EQ(given(), Lexicons{one});
  // The port now has two lexicons, the decoder still just the first: an addition waits for
  // prepare, a removal does not. With the first one gone the decoder has none, until prepare hands
  // it the second.
  ASSERT_TRUE(add(otherLexicon) && remove(lexicon));
  EXPECT_TRUE(given().empty());
  OnePassDecoder::room = 9;
  ASSERT_TRUE(prepare());
  EXPECT_EQ(given(), Lexicons{two});

  const u8 on = 1;
  const PropertyRecord* setting;
  void* target;
  ASSERT_TRUE(ctx.queries->findProperty(ctx, port.get(), TwoPassProperty, &setting, &target));
  ASSERT_TRUE(setting->set(ctx, target, &on));
  EXPECT_TRUE(port->isDecoderCurrent(ctx)) << "until something else changes";
  ASSERT_TRUE(prepare());
  EXPECT_TRUE(isA(TwoPassDecoder::typeId));
  EXPECT_FALSE(port->isDecoderCurrent(ctx)) << "it is prepared for every run";
  // A null value puts the setting back to off.
  ASSERT_TRUE(setting->set(ctx, target, nullptr));
  EXPECT_FALSE(port->twoPass());

  // The pipeline's pointer has to go together with the decoder it points to.
  port->releaseDecoder(ctx);
  EXPECT_EQ(pipeline->consumer, nullptr);

  std::vector<host::Object> more;
  // The port still has otherLexicon, so the loop adds one fewer than MostMembers. The next lexicon
  // is refused, and the owner must not keep it either.
  while (port->linguisticResources().size() < GraphUnion::MostMembers) {
    ASSERT_TRUE(add(more.emplace_back(engine.create(EmptyLexicon::typeId))));
  }
  expectRefused(ErrorCountLimitExceeded, [&] { return add(lexicon); });
  EXPECT_FALSE(has(lexicon));
}

TEST_F(RecognizerPartsTest, KeepOneLanguage) {
  ASSERT_TRUE(owner->addPart(ctx, port.get()));
  const auto known = [&] { return static_cast<OnePassDecoder*>(port->decoder())->language; };
  // The lexicon makes the port choose a OnePassDecoder, which the cast in known relies on. The
  // language in the list is set aside by the later one, not removed, and so can take over again
  // below.
  ASSERT_TRUE(add(lexicon) && addTogether({&otherLanguage}) && add(language));
  ASSERT_TRUE(port->prepareDecoder(ctx, *pipeline));
  EXPECT_EQ(known(), language.get());
  EXPECT_TRUE(port->isDecoderCurrent(ctx));

  ASSERT_TRUE(remove(language));
  EXPECT_EQ(known(), nullptr) << "it may end now";
  EXPECT_FALSE(port->isDecoderCurrent(ctx));
  ASSERT_TRUE(port->prepareDecoder(ctx, *pipeline));
  EXPECT_EQ(known(), otherLanguage.get()) << "the next one within reach";

  ASSERT_TRUE(add(language));
  host::Object third = engine.create(SimpleResource317::typeId);
  // Both were added directly, so the newer one pushes language out of the owner.
  ASSERT_TRUE(add(third));
  EXPECT_FALSE(has(language));
}

}  // namespace
}  // namespace tavorine
