// Makes the files of models/. On the same machine the same input gives the same file.
#include <cstdio>
#include <stdexcept>

#include "arguments.h"
#include "train/trainers.h"

using namespace tavorine;
using namespace tavorine::train;

namespace {

// The job names here must be kept the same as those that main compares with.
constexpr const char* Usage =
    "usage: train_model letters INK_FOLDER MODEL [--hold-out FOLDER]\n"
    "       train_model words INK_FOLDER MODEL [--hold-out FOLDER] [--epochs N]\n"
    "       train_model retune TRAINED_BUNDLE MODEL\n"
    "       train_model japanese INK_FOLDER MODEL [--epochs N]\n"
    "       train_model english WORD_LIST MODEL [--pairs WORD_PAIRS]\n"
    "       train_model numbers LABELLED_CHARACTERS FOLDER\n"
    "With --hold-out three tenths of the writers are kept out of the training, and their ink is written to that\n"
    "folder, to judge the model by with `evaluate`. `numbers` makes dates, prices and the like of their characters.";

}  // namespace

// The try block encloses the whole function, so a standard exception from reading the arguments or
// from a job ends up in the handler below, which prints its message and gives 1. Otherwise main
// ends with 0.
int main(int argc, char** argv) try {
  const Arguments arguments(argc, argv, Usage, {"--hold-out", "--epochs", "--pairs"});
  if (arguments.files.size() != 3) arguments.refuse("a job and two files are needed");
  // A reference into `arguments`, which lives until the end of main.
  const std::string& job = arguments.files[0];
  const std::filesystem::path from = arguments.files[1], out = arguments.files[2];
  // Held-out ink concerns the letters and words jobs; the others take the plain folder or file.
  const TrainingInk ink = {.folder = from, .heldOutFolder = arguments.text("--hold-out")};
  // Read before the job is known. It is passed to the words and japanese jobs, while the letters
  // trainer sets its own numbers of rounds.
  const u32 epochCount = u32(arguments.number("--epochs", 1, 10000, 30));
  if (job == "letters") {
    trainLetters(ink, out);
  } else if (job == "words") {
    trainWords(ink, epochCount, out);
  } else if (job == "retune") {
    retuneWords(from, out);
  } else if (job == "japanese") {
    trainJapanese(from, epochCount, out);
  } else if (job == "english") {
    buildEnglish(from, arguments.text("--pairs"), out);
  } else if (job == "numbers") {
    makeNumbers(from, out);
  } else {
    arguments.refuse(job + " is no job");
  }
} catch (const std::exception& failure) {
  std::fprintf(stderr, "%s\n", failure.what());
  return 1;
}
