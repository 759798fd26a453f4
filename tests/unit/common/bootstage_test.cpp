// Tests the recorded time stamps, and the stash: a copy for a later boot stage, which reads it from untrusted memory.
#include "common/time/bootstage.h"

#include <cstring>
#include <vector>

#include <gtest/gtest.h>

#include "arch/global_data.h"
#include "common/heap/heap.h"
#include "lib/error_codes.h"
#include "platform.h"

namespace tarn {
namespace {

class Bootstage : public testing::Test {
 protected:
  void SetUp() override {
    clock_us = 1000;
    console_output.clear();
    start_table();
  }
  void TearDown() override {
    free(gd->bootstage);
    gd->bootstage = nullptr;
  }
  void start_table() {
    free(gd->bootstage);
    ASSERT_EQ(bootstage_init(true), 0);
  }
  std::string report() {
    console_output.clear();
    bootstage_report();
    return console_output;
  }
  // The area has exactly the requested size, so that the sanitizer detects accesses beyond its end.
  static std::vector<char> stash(int size) {
    std::vector<char> area(size);
    EXPECT_EQ(bootstage_stash(area.data(), size), 0);
    return area;
  }
};

TEST_F(Bootstage, RepeatedMarksAreIgnoredAndTotalsListedSeparately) {
  bootstage_add_record(BOOTSTAGE_ID_MAIN_LOOP, "main_loop", 0, 2000000);
  bootstage_add_record(BOOTSTAGE_ID_MAIN_LOOP, "again", 0, 3000000);
  bootstage_start(BOOTSTAGE_ID_ACCUM_DM_F, "dm_f");
  clock_us += 500;
  bootstage_accum(BOOTSTAGE_ID_ACCUM_DM_F);
  std::string text = report();
  EXPECT_EQ(text.find("again"), std::string::npos);
  EXPECT_LT(text.find("main_loop"), text.find("Accumulated time:"));
  EXPECT_GT(text.find("dm_f"), text.find("Accumulated time:"));
}

TEST_F(Bootstage, AFullTableRejectsNewRecords) {
  for (int id = 1; id < 60; id++) bootstage_add_record(id, "x", 0, id);
  size_t told = console_output.find("space exhasuted");
  EXPECT_NE(told, std::string::npos);
  EXPECT_EQ(console_output.find("space exhasuted", told + 1), std::string::npos) << "must be printed only once";
  EXPECT_NE(report().find("(30 records)"), std::string::npos);
  EXPECT_NE(bootstage_start(BOOTSTAGE_ID_ACCUM_DM_F, "dm_f"), 0u);
  EXPECT_EQ(bootstage_accum(BOOTSTAGE_ID_ACCUM_DM_F), 0u);
}

TEST_F(Bootstage, AStashIsReadBackByALaterStage) {
  bootstage_mark_name(BOOTSTAGE_ID_START_QTARN_F, "board_init_f");
  bootstage_accum(BOOTSTAGE_ID_ACCUM_OF_LIVE);  // without a name
  constexpr int kSize = 20 + 3 * 32 + 6 + 13 + 7;
  std::vector<char> area = stash(kSize);
  std::vector<char> small(kSize - 1);
  EXPECT_EQ(bootstage_stash(small.data(), kSize - 1), -ENOSPC);

  start_table();
  EXPECT_EQ(bootstage_unstash(area.data(), kSize), 0);
  std::string text = report();
  EXPECT_NE(text.find("(4 records)"), std::string::npos);
  EXPECT_NE(text.find("board_init_f"), std::string::npos);
  EXPECT_NE(text.find("id=199"), std::string::npos);
}

TEST_F(Bootstage, InvalidStashesAreRejected) {
  constexpr int kSize = 20 + 32 + 6;
  struct {
    int offset;
    u32 value;
    int size, expected;
  } cases[] = {
      {12, 0, kSize, -ENOENT},          // magic
      {0, 1, kSize, -EINVAL},           // version
      {8, kSize + 1, kSize, -ENOSPC},   // ends beyond the limit
      {8, 0xffffffff, kSize, -ENOSPC},  // negative as a signed number
      {8, 51, kSize, -ENOSPC},          // too small for header and record
      {8, 52, kSize, -ENOSPC},          // no space for the name
      {8, kSize - 1, kSize, -ENOSPC},   // the name isn't terminated
      {4, 2, kSize, -ENOSPC},           // more records than fit in the data
      {4, 0xffffffff, kSize, -ENOSPC},  // their size would wrap around
      {4, 0xffffffff, -1, -ENOSPC},     // the same without a limit
      {4, 1, 19, -1},                   // no space for the header
  };
  for (auto &c : cases) {
    start_table();
    std::vector<char> area = stash(kSize);
    memcpy(area.data() + c.offset, &c.value, sizeof(c.value));
    EXPECT_EQ(bootstage_unstash(area.data(), c.size), c.expected) << "offset " << c.offset << " value " << c.value;
    EXPECT_NE(report().find("(1 records)"), std::string::npos);
  }
}

TEST_F(Bootstage, RelocationCopiesTheNames) {
  char name[] = "gone";
  bootstage_mark_name(5, name);
  int size = bootstage_get_size();
  auto copy = static_cast<bootstage_data *>(malloc(size));
  memcpy(static_cast<void *>(copy), gd->bootstage, size - strlen("reset") - strlen(name) - 2);
  free(gd->bootstage);
  gd->bootstage = copy;
  bootstage_relocate();
  strcpy(name, "xxxx");
  EXPECT_NE(report().find("gone"), std::string::npos);
}

}  // namespace
}  // namespace tarn
