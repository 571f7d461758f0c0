// Recorded ink: the functions of samples, of the archives that hold them, and of the distorter, which makes variants of
// ink for whoever trains or tests a model. `host/ink_archive.h` wraps them for applications that collect ink.
//
//   host::Object sample = engine.create(TypeId::InkSample);
//   statics<InkSampleFunctions>(engine.context()).setSampleText(engine.context(), sample.get(), "hello", 5);
//
// A sample takes ink through the short tables for i16, i32 and f32 (ink_input.h). It keeps whole numbers, so enlarge
// small units first.
#pragma once

#include <span>

#include "tavorine/host_types.h"
#include "tavorine/type_ids.h"

namespace tavorine {

// ---- samples ----

struct InkSampleFunctions {
  static constexpr u32 typeId = TypeId::InkSample;
  using Statics = InkSampleFunctions;

  i32 (*setSampleText)(Context&, Object* sample, const char* text, u32 length);  ///< in UTF-8
  i32 (*sampleHasItems)(Context&, Object* sample);
  /// Whether a classifier resource has a label for every character of the text.
  i32 (*textFitsAlphabet)(Context&, Object* sample, const Object* resource);
  /// The stored version and the labels matter for texts that were stored before version 259.
  i32 (*loadInkSample)(Context&, Object* sample, StreamReader*, u32 storedVersion, u32 recordSize,
                       std::span<const u16> labels);
  u32 (*inkSampleVersion)(Context&);
  u32 (*inkSampleSize)(Context&, Object* sample);  ///< 0 when it is too large to be stored
  /// All numbers are little-endian: the count of items (u16), the items, the text's length (u16), the text. An item
  /// begins with its kind (u8). Kind 1 is a stroke: the count of its points (u16), and for each x and y (i32). Guides
  /// take 8 bytes (kinds 2 and 3), 14 (4 and 6) or 16 (5 and 7).
  i32 (*saveInkSample)(Context&, Object* sample, StreamWriter*);
};

// ---- archives ----

/// An archive is either read or written, unless it is in memory.
struct InkArchiveFunctions {
  static constexpr u32 typeId = TypeId::InkArchive;
  using Statics = InkArchiveFunctions;

  /// The code points to which old texts refer; an archive of version 256 needs one before its first sample.
  Label (*findArchiveLabel)(Context&, Object* archive, u16 label);
  i32 (*addArchiveLabels)(Context&, Object* archive, const u16* labels, u16 count);
  i32 (*addArchivedSample)(Context&, Object* archive, const Object* sample);
  u64 (*archiveSampleCount)(Context&, Object* archive);
  i32 (*readArchivedSample)(Context&, Object* archive, u64 index, Object* sample);
};

/// How an archive comes into being, for an object that `allocateObject` gave. The writer option is 0.
///
/// An archive on a stream is complete once it has ended. What a killed program or a full disk left can't be read at
/// first (`ErrorBadFormat`): open it with `append`, and when that archive ends it is complete, with all samples that
/// had reached the stream. Nothing is added to an archive with damaged records; if it was complete, its others can
/// still be read. While one archive writes to a stream no other may be open on it: one that reads would give wrong
/// samples, and two that write can lose all.
struct InkArchiveInitialisers {
  Initialisers<i32 (*)(Context&, Object*, u32 writerOption)> inMemory;
  /// An empty stream becomes a new archive; another one is only read.
  i32 (*open)(Context&, Object*, u32 writerOption, ArchiveStream*);
  i32 (*openWithVersion)(Context&, Object*, u32 writerOption, ArchiveStream*, u8 oldVersion);
  i32 (*openToAppend)(Context&, Object*, u32 writerOption, ArchiveStream*, u8 oldVersion, u8 append);
};

// ---- variants of ink ----

/// Normal draws stop at two sigmas.
struct DistortionSigmas {
  f32 rotation;        ///< in radians; 0: nothing is drawn
  f32 aspect;          ///< a draw of k makes the ink 1 + k times as wide, one of -k that much as high
  f32 scaleRange;      ///< of a uniform draw: w makes it 1 + w times as large, -w that much smaller
  f32 xShift, yShift;  ///< in widths and heights of the box; below 0: nothing is drawn
};

/// What is done besides the random part.
struct DistortionBase {
  f32 angle;  ///< in radians
  u8 mirrorX, mirrorY;
};

struct CentredBox {
  f32 minX, maxX, minY, maxY, centreX, centreY;
};

/// x' = a x + b y + tx, y' = c x + d y + ty.
struct AffineMatrix {
  f32 a, b, tx, c, d, ty;
};

struct PointSequenceList;  // lists of strokes that only the component knows
struct WideSequenceList;

/// A variant is an affine map about the centre of the ink's box: turned, stretched, scaled and shifted. An application
/// takes the box of its points, draws a map and applies it. The seed is the caller's and moves on with every draw, so
/// the same seed gives the same variants on every processor.
///
/// Points are given as pairs x, y from `begin` up to `end`. Floats become 16-bit coordinates by their low bits: cut
/// towards zero, but rounded after a map. A destination list is empty after a failure.
struct InkDistorterFunctions {
  static constexpr u32 typeId = TypeId::InkDistorter;
  using Statics = InkDistorterFunctions;

  i32 (*importHostInk16)(Context&, Object* ink, PointSequenceList& to);
  i32 (*importHostInkF32)(Context&, Object* ink, WideSequenceList& to);
  i32 (*inkI16ToF32)(Context&, const PointSequenceList&, WideSequenceList& to);
  i32 (*inkF32ToI16)(Context&, const WideSequenceList&, PointSequenceList& to);
  void (*strokeBox16)(Context&, const i16* begin, const i16* end, CentredBox& out);
  void (*strokeBoxF)(Context&, const f32* begin, const f32* end, CentredBox& out);
  /// Draws a map. Without a seed it is the base alone.
  void (*distortInk)(Context&, const DistortionBase&, const DistortionSigmas&, u32* seed, const CentredBox&,
                     AffineMatrix& out);
  void (*transformPoints16)(Context&, i16* begin, i16* end, const AffineMatrix&);
  void (*transformPointsF32)(Context&, f32* begin, f32* end, const AffineMatrix&);
  /// One map for the whole ink.
  void (*distortInk16)(Context&, const DistortionSigmas&, u32* seed, PointSequenceList&);
  void (*distortInkF32)(Context&, const DistortionSigmas&, u32* seed, WideSequenceList&);
  /// One for each stroke.
  void (*distortStrokes16)(Context&, const DistortionSigmas&, u32* seed, PointSequenceList&);
  void (*distortStrokesF32)(Context&, const DistortionSigmas&, u32* seed, WideSequenceList&);
  /// Hands the strokes [first, end) to the host's ink store, with its value and flag. Gives the handle, or 0.
  u32 (*exportInk16)(Context&, const PointSequenceList&, i32 first, i32 end, u32 value, u8 flag);
  u32 (*exportInkF32)(Context&, const WideSequenceList&, i32 first, i32 end, u32 value, u8 flag);
};

}  // namespace tavorine
