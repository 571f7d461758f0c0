/*
 * Checks a table that keeps, for each key text, a list of vectors of one common length. The length
 * comes with the parameters at creation, vectors are added under their text, and keys are read
 * back through the LabelList interface. describeTable turns a table into one string by looking up
 * each listed key again, so a mismatch between listing and lookup shows in the comparison. Older
 * stored layouts are put together by hand and must load into a table that answers in the same way.
 */
#include "resources/keyed_object_table.h"

#include <gtest/gtest.h>

#include <string>

#include "support/stored_bytes.h"
#include "support/stored_form_sweep.h"

namespace tavorine {
namespace {

class KeyedObjectTableTest : public testing::Test {
 protected:
  bool add(std::string_view text, u16 first) {
    // Two values, as many as the vector length given in the parameters below.
    const u16 vector[] = {first, u16(first + 1)};
    return table.addKeyVector(engine.ctx, text, vector);
  }
  /// The listed keys, each with the first value of its vectors.
  std::string describeTable(const KeyedObjectTable& table) {
    const auto& list = *interfaceOf<LabelList>(engine.ctx, &table);
    auto* object = const_cast<KeyedObjectTable*>(&table);
    auto* encoding = statics<HostTextEncoding>(engine.ctx).defaultTextEncoding(engine.ctx, 1);
    std::string all;
    for (u32 i = 0; i < list.getLabelCount(engine.ctx, object); i++) {
      char room[8];
      CallerTextBuffer text = {room, sizeof room};
      EXPECT_TRUE(list.getLabel(engine.ctx, object, encoding, i, &text));
      const std::string_view key(room, text.length);
      all.append(key);
      const Label index = table.findKeyIndex(engine.ctx, key);
      // A key that is listed but not found adds only its text, without vectors or a space. One
      // with an empty text thus leaves no trace in the result.
      if (index == LabelNone) continue;
      const KeyedEntry& entry = table.entries()[index];
      for (i32 k = 0; k < entry.vectorCount; k++) {
        all += k == 0 ? ':' : ',';
        // The cast shows a negative value as such: 0xFFFE becomes -2 and not 65534.
        all += std::to_string(i16(entry.vectors[k][0]));
      }
      all += ' ';
    }
    return all;
  }

