// Collects written ink with its text, and reads it back.
//
//   host::FileArchive file("letters.ink");
//   host::InkArchive archive(engine, file, true);
//   archive.add({"hello", strokes});
//
// The archive is complete once it has ended. What a killed program or a full disk left is completed when it is opened
// to append the next time; until then it can't be read.
#pragma once

#include "host/archive_stream.h"
#include "host/engine.h"

namespace tavorine::host {

struct RecordedInk {
  std::string text;                              ///< what the ink shows, in UTF-8
  std::vector<std::vector<Point<i32>>> strokes;  ///< whole numbers: enlarge small units first
  bool operator==(const RecordedInk&) const = default;
};

/// What fails leaves a code in the engine's `lastError`.
class InkArchive {
 public:
  /// The stream must outlive the archive. An empty one becomes a new archive, which takes ink; another one is only read
  /// unless `append` is set, and then only written. Opening it to append walks through all samples, so keep it open
  /// while you collect. No other archive may be open on the file meanwhile: one that reads would give wrong ink, and
  /// two that write can lose all samples.
  InkArchive(Engine&, ArchiveStream&, bool append = false);

  explicit operator bool() const { return bool(archive_); }  ///< whether it could be opened
  u64 count() const;
  bool add(const RecordedInk&);
  /// Nothing for a sample that can't be read; the others can be if the archive was complete. There is no checksum: a
  /// damaged point or letter may come back as another.
  std::optional<RecordedInk> read(u64 index);

 private:
  Engine& engine_;
  Object archive_, sample_;
};

}  // namespace tavorine::host
