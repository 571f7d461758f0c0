// States what the code relies on. The checked build stops where it does not hold; all others spend nothing on it. Never
// for what comes from a stream or a caller: that gets an error.
#pragma once

#ifdef TAVORINE_CHECKED
#define TAVORINE_CHECK(condition) ((condition) ? void() : __builtin_trap())
#else
#define TAVORINE_CHECK(condition) static_cast<void>(sizeof(condition))
#endif
