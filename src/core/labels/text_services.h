// Texts as labels and labels as texts, and the few questions about a label's text that several folders ask. Texts come
// and go as the host has them: byte buffers that the host allocates and whoever owns them frees.
#pragma once

#include <span>
#include <string_view>

#include "core/array.h"
#include "tavorine/host_types.h"

namespace tavorine {

/// A growing list of labels, handed out as the host does its texts.
struct LabelBuffer {
  Label* data;
  u32 count, capacity;
};

/// Frees the buffer's memory and leaves it empty.
template <class Buffer>
void freeCodePointBuffer(Context& ctx, Buffer& buffer) {
  ctx.environment->freeMemory(ctx, buffer.data);
  buffer = {};
}

/// A buffer that frees itself.
template <class Buffer>
class OwnedBuffer : public Buffer {
 public:
  explicit OwnedBuffer(Context& ctx) : Buffer(), ctx_(ctx) {}
  OwnedBuffer(const OwnedBuffer&) = delete;
  OwnedBuffer& operator=(const OwnedBuffer&) = delete;
  ~OwnedBuffer() { freeCodePointBuffer<Buffer>(ctx_, *this); }

 private:
  Context& ctx_;
};
using OwnedLabels = OwnedBuffer<LabelBuffer>;

struct OwnedText : OwnedBuffer<TextBuffer> {
  explicit OwnedText(Context& ctx) : OwnedBuffer(ctx) {}
  operator std::string_view() const { return {reinterpret_cast<const char*>(data), length}; }
};

// ---- texts and labels ----

/// UTF-8 bytes as a text for the host.
TextRef utf8Text(Context& ctx, std::string_view bytes);
/// One UTF-16 code unit as a text for the host, for as long as the unit stays where it is.
TextRef codeUnitText(Context& ctx, const u16& unit);

/// Appends one code point to a UTF-8 text.
bool emitCodePoint(Context& ctx, TextBuffer& text, i32 codePoint);

/// The label of a UTF-8 text, compared byte by byte; `LabelNone` when the alphabet lacks it.
Label labelOfUtf8(Context& ctx, const HostAlphabet& alphabet, std::string_view text);

/// Replaces `codePoints` by the label's text, with -1 for what is no character.
bool codePointsOfLabel(Context& ctx, const HostAlphabet& alphabet, Label label, Array<i32>& codePoints);

/// Moves the cursor over what a writer takes for one character. Returns its number of code points, 0 at the end.
u32 advanceGraphemeCluster(Context& ctx, TextCursor& cursor);

/// Whether the cursor has just passed white space: one such character, or the line end of two.
bool isBlankCluster(const TextCursor& cursor);

/// Appends one label for each character of the text. `strict` adds unknown characters to the alphabet and fails when
/// that is not possible, else they become `LabelNone`. After a failure the labels found so far are there.
bool textToLabels(Context& ctx, HostAlphabet& alphabet, const TextRef& text, bool strict, LabelBuffer& labels);

/// Replaces `text` by the labels' texts, one after the other.
bool labelsToText(Context& ctx, const HostAlphabet& alphabet, std::span<const Label> labels, TextBuffer& text);

/// Hands a UTF-8 text out in another encoding. What does not fit leaves the buffer's length as it was.
bool writeCallerText(Context& ctx, std::string_view text, HostTextEncoding* encoding, CallerTextBuffer& buffer);

// ---- questions about a label's text: 1 yes, 0 no, -1 when its text cannot be had ----

i32 isArabicText(Context& ctx, const HostAlphabet& alphabet, Label label);
i32 isAsciiDigitText(Context& ctx, const HostAlphabet& alphabet, Label label);
i32 isArabicIndicDigitText(Context& ctx, const HostAlphabet& alphabet, Label label);
i32 isSingleIdeograph(Context& ctx, const HostAlphabet& alphabet, Label label);

}  // namespace tavorine
