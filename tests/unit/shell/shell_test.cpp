// Tests the shell, the commands that scripts mostly consist of, and the scripts of the default environment. Commands of
// other subsystems are replaced by fakes that print how they were called.
#include <random>
#include <set>

#include <gtest/gtest.h>

#include "arch/global_data.h"
#include "common/console/console.h"
#include "env/env.h"
#include "fs/fs_types.h"
#include "platform.h"
#include "shell/cli.h"
#include "shell/command.h"
#include "shell/shell_parser.h"
#include "storage/environment/environment.h"

namespace tarn {

// Declared ahead because the record of "boot" below points to it, while its definition follows the
// unnamed namespace.
int do_bootd(const cmd_tbl *, int flag, int, char *const[]);

namespace {

// do_recorded() compares the whole line after the shell has replaced variables and removed quotes,
// so entries must be written in that form, with single spaces between words.
std::set<std::string> failing;  // command lines that fail, such as "rproc init"
// Entries consist of interface, device and path, separated by single spaces, such as "mmc 0:1
// there". The fake Volume at the end of the file builds the same text to look them up.
std::set<std::string> files;

bool recording;

// This fake is found before the real command of the same name, because its record is sorted first. Outside this file's
// tests, it runs the real command.
int do_recorded(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[], int *repeatable) {
  // If no other record has this name, the loop finds nothing and the call is recorded even outside
  // these tests.
  if (!recording) {
    for (const cmd_tbl &entry : cmd_entries()) {
      // Comparing addresses skips the fake's own record, which has the same name. Without this,
      // the fake would call itself endlessly.
      if (&entry != cmdtp && std::string_view{entry.name} == cmdtp->name) {
        return entry.cmd_rep(&entry, flag, argc, argv, repeatable);
      }
    }
  }
  std::string call;
  for (int i = 0; i < argc; ++i) call += std::string{i ? " " : ""} + argv[i];
  console_output += call + "\n";
  *repeatable = 0;
  // A line in `failing` has been printed like any other, so the expected output of a test also
  // contains the commands that failed.
  return failing.contains(call) ? 1 : 0;
}

// The brackets make the borders of words visible: "a b" as one word gives [a b], as two words
// [a][b], and an empty word gives [].
int do_words(const cmd_tbl *, int, int argc, char *const argv[]) {
  for (int i = 1; i < argc; ++i) console_output += "[" + std::string{argv[i]} + "]";
  console_output += "\n";
  return 0;
}

// Returns the number unchanged, so that scripts can also be tested with negative statuses, which
// "if" must treat as failures.
int do_status(const cmd_tbl *, int, int argc, char *const argv[]) { return argc > 1 ? std::atoi(argv[1]) : 0; }

// Reads a line itself, like the commands that edit memory.
int do_ask(const cmd_tbl *, int, int, char *const[]) {
  cli_readline("? ");
  // cli_readline() leaves the line in console_buffer. In the Prompt test, "ask" runs only once
  // "fi" has completed the block, so it must receive the line typed after that.
  console_output += "<" + std::string{console_buffer} + ">\n";
  return 0;
}

// The shell sets CMDF_REPEAT when Enter on an empty line runs the last command again. A loop or a
// second typed command must not set it.
int do_repeated(const cmd_tbl *, int flag, int, char *const[]) {
  console_output += flag & CMDF_REPEAT ? "again\n" : "first\n";
  return 0;
}

// The third field is the function that also reports whether Enter may repeat the command.
// do_recorded() stores 0 there, so "dhcp" followed by two Enters is recorded once.
// only_harmless_commands() recognises the fakes by this field.
#define RECORDED(word) COMMAND(A_##word) = {#word, 16, do_recorded, cmd_discard_repeatable, "", ""}
RECORDED(bootefi);
RECORDED(dhcp);
RECORDED(fdt);
RECORDED(fstype);
RECORDED(load);
RECORDED(mmc);
RECORDED(part);
RECORDED(pxe);
RECORDED(rproc);
RECORDED(source);
RECORDED(sysboot);
RECORDED(ubi);
RECORDED(ubifsmount);
RECORDED(ubifsumount);
RECORDED(usb);
RECORDED(vexaprog);
COMMAND(test_words) = {"words", 16, cmd_always_repeatable, do_words, "", ""};
// The limit of 16 words includes the name: the Prompt test passes "status" with 16 operands, which
// makes 17 words, and expects the usage text.
COMMAND(test_status) = {"status", 16, cmd_always_repeatable, do_status, "", ""};
COMMAND(test_ask) = {"ask", 16, cmd_never_repeatable, do_ask, "", ""};
COMMAND(test_repeated) = {"repeated", 1, cmd_always_repeatable, do_repeated, "", ""};
// The command runs itself through do_bootd(), which lets a script reach the shell's check for
// recursion.
COMMAND(test_boot) = {"boot", 16, cmd_always_repeatable, do_bootd, "", ""};

// Gives each test a relocated system with the default environment, a started shell and empty
// consoles. Tests either pass a whole script to run(), which also keeps its status, or send keys
// through the console loop with type(). Between these calls, variables of the shell and the
// environment stay as they are.
class Shell : public testing::Test {
 protected:
  Shell() {
    // The assignment drops all other flags, so nothing that an earlier test set there remains.
    gd->flags = GD_FLG_RELOC;
    env_set_default(nullptr, 0);
    q_tarn_hush_start();
    failing.clear();
    files.clear();
    recording = true;
    console_input.clear();
    clear_ctrlc();
    // Cleared last, so that text printed during the setup doesn't appear in a test's output.
    console_output.clear();
  }
  // From here on, the fakes pass calls to the real commands again, which tests outside this
  // fixture rely on.
  ~Shell() { recording = false; }

