/*
 * Compiles expressions with slre and compares what they match with std::regex, or with fixed
 * results where slre has its own limits and syntax. All tests go through find(), which turns a
 * match, its groups or an error of the compiler into one string, so that one comparison covers
 * everything. The last test uses long texts on which the running time would explode if all ways to
 * match were tried in turn.
 */
#include "lib/slre.h"

#include <cstring>

#include <gtest/gtest.h>
// The templates of <regex> cause false warnings.
#pragma GCC diagnostic ignored "-Wmaybe-uninitialized"
#include <regex>

namespace tarn {
namespace {

// Returns the whole match and the groups, separated by '|', or "no match", or the error in the expression.
std::string find(const std::string &expression, const std::string &text) {
  slre compiled;
  if (!slre_compile(&compiled, expression.c_str())) return compiled.err_str;
  // Entry 0 is the whole match and the groups follow, hence one more than num_caps.
  std::vector<cap> captures(size_t(compiled.num_caps) + 1);
  int found = slre_match(&compiled, text.data(), int(text.size()), captures.data());
  // Leaving out the captures must not change whether the text matches.
  EXPECT_EQ(slre_match(&compiled, text.data(), int(text.size()), nullptr), found);
  if (!found) return "no match";
  std::string result;
  for (size_t i = 0; i < captures.size(); ++i) {
    if (i) result += '|';
    // A group that took no part in the match has a null pointer and is shown as empty, just as
    // match.str() shows it.
    result.append(captures[i].ptr ? captures[i].ptr : "", size_t(captures[i].len));
  }
  return result;
}

// Where both support the same syntax, the results must equal those of the standard library.
TEST(Slre, MatchesLikeTheStandardLibrary) {
  const char *expressions[] = {"ab*",
                               "a|b|cd",
                               "^a",
                               "b$",
                               "^$",
                               "(a|ab)(c|bcd)(d*)",
                               "a.c",
                               "[abc]+d",
                               "[^abc]+",
                               "a+?b",
                               "(a*)(b*)",
                               "(a+|b)*c",
                               "x(y)?z",
                               "(ab)+",
                               "a*?b",
                               "(.*)c(.*)",
                               "\\.b",
                               "\\d+",
                               "^(eth|mmc)\\d*addr$",
                               "a?b?c?d",
                               "((a)|(b))+",
                               "abcd*",
                               "\\s+\\S"};
  const char *texts[] = {"a",      "b",   "ab",  "abb",       "cd",      "abcd", "xabcdx", "aabbcc", "xyz", "xz",
                         "ababab", "a.b", "12a", "eth12addr", "mmcaddr", "aaac", "abcddd", "a  b",   "zzz"};
  for (const char *expression : expressions) {
    std::regex theirs{expression};
    for (const char *text : texts) {
      std::cmatch match;
      std::string expected = "no match";
      // regex_search accepts a match anywhere in the text, as slre_match does, so both need "^" to
      // bind the match to the start.
      if (std::regex_search(text, match, theirs)) {
        expected = match.str(0);
        for (size_t i = 1; i < match.size(); ++i) expected += "|" + match.str(i);
      }
      // slre keeps the last value of groups inside a repetition, while ECMAScript clears them in every round.
      if (strcmp(expression, "((a)|(b))+") == 0) {
        // Two characters cover only the beginning of the match, such as "a|" for the text "a", and
        // leave the groups out.
        EXPECT_EQ(find(expression, text).substr(0, 2), expected.substr(0, 2));
        continue;
      }
      EXPECT_EQ(find(expression, text), expected) << expression << " on " << text;
    }
  }
}

TEST(Slre, Limits) {
  EXPECT_EQ(find("(a", "a"), "No closing bracket");
  EXPECT_EQ(find("a)", "a"), "Unbalanced brackets");
  EXPECT_EQ(find("[ab", "a"), "No closing ']' bracket");
  // Literal characters and instructions have separate limits. 256 letters still fit and 257 don't,
  // while 300 dots store no letters and overflow the code instead.
  EXPECT_EQ(find(std::string(257, 'a'), "a"), "RE is too long (data overflow)");
  EXPECT_EQ(find(std::string(256, 'a'), std::string(300, 'a')), std::string(256, 'a'));
  EXPECT_EQ(find(std::string(300, '.'), "a"), "RE is too long (code overflow)");
  // The overflow is reported rather than the missing closing bracket, so the compiler gives up
  // before it reaches the end.
  EXPECT_EQ(find(std::string(100000, '('), "a"), "RE is too long (code overflow)");
  EXPECT_EQ(find("a", ""), "no match");
  // A backslash at the end of the expression stands for itself.
  EXPECT_EQ(find("\\", "\\"), "\\");
  // Escapes work within a set, where "\\]" is a member and doesn't close it.
  EXPECT_EQ(find("[\\n\\]]+", "a]\n]"), "]\n]");
  // "\\0" in the expression matches a zero byte. The text is passed with its length, so such a
  // byte doesn't end it.
  EXPECT_EQ(find("a\\0b", std::string("a\0b", 3)), std::string("a\0b", 3));
}

// Backtracking engines would need exponential time for the first two expressions.
TEST(Slre, TimeIsBounded) {
  std::string text(8000, 'a');
  // Nested repetitions can divide the 8000 letters in a huge number of ways, and since the 'b' is
  // missing, none of them succeeds.
  EXPECT_EQ(find("(a*)*b", text), "no match");
  EXPECT_EQ(find("(a|aa)+$", text + "b"), "no match");
  // The whole match and the group have 8000 letters each, and the '|' between them makes 16001.
  EXPECT_EQ(find("(a*)+", text).size(), 16001u);
  // Repeating an empty group makes no progress, and the loop must end all the same.
  EXPECT_EQ(find("()*a", "a"), "a|");
}

}  // namespace
}  // namespace tarn
