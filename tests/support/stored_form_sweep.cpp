/*
 * Puts a stored form through round trips, failing allocations and methodical damage.
 * sweepStoredForm saves the object once, holds what two ways of loading give back against those
 * bytes, and then passes the bytes on to sweepDamagedForm. That one keeps them as a seed for the
 * fuzzer before it cuts and changes copies of them. The damaged copies go through loadDamaged,
 * which compares the engine's live blocks and objects before and after.
 */
#include "support/stored_form_sweep.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>
#include <fstream>

namespace tavorine {

namespace {

using Bytes = std::vector<u8>;

/// What a damaged form loads as is used, and goes away without a trace.
void loadDamaged(TestEngine& engine, const Bytes& bytes, bool resident, u32 typeId,
                 const std::function<void(host::Object&)>& use) {
  // Counted before the load and compared after the inner scope has ended, so that the loaded
  // object must have been let go by then.
  const size_t blocks = engine.liveBlocks(), objects = engine.liveObjects();
  {
    host::Object loaded = resident ? engine.loadResident(bytes) : engine.load(bytes);
    // A changed byte may lie in the type id, and `use` expects the class that was stored. What
    // loads as another type is only let go.
    if (loaded && loaded.typeId() == typeId) {
      if (use) use(loaded);
      // The result does not matter: saving a damaged object may fail, but must leave nothing
      // behind.
      engine.save(loaded);
    }
  }
  ASSERT_EQ(engine.liveBlocks(), blocks);
  ASSERT_EQ(engine.liveObjects(), objects);
}

}  // namespace

void keepAsSeed(const Bytes& input) {
  const char* folder = std::getenv("TAVORINE_SEEDS");
  if (!folder) return;
  // Behind a stored form the fuzzer finds how to use it, and it changes bytes much more often than it appends any.
  constexpr size_t RoomForChoices = 12;
  std::string seed(input.begin(), input.end());
  if (seed.starts_with("\x0B\xFE")) seed.append(RoomForChoices, '\0');
  // The name is the hash of the content, so sweeping the same form again writes the same file and
  // adds none.
  std::ofstream(std::filesystem::path(folder) / std::to_string(std::hash<std::string>()(seed)), std::ios::binary)
      << seed;
}

void sweepStoredForm(TestEngine& engine, host::Object& object, const std::function<void(host::Object&)>& use,
                     u32 writerOption, Residence residence) {
  const auto stored = engine.save(object, writerOption);
  ASSERT_TRUE(stored) << "cannot be saved: error " << std::hex << engine.lastError();
  for (const bool resident : {false, true}) {
    if (resident && residence == Residence::Refused) continue;
    host::Object loaded = resident ? engine.loadResident(*stored) : engine.load(*stored);
    ASSERT_TRUE(loaded) << "cannot be loaded: error " << std::hex << engine.lastError();
    if (use) use(loaded);
    // `use` has run by now, so it must not change what is stored. A failed save is an empty
    // optional and is unequal too.
    ASSERT_EQ(engine.save(loaded, writerOption), stored);
  }
  forEachFailingAllocation(engine, [&] { return engine.save(object, writerOption).has_value(); });
  // The loaded object dies within the scenario, before the engine's live objects are counted.
  forEachFailingAllocation(engine, [&] { return bool(engine.load(*stored)); });
  sweepDamagedForm(engine, *stored, use, residence == Residence::AlsoDamaged);
}

void sweepDamagedForm(TestEngine& engine, const Bytes& stored, const std::function<void(host::Object&)>& use,
                      bool resident) {
  keepAsSeed(stored);
  u32 typeId;
  // The type id stands behind the tag, the version and the size, which take 2 + 2 + 4 bytes. The
  // form must have at least 12.
  std::memcpy(&typeId, &stored[8], sizeof typeId);
  for (u32 length = 0; length < stored.size(); length++) {
    SCOPED_TRACE("cut after " + std::to_string(length) + " bytes");
    Bytes cut(stored.begin(), stored.begin() + length);
    // The header still tells the full size here, so each cut must be refused.
    ASSERT_FALSE(engine.load(cut));
    // With a true length in the header it is up to the object to notice.
    if (length < 16) continue;
    // The size in the header leaves out the first 8 bytes: a cut after 20 bytes says 12.
    const u32 size = length - 8;
    std::memcpy(&cut[4], &size, sizeof size);
    loadDamaged(engine, cut, resident, typeId, use);
    // A fatal failure in loadDamaged leaves only that function. Without this question the loop
    // would go on and repeat the failure for the cuts that follow.
    if (testing::Test::HasFatalFailure()) return;
  }
  for (size_t at = 0; at < stored.size(); at++) {
    // The lowest bit, the highest bit and all bits: 0x05 becomes 0x04, 0x85 and 0xFA.
    for (const u8 change : {0x01, 0x80, 0xFF}) {
      SCOPED_TRACE("byte " + std::to_string(at) + " changed by " + std::to_string(change));
      Bytes changed = stored;
      changed[at] ^= change;
      loadDamaged(engine, changed, resident, typeId, use);
      if (testing::Test::HasFatalFailure()) return;
    }
  }
}

}  // namespace tavorine
