// Snapshots that are written by hand: which nodes are recognised again, and which words stay.
#include "recognizer/reuse/change_analysis.h"

#include <gtest/gtest.h>

#include "support/test_engine.h"

namespace tavorine {
namespace {

constexpr Label A = 0, B = 1, Hyphen = 2, Soft = 3, Gap = 4;

class ChangeAnalysisTest : public testing::Test {
 protected:
  /// A chain with one node at each position. A character names its stroke; each node may be A, B or a hyphen.
  void fill(DecoderWorkspace& made, std::string_view strokes) {
    made.resetWorkspace();
    made.separatorLabel = Gap, made.labelHyphen = Hyphen, made.labelSoftHyphen = Soft;
    ASSERT_TRUE(made.positionStarts.append(ctx, 0) && made.candidatePool.reserve(ctx, 3 * strokes.size()));
    for (u32 i = 0; i < strokes.size(); i++) {
      const u16 stroke = u8(strokes[i]);
      for (const Label label : {A, B, Hyphen}) made.candidatePool.appendReserved({label, false, 0, 0, 0});
      ASSERT_TRUE(made.positionStarts.append(ctx, i + 1) && made.hypotheses.append(ctx, {i32(i), 0, i, -1}) &&
                  made.nodes.append(ctx, {1, i32(i), i, 1, {0, 0, 100, 100}}) &&
                  made.inkItemPool.append(ctx, {{0, stroke, 0}, {0, stroke, 9}}) &&
                  made.candidates.append(ctx, {made.candidatePool.all().last(3)}));
    }
  }
  /// Each text names the nodes at one position; the same character is the same node.
  void fillPositions(DecoderWorkspace& made, const std::vector<std::string>& positions) {
    std::string strokes;
    for (const std::string& nodes : positions) {
      for (const char stroke : nodes) strokes += strokes.find(stroke) == strokes.npos ? std::string{stroke} : "";
    }
    fill(made, strokes);
    made.hypotheses.clear();
    for (SnapshotNode& node : made.nodes) node.refCount = 0, node.firstHypothesis = -1;
    ASSERT_TRUE(made.positionStarts.assign(ctx, positions.size() + 1, 0));
    for (u32 position = 0; position < positions.size(); position++) {
      for (u16 index = 0; index < positions[position].size(); index++) {
        const u32 node = u32(strokes.find(positions[position][index]));
        const i32 next = std::exchange(made.nodes[node].firstHypothesis, i32(made.hypotheses.count()));
        made.nodes[node].refCount++;
        ASSERT_TRUE(made.hypotheses.append(ctx, {i32(position), index, node, next}));
      }
      made.positionStarts[position + 1] = made.hypotheses.count();
    }
  }
  std::string offered(u32 node) {
    std::string labels;
    for (const CandidateItem& item : previous.candidates[node].items) labels += item.excluded ? '.' : "ab-"[item.label];
    return labels;
  }

  /// Five words of three letters were read as A's. Gives the shift of each word that is kept, "o" for one that is open.
  std::string wordsAfter(std::string_view strokes, i32 margin, bool hasReach = true, i32 furtherBack = 0) {
    fill(previous, "abcdefghijklmno");
    std::vector<WordSpan> words(1);
    std::vector<i32> starts;
    for (i32 word = 1; word <= 5; word++) {
      words.push_back({3 * word - 3, 3 * word - 1, true, 99});
      for (i32 at = words.back().start; at <= words.back().end; at++) {
        previous.recordCommittedLabel(at, 0, word, false, A);
        starts.push_back(words.back().start - furtherBack);
      }
    }
    fill(current, strokes);
    const std::span<const i32> reach = starts;
    EXPECT_TRUE(matchWorkspaces(ctx, current, previous) &&
                markChangedWords(ctx, current, previous, words, hasReach ? &reach : nullptr, margin));
    std::string all;
    for (const WordSpan& word : std::span(words).subspan(1)) {
      all += word.kept ? std::to_string(word.shift) : "o";
      EXPECT_EQ(offered(u32(word.start)), word.kept ? "a.." : "ab-") << strokes;
    }
    return all;
  }

