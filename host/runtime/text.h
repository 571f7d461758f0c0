// The host's text services: the codecs, canonical forms, and the readers and writers of a user's bytes.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "core/object/class_kit.h"

namespace tavorine::runtime {

// ---- for the host's own use ----

/// A codec that can also write a code point into given room.
struct Codec : TextCodec {
  static constexpr u32 MaximumBytes = 4;
  u32 (*encode)(i32 codePoint, u8 (&out)[MaximumBytes]);  ///< how many bytes; 0: the codec cannot express it
};

/// False for undecodable bytes.
bool fromUtf8(std::string_view text, std::vector<i32>& codePoints);
std::string toUtf8(std::span<const i32> codePoints);
/// The text that a cursor stands for, in UTF-8; nothing when it cannot be decoded. `converted` holds it where it had to
/// be converted. UTF-8 is passed on as it is, whatever the bytes.
std::optional<std::string_view> textOf(Context& ctx, const TextCursor& cursor, std::string& converted);

/// Makes the engine's text encodings, one for each codec.
bool openEncodings(Context& ctx);

/// Lengthens a text that belongs to the component.
bool appendBytes(Context& ctx, TextBuffer& buffer, std::string_view bytes);

// ---- types ----

/// Type 36.
struct StringServices {
  static constexpr u32 typeId = HostString::typeId;
  static const HostString::Statics statics;
};

class TextIterator final : public HostTextIterator {
 public:
  bool init(Context& ctx);
  void destroy(Context& ctx);
  bool fill(Context& ctx, const TextCodec* codec, const void* bytes, u32 length);

  static const Statics statics;
};

class TextEncoding final : public HostTextEncoding {
 public:
  bool init(Context& ctx);

  static const Statics statics;
};

class ByteSource final : public HostByteSource {
 public:
  using Arguments = void(const void*, u32);
  bool init(Context& ctx) { return init(ctx, nullptr, 0); }
  bool init(Context& ctx, const void* bytes, u32 byteCount);
};

class ByteSink final : public HostByteSink {
 public:
  using Arguments = void(void*, u32);
  bool init(Context& ctx) { return init(ctx, nullptr, 0); }
  bool init(Context& ctx, void* bytes, u32 byteCount);
};

/// Made with an encoding or, through a further initialiser, with a codec.
class TextDecoder final : public HostTextDecoder {
 public:
  using Arguments = void(HostByteSource*, HostTextEncoding*);
  bool init(Context& ctx, HostByteSource* from, HostTextEncoding* encoding);
  bool init(Context& ctx, HostByteSource* from, const TextCodec* with);
  bool readCodePoint(Context& ctx, i32* codePoint);

  static const Statics statics;
};

class TextEncoder final : public HostTextEncoder {
 public:
  using Arguments = void(HostByteSink*, HostTextEncoding*);
  bool init(Context& ctx, HostByteSink* to, HostTextEncoding* encoding);
  bool encodeCodePoint(Context& ctx, i32 codePoint);

  static const Statics statics;
};

}  // namespace tavorine::runtime

namespace tavorine::kit {

struct TextDecoderInitialisers : Initialisers<HostTextDecoder::Initialise> {
  void* unused4;
  HostTextDecoder::InitialiseWithCodec withCodec;
};
template <>
inline constexpr auto initialisers<runtime::TextDecoder> =
    TextDecoderInitialisers{initialisersOf<runtime::TextDecoder>(), nullptr,
                            [](Context& ctx, Object* object, HostByteSource* from, const TextCodec* codec) -> i32 {
                              return construct<runtime::TextDecoder>(ctx, object, from, codec);
                            }};

}  // namespace tavorine::kit
