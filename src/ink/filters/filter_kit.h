// What most filters have in common. Such a filter is a struct of settings and an `apply`:
//
//   class InkFilter588 final : public PlainFilter<InkFilter588, SlantSettings> {
//    public:
//     static constexpr u32 typeId = TypeId::SlantFilter;
//     bool apply(Context&, ProcessedInk&);
//     static const Methods table;
//     static const InterfaceEntry interfaces[];
//   };
//   constinit const InkFilter588::Methods InkFilter588::table = filterMethods<InkFilter588>();
//   constinit const InterfaceEntry InkFilter588::interfaces[] = {storable<InkFilter588>, {}};
#pragma once

#include "core/object/stored_fields.h"
#include "core/object/stored_form.h"
#include "families/ink_filter.h"
#include "ink/processor/processed_ink.h"

namespace tavorine {

/// `Settings` has the defaults, `formatVersion` and `storedForm`. The parameter block is the settings themselves, or a
/// `Block` that they are made from with `Settings::of`.
template <class Self, class Settings, class Block = Settings>
class PlainFilter : public InkFilter {
 public:
  using Parameters = Block;
  static constexpr u32 wrongBlockError = ErrorInvalidArgument;

  bool init(Context&) { return true; }
  bool init(Context&, const Self& source) {
    settings_ = source.settings_;
    return true;
  }
  bool init(Context&, const Parameters& block) {
    if constexpr (std::is_same_v<Block, Settings>) {
      settings_ = block;
    } else {
      settings_ = Settings::of(block);
    }
    return true;
  }
  /// Nothing is kept from one run to the next.
  bool reset(Context&, i32) { return true; }

  const Settings& settings() const { return settings_; }

  static constexpr u32 formatVersion = Settings::formatVersion;
  template <class Form>
  bool storedForm(Form& form) {
    return settings_.storedForm(form);
  }

 protected:
  Settings settings_;
};

template <class Filter>
constexpr InkFilter::Methods filterMethods() {
  return {.object = objectMethods<Filter>(), .reset = slot<&Filter::reset>, .apply = slot<&Filter::apply>};
}

template <class Filter>
inline constexpr InterfaceEntry storable = {Persistable::interfaceId, &persistable<Filter>};

/// For a filter whose block is one word without a meaning, and which stores nothing.
struct NoFilterSettings {
  u32 unused = 0;

  static constexpr u32 formatVersion = 256;
  template <class Form>
  bool storedForm(Form&) {
    return true;
  }
};

/// Fields that streams have held since some version. An older one leaves them as they are.
template <class Form, class... Numbers>
bool addedIn(Form& form, u32 firstVersion, Numbers&... numbers) {
  return form.version < firstVersion || storedNumbers(form, numbers...);
}

/// The recognised characters of all lines, less one for each line: also for a line in which nothing was recognised.
inline i64 characterGapCount(const ProcessedInk& ink) {
  i64 count = 0;
  for (const InkSegment& segment : ink.segments) {
    if (isLined(segment)) count += i64(resultCountOf(segment)) - 1;
  }
  return count;
}

/// The value of a property of one byte that is a flag. Null restores the default, which is off.
inline bool flagOf(const u8* value) {
  return value && *value != 0;
}

}  // namespace tavorine
