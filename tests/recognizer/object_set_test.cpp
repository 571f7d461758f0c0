/*
 * Checks a set of resources from which the recognizer and the decoder of a pipeline are made. The
 * tests add resources singly or in lists, compare the members by identity and order, and then let
 * the set bind its content to a pipeline. A list counts as one member and covers what it holds.
 * New resources reach the parts through bindPipelineParts, whereas a removal clears the reader's
 * pointers at once.
 */
#include "recognizer/object_set.h"

#include "scripted_parts.h"

namespace tavorine {
namespace {

/// Only its type counts: the resource for ideographs.
using IdeographResource = ReaderResource<TypeId::IdeographicMixedResource, ReaderA, ClassifierKind::Mixed>;

class ObjectSetTest : public PartsTest {
 protected:
  void SetUp() override {
    // The second test creates an object of this type, so the type has to be registered before.
    ASSERT_TRUE(engine.registerType(describe<IdeographResource>(KindConcrete, TypeId::ClassifierResource)));
    ASSERT_TRUE(set.init(ctx));
  }
  bool add(const host::Object& object) { return set->add(ctx, object.get()); }
  std::vector<const Object*> members() {
    std::vector<const Object*> all;
    for (u32 i = 0; i < set->count(ctx); i++) all.push_back(set->get(ctx, i32(i)));
    return all;
  }

  LightPart<ObjectSet> set;
};

TEST_F(ObjectSetTest, CountsEachResourceOnce) {
  const auto* operations = static_cast<const ObjectSetOperations*>(set->query(ObjectSetOperations::queryId));
  ASSERT_TRUE(operations && !set->query(4));
  host::Object list = listOf({&lexicon, &language});
  for (i32 twice = 0; twice < 2; twice++) {
    for (const host::Object* each : {&lexicon, &otherLexicon, &filter, &a, &list}) EXPECT_TRUE(add(*each));
  }
  // The order is not that of adding: a came fourth and stands first. Lexicon has lost its own
  // place because the list holds it, and adding it again in the second round changes nothing. So
  // it leaves with the list, and removing it afterwards is refused.
  EXPECT_EQ(members(), (std::vector<const Object*>{a.get(), filter.get(), otherLexicon.get(), list.get()}));
  EXPECT_TRUE(set->contains(ctx, language.get())) << "it came with the list";
  EXPECT_EQ(operations->objectSetCount(ctx, set.get()), 4u);
  for (i32 outside : {-1, 4}) expectRefused(ErrorIndexOutOfRange, [&] { return set->get(ctx, outside); });
  EXPECT_TRUE(set->remove(ctx, list.get()));
  EXPECT_EQ(members(), (std::vector<const Object*>{a.get(), filter.get(), otherLexicon.get()}));
  expectRefused(ErrorArgumentMismatch, [&] { return set->remove(ctx, lexicon.get()); });
  expectRefused(ErrorArgumentMismatch, [&] { return add(engine.makeAlphabet({})); });
}

TEST_F(ObjectSetTest, TakesAListWholeOrNotAtAll) {
  host::Object ideographs = engine.create(IdeographResource::typeId);
  const u8 noIdeographs[] = {1, 0};
  ASSERT_TRUE(set.init(ctx, noIdeographs, 2));
  EXPECT_FALSE(set->accepts(ctx, ideographs.get()));
  expectRefused(ErrorNotReady, [&] { return add(ideographs); });
  ASSERT_TRUE(add(a) && add(lexicon) && add(listOf({&ideographs}))) << "what it cannot use is left out";

  const auto before = members();
  host::Object list = listOf({&lexicon, &otherLexicon, &language});
  forEachFailingAllocation(engine, [&] {
    const bool added = add(list);
    // A list that went in has absorbed lexicon, so taking it out leaves lexicon missing until it
    // is added again. After a failure nothing may have changed.
    EXPECT_TRUE(!added || (set->remove(ctx, list.get()) && add(lexicon)));
    EXPECT_EQ(members(), before);
    return added;
  });
}

TEST_F(ObjectSetTest, MakesThePartsOfAPipeline) {
  LightPart<RecognitionPipeline> pipeline;
  ASSERT_TRUE(pipeline.init(ctx));
  bool isNew;
  const auto bind = [&] { return set->bindPipelineParts(ctx, *pipeline, true, isNew); };
  expectRefused(ErrorNoTarget, bind);
  ASSERT_TRUE(add(a) && add(filter) && bind());
  EXPECT_TRUE(isNew);
  EXPECT_EQ(static_cast<ReaderA*>(pipeline->recognizer)->resource, a.get());
  EXPECT_TRUE(ctx.isInstanceOf(pipeline->consumer, PlainDecoder::typeId));
  ASSERT_TRUE(bind());
  EXPECT_FALSE(isNew);

  ASSERT_TRUE(add(lexicon) && add(otherLexicon) && add(language) && add(b) && bind());
  EXPECT_TRUE(isNew);
  EXPECT_TRUE(ctx.isInstanceOf(pipeline->recognizer, ReaderB::typeId));
  const auto& decoder = *static_cast<OnePassDecoder*>(pipeline->consumer);
  EXPECT_EQ(decoder.recognizer, pipeline->recognizer);
  EXPECT_EQ(decoder.language, language.get());
  EXPECT_EQ(decoder.resources.size(), 2u);
  // This bind has to keep the decoder object, as the reference taken above is read again; its
  // lexicons go from two to one.
  ASSERT_TRUE(set->remove(ctx, lexicon.get()) && bind());
  EXPECT_EQ(decoder.resources, std::vector{otherLexicon.as<LabeledResource>()});
  // No bind follows, and the reader stays in the pipeline, so it must let go of both resources by
  // itself.
  ASSERT_TRUE(set->remove(ctx, filter.get()) && set->remove(ctx, b.get()));
  EXPECT_EQ(static_cast<ReaderB*>(pipeline->recognizer)->filter, nullptr);
  EXPECT_EQ(static_cast<ReaderB*>(pipeline->recognizer)->resource, nullptr);
}

}  // namespace
}  // namespace tavorine
