// Types 48 to 50: which texts a recognizer may produce. A set has a state for all texts and a list of exceptions. One
// type can be edited, the other is compact and can be stored; each is made from the other.
#pragma once

#include "core/object/stored_form.h"
#include "host/runtime/text_table.h"

namespace tavorine::runtime {

class FilterSet : public HostFilterSet {
 public:
  using Arguments = void(const HostFilterSet*);

  FilterSet() { state = nullptr; }
  ~FilterSet() { delete static_cast<Contents*>(state); }
  bool init(Context&);
  bool init(Context&, const HostFilterSet* source);

  bool isMarkedText(std::string_view text) const;
  bool isMarked(Context&, const TextCursor* text) const;
  bool memorySize(Context&, u32* bytes);

  static const PropertyRecord properties[];

 protected:
  struct Contents {
    TextTable texts;        ///< exceptions, and texts that were one before they were edited again
    Array<u8> isException;  ///< for each of them
  };
  Contents& contents() const { return *static_cast<Contents*>(state); }
  void clear(bool allMarked);
  bool addException(Context&, std::string_view text);
};

class EditableFilterSet final : public FilterSet {
 public:
  static constexpr u32 typeId = editableId;

  bool markAll(Context&) { return clear(true), true; }
  bool unmarkAll(Context&) { return clear(false), true; }
  bool mark(Context& ctx, const TextCursor* text) { return setMark(ctx, text, true); }
  bool unmark(Context& ctx, const TextCursor* text) { return setMark(ctx, text, false); }

  static const Methods table;

 private:
  bool setMark(Context&, const TextCursor* text, bool marked);
};

/// Its exceptions are in byte order.
class CompactFilterSet final : public FilterSet {
 public:
  static constexpr u32 typeId = compactId;

  static constexpr u32 formatVersion = 256;
  template <class Form>
  bool storedForm(Form& form);
  bool finishLoading(Context&, bool complete);

  static const Methods table;
  static const InterfaceEntry interfaces[];
};

/// What both types have in common for the component: questions about whole alphabets.
struct FilterSetFamily : HostFilterSet {
  static const Statics statics;
};

}  // namespace tavorine::runtime
