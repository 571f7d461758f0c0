/*
 * Scores the nodes of a sample with each network and turns the scores into errors to learn from.
 * The networks' scores are joined to place the letters of the text, and the shares from that
 * placing are the target for all of them. What a network is corrected for is a blend of its own
 * shares and the joint ones. Nodes with small errors are thinned out at random before they go into
 * a lesson.
 */
#include "train/words/lessons.h"

#include <algorithm>
#include <numeric>

namespace tavorine::train {

namespace {

constexpr size_t NoCharacter = OutputCount - 1;
/// How much a network learns from its own errors, in place of those of all together.
constexpr f32 OwnShare = 0.5f;

/// Silences a tenth of the hidden units, so that the networks learn less of their writers by heart (dropout). The
/// factors are a stretch of one long row that is drawn once.
const f32* drawHiddenFactors(Random& random) {
  // The units that stay are scaled by 1 / 0.9, so that the expected sum of the layer does not
  // change.
  constexpr f32 SilentShare = 0.1f;
  // A stretch may begin at any of 16384 places and still has 8192 factors ahead of it, so a hidden
  // layer can have no more units than that.
  constexpr u32 StartCount = 1 << 14, MostUnits = 1 << 13;
  // Drawn from a fixed seed and never changed or freed while lessons are made, so threads can
  // share it and a Lesson can hold bare pointers into it.
  static const std::vector<f32> factors = [] {
    Random once(1);
    std::vector<f32> drawn(StartCount + MostUnits);
    for (f32& factor : drawn) factor = once.share() < SilentShare ? 0 : 1 / (1 - SilentShare);
    return drawn;
  }();
  return &factors[random.below(StartCount)];
}

// A space gives no letter but marks the next one: "to be" becomes t, o, b, e with followsSpace on
// b. Other characters have to be in `Labels`, as their place there is the column of the weights.
std::vector<Letter> lettersOf(std::string_view text) {
  std::vector<Letter> letters;
  for (size_t i = 0; i < text.size(); i++) {
    if (text[i] != ' ') letters.push_back({u16(Labels.find(text[i])), i > 0 && text[i - 1] == ' '});
  }
  return letters;
}

/// Favours the nodes that are about as wide as the letter usually is.
void weighByWidth(const InkLattice& lattice, Matrix& weights) {
  constexpr std::string_view wide = "mwMW", narrow = "ijlI1!'(),.:;";
  for (size_t label = 0; label < Labels.size(); label++) {
    const f32 usual = wide.find(Labels[label]) != wide.npos       ? 1.6f
                      : narrow.find(Labels[label]) != narrow.npos ? 0.6f
                                                                  : 1.1f;
    for (size_t node = 0; node < lattice.nodeCount(); node++) {
      // The factor is 1 at the usual width and falls alike for too wide and too narrow. For a
      // usual 1.1, widths 2.5 and 0.4 are both off by ln 2 and give 0.24. Adding 0.3 keeps a width
      // of 0 finite.
      const f32 off = std::log((lattice.nodeWidths[node] + 0.3f) / (usual + 0.3f));
      weights.row(node)[label] *= std::exp(-3 * off * off);
    }
  }
}

}  // namespace

// Normalises `inputs` in place, so it may run just once on freshly read features; addNode later
// copies the rows in this form.
void scoreNodes(const WordNetwork& network, Matrix& inputs, std::span<const f32* const> hiddenFactors, Matrix& hidden,
                Matrix& outputs) {
  constexpr f32 LeastProbability = 1e-9f;  // keeps the products of a line within a double
  const std::span<const InputRange> ranges = network.ranges;
  for (size_t node = 0; node < inputs.rows; node++) {
    f32* row = inputs.row(node);
    for (size_t i = 0; i < ranges.size(); i++) row[i] = (row[i] - ranges[i].mean) * ranges[i].scale;
  }
  network.weights.evaluate(inputs, hiddenFactors, hidden, outputs);
  for (size_t node = 0; node < outputs.rows; node++) softmax({outputs.row(node), OutputCount});
  for (f32& output : outputs.values) output = std::max(output, LeastProbability);
}

// Multiplies first and takes the root at the end: 0.9 and 0.4 give 0.36, then 0.6. The rows are
// not scaled back to a sum of 1.
void joinScores(std::span<const Matrix> outputs, Matrix& together) {
  together = outputs[0];
  if (outputs.size() == 1) return;
  for (const Matrix& each : outputs.subspan(1)) {
    for (size_t i = 0; i < together.values.size(); i++) together.values[i] *= each.values[i];
  }
  for (f32& weight : together.values) weight = std::pow(weight, 1 / f32(outputs.size()));
}

LessonMaker::LessonMaker(const StoredBundle& bundle, std::span<const WordNetwork> networks)
    : product_(bundle, networks), hiddenFactors_(networks.size()), outputs_(networks.size()) {}

// The result points into this object and is overwritten by the next call of features or lessons.
const SampleFeatures* LessonMaker::features(const std::vector<Stroke>& strokes) {
  return product_.read(strokes, sample_) ? &sample_ : nullptr;
}

Lessons LessonMaker::lessons(std::span<const WordNetwork> networks, const LabelledInk& ink, const Loss& loss,
                             Random& random) {
  if (!features(ink.strokes)) return {};
  const InkLattice& lattice = sample_.lattice;
  for (size_t n = 0; n < networks.size(); n++) {
    hiddenFactors_[n].resize(lattice.nodeCount());
    for (const f32*& factors : hiddenFactors_[n]) factors = drawHiddenFactors(random);
    scoreNodes(networks[n], sample_.inputs[n], hiddenFactors_[n], hidden_, outputs_[n]);
  }
  joinScores(outputs_, together_);
  // Bends the joint scores alone. The networks' own outputs, from which their own shares come,
  // stay as they are.
  if (loss.guessesWidths) weighByWidth(lattice, together_);
  const std::vector<Letter> text = lettersOf(ink.label);
  const f64 ofText = shareAmongText(lattice, text, together_, wanted_);
  const f64 ofAll = shareAmongAll(lattice, Labels.size(), together_, givenTogether_);
  if (!std::isfinite(ofText) || !std::isfinite(ofAll)) return {};

  // The loss is -ln of the text's part in the weight of all paths: a quarter gives 1.39.
  Lessons lessons = {std::vector<Lesson>(networks.size()), ofAll - ofText, text.size()};
  for (size_t n = 0; n < networks.size(); n++) {
    // Such a network gets an empty lesson, so that the places in `ofNetworks` still match the
    // networks.
    if (!std::isfinite(shareAmongAll(lattice, Labels.size(), outputs_[n], given_))) continue;
    for (size_t i = 0; i < given_.values.size(); i++) {
      given_.values[i] += (1 - OwnShare) * (givenTogether_.values[i] - given_.values[i]);
    }
    for (size_t node = 0; node < given_.rows; node++) addNode(n, node, loss, random, lessons.ofNetworks[n]);
  }
  return lessons;
}

void LessonMaker::addNode(size_t network, size_t node, const Loss& loss, Random& random, Lesson& lesson) const {
  const f32 *outputs = outputs_[network].row(node), *wanted = wanted_.row(node), *given = given_.row(node);
  const f32 onPath = std::accumulate(wanted, wanted + NoCharacter, 0.0f);
  const f32 taken = std::accumulate(given, given + NoCharacter, 0.0f);
  const f32 offPath = loss.offPath * (1 - onPath);
  f32 errors[paddedWidth(OutputCount)] = {}, size = 0;
  for (size_t c = 0; c < OutputCount; c++) {
    // Both parts are slopes of a loss before the softmax. The first pulls the outputs towards the
    // wanted letter, or off the path towards NoCharacter: a letter wanted with 1 and given 0.7 has
    // the error -0.3. The second is the slope of the path loss; its last term is there because
    // softmax lowers the other outputs when one rises.
    errors[c] = loss.ofNodes * ((onPath + offPath) * outputs[c] - wanted[c] - (c == NoCharacter ? offPath : 0)) +
                loss.ofPaths * (given[c] - wanted[c] - (taken - onPath) * outputs[c]);
    size += std::abs(errors[c]);
  }
  // Most nodes have next to no error. A few of those stand in for all.
  constexpr f32 SmallError = 0.15f;
  if (size < SmallError) {
    // Kept with a chance of size / SmallError and enlarged to match, so the expected error is
    // unchanged: a size of 0.03 stays one time in five, times 5. A size of 0 always returns here,
    // before the division.
    if (random.share() * SmallError >= size) return;
    for (f32& error : errors) error *= SmallError / size;
  }
  const Matrix& inputs = sample_.inputs[network];
  lesson.inputs.append({inputs.row(node), inputs.width});
  lesson.errors.append(errors);
  lesson.hiddenFactors.push_back(hiddenFactors_[network][node]);
}

}  // namespace tavorine::train