  // Returns only what this script printed, because the output of earlier calls is dropped first.
  std::string run(const std::string &script) {
    console_output.clear();
    result = run_command_list(script.c_str(), -1, 0);
    return console_output;
  }

  // Types lines at the prompt. The console loop never returns, so an exception ends it when all input has been read.
  std::string type(const std::string &keys);

  // Status of the last run(). It has no value before the first call, and type() doesn't change it.
  int result;
};

// A case without a third value expects the script to succeed.
struct Case {
  const char *script;
  const char *output;
  int result = 0;
};

// All cases share one shell and run in order, so a variable set by one is visible to the following
// ones. That is why many scripts end with an assignment such as "v=" or "i=": a new case must not
// depend on a name that an earlier one left set.
TEST_F(Shell, Scripts) {
  // The value has two words, which tells the kinds of quoting apart: a bare $env gives
  // [from][env], in double quotes it gives [from env], and in single quotes the name itself
  // remains.
  env_set("env", "from env");
  env_set("two", "a  b");
  env_set("quoted", "\"a b\" c");
  env_set("apostrophe", "it's");
  // Operators that come from a value are ordinary text. "words $commands" therefore prints [x;]
  // and [&&] as words instead of running several commands.
  env_set("commands", "x; echo y && echo z");
  env_set("lines", "a\nb");
  env_set("script", "echo one\nif true\nthen echo two\nfi");
  env_set("joined", "words a \\\nb");
  // Tab, space and carriage return must all separate words. The loop over $listed gives a.b.c.
  // without a trace of the \r at the end.
  env_set("listed", "a\tb c\r");
  // The script deletes the variable it is stored in. Its second command must still run, so the
  // text being executed must outlive the variable.
  env_set("self", "setenv self; echo still here");
  // Here, "exit" ends only the script in the variable. The script that contains "run leave" goes
  // on and sees 3 in $?.
  env_set("leave", "exit 3; echo not reached");
  // Statuses are seen in two ways. The unknown command a;b makes run() return 1, but $? within the
  // script shows 4294967295, which is -1 as an unsigned 32-bit number.
  const Case cases[] = {
      {"words a 'b c' \"d e\" f\\ g ''", "[a][b c][d e][f g][]\n"},
      {"words a#b #c", "[a#b]\n"},
      {"words \"a\\\"b\"", "[a\\\"b]\n"},
      // A backslash at the end of a line joins it with the next one, except in comments and in single quotes: scripts
      // that are stored in variables must keep their lines.
      {"words a \\\n b\\\nc \"d \\\ne\" 'f\\\ng' # h \\\nwords i\\", "[a][bc][d e][f\ng]\n[i]\n"},
      {"run joined", "[a][b]\n"},
      {"if true\r\nthen words a \\\r\n  b\r\n# c\r\n\r\nfi\r\nwords \"d\"\r\n", "[a][b]\n[d]\n"},
      {"words 'x\\'", "[x]\n"},
      {"words \"a\nb\"; words c", "[a\nb]\n[c]\n"},
      {"words \"it's\" it\\'s", "[it's][it's]\n"},
      // Variables in single quotes aren't replaced, even if the quotes are inside double quotes. There, an unpaired
      // single quote is an apostrophe.
      {"words \"root=$env x='$env' '$env'\" \"y='$env'\"", "[root=from env x=$env $env][y=$env]\n"},
      {"words \"if test x'$env' = x''; then echo 'a'; fi\" \"can't open $env\" \"'$env\"",
       "[if test x$env = x; then echo a; fi][can't open from env]['from env]\n"},
      {"words \"setenv a '\\\"$env\\\"'; setenv b '$env'\" \"it's \\\"$env\\\"\"",
       "[setenv a \"$env\"; setenv b $env][it's \"from env\"]\n"},
      {"words \"setenv a 'b=\"$env\"'; setenv c 'd e'\"", "[setenv a 'b=from env'; setenv c 'd e']\n"},
      {"words 'echo \"can'\"'\"'t find $env\"' \"'\"$env\"'\"; words 'a'",
       "[echo \"can't find $env\"]['from env']\n[a]\n"},
      {"echo \"can't find \"$env; echo \"won't start\"", "can't find from env\nwon't start\n"},
      // Values are split into words, and quotes in them are interpreted, unless the reference is quoted.
      {"words $two \"$two\" '$two'", "[a][b][a  b][$two]\n"},
      {"words $quoted", "[a b][c]\n"},
      {"words \"$apostrophe\" \"it's\" $env", "[it's][it's][from][env]\n"},
      {"words x${unset}y \"$unset\" $unset $", "[xy][][$]\n"},
      {"words $lines \"$lines\"", "[a][b][a b]\n"},
      {"words $commands", "[x;][echo][y][&&][echo][z]\n"},
      {"HUSH_NO_EVAL=1; words $quoted; HUSH_NO_EVAL=", "[\"a b\" c]\n"},
      {"x='a;b'; $x", "Unknown command 'a;b' - try 'help' or use 'run' command\n", 1},
      {"status 1; echo $?; x='a;b'; $x; echo $?",
       "1\nUnknown command 'a;b' - try 'help' or use 'run' command\n4294967295\n"},
      // Local variables. Environment variables of the same name take precedence.
      {"v=1; w=${v}2; echo $v $w; env=local; echo $env; v=; words x$v", "1 12\nfrom env\n[x]\n"},
      {"v=5 echo done; echo $v; v=", "done\n5\n"},
      {"HUSH_VERSION=2 || echo kept", "HUSH_VERSION: readonly variablekept\n"},
      {"words ${u:-d} ${env:-d} ${u:+d} x${env:+d} ${u:=e} $u ${env:x}; u=", "[d][from][env][d][x][e][e][from][env]\n"},
      // Conditions.
      {"if true; then echo a; else echo b; fi", "a\n"},
      {"if false; then echo a; elif true; then echo b; else echo c; fi", "b\n"},
      {"if false; then echo a; elif false; then echo b; else echo c; fi;if true;then echo d;fi", "c\nd\n"},
      {"if true\nthen\n\necho a # b\nfi\necho c", "a\nc\n"},
      {"false && echo a; true || echo b; true && echo c || echo d", "c\n"},
      {"false && echo a || echo b", "", 1},
      {"true && if false; then echo a; else echo b; fi", "b\n"},
      {"if status -3; then echo a; else echo b; fi; echo c", "b\nc\n"},
      {"status -2; echo next", "next\n"},
      {"echo if then fi", "if then fi\n"},
      // Loops.
      {"for i in 1 $two '3 4'; do echo -n $i.; done; echo $i; i=", "1.a.b.3.4.4\n"},
      {"for i in $listed; do echo -n \"$i.\"; done; i=", "a.b.c."},
      {"for i in; do echo x; done; for i in $unset; do echo x; done", ""},
      {"for i in 1 2; do for j in a b; do if test $i$j = 1b; then echo $i$j; fi; done; done; i= j=", "1b\n"},
      {"setenv n 0; while test $n -lt 3; do setexpr n $n + 1; echo -n $n; done; true", "123"},
      {"until true; do echo x; done; while ; do echo x; done", ""},
      {"for i in 1 2 3; do echo $i; exit 7; done; echo x", "1\n", 7},
      {"if exit 3; then echo a; else echo b; fi", "", 3},
      {"until exit 3; do echo a; done", "", 3},
      // Scripts in variables.
      {"run script", "one\ntwo\n"},
      {"run self; echo $self", "still here\n\n"},
      {"run leave; echo $?", "3\n"},
      {"run unset", "## Error: \"unset\" not defined\n", 1},
      {"exit", "", 0},
      {"code=4; exit $code; echo x", "", 4},
      {"echo a\nfalse\n\n", "a\n", 1},
      {"boot; boot", "boot\n'bootd' recursion detected\nboot\n'bootd' recursion detected\n", 1},
      // Syntax errors and unknown commands.
      {"fi", "syntax error\n", 1},
      {"echo a\nif true; fi\necho b", "a\nsyntax error\n", 1},
      {"if true; then echo a", "syntax error\n", 1},
      {"for i; do echo a; done", "syntax error\n", 1},
      {"for i j in a; do echo a; done", "syntax error\n", 1},
      {"for ; in a b; do echo a; done", "syntax error\n", 1},
      {"if true; then echo a; fi b", "syntax error\n", 1},
      {"echo a & echo b", "syntax error\n", 1},
      {"echo ${a", "syntax error\n", 1},
      {"echo 'a", "syntax error\n", 1},
      {"nothing", "Unknown command 'nothing' - try 'help'\n", 1},
      {"e a", "Unknown command 'e' - try 'help'\n", 1},  // ambiguous
  };
  for (const Case &c : cases) {
    // This must come before the check of `result`, which run() sets as a side effect.
    EXPECT_EQ(run(c.script), c.output) << c.script;
    EXPECT_EQ(result, c.result) << c.script;
  }
}

TEST_F(Shell, NestingHasALimit) {
  std::string nested, in_a_row;
  // Blocks that are nested 2000 deep must be refused with an error instead of using up the stack.
  for (int i = 0; i < 2000; ++i) nested += "if ";
  EXPECT_EQ(run(nested), "syntax error\n");
  // These 200 blocks follow each other and are never more than one deep, so a block that has ended
  // must not count towards the limit any more.
  for (int i = 0; i < 200; ++i) in_a_row += "if true; then true; fi; ";
  EXPECT_EQ(run(in_a_row + "echo end"), "end\n");
}

TEST_F(Shell, CtrlCEndsALoop) {
  // The twenty other keys are read first and must not stop the loop. The interrupt then ends it
  // with status 1, and the script continues with "echo $?".
  console_input = std::string(20, 'x') + "\3";
  EXPECT_EQ(run("while true; do true; done; echo $?"), "1\n");
  clear_ctrlc();
}

TEST_F(Shell, SetexprAndConditions) {
  // The zero in the second word makes a read of eight bytes give 12345678 as well. On a
  // little-endian machine, .w reads the lower half, 5678, and .b reads 78, so adding 1 gives 79.
  u32 memory[2] = {0x12345678, 0};
  char address[20], first[] = "abc", second[] = "def";
  // An asterisk makes an operand the address of the value. With up to 16 digits and the
  // terminating zero, the text needs at most 18 of the 20 bytes.
  std::snprintf(address, sizeof address, "*%lx", ulong(memory));
  env_set("address", address);
  std::snprintf(address, sizeof address, "*%lx", ulong(first));
  env_set("first", address);
  std::snprintf(address, sizeof address, "*%lx", ulong(second));
  env_set("second", address);
  // Long enough that replacing in it gives a result the command refuses. It must fail then, and
  // not store a shortened value.
  env_set("long", std::string(5000, 'x').c_str());
  // Numbers are hexadecimal and 64 bits wide, so 1 - 2 wraps to ffffffffffffffff. Division by zero
  // must not trap: 10 / 0 gives 0, and 7 % 0 leaves 7.
  struct {
    const char *command;
    const char *value;  // of the variable v, null when the command fails
  } expressions[] = {
      {"setexpr v 10 + 5", "15"},
      {"setexpr v 1 - 2", "ffffffffffffffff"},
      {"setexpr v 10 / 0", "0"},
      {"setexpr v 7 % 0", "7"},
      {"setexpr v f0 ^ 3c", "cc"},
      {"setexpr v 1 ! 2", nullptr},
      {"setexpr.w v $address", "5678"},
      {"setexpr.b v $address + 1", "79"},
      {"setexpr.x v $address", "12345678"},  // all eight bytes
      {"setexpr.s v $first + $second", "abcdef"},
      {"setexpr.s v $first - $second", nullptr},
      {"setexpr v sub a+ '<\\\\0>' baaab", "b<aaa>b"},
      {"setexpr v gsub a '<\\\\0>' aba", "<a>b<a>"},
      {"setexpr v gsub '(.)-(.)' '\\\\2-\\\\1' a-b,c-d", "b-a,d-c"},
      {"setexpr v gsub x* - abc", "-a-b-c"},
      {"setexpr v gsub x y abc", nullptr},
      {"setexpr v gsub ( y abc", nullptr},
      {"setexpr v gsub a b", nullptr},  // v is unset
      {"setexpr v sub x+ '\\\\\\\\0' $long", nullptr},
      {"setexpr v gsub x yyyyyyyy $long", nullptr},
  };
  for (const auto &e : expressions) {
    // Without this, a failing command would seem to have stored the value of the case before it.
    // EXPECT_STREQ treats two null pointers as equal, so a null value checks that v is still
    // unset.
    env_set("v", nullptr);
    run(e.command);
    // Only the start of the output is shown, as it can contain the 5000 characters of $long.
    EXPECT_EQ(result, e.value ? 0 : 1) << e.command << "\n" << console_output.substr(0, 200);
    EXPECT_STREQ(env_get("v"), e.value) << e.command;
  }

  files = {"mmc 0:1 there"};
  // The suffix of itest decides how much is compared: .b keeps only the ff of 1ff, and .q takes
  // ffffffffffffffff as -1, which is less than 0. For "test", a leading 0 means octal, so 010 is 8
  // and less than 9.
  struct {
    const char *command;
    bool holds;
  } conditions[] = {
      {"itest 10 -gt 9", true},
      {"itest.b 1ff == ff", true},
      {"itest.l $address == 12345678", true},
      {"itest ffffffffffffffff -lt 0", false},
      {"itest.q ffffffffffffffff -lt 0", true},
      {"itest 1 ~ 1", false},
      {"itest.x 1 == 1", false},
      {"itest.s abc < abd", true},
      {"itest.s $first == abc", true},
      {"itest.s '${first}' != abc", true},
      {"itest.s '${unset}' == '$x'", true},
      {"test a = a -o b = c", true},
      {"test a = b -o b = b -a c = d", false},
      {"test ! -z x", true},
      {"test -n ''", false},
      {"test ! a = a", false},
      {"test x", false},
      {"test 1 2 3", true},
      {"test ! env exists x", true},
      {"test 0x10 -eq 16", true},
      {"test 010 -lt 9", true},
      {"test a < b", true},
      {"test -e mmc 0:1 there", true},
      {"test -e mmc 0:1 missing", false},
  };
  for (const auto &c : conditions) {
    run(c.command);
    // Conditions that don't hold and invalid ones, such as an unknown operator, both give 1.
    EXPECT_EQ(result, c.holds ? 0 : 1) << c.command;
  }
}

TEST_F(Shell, EnvironmentCommands) {
  // An export without a size fills 0x2000 bytes. The 0x100 bytes after them show whether it writes
  // too far.
  static char area[0x2100];
  // The pattern makes writes beyond the end visible, because zeros used for padding would differ
  // from it.
  memset(area, 0x55, sizeof area);
  env_set_hex("area", ulong(area));
  env_set("long", std::string(1025, 'x').c_str());
  // The order matters, since imports read what earlier exports left in the area. The first export
  // holds "arch=arm", a line feed and a terminating zero, 8 + 1 + 1 = 10 bytes, which is the A in
  // filesize. The last one leaves the block with a checksum that is damaged below.
  const Case cases[] = {
      {"setenv v 1 2 3; printenv v none", "v=1 2 3\n## Error: \"none\" not defined\n", 1},
      {"setenv v 1 2 3 4 5 6 7 8; setenv v $v $v $v; printenv v; env set v $v && printenv v",
       "v=1 2 3 4 5 6 7 8 1 2 3 4 5 6 7 8 1 2 3 4 5 6 7 8\nv=1 2 3 4 5 6 7 8 1 2 3 4 5 6 7 8 1 2 3 4 5 6 7 8\n"},
      {"setenv '' x", "## Error inserting \"\" variable, errno=22\n", 1},
      {"setenv v=w x", "## Error: illegal character '='in variable name \"v=w\"\n", 1},
      {"setenv v; setenv v && env exists v", "", 1},
      {"env delete none", "", 1},
      {"editenv long", "## Error: value of \"long\" is too long to edit\n", 1},
      {"env info -d -q", "", 0},
      {"env info -p", "Environment cannot be persisted\n", 1},
      {"env info", "env_valid = invalid\nenv_ready = true\nenv_use_default = true\n"},
      {"v=1; showvar v none", "v=1\n## Error: \"none\" not defined\n", 1},

      {"env export -t $area arch && printenv filesize", "filesize=A\n"},
      {"env import $area", "## Warning: defaulting to text format\n## Info: input data size = 10 = 0xA\n"},
      {"env import -t -b $area", "## import: only one of \"-b\", \"-c\" or \"-t\" allowed\n", 1},
      {"env export -c -s 4 $area", "## Error: Invalid size 0x4\n", 1},
      {"env import -t $area 1O", "'1O' is not a number\n", 1},
      {"env export -t -s x $area", "'x' is not a number\n", 1},
      {"env import -c $area 5", "## Error: Invalid size 0x5\n", 1},
      {"env import -c $area", "## Error: external checksum format must pass size\n", 1},
      {"env export -c -s 100 $area arch cpu; setenv arch; env import -c $area 100 && printenv arch", "arch=arm\n"},
  };
  for (const Case &c : cases) {
    EXPECT_EQ(run(c.script), c.output) << c.script;
    EXPECT_EQ(result, c.result) << c.script;
  }
  EXPECT_EQ(area[0x100], 0x55) << "written beyond the given size";
  // Changes one bit within the 0x100 bytes of the last export, so the stored checksum no longer
  // matches.
  area[20] ^= 1;
  EXPECT_EQ(run("env import -c $area 100"), "## Error: bad CRC, import failed\n");
  run("env export -c $area && printenv filesize");
  EXPECT_TRUE(console_output.ends_with("filesize=2000\n")) << console_output;
  EXPECT_EQ(area[0x2000], 0x55);
  // Without names, all variables are shown.
  const std::pair<const char *, const char *> lists[] = {{"showvar", "HUSH_VERSION=0.01\n"},
                                                         {"showvar", "\nv=1\n"},
                                                         {"printenv", "arch=arm\n"},
                                                         {"printenv", "\n\nEnvironment size: "}};
  // The lists contain many more variables, so only single lines are searched for. The line v=1
  // comes from the local variable that a case above has left behind.
  for (auto [command, line] : lists) EXPECT_NE(run(command).find(line), std::string::npos) << command << line;
  run("setenv -f");
  EXPECT_TRUE(console_output.starts_with("setenv - set environment variables\n")) << console_output;
}

// The fraction is read by the position of its digits, so 0.05 is 50 milliseconds. In 1.x, no digit
// follows the point and the fraction counts as zero. 61 seconds are split into 1 minute and 1
// second.
TEST_F(Shell, SleepAndTime) {
  struct {
    const char *command;
    const char *output;
  } cases[] = {
      {"time sleep 1.5", "\ntime: 1.500 seconds\n"},
      {"time sleep 0.05", "\ntime: 0.050 seconds\n"},
      {"time sleep 1.x", "\ntime: 1.000 seconds\n"},
      {"time sleep 61", "\ntime: 1 minutes, 1.000 seconds\n"},
  };
  for (const auto &c : cases) EXPECT_EQ(run(c.command), c.output);
}

// --- The console ---

struct EndOfTyping {};

std::string Shell::type(const std::string &keys) {
  console_output.clear();
  console_input = keys;
  // Called when the shell waits for a key and none is left. The exception then unwinds the console
  // loop up to the handler below.
  on_idle_console = [] { throw EndOfTyping{}; };
  try {
    parse_file_outer();
  } catch (EndOfTyping) {
  }
  // Left in place, the handler would throw in a later test, where nothing catches the exception.
  on_idle_console = nullptr;
  return console_output;
}

// Removes the lines with a prompt and the echo of the keys, which the line editor's test covers.
std::string without_prompts(const std::string &output) {
  std::string result, line;
  // The added line feed completes a last line without one. If the output already ends with one,
  // this only gives an empty line, which is dropped.
  for (char c : output + "\n") {
    line += c;
    if (c != '\n') continue;
    // "> " is the prompt for the continuation of a command. The "? " of "ask" is kept, so tests
    // can see what it read.
    if (!line.starts_with(CLI_PROMPT) && !line.starts_with("> ") && line != "\n") result += line;
    line.clear();
  }
  return result;
}

TEST_F(Shell, Prompt) {
  // \r is Enter and \3 is Ctrl-C. A command typed over several lines is repeated as a whole: after
  // "fi", one more Enter prints "a" again. "exit" is refused at the prompt, but $? still shows its
  // number.
  const Case cases[] = {
      {"repeated\r\r\r", "first\nagain\nagain\n"},
      {"repeated\rstatus 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0\r", "first\nstatus - \nUsage:\nstatus \n"},
      {"dhcp\r\r", "dhcp\n"},
      {"fi\r\r", "syntax error\n"},
      {"if true\rthen echo a\rfi\r\r", "a\na\n"},
      {"echo 'a\rb'\r", "a\nb\n"},
      {"echo a \\\rb\r\r", "a b\na b\n"},
      {"echo a\3\recho b\r", "b\n"},
      {"for i in 1 2; do repeated; done\r\3\r", ""},  // Enter doesn't repeat an interrupted command
      {"if true; then\rask\rfi\r12345678\r", "? 12345678\n<12345678>\n"},
      {"exit 5\recho $?\r", "exit not allowed from main input shell.\n5\n"},
      {"code=3\rexit $code\r", "exit not allowed from main input shell.\n"},
  };
  for (const Case &c : cases) EXPECT_EQ(without_prompts(type(c.script)), c.output) << c.script;
}

TEST_F(Shell, LongestLine) {
  // "echo " takes 5 characters, so this word fills the line exactly and the keys of "more" must be
  // ignored.
  std::string word(CLI_LINE_LENGTH - 5, 'x');
  EXPECT_EQ(without_prompts(type("echo " + word + "more\r")), word + "\n");
  // A command that is too long to keep still runs, but is not repeated.
  std::string half(700, 'x');
  // The open quote joins both lines into one command, and its line feed is printed between the
  // halves. The last Enter must not print them again.
  EXPECT_EQ(without_prompts(type("echo '" + half + "\r" + half + "'\r\r")), half + "\n" + half + "\n");
}

// --- The default environment ---

TEST_F(Shell, DefaultEnvironmentBootsACard) {
  env_set("boot_device", "mmc");
  env_set("boot_instance", "1");
  // The fake "part" only prints its call and sets no variable, so the list of partitions has to be
  // there beforehand.
  env_set("devplist", "1 2");
  // Partition 2 has no readable file system, so the scan must skip it. Without a device tree at
  // the address, "bootefi bootmgr" is run without one.
  failing = {"fstype mmc 1:2 bootfstype", "fdt addr -q 0x95800000"};
  files = {"mmc 1:1 /extlinux/extlinux.conf", "mmc 1:1 rproc-copro-fw.elf", "mmc 1:1 /boot/boot.scr"};
  // A real "sysboot" or "source" that boots a system doesn't come back. The fakes do, so the
  // script reports a failure and goes on, and a single run passes through all ways to boot.
  EXPECT_EQ(run("run bootcmd"),
            "Boot over mmc1!\n"
            "mmc dev 1\n"
            "part list mmc 1 -bootable devplist\n"
            "fstype mmc 1:1 bootfstype\n"
            "part uuid mmc 1:1 distro_bootpart_uuid\n"
            "Scanning mmc 1:1...\n"
            "Found /extlinux/extlinux.conf\n"
            "Found COPRO FW rproc-copro-fw.elf\n"
            "load mmc 1:1 0x8a000000 rproc-copro-fw.elf\n"
            "rproc init\n"
            "rproc load 0 0x8a000000\n"
            "rproc start 0\n"
            "sysboot mmc 1:1 any 0x95900000 /extlinux/extlinux.conf\n"
            "EXTLINUX FAILED: continuing...\n"
            "Found Q-Tarn script /boot/boot.scr\n"
            "load mmc 1:1 0x95900000 /boot/boot.scr\n"
            "source 0x95900000\n"
            "SCRIPT FAILED: continuing...\n"
            "fdt addr -q 0x95800000\n"
            "bootefi bootmgr\n"
            "fstype mmc 1:2 bootfstype\n");
  EXPECT_STREQ(env_get("boot_targets"), "mmc1");
  EXPECT_STREQ(env_get("uuidrootfs"), "491f6117-415d-4f53-88c9-6e0de54deac6");
}

// Covers two choices of the boot script: over USB, it only starts "vexaprog" and scans no
// partitions, and with two systems, the slot decides about partition and root file system.
TEST_F(Shell, DefaultEnvironmentChoosesTheRedundantSystem) {
  env_set("boot_device", "usb");
  EXPECT_EQ(run("run bootcmd"), "Boot over usb!\nvexaprog usb\n");

  // The second of two systems boots from the partition after the bootable one.
  env_set("boot_device", "mmc");
  env_set("boot_instance", "1");
  // The bootable partitions 1 and 4 belong to the first system. For the second, 1 is added to
  // each, so 2 and 5 are examined.
  env_set("devplist", "1 4");
  env_set("doraucboot", "1");
  env_set("bootslot", "system1");
  // Stands in for the result of "part number", whose fake sets nothing. The following "part uuid"
  // must then use partition 6.
  env_set("bootfs_part_name", "6");
  env_set("uuidrootfsB", "b-b-b");
  // Both partitions fail the check of their file system, so the run ends after the scan and the
  // output stays short.
  failing = {"fstype mmc 1:2 bootfstype", "fstype mmc 1:5 bootfstype"};
  EXPECT_EQ(run("run bootcmd"),
            "Boot over mmc1!\n"
            "part number mmc 1 rootbfs bootfs_part_name\n"
            "part uuid mmc 1:6 uuidrootfsB\n"
            "Boot system B\n"
            "mmc dev 1\n"
            "part list mmc 1 -bootable devplist\n"
            "fstype mmc 1:2 bootfstype\n"
            "fstype mmc 1:5 bootfstype\n");
  EXPECT_STREQ(env_get("uuidrootfs"), "b-b-b");
  EXPECT_FALSE(env_get("distro_bootpart")) << "the next start would look at another partition";
}

// Mutated scripts must not run commands that would access the test's memory.
bool only_harmless_commands(const Command *command) {
  static const std::set<std::string_view> harmless = {"echo",    "exit", "false", "run",
                                                      "showvar", "test", "true",  "words"};
  for (; command; command = command->next) {
    // A block has its commands in clauses, which are checked recursively, as a command at any
    // depth could run.
    if (command->block) {
      for (const Clause *clause = command->block->clauses; clause; clause = clause->next) {
        // The clauses of "for" and "in" hold the loop variable and its values, which aren't
        // executed.
        bool commands = clause->keyword != Keyword::for_ && clause->keyword != Keyword::in;
        if (commands && !only_harmless_commands(clause->commands)) return false;
      }
    }
    // Words with = at the start of a command are assignments. The first word after them is the
    // name of the command.
    const Word *word = command->words;
    while (word && strchr(word->text, '=')) word = word->next;
    if (!word) continue;
    // find_cmd() also accepts abbreviations, so the check below uses the name in the record and
    // not the word in the script.
    const cmd_tbl *found = find_cmd(word->text);
    // The name contains a reference to a variable, so which command it runs is known only during
    // execution.
    if (strchr(word->text, kReferenceMarker)) return false;
    // An unknown name passes, because the shell only reports it. The fakes pass as well, since
    // they just print while `recording` is set.
    if (found && found->cmd_rep != do_recorded && !harmless.contains(found->name)) return false;
  }
  return true;
}

// Parses the script piece by piece, as the shell does, but runs nothing. The parsers share
// `input`, so each continues where the one before stopped.
bool is_harmless(const std::string &script) {
  ShellInput input{.next = script.c_str()};
  for (;;) {
    Pool pool;
    ShellParser parser{input, PARSEF_SEMICOLON, " \t\n", pool};
    ShellParser::Result result = parser.parse();
    // The shell stops at a syntax error too, so what follows can't run, and the pieces before it
    // have been checked already.
    if (result == ShellParser::Result::syntax_error) return true;
    if (!only_harmless_commands(parser.commands())) return false;
    if (result == ShellParser::Result::end_of_input) return true;
  }
}

// Joins and nests blocks, then removes or replaces some words. Many of the scripts still pass the parser.
TEST_F(Shell, SurvivesMisplacedWords) {
  const std::vector<std::string> blocks[] = {
      {"for", "x", "in", "true", "$x", ";", "do", "echo", "$x", ";", "done", ";"},
      {"if",  "true", ";",    "then", "echo", "b",    ";",     "elif", "false", "||",
       "x=1", ";",    "then", "exit", ";",    "else", "words", ";",    "fi",    "\n"},
      {"while", "false", "&&", "$x", ";", "do", "'a b'", ";", "done", ";"},
      {"until", "true", ";", "do", "\"$x\"", ";", "done", "&&"},
  };
  // The fixed seed gives the same scripts in every run, so a failure can be reproduced.
  std::mt19937 random{3};
  for (int round = 0; round < 10000; ++round) {
    std::vector<std::string> words;
    for (int i = 0; i < 3; ++i) {
      const auto &block = blocks[random() % std::size(blocks)];
      // Two times out of three the block is appended. Otherwise it lands at any position, often in
      // the middle of another block.
      size_t at = random() % 3 ? words.size() : random() % (words.size() + 1);
      words.insert(words.begin() + long(at), block.begin(), block.end());
    }
    for (int changes = int(random() % 3); changes > 0; --changes) {
      // The list can't become empty, which would make the remainder a division by zero: three
      // blocks have at least 24 words, and at most two are removed.
      size_t at = random() % words.size(), other = random() % words.size();
      if (random() % 2) words.erase(words.begin() + long(at));
      else words[at] = words[other];
    }
    std::string script;
    for (const std::string &word : words) script += word + " ";
    console_input = std::string(50, 'x') + "\3";  // Ctrl-C ends loops
    run(script);
    clear_ctrlc();
  }
}

TEST_F(Shell, SurvivesMutatedScripts) {
  std::string corpus;
  // The environment is a row of zero-terminated entries of the form name=value. An empty entry
  // ends it.
  for (const char *entry = default_environment; *entry; entry += strlen(entry) + 1) {
    // Only the values are scripts, so the names are left out.
    corpus += strchr(entry, '=') + 1;
    corpus += '\n';
  }
  corpus += "while test a = b; do echo \"${x:-y}\" 'a' $? \\; done || exit 2 && until true; do :; done\n";
  std::mt19937 random{1};
  // Answers whatever waits for a key with Enter, as a script could otherwise wait forever.
  on_idle_console = [] { console_input = "\r"; };
  const char alphabet[] = "\\\"'$;&|#{}()\n :=-+?\1\3\4ifthendo ";
  int executed = 0;
  for (int round = 0; round < 10000; ++round) {
    size_t start = random() % corpus.size();
    // Takes 1 to 400 characters from any position, so quotes and blocks are often cut open. The
    // script is never empty, and the changes don't shorten it, so the remainder below is valid.
    std::string script = corpus.substr(start, 1 + random() % 400);
    for (int changes = int(random() % 8); changes > 0; --changes) {
      size_t at = random() % script.size();
      // Leaves out the zero at the end of the array, which would end the script early.
      char c = alphabet[random() % (sizeof alphabet - 1)];
      if (random() % 2) script[at] = c;
      else script.insert(at, 1, c);
    }
    console_input = std::string(50, 'x') + "\3";  // Ctrl-C ends loops
    if (!is_harmless(script)) continue;
    ++executed;
    (void)run_command(script.c_str(), round % 2 ? CMDF_FROM_ENV : 0);  // only has to return
    run(script);
    clear_ctrlc();
  }
  // If nearly all scripts were rejected as harmful, the test would pass without testing anything.
  EXPECT_GT(executed, 1000);
  on_idle_console = nullptr;
}

}  // namespace

// Runs the command that called it, so only the shell's check for recursion ends this. That is why
// "boot" prints its line once and then the message.
int do_bootd(const cmd_tbl *, int flag, int, char *const[]) {
  console_output += "boot\n";
  return run_command("boot", flag);
}

// Fake file systems: every partition can be opened, and contains the paths in `files`.
namespace fs {
// Volume keeps no data here, so the last partition opened is remembered for all volumes. A test
// can't use two at once.
static std::string partition;
std::expected<Volume, int> open(const char *interface, const char *device, int) {
  partition = std::string{interface} + " " + device;
  return Volume{};
}
Volume::~Volume() {}
// After "mmc" and "0:1" were opened, the path "there" is looked up as "mmc 0:1 there".
bool Volume::exists(const char *path) { return files.contains(partition + " " + path); }
}  // namespace fs

}  // namespace tarn
