#include "hypothesis_models/shared/segment_path.h"

namespace tavorine {
namespace {

bool continues(std::span<const Piece> before, std::span<const Piece> after) {
  return !before.empty() && !after.empty() && before.back().stroke == after.front().stroke &&
         before.back().end == after.front().first + 1;
}

}  // namespace

u8 pieceOfPath(const SegmentPath& path, PathJoining joining, u32 index, Piece* piece) {
  u32 count = 0;
  for (u32 i = 0; i < path.count; i++) {
    std::span<const Piece> pieces = path.lists[i].items;
    if (joining == PathJoining::AtSharedPoints && i > 0 && continues(path.lists[i - 1].items, pieces)) {
      if (piece && index + 1 == count) piece->end = pieces.front().end;
      pieces = pieces.subspan(1);
    }
    if (piece && index >= count && index - count < pieces.size()) *piece = pieces[index - count];
    count += u32(pieces.size());
  }
  return u8(count);
}

}  // namespace tavorine
