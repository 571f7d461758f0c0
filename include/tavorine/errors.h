// The codes that host and component report. The high byte names the family: 1 bad arguments, 2 wrong object or
// operation, 3 state and capacity, 4 processing.
#pragma once

#include "tavorine/types.h"

namespace tavorine {

enum ErrorCode : u32 {
  ErrorNone = 0,
  ErrorInvalidArgument = 0x01000000,
  ErrorIndexOutOfRange = 0x01020002,
  ErrorArgumentMismatch = 0x01020003,
  ErrorIteratorAtEnd = 0x01020006,
  ErrorBadBuffer = 0x01030000,
  ErrorBadInitArguments = 0x01040002,
  ErrorSyntaxUnbalancedGroup = 0x01050000,
  ErrorSyntaxUnclosedClass = 0x01050001,
  ErrorSyntaxUnclosedBrace = 0x01050002,
  ErrorSyntaxEscape = 0x01050003,
  ErrorSyntaxBadCharacter = 0x01050004,
  ErrorSyntaxUnknownName = 0x01050005,
  ErrorSyntaxStrayBracket = 0x01050006,
  ErrorSyntaxStrayBrace = 0x01050007,
  /// Nested too deeply, or it would need too many states, or too many ways through its separators.
  ErrorSyntaxTooComplex = 0x01050008,
  ErrorCountLimitExceeded = 0x01050009,
  ErrorInvalidOperation = 0x02000000,
  ErrorNotReady = 0x03000000,
  ErrorCapacityExhausted = 0x03010000,
  ErrorAttachRefused = 0x03010001,
  ErrorObjectInUse = 0x03010002,
  ErrorNoTarget = 0x03020000,
  ErrorGroupFull = 0x03020002,
  ErrorProcessingFailed = 0x04000000,
  ErrorBadFormat = 0x04000002,
  ErrorEndOfInput = 0x04000003,  ///< only from the host: a text decoder or a stream that has run dry
  ErrorNotImplemented = 0x04000004,
  ErrorCancelled = 0x04000005,
};

/// What `return ctx.fail(...)` gives: the failure value of whatever the function returns.
struct Failure {
  constexpr operator bool() const { return false; }
  constexpr operator i32() const { return -1; }
  constexpr operator Label() const { return LabelNone; }
  constexpr operator f32() const { return -1.0f; }
  template <class T>
  constexpr operator T*() const {
    return nullptr;
  }
};

}  // namespace tavorine
