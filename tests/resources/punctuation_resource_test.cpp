/*
 * Adds symbols to a punctuation resource, builds its model and compares the class of each label
 * with the expected group. Symbols can be added as long as there is no model; building fixes the
 * label set, clearing opens it again, and reinitialising goes back to the three labels of a new
 * resource. The other tests let allocations fail during these steps and check that the resource
 * refuses to be saved.
 */
#include "resources/punctuation_resource.h"

#include <gtest/gtest.h>

#include <vector>

#include "core/labels/text_services.h"
#include "support/test_engine.h"

namespace tavorine {
namespace {

struct PunctuationTest : testing::Test {
  // Returns the new label, or LabelNone when the label set takes no more symbols.
  Label add(PunctuationResource& resource, std::string_view text) {
    return resource.labelSet->addSymbol(engine.ctx, wholeTextCursor(utf8Text(engine.ctx, text)));
  }
  TestEngine engine{describe<ResourceBase>(KindAbstract, 4),
                    describe<ClassifierResource>(KindAbstract, TypeId::ResourceBase),
                    describe<PunctuationResource>(KindConcrete, TypeId::ClassifierResource)};
};

TEST_F(PunctuationTest, KnowsThePunctuationGroups) {
  host::Object object = engine.create(PunctuationResource::typeId);
  auto& resource = *object.as<PunctuationResource>();
  const HostAlphabet& alphabet = *resource.labelSet;
  EXPECT_TRUE(alphabet.lineBreakLabel == 0 && alphabet.spaceLabel == 1 && alphabet.markLabel == 2);
  // Indexed by label. The three labels that a new resource starts with are in group 0, so the
  // first added symbol gets label 3.
  std::vector<i8> groups = {0, 0, 0};
  // The texts "¡a" and "''" belong to group 0 although they begin with signs of groups 1 and 4: a
  // sign counts when it is the whole text.
  const struct {
    i8 group;
    std::vector<std::string_view> texts;
  } cases[] = {{0, {"a", "¡a", "''"}},
               {1, {"¡", "¿", "“", "‘", "(", "[", "{", "<"}},
               {2, {"!", "?", "”", "’", ")", "]", "}", ">"}},
               {3, {"-", "_", "\U000F0002", "\U000F0003", "\U000F0004"}},
               {4, {".", ",", ":", ";", "\"", "'", "※"}}};
  for (const auto& [group, texts] : cases) {
    for (std::string_view text : texts) {
      EXPECT_EQ(add(resource, text), groups.size());
      groups.push_back(group);
    }
  }
  const u32 count = u32(groups.size());
  // The model also answers for three labels past the last real one, with groups 6, 5 and 5.
  // labelCount leaves them out.
  groups.insert(groups.end(), {6, 5, 5});

  EXPECT_TRUE(resource.buildPunctuationModel(engine.ctx) && resource.isPunctuationBuilt());
  EXPECT_EQ(resource.labelCount(engine.ctx), count);
  const ClassModel* model = resource.getEmbeddedModel(engine.ctx);
  for (u32 label = 0; label < groups.size(); label++) {
    // The group must not depend on the reading.
    for (u32 reading = 0; reading < 4; reading++) {
      const LabelClass entry = classOfLabel(model, Label(label), reading);
      EXPECT_TRUE(entry.shape == groups[label] && entry.category == u32(groups[label])) << label;
    }
  }
  EXPECT_EQ(add(resource, "new"), LabelNone) << "fixed while the model is there";
  EXPECT_TRUE(resource.clearPunctuationModel(engine.ctx) && !resource.isPunctuationBuilt());
  // The refused symbol has used up no label, so the next one gets the number that was free before.
  EXPECT_EQ(add(resource, "new"), count);
  EXPECT_TRUE(resource.reinitialisePunctuation(engine.ctx));
  EXPECT_EQ(resource.labelCount(engine.ctx), 3u);
}

TEST_F(PunctuationTest, SurvivesFailingAllocations) {
  forEachFailingAllocation(engine, [&] {
    host::Object object = engine.create(PunctuationResource::typeId);
    if (!object) return false;
    auto& resource = *object.as<PunctuationResource>();
    const bool built = resource.buildPunctuationModel(engine.ctx);
    EXPECT_EQ(resource.isPunctuationBuilt(), built);
    // Building must leave the label set as it was, whether it succeeds or runs out of memory.
    EXPECT_EQ(resource.labelCount(engine.ctx), 3u);
    return built && resource.reinitialisePunctuation(engine.ctx);
  });
}

TEST_F(PunctuationTest, IsNeverStored) {
  host::Object object = engine.create(PunctuationResource::typeId);
  EXPECT_FALSE(engine.save(object));
  EXPECT_EQ(engine.lastError(), ErrorInvalidOperation);
}

}  // namespace
}  // namespace tavorine
