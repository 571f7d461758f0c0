/*
 * Reads a file of labelled ink and, when a held-out folder is set, copies the lines of some
 * writers there and returns the rest.
 */
#include "train/training_ink.h"

#include <fstream>
#include <stdexcept>

namespace tavorine::train {

namespace {

// FNV-1a over the name alone, so a writer falls on the same side in each file; remainders 0 to 2
// of 10 are held out.
bool isHeldOut(std::string_view writer) {
  u32 hash = 2166136261;
  for (const char c : writer) hash = (hash ^ u8(c)) * 16777619;
  return (hash ^ hash >> 15) % 10 < 3;
}

}  // namespace

std::vector<LabelledInk> TrainingInk::read(const char* name) const {
  std::vector<LabelledInk> inks = readLabelledInk(folder / name);
  if (inks.empty()) throw std::runtime_error(std::string(name) + " is empty");
  if (heldOutFolder.empty()) return inks;
  std::filesystem::create_directories(heldOutFolder);
  if (std::filesystem::equivalent(folder, heldOutFolder)) throw std::runtime_error("held-out ink needs its own folder");
  std::ifstream from(folder / name);
  std::ofstream to(heldOutFolder / name);
  std::string line;
  for (const LabelledInk& ink : inks) {
    std::getline(from, line);
    if (isHeldOut(ink.writer)) to << line << '\n';
  }
  std::erase_if(inks, [](const LabelledInk& ink) { return isHeldOut(ink.writer); });
  return inks;
}

}  // namespace tavorine::train
