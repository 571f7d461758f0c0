// What every storable class must survive: its stored form read back, cut short and damaged.
#pragma once

#include <functional>

#include "support/test_engine.h"

namespace tavorine {

/// Whether objects may stay in the bytes of a resident stream.
enum class Residence { Refused, Allowed, AlsoDamaged };

/// Saves the object and loads it again, which must give the same bytes. Then loads it with each allocation failing, cut
/// at each byte, and with each byte changed: it may load or fail, but leave nothing behind. `use` is called for what
/// was loaded nevertheless and should ask it the questions that read its numbers. Keep the object small: the time grows
/// with the square of its size.
void sweepStoredForm(TestEngine& engine, host::Object& object, const std::function<void(host::Object&)>& use = {},
                     u32 writerOption = 0, Residence residence = Residence::Allowed);

/// The damage alone, for a stored form that nothing writes any more.
void sweepDamagedForm(TestEngine& engine, const std::vector<u8>& stored,
                      const std::function<void(host::Object&)>& use = {}, bool resident = false);

/// Writes an input for the fuzzer into the folder that TAVORINE_SEEDS names, if any. Each swept form becomes one.
void keepAsSeed(const std::vector<u8>& input);

}  // namespace tavorine
