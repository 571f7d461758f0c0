#include "ink/samples/archive.h"

#include <algorithm>

#include "core/maths/numbers.h"

namespace tavorine {

namespace {

constexpr u16 ArchiveTag = 0xFEBA, RecordTag = 0xFEBB;
/// From this version on a record's header is certain. Points that are left of a broken-off sample can look like older
/// ones: (65211, 9) like one of version 0, (-325, 9) of version -1.
constexpr i16 FirstCertainVersion = 256;

struct ArchiveBlockHeader {
  u16 tag, version;
  u32 size;  ///< of what follows
};
constexpr u32 HeaderSize = sizeof(ArchiveBlockHeader);

/// The highest byte of the data length while the index is not whole: no archive is so long. Other numbers may break off
/// half way and pass for smaller ones, but a single byte can't.
constexpr u8 TooLong = 0xFF;

/// The numbers around the records go straight to their places in the stream. That takes no memory, so an archive can
/// always be completed.
struct StreamPlaces {
  Context& ctx;
  ArchiveStream* stream;

  bool seek(u64 place) const { return stream->methods->seek(ctx, stream, place, ArchiveStream::FromStart) != 0; }
  bool findEnd(u64& end) const {
    if (!stream->methods->seek(ctx, stream, 0, ArchiveStream::FromEnd)) return false;
    end = stream->methods->position(ctx, stream);
    return true;
  }
  bool read(u64 place, void* to, u32 count) const {
    return seek(place) && transferAll(stream->methods->read, static_cast<u8*>(to), count);
  }
  bool write(u64 place, const void* from, u32 count) const {
    if (!seek(place)) return false;
    return transferAll(stream->methods->write, static_cast<const u8*>(from), count) || ctx.fail(ErrorCapacityExhausted);
  }
  /// These two for a number of 4 or 8 bytes.
  bool readNumber(u64 place, u32 size, u64& number) const {
    number = 0;
    return read(place, &number, size);
  }
  bool writeNumber(u64 place, u32 size, u64 number) const { return write(place, &number, size); }

  /// The bytes of the record that begins here, with its header; 0 unless there is one that stops by `end`. No sample is
  /// empty; what looks like an empty record is a sample count.
  u64 recordLength(u64 place, u64 end, ArchiveBlockHeader* found = nullptr) const {
    ArchiveBlockHeader header;
    if (place > end || end - place < HeaderSize || !read(place, &header, HeaderSize)) return 0;
    if (header.tag != RecordTag || header.size == 0 || header.size > end - place - HeaderSize) return 0;
    if (found) *found = header;
    return u64(HeaderSize) + header.size;
  }

  struct Records {
    u64 count, length, lastLength;
  };
  /// Those that follow one another from here on. New ones are added behind old ones, so what looks like an old one
  /// behind a new one is a point.
  Records recordsFrom(u64 place, u64 end) const {
    Records records = {};
    ArchiveBlockHeader header;
    bool anyCertain = false;
    while (const u64 length = recordLength(place + records.length, end, &header)) {
      const bool isCertain = i16(header.version) >= FirstCertainVersion;
      if (anyCertain && !isCertain) break;
      anyCertain = isCertain;
      records.count++;
      records.length += length;
      records.lastLength = length;
    }
    return records;
  }

  /// Whether a record lies anywhere from here on, at whatever byte it begins. In time linear in the bytes.
  bool anyRecordIn(u64 place, u64 end) const {
    constexpr u32 Overlap = sizeof(u16) - 1;  // a tag may lie across two parts
    u8 bytes[1024];
    for (u32 count; place < end && end - place > HeaderSize; place += count - Overlap) {
      count = u32(std::min<u64>(sizeof bytes, end - place));
      if (!read(place, bytes, count)) return true;  // nobody knows
      for (u32 i = 0; i + Overlap < count; i++) {
        ArchiveBlockHeader header;
        if ((bytes[i] | bytes[i + 1] << 8) == RecordTag && recordLength(place + i, end, &header) != 0 &&
            header.version >= FirstCertainVersion && header.version <= InkSample::formatVersion) {
          return true;
        }
      }
    }
    return false;
  }

