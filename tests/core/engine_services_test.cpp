/*
 * Calls text conversion, character tests and maths through the service table that statics finds in
 * the context, then checks which labels a new alphabet starts with. Both tests build their engine
 * with a description of EngineServices first and look up a table in its context afterwards.
 */
#include "core/engine_services.h"

#include <gtest/gtest.h>

#include "support/alphabets.h"
#include "support/test_engine.h"

namespace tavorine {
namespace {

TEST(EngineServices, AreFoundThroughTheirTable) {
  TestEngine engine{describe<EngineServices>(KindAbstract, 3)};
  Context& ctx = engine.ctx;
  const auto& services = statics<EngineServices>(ctx);

  const host::Object object = makeAlphabet(engine, {"a", "7", "\u0667", "\u0628"});
  auto& alphabet = *object.as<HostAlphabet>();
  OwnedLabels labels(ctx);
  OwnedText text(ctx);
  // The alphabet has no entry for b, yet the round trip has to give back the whole text.
  ASSERT_EQ(services.textToLabels(ctx, alphabet, utf8Text(ctx, "7ab"), 1, labels), 1);
  ASSERT_EQ(services.labelsToText(ctx, alphabet, labels, text), 1);
  EXPECT_EQ(std::string_view(text), "7ab");
  // Labels are positions in the list given to makeAlphabet. Label 2, an Arabic-Indic digit, counts
  // neither as an ASCII digit nor as Arabic text.
  for (Label label = 0; label < 4; ++label) {
    EXPECT_EQ(services.forwardTextMethod9(ctx, alphabet, label), label == 0);
    EXPECT_EQ(services.isAsciiDigitText(ctx, alphabet, label), label == 1);
    EXPECT_EQ(services.isArabicIndicDigitText(ctx, alphabet, label), label == 2);
    EXPECT_EQ(services.isArabicText(ctx, alphabet, label), label == 3);
  }

  const MathsServices& maths = services.maths;
  EXPECT_EQ(maths.mathLog(ctx, maths.mathExp(ctx, 0)), 0);
  EXPECT_EQ(maths.mathSqrt(ctx, maths.mathAbs(ctx, -9)), 3);
  // The order of arguments matters: 2^5 is 32 but 5^2 is 25, and 11 leaves 3 when divided by 4.
  EXPECT_EQ(maths.mathSlot3(ctx, 2, 5), 32);
  EXPECT_EQ(maths.mathSlot4(ctx, 11, 4), 3);
  EXPECT_NEAR(maths.mathAtan2(ctx, 1, -1), 2.35619449, 1e-8);
  EXPECT_NEAR(maths.mathCos(ctx, 1), 0.54030231, 1e-8);
  EXPECT_NEAR(maths.mathTan(ctx, 1), 1.55740772, 1e-8);
  EXPECT_NEAR(maths.fastExp(ctx, 3), 20.0855369, 1e-7);
}

TEST(EngineServices, StartWithoutDesignatedLabels) {
  TestEngine engine{describe<EngineServices>(KindAbstract, 3)};
  HostAlphabet storage{};
  const auto* table = static_cast<const InitialiserTable*>(engine.ctx.types->initTableOf(engine.ctx, 41));
  ASSERT_EQ(table->byDefault(engine.ctx, &storage), 1);
  for (Label label : {storage.reservedLabel1, storage.dashClass, storage.roundClass, storage.reservedLabel2,
                      storage.lineBreakLabel, storage.spaceLabel, storage.markLabel}) {
    EXPECT_EQ(label, LabelNone);
  }
}

}  // namespace
}  // namespace tavorine
