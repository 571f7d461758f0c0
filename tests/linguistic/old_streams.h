// The part that all linguistic resources have in common, as streams of different ages have it.
#pragma once

#include "linguistic/linguistic_resource.h"
#include "support/stored_bytes.h"

namespace tavorine {

/// Unit scale A 0.5, exact match and a weight of 0.5.
inline void addOldBase(StoredBytes& bytes) {
  bytes.fill(60).add(0xFFFFFFFFu, 1u, 2u, 0x8000u, u8(1), 0.5f);
}

/// The same at the end of a stream.
inline void addFlaggedBase(StoredBytes& bytes) {
  bytes.align(4).add(4u + 8 + 16, 0x8000u, u8(1)).align(4).add(0.5f);
}

/// The same with an alphabet of letters.
inline void addBaseWithAlphabet(StoredBytes& bytes, u16 version, std::string_view letters) {
  bytes.add(version, u16(256)).fill(60).add(0xFFFFFFFFu, 1u, 2u, 0x8000u);
  version > 768 ? bytes.add(0u) : bytes.add(u8(1));
  bytes.add(0.5f, u32(HostAlphabet::compactId), u16(256), u32(letters.size()));
  bytes.fill(14, 0xFF).add(u16(1), u16(0), u16(1), u16(0), u8(0));
  for (char letter : letters) bytes.add(u16(1), letter);
  bytes.align(4);
}

}  // namespace tavorine