 private:
  template <class Transfer, class Byte>
  bool transferAll(Transfer transfer, Byte* bytes, u32 count) const {
    for (u32 done = 0, part; done < count; done += part) {
      part = transfer(ctx, stream, bytes + done, count - done);
      if (part == 0 || part > count - done) return false;
    }
    return true;
  }
};

/// The writer hands a block on when it ends, so nothing is written of a sample that fails half way.
bool writeRecord(Context& ctx, StreamWriter* opened, u16 tag, const InkSample& sample, u32 size) {
  const Owned<StreamWriter> writer(ctx, opened);
  const auto& writers = statics<StreamWriter>(ctx);
  return writer && writers.beginBlock(ctx, opened, tag, InkSample::formatVersion, size) &&
         sample.saveInkSample(ctx, opened) && writers.endBlock(ctx, opened);
}

}  // namespace

// ---- opening ----

bool InkArchive::init(Context&, u32 writerOption) {
  writerOption_ = writerOption;
  writable_ = true;
  return true;
}

bool InkArchive::init(Context& ctx, u32 writerOption, ArchiveStream* stream, u8 oldVersion, u8 append) {
  if (!stream) return ctx.fail(ErrorInvalidArgument);
  stream_ = stream;
  writerOption_ = writerOption;
  u64 size;
  if (!StreamPlaces{ctx, stream}.findEnd(size)) return false;
  if (size == 0) return startNew(ctx, oldVersion ? NarrowVersion : CurrentVersion);

  writable_ = append != 0;
  if (!readPreamble(ctx, size)) return false;
  const bool hasIndex = readIndex(ctx, size);
  if (!writable_) return hasIndex || ctx.fail(ErrorBadFormat);
  if (!hasIndex || sampleCount_ == 0) return recountRecords(ctx, size) || ctx.fail(ErrorBadFormat);
  // The next index is made from the records' headers, so they must lead to the end of the data.
  const auto found = StreamPlaces{ctx, stream}.recordsFrom(dataStart_, dataEnd());
  return (found.count == sampleCount_ && found.length == dataLength_) || ctx.fail(ErrorBadFormat);
}

bool InkArchive::startNew(Context& ctx, u16 version) {
  const StreamPlaces places = {ctx, stream_};
  ArchiveBlockHeader header = {ArchiveTag, version, 0};
  if (!places.write(0, &header, HeaderSize)) return false;
  version_ = version;
  preambleStart_ = HeaderSize;
  writable_ = lacksIndex_ = true;
  readable_ = places.read(0, &header.tag, sizeof header.tag);
  return true;
}

/// All that stands before the records. It may break off: then `dataStart_` lies behind the end of the stream.
bool InkArchive::readPreamble(Context& ctx, u64 streamSize) {
  const auto readUnlessBrokenOff = [&](u64 place, void* to, u32 bytes) -> bool {
    return place + bytes > streamSize || StreamPlaces{ctx, stream_}.read(place, to, bytes) || ctx.fail(ErrorBadFormat);
  };
  ArchiveBlockHeader header = {};
  if (!readUnlessBrokenOff(0, &header, HeaderSize)) return false;
  version_ = header.version;
  preambleStart_ = u64(HeaderSize) + (version_ <= NarrowVersion ? 0 : header.size);
  if (header.tag != ArchiveTag || preambleStart_ > streamSize) return ctx.fail(ErrorBadFormat);
  u64 place = preambleStart_;
  if (hasLabelList()) {
    u16 count = 0;
    if (!readUnlessBrokenOff(place, &count, sizeof count)) return false;
    const u32 bytes = count * u32(sizeof(u16));
    place += sizeof count;
    if (place + bytes <= streamSize && !labels_.resize(ctx, count)) return false;
    if (!readUnlessBrokenOff(place, labels_.data(), bytes)) return false;
    place += bytes;
  }
  dataStart_ = place + numberSize();
  return readUnlessBrokenOff(place, &dataLength_, numberSize());
}

/// False unless the count and all its offsets are in the stream, and the count is 0 only where there are no records.
/// The first offset is 0. Where an archive was not completed, the header of its first new record may pass for a count,
/// but the size of that record follows.
bool InkArchive::readIndex(Context& ctx, u64 streamSize) {
  const StreamPlaces places = {ctx, stream_};
  u64 first = 0;
  return dataStart_ <= streamSize && dataLength_ <= streamSize - dataStart_ &&
         places.readNumber(dataEnd(), numberSize(), sampleCount_) &&
         sampleCount_ <= (streamSize - offsetPlace(0)) / numberSize() &&
         (sampleCount_ == 0 ? dataLength_ == 0 : places.readNumber(offsetPlace(0), numberSize(), first)) && first == 0;
}

/// Takes all records up to the first that is damaged or was broken off. False if others lie behind that one, or within
/// the last that was taken: they would be written over.
bool InkArchive::recountRecords(Context& ctx, u64 streamSize) {
  const StreamPlaces places = {ctx, stream_};
  const auto [count, length, lastLength] = places.recordsFrom(dataStart_, streamSize);
  sampleCount_ = count;
  dataLength_ = length;
  lacksIndex_ = true;
  return !places.anyRecordIn(count != 0 ? dataEnd() - lastLength + 1 : HeaderSize, streamSize);
}

// ---- labels ----

Label InkArchive::findArchiveLabel(Context&, u16 label) const {
  const u16* found = std::ranges::find(labels_, label);
  return found == labels_.end() ? LabelNone : Label(found - labels_.begin());
}

bool InkArchive::addArchiveLabels(Context& ctx, const u16* labels, u16 count) {
  if (count != 0 && !ctx.isReadable(labels, count * sizeof(u16))) return ctx.fail(ErrorBadBuffer, labels);
  for (const u16 label : std::span(labels, count)) {
    if (findArchiveLabel(ctx, label) != LabelNone) continue;
    if (stream_ && sampleCount_ != 0) return ctx.fail(ErrorInvalidOperation, label);
    if (labels_.count() == UINT16_MAX) return ctx.fail(ErrorCapacityExhausted, label);
    if (!labels_.append(ctx, label)) return false;
  }
  return true;
}

// ---- adding ----

bool InkArchive::addArchivedSample(Context& ctx, const Object* object) {
  if (!writable_) return ctx.fail(ErrorInvalidOperation);
  if (!ctx.isInstanceOf(object, InkSample::typeId)) return ctx.fail(ErrorArgumentMismatch, object);
  const auto& sample = *static_cast<const InkSample*>(object);
  const u32 size = sample.inkSampleSize(ctx);
  if (size == 0) return ctx.fail(ErrorCapacityExhausted, object);
  const bool keepsIndex = !stream_ || !readable_;
  if (keepsIndex && sampleCount_ >= UINT32_MAX) return ctx.fail(ErrorNotReady);
  if (keepsIndex && !index_.reserve(ctx, sampleCount_ + 1)) return false;

  if (!(stream_ ? addOnStream(ctx, sample, size) : addInMemory(ctx, sample, size))) return false;
  if (keepsIndex) index_.appendReserved(stream_ ? size : u32(dataLength_));
  dataLength_ += u64(HeaderSize) + size;
  sampleCount_++;
  return true;
}

bool InkArchive::addInMemory(Context& ctx, const InkSample& sample, u32 size) {
  const auto archiveByteSink = [](const void* bytes, u32 count, void* user) -> u32 {
    auto& records = *static_cast<Array<u8>*>(user);
    if (count > records.capacity() - records.count()) return 0;
    records.appendAllReserved({static_cast<const u8*>(bytes), count});
    return count;
  };
  records_.truncate(u32(dataLength_));  // what a failed record may have left
  if (!records_.reserve(ctx, dataLength_ + HeaderSize + size)) return false;
  StreamWriter* writer = tavorine::statics<StreamWriter>(ctx).openSink(ctx, archiveByteSink, &records_, writerOption_);
  return writeRecord(ctx, writer, RecordTag, sample, size);
}

bool InkArchive::addOnStream(Context& ctx, const InkSample& sample, u32 size) {
  const bool isFirst = sampleCount_ == 0;
  if (isFirst && hasLabelList() && labels_.empty()) return ctx.fail(ErrorInvalidOperation, LastVersionWithLabels);
  if (isFirst && !writePreamble(ctx)) return false;
  const u64 totalLength = offsetPlace(sampleCount_ + 1) + HeaderSize + size;
  if (version_ <= NarrowVersion && totalLength >= u32(TooLong) << 24) return ctx.fail(ErrorCapacityExhausted, size);
  const StreamPlaces places = {ctx, stream_};
  if (!isFirst && !isMarked_) {
    if (!places.write(dataStart_ - 1, &TooLong, 1)) return false;
    isMarked_ = true;
  }
  lacksIndex_ = true;

  // Old bytes would pass for the rest of a record that breaks off. Where there are any, its tag comes last.
  u64 end;
  if (!places.findEnd(end) || !places.seek(dataEnd())) return false;
  const bool tagComesLast = end > dataEnd();
  StreamWriter* writer = tavorine::statics<StreamWriter>(ctx).openArchive(ctx, stream_, writerOption_);
  return writeRecord(ctx, writer, tagComesLast ? u16(0) : RecordTag, sample, size) &&
         (!tagComesLast || places.write(dataEnd(), &RecordTag, sizeof RecordTag));
}

/// Of an archive without records.
bool InkArchive::writePreamble(Context& ctx) {
  const StreamPlaces places = {ctx, stream_};
  u64 place = preambleStart_;
  if (hasLabelList()) {
    const u16 count = u16(labels_.count());
    const u32 bytes = count * u32(sizeof(u16));
    if (!places.write(place, &count, sizeof count) || !places.write(place + sizeof count, labels_.data(), bytes)) {
      return false;
    }
    place += sizeof count + bytes;
  }
  dataStart_ = place + numberSize();
  dataLength_ = 0;
  return places.writeNumber(place, numberSize(), 0);
}

// ---- reading ----

Owned<StreamReader> InkArchive::openRecord(Context& ctx, u64 index) {
  const auto& readers = tavorine::statics<StreamReader>(ctx);
  if (!stream_) {
    const u32 offset = index_[size_t(index)];
    return {ctx, readers.openMemory(ctx, &records_[offset], dataLength_ - offset)};
  }
  const StreamPlaces places = {ctx, stream_};
  u64 offset;
  if (!places.readNumber(offsetPlace(index), numberSize(), offset) || offset > dataLength_ ||
      places.recordLength(dataStart_ + offset, dataEnd()) == 0) {
    ctx.fail(ErrorBadFormat, uintptr_t(index));
    return {};
  }
  return {ctx, places.seek(dataStart_ + offset) ? readers.openArchive(ctx, stream_) : nullptr};
}

bool InkArchive::readArchivedSample(Context& ctx, u64 index, Object* sample) {
  if (index >= sampleCount_) return ctx.fail(ErrorIndexOutOfRange, uintptr_t(index));
  if (stream_ && writable_) return ctx.fail(ErrorInvalidOperation);
  if (!ctx.isInstanceOf(sample, InkSample::typeId)) return ctx.fail(ErrorArgumentMismatch, sample);
  const auto& readers = tavorine::statics<StreamReader>(ctx);
  const Owned<StreamReader> reader = openRecord(ctx, index);
  ArchiveBlockHeader header;
  return reader && readers.peekHeader(ctx, reader.get(), nullptr, nullptr, &header.size) &&
         readers.readBlockHeader(ctx, reader.get(), &header.tag, &header.version) &&
         static_cast<InkSample*>(sample)->loadInkSample(ctx, reader.get(), header.version, header.size, labels_) &&
         readers.endBlock(ctx, reader.get());
}

// ---- completing ----

/// The data length comes last, and its highest byte after the others, so an index that was broken off is never
/// believed.
bool InkArchive::writeIndex(Context& ctx) {
  const StreamPlaces places = {ctx, stream_};
  const u32 size = numberSize();
  if (!places.write(dataStart_ - 1, &TooLong, 1) || !places.writeNumber(dataEnd(), size, sampleCount_)) return false;
  u64 offset = 0;
  for (u64 i = 0; i < sampleCount_; i++) {
    const u64 length =
        readable_ ? places.recordLength(dataStart_ + offset, dataEnd()) : u64(HeaderSize) + index_[size_t(i)];
    if (length == 0 || !places.writeNumber(offsetPlace(i), size, offset)) return false;
    offset += length;
  }
  if (version_ <= NarrowVersion &&
      !places.writeNumber(offsetof(ArchiveBlockHeader, size), size, offsetPlace(sampleCount_) - HeaderSize)) {
    return false;
  }
  return places.writeNumber(dataStart_ - size, size, dataLength_);
}

void InkArchive::destroy(Context& ctx) {
  if (!stream_ || !writable_) return;
  if (sampleCount_ == 0 ? writePreamble(ctx) : lacksIndex_) writeIndex(ctx);
  stream_->methods->flush(ctx, stream_);
}

constinit const InkArchive::Statics InkArchive::statics = {
    .findArchiveLabel = slot<&InkArchive::findArchiveLabel>,
    .addArchiveLabels = slot<&InkArchive::addArchiveLabels>,
    .addArchivedSample = slot<&InkArchive::addArchivedSample>,
    .archiveSampleCount = slot<&InkArchive::archiveSampleCount>,
    .readArchivedSample = slot<&InkArchive::readArchivedSample>,
};

}  // namespace tavorine
