// `InkDistorter`: random variants of ink, for whoever trains or tests a model. A variant is an affine map about the
// centre of the ink's box: turned, stretched, scaled and shifted. The seed is the caller's and moves on with every
// draw, so the same seed gives the same variants on every processor.
//
// The class has no objects, only a table of functions. They also bring ink from the host's ink objects and back.
#pragma once

#include "core/ink/ink_sequences.h"
#include "tavorine/object_model.h"

namespace tavorine {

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

struct InkDistorter {
  static constexpr u32 typeId = TypeId::InkDistorter;

  /// Floats become 16-bit coordinates by their low bits: cut towards zero, but rounded after a map. A destination is
  /// empty after a failure.
  struct Statics {
    i32 (*importHostInk16)(Context&, Object* ink, PointSequenceList& to);
    i32 (*importHostInkF32)(Context&, Object* ink, WideSequenceList& to);
    i32 (*inkI16ToF32)(Context&, const PointSequenceList&, WideSequenceList& to);
    i32 (*inkF32ToI16)(Context&, const WideSequenceList&, PointSequenceList& to);
    void (*strokeBox16)(Context&, const Point<i16>* begin, const Point<i16>* end, CentredBox& out);
    void (*strokeBoxF)(Context&, const Point<f32>* begin, const Point<f32>* end, CentredBox& out);
    /// Draws a map. Without a seed it is the base alone.
    void (*distortInk)(Context&, const DistortionBase&, const DistortionSigmas&, u32* seed, const CentredBox&,
                       AffineMatrix& out);
    void (*transformPoints16)(Context&, Point<i16>* begin, Point<i16>* end, const AffineMatrix&);
    void (*transformPointsF32)(Context&, Point<f32>* begin, Point<f32>* end, const AffineMatrix&);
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
  static const Statics statics;
};

}  // namespace tavorine
