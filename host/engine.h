// The engine as its users see it: it loads the component, makes objects, stores them, feeds recognizers with ink and
// runs them. Everything is called on one thread; several engines may live in one process.
//
// A program, its libraries and its plugins may each link the host. A version script or `--exclude-libs` must not hide
// its name `TavorineEngines` then. Plugins that are opened with RTLD_LOCAL must all be made by GCC and without
// link-time optimisation; else link one copy of the host in a process.
//
//   host::Engine engine;
//   engine.loadComponent("libTavorineHWR.so");
//   host::Object recognizer = engine.create(TypeId::FullRecognizer);
//   for (const char* file : {"latin_words.res", "english.res"}) {
//     host::Object resource = engine.loadFile(file);
//     engine.addResource(recognizer, resource);
//   }
//   engine.input(recognizer).stroke<f32>(points);  // and all others
//   engine.run(recognizer);
//   for (const host::Candidate& reading : engine.candidates(recognizer)) ...
//
// What fails gives false, an empty Object or nothing. `lastErrorText` (error_text.h) tells why, from the code that is
// left in `lastError`; only a lack of memory leaves none.
#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "tavorine/host_types.h"
#include "tavorine/ink_input.h"
#include "tavorine/properties.h"

namespace tavorine::runtime {
struct EngineState;
extern const HostCapabilities extendedForm;  ///< asks for descriptors with flags
}  // namespace tavorine::runtime

namespace tavorine::host {

class Engine;

struct EngineOptions {
  HostCapabilities capabilities = runtime::extendedForm;  ///< which form of type descriptors the component hands over
  u8 newBlockFill = 0xA5;                                 ///< new memory holds this until somebody writes there
};

/// Called with the progress and its scale; false cancels. A cancelled run leaves no result, and the next one reads
/// everything anew: while somebody writes on a long page, let runs end and then add what came meanwhile. Inside the
/// callback input may be added and the recognizer closed. Change it in other ways only after the run.
using Progress = std::function<bool(i32 done, i32 scale)>;

/// An object of the engine, held by its handle, which closes with this. It may outlive the engine and is empty then.
class Object {
 public:
  Object() = default;
  Object(u32 engineHandle, u32 objectHandle) : engine_(engineHandle), handle_(objectHandle) {}
  Object(Object&& other) noexcept : engine_(other.engine_), handle_(std::exchange(other.handle_, 0)) {}
  Object& operator=(Object&& other) noexcept;
  ~Object() { close(); }

  explicit operator bool() const { return get() != nullptr; }
  tavorine::Object* get() const;
  template <class T>
  T* as() const {
    return static_cast<T*>(get());
  }
  u32 handle() const { return handle_; }
  u32 typeId() const;  ///< 0 when empty
  bool isA(u32 typeId) const;

  void close();
  /// Hands the object to whoever takes it over, such as a component object. Null when others hold it open.
  [[nodiscard]] tavorine::Object* give();

 private:
  u32 engine_ = 0;
  u32 handle_ = 0;
};

/// A label for `makeAlphabet`: a text, or a reserved label without one. `role` names the field that it is entered in,
/// such as `&HostAlphabet::dashClass`.
struct AlphabetEntry {
  std::string text;
  bool reserved = false;
  Label HostAlphabet::*role = nullptr;
};

/// One reading of the input. Scores lie between 0 and 1 and compare the readings of one input; together they may be
/// more than 1. Of English words with a score above 0.8 about 95 in 100 are right, below 0.65 half. The second score
/// belongs to the least certain letter. It is 0 where nothing in the ink speaks for that letter, as when a field for
/// digits was merely touched.
struct Candidate {
  std::string text;
  f32 score, secondScore;
  bool operator==(const Candidate&) const = default;
};

template <class T>
struct Point {
  T x, y;
  bool operator==(const Point&) const = default;
};

/// Adds to what the user of a recognizer has written; the next run delivers it. To take a stroke back, clear the input
/// and add the others again: that costs a whole reading.
class Input {
 public:
  Input(Context& ctx, HostRecognizerRoot* recognizer) : ctx_(ctx), recognizer_(recognizer) {}

