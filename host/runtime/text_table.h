// Numbers texts in the order in which they come and finds them again by hashing. Alphabets and filter sets keep their
// texts in it. Texts are compared byte by byte.
#pragma once

#include <string_view>

#include "core/object/stored_form.h"

namespace tavorine::runtime {

class TextTable {
 public:
  static constexpr u32 Unknown = UINT32_MAX;

  u32 count() const { return ends_.count(); }
  /// Empty where a number was given to no text.
  std::string_view operator[](u32 number) const {
    const u32 start = number == 0 ? 0 : ends_[number - 1];
    return {reinterpret_cast<const char*>(bytes_.data()) + start, ends_[number] - start};
  }
  /// `Unknown` for a text that is not there, and for the empty one.
  u32 find(std::string_view text) const;

  /// Gives the next number to a new text, or to none when it is empty. Without memory nothing changes.
  bool add(Context&, std::string_view text);

  u32 memorySize() const { return bytes_.memorySize() + ends_.memorySize() + index_.memorySize(); }

 private:
  /// Where the text's number is, or would be put.
  u32& slotOf(std::string_view text);
  bool growIndex(Context&);

  Array<u8> bytes_;
  Array<u32> ends_;
  Array<u32> index_;  ///< a power of two of slots, at most half of them taken
};

/// Stands in the stored form for the length of a text that is missing; so all texts are shorter.
inline constexpr u16 NoStoredText = 0xFFFF;

/// One text of a stored form: its length in 16 bits and its bytes. An empty text is stored as a missing one. When
/// reading, `room` holds the bytes.
template <class Form>
bool storedText(Form& form, std::string_view& text, Array<u8>& room) {
  u16 length = text.empty() ? NoStoredText : u16(text.size());
  if (!form.number(length)) return false;
  if constexpr (Form::reading) {
    if (length == 0) return form.ctx.fail(ErrorBadFormat);
    room.clear();
    if (length != NoStoredText && !form.array(room, length)) return false;
    text = {reinterpret_cast<const char*>(room.data()), room.count()};
    return true;
  } else {
    return form.values(std::span(text.data(), text.size()));
  }
}

}  // namespace tavorine::runtime