  TestEngine engine;
  Context& ctx = engine.ctx;
  DecoderWorkspace current{}, previous{};
};

TEST_F(ChangeAnalysisTest, opensChangedWordsAndThoseWithinReach) {
  const std::tuple<const char*, i32, const char*, i32> cases[] = {
      {"abcdefghijklmno", 1, "00000", 15},    // the same
      {"abcdefghijklmnoXY", 0, "0000o", 15},  // new ink counts for the word before it
      {"abcdefghijklmnoXY", 1, "000oo", 15},  // 11 + 1 reaches 12
      {"abcdefgXhijklmno", 0, "00o11", 7},
      {"abcdefgXhijklmno", 1, "0ooo1", 7},  // neighbours do not open their neighbours
      {"abcdefgXhijklmno", 4, "ooooo", 7},
      {"abcdefgijklmno", 0, "00o-1-1", 7},  // ink has gone
      {"Xabcdefghijklmno", 0, "o1111", 0},
      {"defabcghijklmno", 0, "3-3000", 0},  // words have changed places
  };
  for (const auto& [strokes, margin, words, unchanged] : cases) {
    EXPECT_EQ(wordsAfter(strokes, margin), words) << strokes << ", margin " << margin;
    EXPECT_EQ(current.unchangedPositions, unchanged) << strokes;
  }
  EXPECT_EQ(wordsAfter("abcdefghijklmno", 1, false), "ooooo");
  EXPECT_EQ(wordsAfter("abcdefghijklmnoXY", 0, true, 4), "00ooo");  // the last word's search reached back to 8
}

TEST_F(ChangeAnalysisTest, countsNewInkForTheLastWordWithANodeOfItsOwn) {
  fill(previous, "abc");
  WordSpan words[] = {{}, {0, 0}, {1, 1}, {1, 2}};
  for (const auto& [position, word] : {std::pair{0, 1}, {1, 2}, {1, 3}, {2, 3}}) {
    previous.recordCommittedLabel(position, 0, word, false, A);
  }
  fill(current, "abXc");
  const std::span<const i32> reach;
  ASSERT_TRUE(matchWorkspaces(ctx, current, previous) && markChangedWords(ctx, current, previous, words, &reach, 0));
  EXPECT_TRUE(!words[1].kept && words[2].kept && words[3].kept);
}

TEST_F(ChangeAnalysisTest, keepsAWordOnlyWhenItsNodesTellWhereItLies) {
  using Positions = std::vector<std::string>;
  const Positions ten = {"x", std::string(10, 'a')}, eleven = {"x", std::string(11, 'a')};
  const std::tuple<Positions, Positions, bool> cases[] = {
      {ten, ten, true},
      {eleven, eleven, false},
      {{"a", "ba"}, {"a", "ba"}, true},
      {{"a", "b"}, {"a", "ba"}, false},     // b has got company
      {{"a", "ab"}, {"a", "ab"}, false},    // the second position begins with a node that was there at the first
      {{"aa", "bb"}, {"aa", "bb"}, false},  // no node has one place only
      {{"x", "a", "p", "q"}, {"p", "q", "x", "a"}, true},
      {{"x", "aa", "p", "q"}, {"p", "q", "x", "aa"}, false},  // a counts as at the word's old end, which is before x
  };
  for (const auto& [before, now, kept] : cases) {
    fillPositions(previous, before);
    fillPositions(current, now);
    WordSpan words[] = {{}, {0, 1}};
    const std::span<const i32> reach;
    ASSERT_TRUE(matchWorkspaces(ctx, current, previous) && markChangedWords(ctx, current, previous, words, &reach, 0));
    EXPECT_EQ(words[1].kept, kept) << testing::PrintToString(now);
  }
}

TEST_F(ChangeAnalysisTest, readsANodeAgainWhoseSizeHasChanged) {
  fill(previous, "abcd");
  fill(current, "abcd");
  previous.nodes[0].box.width = 95.1f;  // 5 % of the new size, not of the old one
  previous.nodes[1].box.width = 105.1f;
  previous.nodes[2].box.height = 94.9f;
  current.hypotheses[3].node = previous.hypotheses[3].node = NoNode;
  current.nodes[3] = previous.nodes[3] = {};
  ASSERT_TRUE(matchWorkspaces(ctx, current, previous));
  EXPECT_EQ(current.unchangedPositions, 1);
  EXPECT_EQ(current.lookupCandidates(0, 0), &previous.candidates[0]);
  for (const i32 position : {1, 2, 3, 4, -1}) EXPECT_EQ(current.lookupCandidates(position, 0), nullptr) << position;
}

TEST_F(ChangeAnalysisTest, letsNeighboursWithTheSameInkOfferTheSameLabel) {
  fill(previous, "aab");
  previous.recordCommittedLabel(0, 0, 1, true, LabelNone);
  previous.recordCommittedLabel(1, 0, 1, false, B);
  fill(current, "aab");
  ASSERT_TRUE(matchWorkspaces(ctx, current, previous));
  EXPECT_EQ(offered(0), ".b.");

  fill(current, "xbb");  // one old node for two new ones: the second is paired in place, the first follows it
  ASSERT_TRUE(matchWorkspaces(ctx, current, previous));
  EXPECT_EQ(current.lookupCandidates(1, 0), &previous.candidates[2]);
}

TEST_F(ChangeAnalysisTest, offersWhatTheWordsOverANodeHaveRead) {
  fill(previous, "abc");
  previous.recordCommittedLabel(0, 0, 1, true, LabelNone);
  EXPECT_EQ(offered(0), "...");
  previous.recordCommittedLabel(0, 0, 2, false, A);
  previous.recordCommittedLabel(0, 0, 2, true, LabelNone);
  previous.recordCommittedLabel(0, 0, 3, false, B);
  previous.recordCommittedLabel(0, 0, 4, false, B);
  EXPECT_EQ(offered(0), "ab.");
  EXPECT_EQ(std::to_array(previous.candidates[0].wordRefs), (std::array{1, 2, 4}));
  previous.recordCommittedLabel(1, 0, 5, false, Soft);
  EXPECT_EQ(offered(1), "..-");
  previous.recordCommittedLabel(2, 0, 5, false, Gap);
  EXPECT_TRUE(previous.candidates[1].extraClosed && !previous.candidates[2].extraClosed);
  previous.clearExclusions();
  EXPECT_EQ(offered(2), "ab-");
}

}  // namespace
}  // namespace tavorine