  bool modeFlags(u32 flags);
  bool inputFlags(u32 flags);
  bool resolution(f32 dotsPerInch);
  bool beginGroup(InkGroupClass kind) { return beginGroup(u32(kind)); }
  bool beginGroup(u32 kind);
  bool endGroup(u32 kind);  ///< only recorded: the group lasts until the next one begins
  bool endSection();

  // Guides say where the base line is, and how high a small x. A group has one, which is given after the group has
  // begun and before its ink: for each line with a guide of its own begin a group. `latin_words.res` finds the lines
  // itself and reads best without.

  /// A cell by its corner, width and height: the base line is at 3/4 of the height, and a small x takes 1/4.
  bool guideByGap(f32 x, f32 top, f32 width, f32 gap);
  /// For `latin.res` and `japanese.res`. `kind` must be 1, else each run fails; `third` is not used.
  bool guideByKind(u32 kind, f32 baseline, f32 third, f32 height);
  /// For model bundles: all ruled lines, the first base line and the way from one to the next. The last two are not
  /// used.
  bool guideLines(u32 count, f32 first, f32 spacing, f32 height, f32 fourth = 0, f32 fifth = 0);

  /// T is f32, i32 or i16, and y grows down. At least one point, all finite. Add strokes in the order of writing: tags
  /// do not bring them into it. They are for an `InkAnalyzer` alone; with them a word that is written late is read as a
  /// line of its own.
  template <class T>
  bool stroke(std::span<const Point<T>> points, std::optional<u32> tag = {});
  /// Between typed text and ink belongs a blank, unless a mark closes behind the ink or opens before it, as in `word.`
  /// and `(word`. `Name:` right before ink, or one of `/ & = + @ -` beside it, costs nearly one word in four.
  ///
  /// Letters with accents are single code points, such as U+00FC. Typed text has no place on the page, so type the
  /// line break beside it, too. What is added later is read behind it, even a dot or a word that belongs before it: for
  /// these clear the input and add all again in reading order.
  bool text(std::string_view utf8);
  /// For model bundles: what one character in a box may be.
  bool alternatives(std::span<const Alternative> texts, f32 x, f32 y, f32 width, f32 height);

 private:
  Context& ctx_;
  HostRecognizerRoot* recognizer_;  ///< null when the object was none: every call fails
};

class Engine {
 public:
  explicit Engine(const EngineOptions& = {});  ///< with the host's own types
  ~Engine();                                   ///< closes all handles
  Engine(const Engine&) = delete;

  // ---- types ----

  bool loadComponent(const char* libraryPath);
  bool loadComponent(const ComponentRecord&);  ///< of a component that is linked into the program
  bool registerType(const ExtendedTypeDescriptor&);
  /// All or none; a type may come before its parent.
  bool registerTypes(std::span<const ExtendedTypeDescriptor>);

  Context& context();
  u32 handle() const;  ///< the first argument of the public tables
  /// The functions that an interface offers to the host's user, such as the building of lexicons.
  template <class T>
  const T* publicTable(u32 interfaceId = T::interfaceId) {
    return static_cast<const T*>(publicTableOf(interfaceId));
  }
  /// A handle for the public tables.
  u32 encoding(u32 codecKind);

  // ---- objects and properties ----

  Object create(u32 typeId);
  Object create(u32 typeId, const void* block, u32 bytes);
  /// Takes over an object that belongs to the caller. When that fails the object is released.
  Object adopt(tavorine::Object*);

