// How the fuzzer changes an input. Left alone it would mostly shift a stored form, which then does not load, and hardly
// ever hit on the numbers that do harm.
#include <limits>
#include <random>

#include "choices.h"
#include "tavorine/streams.h"

/// The fuzzer's own way. Other builds lack it, and never call this file.
extern "C" __attribute__((weak)) size_t LLVMFuzzerMutate(uint8_t* bytes, size_t size, size_t room);

namespace tavorine::fuzz {
namespace {

template <class T>
void putExtreme(std::span<u8> bytes, std::minstd_rand& random) {
  using Limits = std::numeric_limits<T>;
  const T extremes[] = {0,
                        1,
                        2,
                        T(-1),
                        T(1 << random() % 31),
                        T(-(1 << random() % 31)),
                        Limits::max(),
                        T(Limits::max() / 2),
                        Limits::lowest(),
                        Limits::min(),
                        Limits::denorm_min(),
                        Limits::infinity(),
                        Limits::quiet_NaN()};
  if (bytes.size() < sizeof(T)) return;
  std::memcpy(&bytes[random() % (bytes.size() - sizeof(T) + 1)], &extremes[random() % std::size(extremes)], sizeof(T));
}

size_t mutate(std::span<u8> input, size_t room, u32 seed) {
  std::minstd_rand random(seed);
  Choices header(input);
  const bool isStored = u16(header.any<u32>()) == NestedObjectTag;
  const size_t end = size_t(std::min<u64>(u64(header.any<u32>()) + 8, input.size()));
  switch (isStored ? random() % 6 : 0) {
    case 0:
      break;
    case 1:  // the choices behind it
      if (end == room) break;
      return end + LLVMFuzzerMutate(input.data() + end, input.size() - end, std::min<size_t>(room - end, 400));
    case 2:
      putExtreme<i8>(input, random);
      return input.size();
    case 3:
      putExtreme<i16>(input, random);
      return input.size();
    case 4:
      putExtreme<i32>(input, random);
      return input.size();
    default:
      putExtreme<f32>(input, random);
      return input.size();
  }
  return LLVMFuzzerMutate(input.data(), input.size(), std::min(room, input.size() + 100));
}

}  // namespace
}  // namespace tavorine::fuzz

// The fuzzer looks for it by name.
extern "C" __attribute__((visibility("default"))) size_t LLVMFuzzerCustomMutator(uint8_t* bytes, size_t size,
                                                                                 size_t room, unsigned seed) {
  return tavorine::fuzz::mutate({bytes, size}, room, seed);
}