  // The order of these members matters: the object is created from the engine and the parameters,
  // and the table refers into the object.
  TestEngine engine{describe<KeyedObjectTable>(KindConcrete, 4)};
  const KeyedObjectTable::Parameters parameters = {12, 2, 0};
  host::Object object = engine.create(KeyedObjectTable::typeId, &parameters, sizeof parameters);
  KeyedObjectTable& table = *object.as<KeyedObjectTable>();
};

TEST_F(KeyedObjectTableTest, FindsVectorsByText) {
  EXPECT_EQ(table.findKeyIndex(engine.ctx, "a"), LabelNone);
  // The second "a" extends the first entry instead of making another, so "-" has index 1.
  EXPECT_TRUE(add("a", 10) && add("-", 20) && add("a", 30));
  EXPECT_EQ(describeTable(table), "a:10,30 -:20 ");
  // Four spellings lead to the one entry that was added as "-". This holds for a single bar as the
  // whole key; two of them find nothing.
  for (std::string_view bar : {"-", "_", "\U000F0002", "\U000F0003"}) {
    EXPECT_EQ(table.findKeyIndex(engine.ctx, bar), 1) << bar;
  }
  EXPECT_EQ(table.findKeyIndex(engine.ctx, "__"), LabelNone);

  host::Object withoutLength = engine.create(KeyedObjectTable::typeId);
  // Without parameters there is no vector length, so no vector can be added and the table cannot
  // be saved.
  EXPECT_FALSE(withoutLength.as<KeyedObjectTable>()->addKeyVector(engine.ctx, "a", nullptr));
  EXPECT_FALSE(engine.save(withoutLength));
  EXPECT_EQ(engine.lastError(), ErrorNotReady) << "there are no keys to store";
}

TEST_F(KeyedObjectTableTest, ListsKeysInAnyEncoding) {
  ASSERT_TRUE(add("é", 1));
  const auto& list = *interfaceOf<LabelList>(engine.ctx, &table);
  const auto encoding = [&](u32 kind) {
    return static_cast<HostTextEncoding*>(engine.ctx.handles->objectOf(engine.ctx, engine.encoding(kind)));
  };
  EXPECT_EQ(list.getLabelCount(engine.ctx, &table), 1u);
  // A null buffer asks for the length alone and succeeds: "é" has two bytes in UTF-8. A real
  // buffer that is too small fails instead, as shown below, and keeps its length.
  CallerTextBuffer none = {nullptr, 0};
  EXPECT_TRUE(list.getLabel(engine.ctx, &table, encoding(HostString::Utf8), 0, &none));
  EXPECT_EQ(none.length, 2u) << "tells the full length";
  u16 unit = 0;
  // The length counts bytes, not units: it goes in as the room there is and comes out as the room
  // used, here 2 for one UTF-16 unit.
  CallerTextBuffer room = {&unit, sizeof unit};
  EXPECT_TRUE(list.getLabel(engine.ctx, &table, encoding(HostString::Utf16), 0, &room));
  EXPECT_TRUE(unit == 0xE9 && room.length == 2);
  room.length = 1;
  EXPECT_FALSE(list.getLabel(engine.ctx, &table, encoding(HostString::Utf16), 0, &room));
  EXPECT_EQ(room.length, 1u);
  EXPECT_FALSE(list.getLabel(engine.ctx, &table, encoding(HostString::Utf8), 1, &room));
  EXPECT_EQ(engine.lastError(), ErrorIndexOutOfRange);
}

TEST_F(KeyedObjectTableTest, SurvivesItsStoredForm) {
  ASSERT_TRUE(add("a", 10) && add("b", 20) && add("a", 30));
  sweepStoredForm(engine, object, [&](host::Object& loaded) { describeTable(*loaded.as<KeyedObjectTable>()); });
  host::Object loaded = engine.load(*engine.save(object));
  auto& copy = *loaded.as<KeyedObjectTable>();
  EXPECT_EQ(copy.id, 12u);
  EXPECT_EQ(describeTable(copy), "a:10,30 b:20 ");
  const u16 vector[] = {40, 41};
  EXPECT_TRUE(copy.addKeyVector(engine.ctx, "c", vector)) << "can grow after it was stored";
  EXPECT_EQ(describeTable(copy), "a:10,30 b:20 c:40 ");

  forEachFailingAllocation(engine, [&] {
    host::Object grown = engine.create(KeyedObjectTable::typeId, &parameters, sizeof parameters);
    // The first call makes an entry and the second extends it, so both kinds of growth are tried
    // with failing allocations.
    return grown && grown.as<KeyedObjectTable>()->addKeyVector(engine.ctx, "a", vector) &&
           grown.as<KeyedObjectTable>()->addKeyVector(engine.ctx, "a", vector);
  });
}

TEST_F(KeyedObjectTableTest, ReadsOlderForms) {
  const auto stored = [](u16 version, u16 secondKey) {
    StoredBytes bytes(KeyedObjectTable::typeId, version);
    if (version >= 260) {
      bytes.add(99u, u16(2));
    } else {
      // Before 260 the stream has no id, and before 258 no vector length either; the loaded table
      // then has id 548 and length 210. The 0x55 bytes stand where the content must not matter.
      bytes.fill(7, 0x55);
      if (version >= 258) bytes.add(u16(2));
      bytes.fill(6, 0x55);
    }
    // Each key carries 8 unused bytes in 256, 12 in 257 to 259, and none from 260 on.
    const u32 length = version >= 258 ? 2 : 210, unusedWords = version >= 260 ? 0 : version >= 257 ? 3 : 2;
    bytes.add(u16(3));
    for (const u16 key : {u16('x'), secondKey, u16('y')}) {
      bytes.add(key).fill(4 * unusedWords, 0x55).add(i32(1));
      if (version >= 260) {
        bytes.add(u16(5), u16(6));
      } else {
        // Older vectors have one signed byte for each value. 0xFE is -2 and must keep its sign
        // when it is widened to 16 bits.
        bytes.fill(length, 0xFE);
      }
    }
    return bytes.bytes();
  };
  for (const u16 version : {256, 257, 259, 260, 511}) {
    host::Object loaded = engine.load(stored(version, 0x1A));
    ASSERT_TRUE(loaded) << version;
    const auto& old = *loaded.as<KeyedObjectTable>();
    EXPECT_EQ(old.id, version >= 260 ? 99u : 548u);
    EXPECT_EQ(old.vectorLength, version >= 258 ? 2 : 210);
    EXPECT_EQ(describeTable(old), version >= 260 ? "x:5 y:5 " : "x:-2 y:-2 ") << "the second key has no text";
  }
  // 0xD801 is half of a surrogate pair, and 'x' repeats the first key. Either one leaves the whole
  // table empty, yet the load itself succeeds.
  for (const u16 unusable : {u16(0xD801), u16('x')}) {
    host::Object loaded = engine.load(stored(511, unusable));
    ASSERT_TRUE(loaded);
    EXPECT_EQ(describeTable(*loaded.as<KeyedObjectTable>()), "");
    EXPECT_TRUE(loaded.as<KeyedObjectTable>()->entries().empty());
  }
}

}  // namespace
}  // namespace tavorine
