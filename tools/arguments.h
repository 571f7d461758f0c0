// The command line of a tool: options that begin with "--", and files.
#pragma once

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <map>
#include <stdexcept>
#include <string>
#include <vector>

namespace tavorine {

// The constructor sorts argv into `files` and `values_`; the lookups afterwards only read the map,
// under the spelling used in the two lists.
class Arguments {
 public:
  /// `options` take a value, `switches` none. "--help" prints the usage and ends the program; what is not known throws.
  Arguments(int argc, char** argv, std::string usage, const std::vector<std::string_view>& options,
            const std::vector<std::string_view>& switches = {})
      : usage_(std::move(usage)) {
    for (int i = 1; i < argc; i++) {
      const std::string argument = argv[i];
      if (argument == "--help" || argument == "-h") {
        std::printf("%s\n", usage_.c_str());
        std::exit(0);
      } else if (std::ranges::count(switches, argument)) {
        // An empty value marks the switch as given, so has() finds it and text() returns "" rather
        // than `usual`.
        values_[argument];
      } else if (std::ranges::count(options, argument)) {
        // Steps on to the value, which is taken as it stands even if it begins with "--". If an
        // option is repeated, the last value stays.
        if (++i == argc) refuse(argument + " needs a value");
        values_[argument] = argv[i];
      } else if (argument.starts_with("--")) {
        refuse(argument + " is no option");
      } else {
        files.push_back(argument);
      }
    }
  }

  bool has(const std::string& name) const { return values_.contains(name); }
  std::string text(const std::string& name, const std::string& usual = "") const {
    return has(name) ? values_.at(name) : usual;
  }
  long number(const std::string& name, long least, long most, long usual) const {
    if (!has(name)) return usual;
    char* end;
    const long value = std::strtol(values_.at(name).c_str(), &end, 10);
    // Text such as "12x" leaves `end` at the x. Empty text leaves it at the terminator, as a full
    // number does, and so needs a test of its own.
    if (*end != 0 || values_.at(name).empty() || value < least || value > most) {
      refuse(name + " takes a number from " + std::to_string(least) + " to " + std::to_string(most));
    }
    return value;
  }
  [[noreturn]] void refuse(const std::string& reason) const { throw std::runtime_error(reason + "\n" + usage_); }

  std::vector<std::string> files;

 private:
  std::string usage_;
  std::map<std::string, std::string> values_;
};

}  // namespace tavorine