  template <class T>
  std::optional<T> get(const Object& object, u32 propertyId) {
    T value{};  // a text has no room then, and comes out as its length
    if (!getProperty(object, propertyId, &value, sizeof value)) return std::nullopt;
    return value;
  }
  template <class T>
  bool set(Object& object, u32 propertyId, const T& value) {
    return setProperty(object, propertyId, &value, sizeof value);
  }
  /// The value of `ResourceNameProperty`.
  std::optional<std::string> resourceName(const Object& resource);
  /// Back to the default.
  bool reset(Object& object, u32 propertyId) { return setProperty(object, propertyId, nullptr, 0); }

  /// Values that all objects of a family share: 0 the capacity of their buffers, 1 what is used of it.
  std::optional<u32> classValue(u32 typeId, u32 index);
  bool setClassValue(u32 typeId, u32 index, u32 value);

  // ---- stored objects ----

  Object load(std::span<const u8>);
  /// The engine keeps the bytes until it ends, and the object reads from them. Of lexicons it takes only those that
  /// were saved with the writer option 4, so none of the shipped ones.
  Object loadResident(std::vector<u8>);
  Object loadFile(const std::filesystem::path&);
  std::optional<std::vector<u8>> save(Object&, u32 writerOption = 0);
  bool saveFile(Object&, const std::filesystem::path&, u32 writerOption = 0);

  // ---- resources ----

  Object makeAlphabet(std::span<const AlphabetEntry>);
  /// Lexicons and grammars are filled, compiled and then added to a recognizer. Only lexicons can be opened again, and
  /// they need a first word before they can be compiled.
  bool isReady(const Object&);
  bool compile(Object&, Progress = {});
  bool reopen(Object&);
  /// Own words go into a lexicon beside `english.res`. Without that, lines also need a `Language`, and nothing but the
  /// own words is read then:
  ///
  ///   host::Object language = engine.create(TypeId::Language);
  ///   engine.addResource(recognizer, language);
  ///
  /// With own words or a grammar alone, any other typed word or mark leaves no text at all: for `text("Date: ")` before
  /// a date add `english.res`, too.
  ///
  /// A recognizer has one model: another takes its place. Once it has run, make a new recognizer instead: the width of
  /// the search stays that of the first model. It takes 128 lexicons and grammars; `english.res` has two.
  bool addResource(Object& recognizer, Object& resource);
  bool removeResource(Object& recognizer, Object& resource);

  // ---- recognition ----

  Input input(Object& recognizer);
  bool run(Object& recognizer, Progress = {});
  /// The next run starts again with all input there is.
  bool restart(Object& recognizer);
  /// For a new page. Resolution and flags go on to hold while the buffers are kept, and guides of classifiers such as
  /// `latin.res` hold until the next guide.
  bool clearInput(Object& recognizer, bool keepBuffers = true);
  /// What the last run read, each text once, the best first. With any kind but 0 the last word may be unfinished: the
  /// one to show while somebody writes. 0 stands for the kind that the recognizer is set to (`Option66Property`).
  std::vector<Candidate> candidates(Object& recognizer, u32 kind = 0);

  // ---- errors, and what tests watch ----

  u32 lastError() const;
  uintptr_t lastErrorArgument() const;
  u32 errorCount() const;
  void clearError();
  /// Lets the n-th allocation from now on fail; 0: none.
  void failAllocation(u64 n, bool andAllLater = false);
  u64 allocationCount() const;
  size_t liveBlocks() const;
  size_t liveBytes() const;
  size_t liveObjects(u32 typeId = 0) const;  ///< 0: of all types

 private:
  /// All types that `offerAll` hands to the registry, or none.
  bool registerTogether(const std::function<bool()>& offerAll);
  const void* publicTableOf(u32 interfaceId);
  bool getProperty(const Object&, u32 propertyId, void* value, u32 bytes);
  bool setProperty(Object&, u32 propertyId, const void* value, u32 bytes);

  /// The plain callback for a component; `user` is a Progress.
  static i32 passProgress(i32 done, i32 scale, void* user);

  std::unique_ptr<runtime::EngineState> state_;
};

}  // namespace tavorine::host
