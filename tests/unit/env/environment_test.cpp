/*
 * Checks the table of variables, its text and binary formats, the rules for types and access, and
 * the choice between two stored copies. Tests on the Environment fixture share the global table
 * env_htab, which is emptied before and destroyed after each of them; those of EnvironmentTable
 * make tables of their own. Messages are compared through console_output. EarlyEnvironment covers
 * lookups made before the table is ready.
 */
#include "storage/environment/environment.h"

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <map>
#include <random>

#include <gtest/gtest.h>

#include "arch/global_data.h"
#include "env/env.h"
#include "env/env_attributes.h"
#include "host_tools.h"
#include "lib/error_codes.h"
#include "platform.h"

namespace tarn {
namespace {

using Variables = std::map<std::string, std::string>;

class Environment : public testing::Test {
 protected:
  void SetUp() override {
    hdestroy_r(&env_htab);
    ASSERT_TRUE(import("", '\0'));
    gd->flags |= GD_FLG_ENV_READY;
    console_output.clear();
  }
  void TearDown() override {
    hdestroy_r(&env_htab);
    // The flags are global too: EarlyEnvironment relies on GD_FLG_ENV_READY being clear and does
    // not clear it itself.
    gd->flags &= ~(GD_FLG_ENV_READY | GD_FLG_ENV_DEFAULT);
  }
  // With flag 0 the data replaces the whole table, with HF_NOCLEAR it is merged in. If names are
  // given, variables outside the list stay as they are.
  static bool import(const std::string &data, char separator, int flag = 0, std::vector<const char *> names = {}) {
    return himport_r(&env_htab, data.data(), data.size(), separator, flag, 0, names.size(),
                     const_cast<char *const *>(names.data()));
  }
  static std::string exported(char separator, size_t size = 0) {
    // Null makes hexport_r() allocate the text, which is freed below. A failed export has a
    // negative length and yields an empty string.
    char *text = nullptr;
    ssize_t length = hexport_r(&env_htab, separator, 0, &text, size, 0, nullptr);
    std::string result(text ? text : "", std::max<ssize_t>(length, 0));
    free(text);
    return result;
  }
  static std::string value(const char *name) {
    const char *found = env_get(name);
    return found ? found : "(unset)";
  }
  static int set(const char *name, const char *text, int flag = 0) {
    env_entry *entry;
    env_entry item{.key = const_cast<char *>(name), .data = const_cast<char *>(text)};
    return hsearch_r(item, ENV_ENTER, &entry, &env_htab, flag) ? 0 : env_errno;
  }
};

TEST(EnvironmentTable, SizesArePrime) {
  // 9 and 25 are squares of primes, which a search for divisors that stops too early would take
  // for primes. From 25 the way leads past 27 = 3 * 9 to 29.
  for (auto [wanted, size] : {std::pair{512, 521u}, {3, 5u}, {9, 11u}, {25, 29u}, {64, 67u}}) {
    hsearch_data table{};
    ASSERT_TRUE(hcreate_r(wanted, &table));
    EXPECT_EQ(table.size, size);
    hdestroy_r(&table);
  }
}

// The table is small enough to fill up, so that long searches, reused slots and a full table occur.
TEST(EnvironmentTable, AgreesWithAMap) {
  hsearch_data table{};
  ASSERT_TRUE(hcreate_r(30, &table));
  Variables model;
  std::mt19937 random{1};
  for (int i = 0; i < 20000; ++i) {
    std::string name = "n" + std::to_string(random() % 50), text = std::to_string(i);
    env_entry *entry;
    if (random() % 2) {
      // Replacing the value of a known name takes no new slot, so it has to work even when the
      // table is full.
      bool fits = model.contains(name) || model.size() < table.size;
      ASSERT_EQ(hsearch_r({.key = name.data(), .data = text.data()}, ENV_ENTER, &entry, &table, 0) != 0, fits);
      if (fits) model[name] = text;
    } else {
      ASSERT_EQ(hdelete_r(name.data(), &table, 0) == 0, model.erase(name) == 1);
    }
    ASSERT_EQ(table.filled, model.size());
    std::string wanted = "n" + std::to_string(random() % 50);
    bool found = hsearch_r({.key = wanted.data()}, ENV_FIND, &entry, &table, 0);
    ASSERT_EQ(found, model.contains(wanted));
    if (found) {
      ASSERT_EQ(entry->data, model[wanted]);
    }
  }
  hdestroy_r(&table);
}

TEST_F(Environment, ExchangesFilesWithOtherPrograms) {
  namespace fs = std::filesystem;
  fs::path folder = fs::path{testing::TempDir()} / ("environment" + std::to_string(getpid()));
  fs::create_directories(folder);
  auto python = [&](const char *action) {
    std::string script = source_folder + "/tests/unit/env/environment_files.py";
    return std::system(("python3 " + script + " " + action + " " + folder.string()).c_str());
  };
  auto read = [&](const char *name) {
    std::ifstream file{folder / name, std::ios::binary};
    return std::string{std::istreambuf_iterator<char>{file}, {}};
  };
  auto write = [&](const char *name, const std::string &data) {
    std::ofstream{folder / name, std::ios::binary} << data;
  };

  ASSERT_EQ(python("make"), 0);
  ASSERT_TRUE(import(read("environment.txt"), '\n'));
  EXPECT_EQ(value("nested"), "a=1\nb=2");
  EXPECT_EQ(value("backslash"), "\\");
  // Each format is written from what was read in the other: this comes from the text file, and the
  // text below from the binary one.
  std::string binary = exported('\0');
  ASSERT_TRUE(import(read("environment.bin"), '\0'));
  std::string text = exported('\n');
  ASSERT_EQ(env_import(read("environment.block").data(), 1, 0), 0);
  environment_s block;
  ASSERT_EQ(env_export(&block), 0);
  // The checksum does not cover this field, so it can change after env_export().
  block.flags = 1;

  write("environment.txt", text);
  write("environment.bin", binary);
  write("environment.block", {reinterpret_cast<char *>(&block), sizeof block});
  EXPECT_EQ(python("check"), 0);
  fs::remove_all(folder);
}

TEST_F(Environment, ImportsText) {
  ASSERT_TRUE(import("kept=1\nalone=1\nempty=1\n", '\n'));
  // A name without "=" and one with an empty value both delete the variable. Blanks before a name
  // are dropped, and a backslash before a line break makes the break part of the value; the export
  // adds the backslash again.
  ASSERT_TRUE(import("# comment=1\n \tindented=a b\nalone\nempty=\n\ncontinued=x\\\ny\n", '\n', HF_NOCLEAR));
  EXPECT_STREQ(exported('\n').c_str(), "continued=x\\\ny\nindented=a b\nkept=1\n");

  // The entry without a name ends the import with an error, but what came before it has already
  // been stored.
  EXPECT_FALSE(import("before=1\n=nameless\nafter=1\n", '\n', HF_NOCLEAR));
  EXPECT_EQ(value("before"), "1");
  EXPECT_EQ(value("after"), "(unset)");
}

TEST_F(Environment, ImportsASelection) {
  ASSERT_TRUE(import("a=1\nb=1\nc=1\n", '\n'));
  ASSERT_TRUE(import("a=2\nb=2\na=3\n", '\n', 0, {"a", "c", "d"}));
  EXPECT_EQ(value("a"), "3") << "the later of two entries counts";
  EXPECT_EQ(value("b"), "1");
  EXPECT_EQ(value("c"), "(unset)") << "selected, but not in the data";
  EXPECT_EQ(console_output,
            "WARNING: 'c' not in imported env, deleting it!\n"
            "WARNING: 'd' neither in running nor in imported env!\n");
}

TEST_F(Environment, ExportsIntoAFixedBuffer) {
  set("a", "1");
  // "a=1", its separator and a final zero need 5 bytes. The rest of the 8 is filled with zeros,
  // and the length returned is that of the whole buffer.
  EXPECT_EQ(exported('\0', 8), std::string("a=1\0\0\0\0\0", 8));
  EXPECT_EQ(exported('\0', 4), "");
  EXPECT_EQ(console_output, "Env export buffer too small: 4, but need 5\n");
}

TEST_F(Environment, RefusesAnEmptyName) {
  EXPECT_EQ(set("", "x"), EINVAL) << "if it were stored, later imports would fail";
}

TEST_F(Environment, ResetsSingleVariablesToTheirDefault) {
  env_set_default(nullptr, 0);
  std::string current = value("boot_extlinux");
  set("boot_extlinux", "changed");
  const char *names[] = {"boot_extlinux"};
  (void)env_set_default_vars(1, const_cast<char *const *>(names), 0);
  EXPECT_EQ(value("boot_extlinux"), current);
  EXPECT_TRUE(current.starts_with("run scan_coprofw;")) << current;
}

TEST_F(Environment, TypesAreChecked) {
  struct {
    const char *flags, *accepted, *refused;
  } cases[] = {
      {"d", " 0 123", "-1 1a"},
      {"x", " 0x1F aB", "0x 0g"},
      {"b", "1 y N t F", " 2 yes"},
      {"i", "1.2.3.4 300.1.1.1", " 1.2.3 1.2.3.4.5 1.2.3.4x 1.2..4"},
      {"m", "00:11:22:33:44:55 0:1:2:a:B:5", " 00-11-22-33-44-55 00:11:22:33:44 0x1:1:2:3:4:5 000:1:2:3:4:5"},
  };
  auto check = [](const char *flags, const char *values, bool accepted) {
    char name[] = "name", old[] = "old";
    env_entry entry{.key = name, .data = old, .flags = env_parse_flags_to_bin(flags)};
    // getline() turns a leading blank into an empty first text. Thus the empty value is accepted
    // for d and x, but refused for b, i and m.
    std::istringstream list{values};
    for (std::string text; std::getline(list, text, ' ');)
      EXPECT_EQ(env_flags_validate(&entry, text.data(), env_op_overwrite, 0) == 0, accepted) << flags << " " << text;
  };
  for (auto &[flags, accepted, refused] : cases) {
    check(flags, accepted, true);
    check(flags, refused, false);
  }
}

TEST_F(Environment, AccessRulesHoldUnlessForced) {
  EXPECT_EQ(set("eth1addr", "00:11:22:33:44:55"), 0);
  EXPECT_EQ(set("eth1addr", "00:11:22:33:44:56"), EPERM) << "write once";
  EXPECT_EQ(hdelete_r("eth1addr", &env_htab, 0), -EPERM);
  EXPECT_EQ(set("eth1addr", "00:11:22:33:44:56", HF_FORCE), 0);
  EXPECT_EQ(set("ethaddr", "no address", HF_FORCE), EPERM) << "the type must be checked even if the change is forced";
  EXPECT_EQ(value("ethaddr"), "(unset)");

  EXPECT_EQ(set("bootcmd_pxe", env_get_default("bootcmd_pxe")), 0);
  EXPECT_EQ(set("fixed", "1"), 0);
  // d and s are types, r forbids changes, and c allows one only while the variable has its default
  // value. Hence bootcmd_pxe was first set to its default.
  EXPECT_EQ(set(".flags", "fixed:dr,bootcmd_pxe:sc"), 0);
  EXPECT_EQ(set("fixed", "2"), EPERM);
  EXPECT_EQ(set("bootcmd_pxe", "mine"), 0) << "still at its default";
  EXPECT_EQ(set("bootcmd_pxe", "other"), EPERM);
}

TEST_F(Environment, TheNewerOfTwoCopiesIsRead) {
  environment_s first, second;
  set("copy", "first");
  ASSERT_EQ(env_export(&first), 0);
  set("copy", "second");
  ASSERT_EQ(env_export(&second), 0);
  // The higher counter wins, and the first copy if both are equal. Only the step from 255 to 0
  // counts as an overflow: 0 beats 255, but 1 does not.
  struct {
    u8 first, second;
    const char *current;
  } cases[] = {{3, 3, "first"}, {3, 4, "second"}, {255, 0, "second"}, {0, 255, "first"}, {255, 1, "first"}};
  auto load = [&](int first_fails, int second_fails) {
    return env_import_redund(reinterpret_cast<char *>(&first), first_fails, reinterpret_cast<char *>(&second),
                             second_fails, HF_EXTERNAL);
  };
  for (auto &[first_counter, second_counter, current] : cases) {
    first.flags = first_counter;
    second.flags = second_counter;
    EXPECT_EQ(load(0, 0), 0);
    EXPECT_EQ(value("copy"), current) << int(first_counter) << " " << int(second_counter);
  }
  EXPECT_EQ(load(1, 0), 0);
  EXPECT_EQ(value("copy"), "second");
  second.data[0] ^= 1;
  EXPECT_EQ(load(0, 0), 0);
  EXPECT_EQ(value("copy"), "first");
  // One copy cannot be read and the other no longer matches its checksum, so the default variables
  // are loaded, and an error is still returned.
  EXPECT_EQ(load(1, 0), -ENOMSG);
  EXPECT_EQ(value("bootcmd"), "run bootcmd_vexor");
}

TEST(EarlyEnvironment, CutsLongValues) {
  gd->env_valid = ENV_INVALID;
  console_output.clear();
  // Early lookups copy the value into a buffer of 32 bytes: 31 of the 36 characters fit, plus the
  // final zero.
  EXPECT_EQ(std::string{env_get("uuidrootmmc0")}, "e91c4e10-16e6-4c0e-bd0e-77becf4");
  EXPECT_EQ(console_output, "env_buf [32 bytes] too small for value of \"uuidrootmmc0\"\n");
  char text[] = "12345678";
  // The result is the full length, as with snprintf(), and nothing behind the 4 bytes is touched.
  EXPECT_EQ(env_get_f("uuidrootmmc0", text, 4), 36);
  EXPECT_STREQ(text + 4, "5678");
  EXPECT_EQ(std::string{env_get("boot_net_usb_start")}, "usb start");
  EXPECT_EQ(env_get("boot"), nullptr);
  EXPECT_EQ(env_set("a", "b"), 1);
}

TEST_F(Environment, SurvivesHostileData) {
  std::mt19937 random{2};
  std::string seed = "a=1\n.flags=a:dr\n.callbacks=b:flags,(:x\neth0addr=1:2:3:4:5:6\n#c\\\nb\\\\=\n";
  for (int i = 0; i < 3000; ++i) {
    std::string data = seed;
    // One to six characters are replaced, mostly by ones with a meaning to the parser. The literal
    // has 15 characters, and its terminating zero makes the 16th choice.
    for (int j = random() % 6; j >= 0; --j) data[random() % data.size()] = "\0\n\r=\\#:,($*[ .a"[random() % 16];
    data.resize(random() % (data.size() + 1));
    (void)himport_r(&env_htab, data.data(), data.size(), "\n\0"[random() % 2], random() % 2 ? HF_NOCLEAR : 0,
                    random() % 2, 0, nullptr);
    // Whether the import succeeded does not matter, but the table it leaves must still be fit for
    // export.
    exported('\n');
    console_output.clear();
  }
}

}  // namespace
}  // namespace tarn
