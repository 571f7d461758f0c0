/*
 * Puts failures into words. errorText maps a code to a fixed English phrase, and lastErrorText
 * looks at the engine's error state and falls back on that phrase when the state holds nothing
 * more exact. Neither of them changes or clears the error, so asking twice gives the same answer.
 */
#include "host/error_text.h"

#include "host/runtime/state.h"
#include "tavorine/errors.h"

namespace tavorine::host {

// The result is a string literal: it is valid for the whole run of the program, and nobody frees
// it.
const char* errorText(u32 code) {
  switch (ErrorCode(code)) {  // no default, so that the compiler names a code that is missing here
    // lastErrorText gives this as well when the engine's state holds neither a reason nor a code.
    case ErrorNone:
      return "no error was reported";
    case ErrorInvalidArgument:
      return "an argument is not valid";
    case ErrorIndexOutOfRange:
      return "an index is out of range";
    case ErrorArgumentMismatch:
      return "an argument does not fit this object";
    case ErrorIteratorAtEnd:
      return "the iterator is at its end";
    case ErrorBadBuffer:
      return "a buffer cannot be read or written";
    case ErrorBadInitArguments:
      return "the object cannot be made from these arguments";
    case ErrorSyntaxUnbalancedGroup:
      return "the pattern's round brackets do not match";
    case ErrorSyntaxUnclosedClass:
      return "the pattern lacks a ]";
    case ErrorSyntaxUnclosedBrace:
      return "the pattern lacks a }";
    case ErrorSyntaxEscape:
      return "the pattern has a bad escape";
    case ErrorSyntaxBadCharacter:
      return "a character is not allowed there";
    case ErrorSyntaxUnknownName:
      return "the pattern uses a name that is not defined";
    case ErrorSyntaxStrayBracket:
      return "the pattern has a stray ]";
    case ErrorSyntaxStrayBrace:
      return "the pattern has a stray }";
    case ErrorSyntaxTooComplex:
      return "the pattern is too complex";
    case ErrorCountLimitExceeded:
      return "there are more items than the limit allows";
    case ErrorInvalidOperation:
      return "this object cannot do that";
    case ErrorNotReady:
      return "the object is not ready for that";
    case ErrorCapacityExhausted:
      return "there is no more room";
    case ErrorAttachRefused:
      return "the object cannot be attached";
    case ErrorObjectInUse:
      return "the object is in use";
    case ErrorNoTarget:
      return "something is missing that the call needs, such as a model";
    case ErrorGroupFull:
      return "the box takes no more strokes";
    case ErrorProcessingFailed:
      return "the input could not be processed";
    case ErrorBadFormat:
      return "the data is damaged or of another format";
    case ErrorEndOfInput:
      return "the data ends too early";
    case ErrorNotImplemented:
      return "that is not implemented";
    case ErrorCancelled:
      return "the call was cancelled";
  }
  // Numbers that match no case arrive here, since the caller may pass any u32.
  return "an unknown error";
}

std::string lastErrorText(Engine& engine) {
  const runtime::ErrorState& errors = runtime::stateOf(engine.context()).errors;
  // Memory comes first: while this flag is set, neither a reason nor a code is looked at.
  if (errors.outOfMemory) return "out of memory";
  // The reason wins over the code because it is more exact, such as the system's message about a
  // file. Both branches become a std::string of the caller's own, which later errors do not
  // change.
  return errors.reason.empty() ? errorText(errors.code) : errors.reason;
}

}  // namespace tavorine::host
