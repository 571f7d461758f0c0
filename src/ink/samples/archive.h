// `InkArchive`: a collection of samples. In memory they can be added and read in any order. On a stream an archive is
// either read or written, and what was written is complete once the archive has ended.
//
//   block header   tag 0xFEBA and the version; in version 256 the block holds all the rest
//   labels         up to version 257: their number and the code points (u16), for the texts of old samples
//   data length    this and the numbers below take 8 bytes, in version 256 four
//   records        for each sample a block with tag 0xFEBB
//   sample count
//   offsets        of each record from the first
//
// New records are written over count and offsets; the data length is then one that no stream can hold. An archive that
// lacks them can only be opened for appending, which finds its whole records again and completes it.
#pragma once

#include "ink/samples/sample.h"

namespace tavorine {

class InkArchive final : public SharedObject {
 public:
  static constexpr u32 typeId = TypeId::InkArchive;

  /// In memory. The option is for the host's writer.
  bool init(Context&, u32 writerOption = 0);
  /// On a stream, which must outlive the archive. An empty stream becomes a new archive, of version 256 with
  /// `oldVersion`, else of 258. Another one keeps its version, and is only read unless `append` is set.
  bool init(Context&, u32 writerOption, ArchiveStream*, u8 oldVersion = 0, u8 append = 0);
  void destroy(Context&);

  /// Its index in the list; `LabelNone` when it is not there.
  Label findArchiveLabel(Context&, u16 label) const;
  /// Those that are new. On a stream the list is closed by the first sample.
  bool addArchiveLabels(Context&, const u16* labels, u16 count);
  /// When it fails the earlier samples stay.
  bool addArchivedSample(Context&, const Object*);
  u64 archiveSampleCount(Context&) const { return sampleCount_; }
  bool readArchivedSample(Context&, u64 index, Object*);

  using Statics = InkArchiveFunctions;
  static const Statics statics;

 private:
  static constexpr u16 NarrowVersion = 256, LastVersionWithLabels = 257, CurrentVersion = 258;

  u32 numberSize() const { return version_ <= NarrowVersion ? sizeof(u32) : sizeof(u64); }
  bool hasLabelList() const { return version_ <= LastVersionWithLabels; }
  u64 dataEnd() const { return dataStart_ + dataLength_; }
  u64 offsetPlace(u64 index) const { return dataEnd() + (1 + index) * numberSize(); }

  bool startNew(Context&, u16 version);
  bool readPreamble(Context&, u64 streamSize);
  bool readIndex(Context&, u64 streamSize);
  bool recountRecords(Context&, u64 streamSize);
  bool writePreamble(Context&);
  bool writeIndex(Context&);
  bool addInMemory(Context&, const InkSample&, u32 size);
  bool addOnStream(Context&, const InkSample&, u32 size);
  Owned<StreamReader> openRecord(Context&, u64 index);

  ArchiveStream* stream_ = nullptr;  ///< null: in memory
  u32 writerOption_ = 0;
  u16 version_ = CurrentVersion;
  bool writable_ = false, readable_ = true;
  bool lacksIndex_ = false;  ///< the stream is to be completed at the end
  bool isMarked_ = false;    ///< its data length says that the index is not whole
  u64 preambleStart_ = 0;    ///< behind the header
  u64 dataStart_ = 0, dataLength_ = 0, sampleCount_ = 0;
  Array<u16> labels_;
  Array<u8> records_;  ///< in memory
  /// For each record: in memory its offset; on a stream that cannot be read back the size of its sample.
  Array<u32, GrowBySteps<256>> index_;
};

template <>
inline constexpr auto kit::initialisers<InkArchive> = InkArchiveInitialisers{
    .inMemory = {.byDefault = ArgumentInitialiser<InkArchive, void()>::function(),
                 .arguments = ArgumentInitialiser<InkArchive, void(u32)>::function()},
    .open = ArgumentInitialiser<InkArchive, void(u32, ArchiveStream*)>::function(),
    .openWithVersion = ArgumentInitialiser<InkArchive, void(u32, ArchiveStream*, u8)>::function(),
    .openToAppend = ArgumentInitialiser<InkArchive, void(u32, ArchiveStream*, u8, u8)>::function(),
};

}  // namespace tavorine
