// From start-up to the prompt, and what a user does there.
#include <variant>

#include "simboard/media/cards/sd_card.h"
#include "tests/board/session.h"

extern "C" {
#include <libfdt.h>
}

namespace tarn {

namespace {

// Follows a simulated board from its automatic boot to the prompt and then uses the shell there.
// The autoboot tests put the boot delay and command into the configuration node of a device tree,
// start a board with it and search the transcript for the countdown and its result. The prompt and
// shell tests start from a booted board and send commands or single keys. Expected texts that
// contain "\r\n" or "\b" are matched against the raw serial output, so they also fix how the
// loader redraws a line.
struct Setting {
  const char *name;
  // The type chosen here decides the encoding in the tree: an int becomes a 32-bit cell, a string
  // becomes text with its closing zero.
  std::variant<int, const char *> value;
};

// Returns this build's tree with settings in its configuration node.
Bytes configured_tree(const std::vector<Setting> &settings) {
  Bytes tree = simboard::read_file(BUILD_DIRECTORY "/vexor-board.dtb");
  // A finished tree has no spare room. The buffer grows first, and fdt_open_into then spreads the
  // tree over the new size in place; otherwise adding nodes and properties would fail for lack of
  // space.
  tree.resize(tree.size() + 4096);
  EXPECT_EQ(fdt_open_into(tree.data(), tree.data(), int(tree.size())), 0);
  int config = fdt_path_offset(tree.data(), "/config");
  // A negative offset means that the node was not found, so it is created below the root, whose
  // offset is 0.
  if (config < 0) config = fdt_add_subnode(tree.data(), 0, "config");
  for (const auto &[name, value] : settings) {
    if (auto number = std::get_if<int>(&value)) fdt_setprop_u32(tree.data(), config, name, uint32_t(*number));
    else fdt_setprop_string(tree.data(), config, name, std::get<const char *>(value));
  }
  return tree;
}

TEST(Autoboot, DelayOfTheConfiguration) {
  struct {
    int delay;
    // -1 goes straight to the prompt, -2 boots without a countdown, and 0 still prints the
    // countdown text before booting.
    bool countdown, boots;
  } cases[] = {{-1, false, false}, {-2, false, true}, {0, true, true}, {2, true, true}};
  for (auto [delay, countdown, boots] : cases) {
    Session session{
        {.tree = configured_tree(
             {{"bootdelay", delay}, {"bootcmd", "echo boot${kernaddr}; false"}, {"kernel-offset", 0x100}})}};
    // The boot command ends with false, so the prompt comes back even in the cases that boot. The
    // address it prints ends in 100, the kernel-offset of the tree.
    session.expect(Session::kPrompt);
    const std::string &printed = session.transcript();
    EXPECT_EQ(printed.find("Hit any key to stop autoboot: ") != std::string::npos, countdown) << delay;
    EXPECT_EQ(printed.find("boot89800100") != std::string::npos, boots) << delay;
    // Each number takes three places, and three backspaces return to its start before the next one
    // overwrites it.
    if (delay == 2) {
      EXPECT_NE(printed.find("autoboot:  2 \b\b\b 1 \b\b\b 0 \r\n"), std::string::npos) << printed;
    }
  }
}

TEST(Autoboot, KeyStopsTheCountdown) {
  Session session{{.tree = configured_tree({{"bootdelay", 5}, {"bootcmd", "echo booted"}})}};
  // Waiting for the 4 makes sure that the key arrives during the countdown and not before it.
  session.expect("autoboot:  5 \b\b\b 4 ");
  session.type("x");
  session.expect("\b\b\b 0 \r\nVEXOR> ");
  // Would fail if the x that stopped the countdown were left at the start of the command line.
  EXPECT_EQ(session.run_command("echo $ver").substr(0, 7), "Q-Tarn ");
}

TEST(Autoboot, ABreakOnTheSerialLineIsNotAKey) {
  Session session{{.tree = configured_tree({{"bootdelay", 5}, {"bootcmd", "echo booted"}})}};
  session.expect("autoboot:  5 \b\b\b 4 ");
  // A break appears as a zero byte with a framing error. The damage must be requested before the
  // byte is sent.
  session.board().console().damage_next_byte(simboard::Usart::kFraming);
  // The explicit length is needed, because a view built from the literal alone would stop at the
  // zero and be empty.
  session.type(std::string_view{"\0", 1});
  session.expect("\b\b\b 0 \r\nbooted");
}

TEST(Autoboot, SecureBootNeverReachesThePrompt) {
  // In the second pair, the whole text is looked up as one command name: it isn't split at the
  // semicolon, and neither echo runs.
  for (auto [command, message] : {std::pair{"false", "## Error: \"false\" returned (code 1)"},
                                  std::pair{"echo a; echo b", "## Error: \"echo a; echo b\" not defined"}}) {
    Session session{{.tree = configured_tree({{"bootsecure", 1}, {"bootcmd", command}})}};
    session.expect(message);
    session.expect("### ERROR ### Please RESET the board ###");
    // Ctrl-C and ENTER would bring up a prompt if input were still accepted. The 50 ms give it
    // time to appear before the transcript is searched.
    session.type("\3\r\r");
    session.run_for(simboard::kMillisecond * 50);
    EXPECT_EQ(session.transcript().find(Session::kPrompt), std::string::npos);
  }
}

TEST(Prompt, MemoryCommands) {
  Session session = Session::booted();
  // The rows share memory and depend on their order. The first stores bytes 88 77 66 55 44 33 22
  // 11 twice and then changes the second to ff, the low byte of 1ff, so the first halfword reads
  // ff88. The next row copies 12 bytes onto a range that overlaps the source by 8; the old words
  // must arrive shifted by 4 bytes, not the first word repeated. The row with base resets it to 0,
  // because later rows use absolute addresses.
  struct {
    const char *command, *output;
  } cases[] = {
      {"mw.q 90000000 1122334455667788 2; mw.b 90000001 1ff; md.w 90000000 3",
       "90000000: ff88 5566 3344                           ..fUD3\n"},
      {"cp.b 90000000 90000004 c; md 90000000 4", "90000000: 5566ff88 5566ff88 11223344 55667788  ..fU..fUD3\"..wfU\n"},
      {"cmp.w 90000000 90000004 8",
       "halfword at 0x90000004 (0xff88) != halfword at 0x90000008 (0x3344)\nTotal of 2 halfword(s) were the same\n"},
      {"cmp 90000000 90000000 3", "Total of 3 word(s) were the same\n"},
      {"cp 1 2 0", "Zero length ???\n"},
      {"base 90000000; mw.b 100 0 4; crc32 90000100 4 90000200; md.b 200 4; base 0",
       "Base Address: 0x90000000\ncrc32 for 90000100 ... 90000103 ==> 2144df1c\n"
       "90000200: 21 44 df 1c                                      !D..\n"
       "Base Address: 0x00000000\n"},
      {"random 90000000 a 0; random 90000010 a deadbeef; cmp.b 90000000 90000010 a",
       "The seed cannot be 0. Using 0xDEADBEEF.\n10 bytes filled with random data\n"
       "10 bytes filled with random data\nTotal of 10 byte(s) were the same\n"},
      {"mtest 90000000 90000020 5 2; md.q 90000000 2",
       "Testing 90000000 ... 90000020:\n"
       "Iteration:      1Pattern 0000000000000005  Writing...            \b\b\b\b\b\b\b\b\b\bReading..."
       "Iteration:      2Pattern FFFFFFFFFFFFFFFA  Writing...            \b\b\b\b\b\b\b\b\b\bReading..."
       "\nTested 2 iteration(s) with 0 errors.\n90000000: fffffffffffffffa fffffffffffffff9  ................\n"},
  };
  for (auto [command, output] : cases) EXPECT_EQ(session.run_command(command), output) << command;
  // Starts from the fa ff ff left by mtest. A number is stored and moves on, an empty line moves
  // on without a change, a minus moves back, and q ends. The last line shows that the 12 was
  // stored.
  session.type("mm.b 90000000\r12\r\r-\r-\rq\r");
  session.expect(
      "90000000: fa ? 12\r\n90000001: ff ? \r\n90000002: ff ? -\r\n90000001: ff ? -\r\n"
      "90000000: 12 ? q\r\nVEXOR> ");
}

TEST(Prompt, CompletesSubcommands) {
  Session session = Session::booted();
  for (auto [typed, completed] : {std::pair{"dm dr", "dm drivers "},
                                  {"net sta", "net stats "},
                                  {"log form", "log format "},
                                  {"vexakey sel", "vexakey select "},
                                  {"bootflow ", "bootflow scan "},
                                  {"cyclic d", "cyclic demo "},
                                  {"mtd du", "mtd dump "}}) {
    session.type(std::string{typed} + "\t");
    session.expect(completed);
    // Ctrl-C drops the completed line, so the command isn't executed and the next pair starts on
    // an empty line.
    session.type("\3");
    session.expect(Session::kPrompt);
  }
}

TEST(Prompt, EditsRepeatsAndInterrupts) {
  Session session = Session::booted();
  // Two steps left put the cursor before the x. Backspace removes the y, Delete removes the x, and
  // h makes "echo"; the End key then lets " one" follow.
  EXPECT_EQ(session.run_command("ecyxo\x1b[D\x1b[D\x7f\x1b[3~h\x1b[F one"), "one\n");
  // The up arrow recalls "echo one", and three backspaces leave "echo " for the new word.
  session.type("\x1b[A\x7f\x7f\x7ftwo\r");
  session.expect("\r\ntwo\r\nVEXOR> ");
  // There is no address from which Enter could continue, because the command was rejected.
  for (const char *refused : {"md.x 0", "mm.x 0"}) {
    session.run_command(refused);
    EXPECT_EQ(session.run_command(""), "") << refused;
  }
  // Four words are 0x10 bytes, so ENTER alone continues at 90000010.
  session.run_command("md 90000000 4");
  session.type("\r");
  session.expect("\r\n90000010: ");
  session.expect(Session::kPrompt);
  session.type("if true\rthen echo yes\rfi\r");
  session.expect("\r\n> then echo yes\r\n> fi\r\nyes\r\nVEXOR> ");
  session.type("while true; do sleep 1; done\r");
  session.run_for(3 * kSecond);
  // Ctrl-C has to end the whole loop and not just the current sleep, or the prompt would not
  // return.
  session.type("\3");
  session.expect(Session::kPrompt);
  EXPECT_EQ(session.run_command("echo $?"), "1\n");
}

TEST(Shell, NumbersMayEndWithACarriageReturn) {
  Session session = Session::booted({.spi_nor = true});
  session.board().sd_slot().insert(std::make_shared<simboard::SdCard>(simboard::Image(16 << 20)));
  // Older loaders also saved the carriage returns of imported text files.
  const std::string_view settings{"one=1\r\0zero=0\r\0kernel=90001000\r\0", 33};
  // The view's length of 33 is the 32 bytes of the three settings plus the literal's own closing
  // zero, which gives the double zero that ends an environment.
  session.write_memory(0x90000000, settings);
  // The import reads its size as hexadecimal, so 33 is converted to 21.
  session.run_ok("env import -b 90000000 " + output_of("printf %x " + std::to_string(settings.size())));
  // Gives "part start" a first partition to find and selects the bus for "i2c md".
  session.run_ok("gpt write mmc 0 'name=first,size=1MiB'; i2c dev 0");
  // A quoted variable keeps its trailing carriage return; without quotes, the shell drops it.
  for (const char *command :
       {"part start mmc 0 \"$one\"", "sf probe \"0:$zero\"", "log level \"$one\"", "i2c md 50 \"$zero\" 1",
        "sspi \"0:$zero\" 8 9f", "sleep \"0.$one\"", "test x${one}x = 'x1 x'", "mii info \"$one\""})
    session.run_ok(command);
  EXPECT_TRUE(session.run_command("bootm \"$kernel\"").starts_with("Wrong Image")) << "must not print the usage";
}

TEST(Shell, AScriptThatRunsItselfEndsAtThePrompt) {
  Session session = Session::booted();
  session.run_ok("setenv a 'run a; run a; echo after'");
  // Giving up must unwind all levels at once: no "after" appears, yet the rest of the typed line
  // still runs.
  EXPECT_EQ(session.run_command("run a; echo alive"), "Scripts are nested too deep, giving up\nalive\n");
  session.run_ok("setenv step 'setexpr n $n + 1; if itest $n < 30; then run step; fi'");
  // Nesting that ends by itself stays allowed at this depth, without the message.
  EXPECT_EQ(session.run_command("setenv n 0; run step; echo $n"), "30\n");
}

}  // namespace

}  // namespace tarn
