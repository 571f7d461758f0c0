// The host's text services, as the component uses them.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>

#include "support/test_engine.h"

namespace tavorine {

namespace {

using CodePoints = std::vector<i32>;
using namespace std::string_view_literals;

struct Texts : testing::Test {
  TestEngine engine;
  Context& ctx = engine.ctx;

  HostTextEncoding* encoding(u32 kind) {
    return static_cast<HostTextEncoding*>(ctx.handles->objectOf(ctx, engine.encoding(kind)));
  }
  // The ref points into `bytes` and counts bytes, not characters, so the text must outlive it.
  TextRef text(std::string_view bytes, u32 kind = HostString::Utf8) {
    return {reinterpret_cast<const u8*>(bytes.data()), u32(bytes.size()), encoding(kind)->codec};
  }
};

// Hands back a copy and frees the buffer through the environment, then empties it so that the next
// call can fill it again.
std::string take(Context& ctx, TextBuffer& buffer) {
  std::string text(reinterpret_cast<const char*>(buffer.data), buffer.length);
  ctx.environment->freeMemory(ctx, buffer.data);
  buffer = {};
  return text;
}

}  // namespace

TEST_F(Texts, AreDecodedAndEncodedInEveryCodec) {
  // Each malformed byte counts singly in UTF-8, so the surrogate gives three times -1, while a
  // sequence that the end cuts off gives one. Some literals are split because \xD8 followed by an
  // a would be read as one longer escape.
  const struct {
    u32 kind;
    // Kept with its length, since some texts contain zero bytes; those carry the sv suffix,
    // without which they would end at the first zero.
    std::string_view bytes;
    CodePoints codePoints;  ///< -1 where the bytes are malformed
  } cases[] = {
      {HostString::Utf8, "aé\u20AC\U0001F600", {'a', 0xE9, 0x20AC, 0x1F600}},
      {HostString::Utf8, "\xC0\xAF.", {-1, -1, '.'}},          // over-long
      {HostString::Utf8, "\xED\xA0\x80.", {-1, -1, -1, '.'}},  // a surrogate
      {HostString::Utf8, "\xE2\x82", {-1}},                    // cut
      {HostString::Utf16, "a\0\xAC\x20\x3D\xD8\x00\xDE"sv, {'a', 0x20AC, 0x1F600}},
      {HostString::Utf16,
       "\x3D\xD8"
       "a\0\x00\xDE"
       "b"sv,
       {-1, 'a', -1, -1}},  // lone surrogates, half a unit
      {HostString::Bytes, "a\xE9", {'a', 0xE9}},
  };
  for (const auto& [kind, bytes, expected] : cases) {
    Part<HostByteSource> source;
    Part<HostTextDecoder> decoder;
    ASSERT_TRUE(source.init(ctx, static_cast<const void*>(bytes.data()), u32(bytes.size())));
    ASSERT_TRUE(decoder.init(ctx, source.get(), encoding(kind)));
    CodePoints decoded;
    i32 codePoint;
    // Malformed bytes count as read, with -1. Only the end stops the loop, and clearing the error
    // first proves that it was the end.
    engine.clearError();
    while (statics<HostTextDecoder>(ctx).readCodePoint(ctx, decoder.get(), &codePoint)) decoded.push_back(codePoint);
    EXPECT_EQ(decoded, expected) << "codec " << kind;
    EXPECT_EQ(engine.lastError(), ErrorEndOfInput);
    if (std::ranges::count(expected, -1) != 0) continue;

    // One byte too few leaves out the last code point as a whole.
    for (const u32 missing : {0, 1}) {
      std::string room(bytes.size() - missing, '?');
      Part<HostByteSink> sink;
      Part<HostTextEncoder> encoder;
      ASSERT_TRUE(sink.init(ctx, static_cast<void*>(room.data()), u32(room.size())));
      ASSERT_TRUE(encoder.init(ctx, sink.get(), encoding(kind)));
      size_t written = 0;
      // The first case has 1 + 2 + 3 + 4 bytes. With room for 9, three code points go in and the
      // sink stops at 6, without a part of the fourth.
      while (written < expected.size() &&
             statics<HostTextEncoder>(ctx).encodeCodePoint(ctx, encoder.get(), expected[written])) {
        written++;
      }
      EXPECT_EQ(written, expected.size() - missing);
      EXPECT_EQ(room.substr(0, sink->written), bytes.substr(0, sink->written));
      EXPECT_EQ(sink->written == bytes.size(), missing == 0);
    }
  }

  // Where only the codec is known, it serves instead of an encoding.
  Part<HostByteSource> source;
  ASSERT_TRUE(source.init(ctx, static_cast<const void*>("\xE9"), 0xFFFFFFFFu));
  HostTextDecoder decoder{};
  // Entry 5 takes a codec in place of an encoding. The index and the type it is cast to belong
  // together: another entry would be called with the wrong arguments.
  const auto* initialisers = static_cast<void* const*>(ctx.types->initTableOf(ctx, HostTextDecoder::typeId));
  const auto initialise = reinterpret_cast<HostTextDecoder::InitialiseWithCodec>(initialisers[5]);
  ASSERT_TRUE(initialise(ctx, &decoder, source.get(), encoding(HostString::Bytes)->codec));
  i32 codePoint;
  EXPECT_TRUE(statics<HostTextDecoder>(ctx).readCodePoint(ctx, &decoder, &codePoint));
  EXPECT_EQ(codePoint, 0xE9);

  char byte;
  Part<HostByteSink> sink;
  Part<HostTextEncoder> encoder;
  ASSERT_TRUE(sink.init(ctx, static_cast<void*>(&byte), 1u) &&
              encoder.init(ctx, sink.get(), encoding(HostString::Bytes)));
  // The sink has room for a byte, so the refusal can only come from the codec, which has none for
  // this character.
  EXPECT_FALSE(statics<HostTextEncoder>(ctx).encodeCodePoint(ctx, encoder.get(), 0x20AC)) << "cannot be expressed";
}

TEST_F(Texts, EncodingsLastAsLongAsTheEngine) {
  EXPECT_EQ(statics<HostTextEncoding>(ctx).defaultTextEncoding(ctx, 1), encoding(HostString::Utf8));
  EXPECT_EQ(encoding(HostString::Utf8)->codec, statics<HostString>(ctx).defaultCodec(ctx));
  EXPECT_EQ(encoding(HostString::Utf16)->codec, statics<HostString>(ctx).codec(ctx, HostString::Utf16));
  EXPECT_EQ(engine.encoding(4), 0u);
  EXPECT_EQ(statics<HostString>(ctx).codec(ctx, 4), nullptr);
}

TEST_F(Texts, CallersTextsAreChecked) {
  const auto decode = [&](const char* text, u32 length) {
    TextBuffer out{};
    engine.clearError();
    const bool done = statics<HostTextDecoder>(ctx).decodeCallerText(ctx, text, length, &out) != 0;
    const std::string result = take(ctx, out);
    return done ? result : "error " + std::to_string(engine.lastError());
  };
  // The length counts bytes: 3 end after the é, and 2 would cut it in half. 0xFFFFFFFF stands for
  // a text that ends at its zero.
  EXPECT_EQ(decode("héllo", 3), "hé");
  EXPECT_EQ(decode("héllo", 0xFFFFFFFF), "héllo");
  EXPECT_EQ(decode(nullptr, 0), "");
  EXPECT_EQ(decode("héllo", 2), "error " + std::to_string(ErrorInvalidArgument));
  for (const u32 length : {1u, 0xFFFFFFFF}) {
    EXPECT_EQ(decode(nullptr, length), "error " + std::to_string(ErrorBadBuffer));
  }
}

TEST_F(Texts, CanonicalFormsAndConversions) {
  const auto& operations = statics<HostTextIterator>(ctx);
  const TextRef accented = text("\xE9\x00\x31\x00"sv, HostString::Utf16);
  TextBuffer out{};
  ASSERT_TRUE(operations.decompose(ctx, &accented, 1, &out));
  // The escape takes exactly four digits, so the last 1 is the digit from the text.
  EXPECT_EQ(take(ctx, out), "e\u03011");
  const TextRef marks = text("e\u0301\u0323 and more");  // the lower accent comes first, whatever the order in the text
  // The second call gets a buffer that is already filled, and has to replace the text, not add to
  // it.
  ASSERT_TRUE(operations.compose(ctx, &marks, 1, &out) && operations.compose(ctx, &marks, 1, &out));
  EXPECT_EQ(take(ctx, out), "\u1EB9\u0301 and more");
  const TextRef malformed = text("a\xFF");
  EXPECT_FALSE(operations.compose(ctx, &malformed, 1, &out));

  // Runs again and again with another allocation failing. A false answer stands for a failure that
  // was noticed; a run that gets to the end must have the right text.
  forEachFailingAllocation(engine, [&] {
    Part<HostTextIterator> iterator;
    if (!iterator.init(ctx)) return false;
    if (!operations.fill(ctx, iterator.get(), accented.codec, accented.bytes, accented.length)) return false;
    return std::memcmp(iterator->text.data, "é1", 3) == 0 && iterator->text.length == 3;
  });
}

}  // namespace tavorine
