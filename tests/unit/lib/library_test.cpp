// Tests the smaller library functions.
#include <cstring>
#include <ctime>

#include <gtest/gtest.h>

#include "common/containers/list_sort.h"
#include "common/text/net_address.h"
#include "common/time/timing.h"
#include "lib/calendar.h"
#include "lib/containers/membuff.h"
#include "lib/containers/rbtree.h"
#include "lib/error_codes.h"
#include "lib/random.h"
#include "lib/text/text.h"
#include "lib/text/uuid.h"
#include "platform.h"
#include "shell/getopt.h"
#include "watchdog_counter.h"

namespace tarn {
namespace {

TEST(Timing, DelaysServeTheWatchdog) {
  WatchdogCounter watchdog;
  u64 start = clock_us;
  udelay(25'000'000);
  EXPECT_EQ(watchdog.calls, 3);
  EXPECT_GE(clock_us - start, 25'000'000u);
  // Even a delay of zero has to serve the watchdog, which takes the count from 3 to 4.
  udelay(0);
  EXPECT_EQ(watchdog.calls, 4);
}

TEST(Timing, MicrosecondsDoNotWrapWithinYears) {
  u64 now = clock_us;
  // 2^56 microseconds are about 2280 years. The clock is shared with the other tests, so its old
  // value is put back at the end.
  clock_us = 1ull << 56;
  u64 before = timer_get_us();
  EXPECT_GE(before, 1ull << 56);
  clock_us = now;
}

// Parses the arguments and writes down each result: the option's letter, then "=" and its argument
// if it has one, and at the end the index of the first argument that wasn't parsed. The "cmd" put
// in front takes index 0, as a command's name does, so "1" means that nothing was parsed.
std::string options(std::vector<const char *> arguments, const char *declared) {
  arguments.insert(arguments.begin(), "cmd");
  getopt_state state;
  getopt_init_state(&state);
  std::string seen;
  int count = int(arguments.size());
  for (int option; (option = __getopt(&state, count, const_cast<char **>(arguments.data()), declared, true)) >= 0;) {
    seen += char(option);
    // For '?' (unknown option) and ':' (missing argument), state.opt holds the letter at fault.
    if (option == '?' || option == ':') seen += char(state.opt);
    else if (state.arg) seen += std::string("=") + state.arg;
    seen += ' ';
  }
  return seen + std::to_string(state.index);
}

TEST(Getopt, ArgumentsAndErrors) {
  // 'b' ends its word, so it takes the next one, "x". Parsing stops at "y", which has index 3.
  EXPECT_EQ(options({"-ab", "x", "y"}, "ab:"), "a b=x 3");
  EXPECT_EQ(options({"-ab", "x"}, "a"), "a ?b 2");
  // The "--" is consumed and ends the options, so index 4 is the second "-a", which isn't parsed.
  EXPECT_EQ(options({"-bx", "-a", "--", "-a"}, "ab:"), "b=x a 4");
  // A word that looks like an option isn't taken as the missing argument; it's parsed as an option
  // afterwards.
  EXPECT_EQ(options({"-b", "-a"}, "ab:"), ":b a 3");
  // Two colons make the argument optional, so its absence is no error.
  EXPECT_EQ(options({"-b", "-a"}, "ab::"), "b a 3");
  EXPECT_EQ(options({"-b", "1", "x", "-a"}, "ab::"), "b=1 3");
  // The colon belongs to the syntax of the declaration and must not be found there as an option's
  // letter.
  EXPECT_EQ(options({"-:"}, "a:"), "?: 2");
  EXPECT_EQ(options({}, "a"), "1");
}

TEST(Uuid, TextAndBytes) {
  const char *text = "c12a7328-f81f-11d2-ba4b-00a0c93ec93b";
  u8 binary[16];
  char back[37];
  for (int format : {0, 1}) {
    EXPECT_EQ(uuid_str_to_bin(text, binary, format), 0);
    // Format 1 stores the first field with its lowest byte first, so c12a7328 begins with 0x28
    // instead of 0xc1.
    EXPECT_EQ(binary[0], format ? 0x28 : 0xc1);
    uuid_bin_to_str(binary, back, format);
    EXPECT_STREQ(back, text);
  }
  // Bit 0 of the format selects the byte order and bit 1 capital letters. `binary` still has the
  // order of format 1 from the last round, so 3 is the format that fits.
  uuid_bin_to_str(binary, back, 3);
  EXPECT_STREQ(back, "C12A7328-F81F-11D2-BA4B-00A0C93EC93B");
  EXPECT_STREQ(uuid_guid_get_str(binary), "system");
  u8 named[16];
  // A name gives the bytes in the order of format 1 even though format 0 is passed.
  EXPECT_EQ(uuid_str_to_bin("System Partition", named, 0), 0);
  EXPECT_EQ(memcmp(named, binary, 16), 0);
  // In turn: nothing, one digit too few, a digit in place of a dash, one digit too many, and a
  // letter that isn't hexadecimal.
  for (const char *bad : {"", "c12a7328-f81f-11d2-ba4b-00a0c93ec93", "c12a73280f81f-11d2-ba4b-00a0c93ec93b",
                          "c12a7328-f81f-11d2-ba4b-00a0c93ec93b0", "g12a7328-f81f-11d2-ba4b-00a0c93ec93b"}) {
    EXPECT_EQ(uuid_str_to_bin(bad, named, 0), -EINVAL) << bad;
  }
  EXPECT_FALSE(uuid_str_valid(nullptr));
}

TEST(Calendar, AsTheCLibraryCounts) {
  // The steps of about three years reach beyond the year 2600, and so beyond 32 bits of seconds.
  // As a step isn't a whole number of days, the time of day varies as well.
  for (s64 seconds = 0; seconds < 20'000'000'000; seconds += 98'765'431) {
    time_t input = seconds;
    struct tm theirs;
    gmtime_r(&input, &theirs);
    rtc_time ours;
    rtc_to_tm(u64(seconds), &ours);
    // The C library counts years from 1900, and months and days of the year from 0. rtc_time holds
    // the full year and counts both from 1.
    ASSERT_EQ(ours.tm_year, theirs.tm_year + 1900);
    ASSERT_EQ(ours.tm_yday, theirs.tm_yday + 1);
    ASSERT_EQ(ours.tm_mon, theirs.tm_mon + 1);
    ASSERT_EQ(ours.tm_mday, theirs.tm_mday);
    ASSERT_EQ(ours.tm_hour * 3600 + ours.tm_min * 60 + ours.tm_sec,
              theirs.tm_hour * 3600 + theirs.tm_min * 60 + theirs.tm_sec);
    ASSERT_EQ(ours.tm_wday, theirs.tm_wday);
    // A wrong value makes sure that rtc_calc_weekday really sets the field.
    ours.tm_wday = -1;
    ASSERT_EQ(rtc_calc_weekday(&ours), 0);
    ASSERT_EQ(ours.tm_wday, theirs.tm_wday);
    ASSERT_EQ(rtc_mktime(&ours), seconds);
  }
  rtc_time early{.tm_mday = 31, .tm_mon = 12, .tm_year = 1752};
  EXPECT_EQ(rtc_calc_weekday(&early), -1);
  // Unlike tm_mon, the month counts from 0 here, so 1 is February. 2000 is a leap year because 400
  // divides it, while 2100 is divisible only by 100.
  EXPECT_EQ(rtc_month_days(1, 2000), 29);
  EXPECT_EQ(rtc_month_days(1, 2100), 28);

  // Damaged file systems may contain any date. This is the last day of a leap year above 2^32.
  rtc_time far;
  rtc_to_tm(0x1e1854a44856c80, &far);
  EXPECT_EQ(far.tm_mon * 100 + far.tm_mday, 1231);
}

TEST(Membuff, LinesAcrossTheEnd) {
  char storage[8], line[8], *data;
  membuff ring;
  membuff_init(&ring, storage, sizeof storage);
  // Returns how many bytes found no room. membuff_putraw offers one contiguous piece at a time, so
  // text that crosses the end of the storage takes two rounds.
  auto write = [&](std::string text) {
    while (!text.empty()) {
      int room = membuff_putraw(&ring, int(text.size()), true, &data);
      if (!room) break;
      memcpy(data, text.data(), size_t(room));
      text.erase(0, size_t(room));
    }
    return text.size();
  };
  // Seven of the nine bytes fit, so "gh" is left over.
  EXPECT_EQ(write("ab\ncdefgh"), 2u) << "one byte stays free";
  EXPECT_EQ(membuff_readline(&ring, line, sizeof line, 0), 3);
  EXPECT_STREQ(line, "ab");
  EXPECT_EQ(membuff_readline(&ring, line, sizeof line, 0), 0) << "the line isn't complete yet";
  EXPECT_STREQ(line, "");
  // Reading "ab" and its newline freed three bytes. The 'g' goes into the last byte of the storage
  // and the newline into the first.
  EXPECT_EQ(write("g\n"), 0u);
  // A line that is refused must stay in the ring, because the next call reads it with a larger
  // buffer.
  EXPECT_EQ(membuff_readline(&ring, line, 6, 0), 0) << "longer than the buffer";
  EXPECT_EQ(membuff_readline(&ring, line, sizeof line, 0), 6);
  EXPECT_STREQ(line, "cdefg");
  // Equal positions mean an empty ring. A full one would look the same, which is why one byte
  // stays free.
  EXPECT_EQ(ring.head, ring.tail);
}

TEST(Addresses, FromText) {
  // Text after the last number is ignored, and the bytes lie in network order.
  in_addr ip = string_to_ip("10.0.0.1x");
  EXPECT_EQ(memcmp(&ip, "\x0a\0\0\1", 4), 0);
  for (const char *bad : {"192.168.1.256", "1.2.3", "", "1,2,3,4"}) EXPECT_EQ(string_to_ip(bad).s_addr, 0u) << bad;
  u8 mac[6];
  // Either separator and either case is accepted. Bytes that the text doesn't give become 0, as
  // the next address shows.
  string_to_enetaddr("00:11:22:AA:bb-cc", mac);
  EXPECT_EQ(memcmp(mac, "\x00\x11\x22\xaa\xbb\xcc", 6), 0);
  string_to_enetaddr("1:2", mac);
  EXPECT_EQ(memcmp(mac, "\1\2\0\0\0\0", 6), 0);
}

// Can be linked into a list or a tree. The links lie within the record, so a vector of records
// must not be resized while they are linked.
struct Record {
  int key, order;
  list_head link;
  rb_node node;
};

TEST(ListSort, IsStable) {
  std::vector<Record> records(1000);
  list_head head;
  INIT_LIST_HEAD(&head);
  for (int i = 0; i < int(records.size()); ++i) {
    // With 50 keys for 1000 records many keys are equal, and `order` then shows whether the sort
    // kept their sequence.
    records[size_t(i)].key = int(rand() % 50);
    records[size_t(i)].order = i;
    list_add_tail(&records[size_t(i)].link, &head);
  }
  list_sort(nullptr, &head, [](void *, const list_head *a, const list_head *b) {
    // The difference can't overflow, as the keys lie between 0 and 49.
    return container_of<&Record::link>(a)->key - container_of<&Record::link>(b)->key;
  });
  int count = 0;
  Record *last = nullptr;
  for (Record &record : list_range<&Record::link>(&head)) {
    ++count;
    if (last) {
      ASSERT_TRUE(last->key < record.key || (last->key == record.key && last->order < record.order));
      // The backward links must be right after sorting as well, including the one of the head,
      // which is checked last.
      ASSERT_EQ(record.link.prev, &last->link);
    }
    last = &record;
  }
  EXPECT_EQ(count, 1000);
  EXPECT_EQ(head.prev, &last->link);
}

// Returns the number of black nodes on every path down, or -1 if the tree breaks a rule.
int black_height(const rb_node *node, const rb_node *parent) {
  if (!node) return 0;
  // The lowest bit of parent_colour is the colour, with 1 for black.
  bool black = node->parent_colour & 1;
  bool red_child = (node->rb_left && !(node->rb_left->parent_colour & 1)) ||
                   (node->rb_right && !(node->rb_right->parent_colour & 1));
  int left = black_height(node->rb_left, node), right = black_height(node->rb_right, node);
  // The height on the right needs no check of its own for -1: it either differs from the left one
  // or equals it, and a negative left one is caught. So an error deep in the tree reaches the
  // root.
  if (rb_parent(node) != parent || (!black && red_child) || left != right || left < 0) return -1;
  return left + black;
}

TEST(RbTree, StaysBalancedAndSorted) {
  std::vector<Record> records(300);
  rb_root root{};
  srand(1);
  for (Record &record : records) {
    record.key = int(rand() & 0xffff);
    // `link` is the pointer that will take the new node, and `parent` the node which contains it.
    // Equal keys go to the right, so duplicates are allowed.
    rb_node **link = &root.node, *parent = nullptr;
    while (*link) {
      parent = *link;
      link = record.key < container_of<&Record::node>(parent)->key ? &parent->rb_left : &parent->rb_right;
    }
    rb_link_node(&record.node, parent, link);
    rb_insert_color(&record.node, &root);
    ASSERT_GE(black_height(root.node, nullptr), 0);
  }
  size_t left = records.size();
  // The records go in the order of their insertion, which is random with regard to the keys, so
  // nodes are removed from all over the tree. The tree is walked before each removal and its rules
  // are checked after it.
  for (Record &record : records) {
    size_t count = 0, postorder = 0;
    int last = -1;
    for (rb_node *node = rb_first(&root); node; node = rb_next(node), ++count) {
      int key = container_of<&Record::node>(node)->key;
      ASSERT_LE(last, key);
      last = key;
    }
    for (rb_node *node = rb_first_postorder(&root); node; node = rb_next_postorder(node)) ++postorder;
    ASSERT_EQ(count, left);
    ASSERT_EQ(postorder, left);
    ASSERT_EQ(container_of<&Record::node>(rb_last(&root))->key, last);
    rb_erase(&record.node, &root);
    --left;
    ASSERT_GE(black_height(root.node, nullptr), 0);
  }
  EXPECT_TRUE(RB_EMPTY_ROOT(&root));
}

TEST(Text, BoundedCopies) {
  char buffer[6];
  // The result is the length of the source, not of the copy, so a result of at least the buffer's
  // size shows that text was cut off. strlcat likewise returns the full length, 2 + 4 = 6.
  EXPECT_EQ(strlcpy(buffer, "abcdefgh", sizeof buffer), 8u);
  EXPECT_STREQ(buffer, "abcde");
  strlcpy(buffer, "ab", sizeof buffer);
  EXPECT_EQ(strlcat(buffer, "cdef", sizeof buffer), 6u);
  EXPECT_STREQ(buffer, "abcde");
  // strim cuts the blanks at the end in place, so it needs a writable array rather than a literal.
  char blanks[] = "  a b \n";
  EXPECT_STREQ(strim(blanks), "a b");
}

}  // namespace
}  // namespace tarn
