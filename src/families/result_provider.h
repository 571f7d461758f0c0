// Where a run's result is fetched: answered by every recognizer and by what runs in its place.
#pragma once

#include "tavorine/host_types.h"

namespace tavorine {

class IterableResult;

/// Interface 401. A result stays its recognizer's; who wants to keep it marks it.
struct ResultProvider {
  static constexpr u32 interfaceId = TypeId::ResultProviderApi;
  IterableResult* (*result)(Context&, Object*);  ///< of the kind that the recognizer's settings ask for
  IterableResult* (*resultOfKind)(Context&, Object*, u8 kind);
  i32 (*run)(Context&, Object*, Progress, void* user);
};

}  // namespace tavorine
