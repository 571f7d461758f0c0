// A user who does anything that the public functions allow, in any order.
#pragma once

#include "choices.h"
#include "stock.h"

namespace tavorine::fuzz {

class Session {
 public:
  Session(host::Engine& engine, Choices& choices) : engine_(engine), choices_(choices) {}

  /// Makes a recognizer with this resource, which may be empty, and with others of the stock. Reads a few words in ink
  /// and the typed text, and then makes one call after the other while there are choices left.
  void play(host::Object resource, std::string_view typed = "lo vol");

 private:
  enum Call : u8 {
    Run,
    WriteText,
    WriteStroke,
    Type,
    TypeAlternatives,
    Group,
    Guide,
    InputSetting,
    Setting,
    StartAgain,
    NewRecognizer,
    NewResource,
    AddOrRemove,
    EditResource,
    AnalyzerParameter,
    LookAgain,
    FailAllocation,
    CallCount
  };

  template <class Api>
  const Api& api() {
    return *engine_.publicTable<Api>();
  }
  host::Input input() { return engine_.input(recognizer_); }
  host::Object& anyResource() { return resources_[choices_.below(resources_.size())]; }
  void add(host::Object resource);

  void call(Call);
  void newRecognizer();
  host::Object newResource();
  void editResource(host::Object&);
  void changeSetting(host::Object&, u32 id);
  void writeText(std::string_view text, f32 x, f32 y, f32 height, u32 hand);
  template <class T>
  void writeStroke();
  void setGuide();

  void run(const host::Progress& = {});
  void lookAt(const host::Object& result);
  void lookAtAlternatives(const host::Object& iterator);
  void lookIntoResource(const host::Object&);

  host::Engine& engine_;
  Choices& choices_;
  const u32 user_ = engine_.handle();
  host::Object recognizer_;
  std::vector<host::Object> resources_, results_;
  u32 looksLeft_ = 0;  ///< a result has alternatives within alternatives, and far too many to see all
};

}  // namespace tavorine::fuzz
