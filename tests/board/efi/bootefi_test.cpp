// Starts UEFI programs from the console.
#include <fstream>

#include "tests/board/efi/system_partition.h"

namespace tarn {
namespace {

// Starts UEFI programs with the loader's bootefi command on a simulated board and checks the
// console output, the memory map and the state of devices. Programs are either the built-in hello
// or files from the build directory, which read_program() fetches and bootefi() copies into the
// board's memory. bootefi() only returns the command line; the test runs it and waits for the
// prompt, or types it if the program resets the board or switches it off. The command must be used
// before something else is loaded to the same address.
std::string read_program(const std::string &name) {
  std::ifstream file{BUILD_DIRECTORY "/firmware/efi_applications/" + name, std::ios::binary};
  return {std::istreambuf_iterator<char>(file), {}};
}

std::string bootefi(Session &session, const std::string &name) {
  std::string program = read_program(name);
  session.write_memory(0x90000000, program);
  char command[60];
  // The size is written in hexadecimal, as the console reads numbers: a program of 20480 bytes
  // gives "bootefi 90000000:5000".
  std::snprintf(command, sizeof command, "bootefi 90000000:%zx", program.size());
  return command;
}

TEST(Bootefi, HelloPrintsVersionOptionsAndBootDevice) {
  Session session = Session::booted();
  session.run_ok("setenv bootargs some options");
  std::string output = session.run_ok("bootefi hello");
  // The lines are searched for one by one, so other output may stand between them.
  for (const char *line : {"Hello, world!\n", "Running on UEFI 2.10\n", "Have device tree\n",
                           "Load options: some options\n", "Boot device: /MemoryMapped(0x0,"})
    EXPECT_NE(output.find(line), output.npos) << output;
}

// The terminal's answer would be mixed with keys typed ahead, so the size is requested the next time.
TEST(Bootefi, TheTerminalSizeIsNotRequestedWhileKeysArePending) {
  Session session = Session::booted();
  // The sequence moves the cursor to the far corner and asks for its position, which reveals the
  // size. The transcript keeps everything printed so far, so the check for absence must come
  // before the start that does ask.
  auto was_asked = [&] { return session.transcript().find("\33[999;999H\33[6n") != std::string::npos; };
  // The x after the line break is still unread when the program starts.
  session.type("bootefi hello\nx");
  session.expect(Session::kPrompt);
  EXPECT_FALSE(was_asked());
  // This submits the lone x as a command, which leaves no key pending for the next start.
  session.type("\n");
  session.expect(Session::kPrompt);
  session.run_ok("bootefi hello");
  EXPECT_TRUE(was_asked());
}

// Boot loaders look for their other files where they were loaded from.
TEST(Bootefi, AProgramKnowsTheFileThatItCameFrom) {
  // The partition gets a name so that one of the commands below can find it as "0#system" instead
  // of by number.
  SystemPartition medium{"--change-name=1:system"};
  std::ofstream{medium.folder + "/hello.efi", std::ios::binary} << read_program("hello_world.efi");
  medium.put("hello.efi", "hello.efi");
  medium.put("hello.efi", "efi/boot/bootaa64.efi");
  Session session = Session::booted();
  medium.insert_into(session);
  // Each command is paired with the file path that the program must report. The separators differ
  // with the way of loading. In the third case, a small piece of the file is loaded behind the
  // program, which must not change the program's known origin.
  const std::pair<const char *, const char *> ways[] = {
      {"load mmc 0:1 90000000 /hello.efi; bootefi 90000000", "/\\hello.efi"},
      {"load mmc 0#system 90000000 /hello.efi; bootefi 90000000", "/\\hello.efi"},
      {"load mmc 0:1 90000000 /hello.efi; setexpr behind 90000000 + $filesize;"
       "load mmc 0:1 $behind /hello.efi 20 1; bootefi 90000000",
       "/\\hello.efi"},
      {"setenv bootfile hello.efi; load mmc 0:1 90000000; bootefi 90000000", "/hello.efi"},
      {"setenv boot_targets mmc0; bootflow scan", "/efi\\boot\\bootaa64.efi"},
      {"setenv devtype mmc; setenv devnum 0; setenv distro_bootpart 1; run boot_efi_binary",
       "/efi\\boot\\bootaa64.efi"},
      {"efidebug boot add -b 1 hello mmc 0:1 /hello.efi; efidebug boot order 1; bootefi bootmgr", "/\\hello.efi"},
  };
  // All commands share one session, so variables set by one are still set for those after it.
  for (auto [command, file] : ways) {
    std::string output = session.run_command(command);
    EXPECT_NE(output.find("File path: " + std::string{file} + "\n"), output.npos) << command << "\n" << output;
    EXPECT_NE(output.find("/SD(0)/SD(0)/HD(1,GPT,"), output.npos) << command << "\n" << output;
  }
  // Without a size, bootefi depends on what it remembers of earlier loads, and nothing was loaded
  // to this address.
  EXPECT_EQ(session.run_command("bootefi 90001000"), "No UEFI binary known at 90001000\n");
  session.run_ok("load mmc 0:1 90000000 /hello.efi");  // overwrites the program known before
  session.run_ok("bootefi 90000000:$filesize");
}

TEST(Bootefi, OperatingSystemsGetAllMemory) {
  // 4096 MiB of memory that end at 0x180000000 begin at 0x80000000, so the upper part lies beyond
  // the reach of 32-bit addresses.
  Session session = Session::booted({.ram = 4096ull << 20});
  std::string map = session.run_ok("efidebug memmap"), top = "-0000000180000000";
  EXPECT_NE(map.find(top), map.npos) << map;
  session.run_ok("bootefi hello");
  EXPECT_NE(session.run_ok("efidebug memmap").find(top), map.npos) << "the memory above the loader is missing";
}

TEST(Bootefi, RepeatedStartsDontLeakDeviceTrees) {
  Session session = Session::booted();
  // The new tree is allocated before the old one is freed, so their addresses alternate.
  const char *twice = "bootefi hello $fdtcontroladdr; bootefi hello $fdtcontroladdr";
  // The first pair of starts brings the memory map to a steady state. After another pair the
  // addresses have alternated back, so a map that differs means that something was not freed.
  session.run_ok(twice);
  std::string map = session.run_ok("efidebug memmap");
  session.run_ok(twice);
  EXPECT_EQ(session.run_ok("efidebug memmap"), map);
}

TEST(Bootefi, RejectedCommandsPrintTheReason) {
  Session session = Session::booted();
  // The cases with address 90000000 need memory in which no program or device tree was placed, so
  // nothing may be loaded there earlier in this test.
  const std::pair<const char *, const char *> cases[] = {
      {"bootefi", "Usage:"},
      {"bootefi 0:100", "Usage:"},
      {"bootefi 90000000:0", "Usage:"},
      {"bootefi 90000000:100", "Not a PE-COFF file\nLoading image failed\n"},
      {"bootefi 10:100", "Loading image failed\n"},
      {"bootefi hello 90000000", "ERROR: invalid device tree\n"},
      {"bootefi hello 10", "ERROR: invalid device tree\n"},
  };
  for (auto [command, message] : cases) {
    std::string output = session.run_command(command);
    EXPECT_NE(output.find(message), output.npos) << command << "\n" << output;
  }
}

TEST(RuntimeServices, WorkAfterOtherLoaderMemoryIsOverwritten) {
  Session session = Session::booted();
  // The picture is taken before the program runs, to be compared once the program has done its
  // work.
  const auto screen = session.board().display.look().picture;
  session.type(bootefi(session, "after_the_loader.efi") + "\n");
  // The program ends in a reset instead of returning to the prompt. Stopping at this text allows
  // the comparison before the test goes on to the next start.
  std::string output = session.read_until("and a reset\r\n");
  EXPECT_TRUE(session.board().display.look().picture == screen) << "the frame buffer was overwritten";
  EXPECT_EQ(output.find("FAILED"), output.npos) << output;
  EXPECT_NE(output.find("variables at new addresses: ok"), output.npos) << output;
  session.expect("Hit any key");
}

TEST(ExitBootServices, StopsAllDevicesEvenIfAProgramUsesThem) {
  // The card is declared before the session and so destroyed after it. Its folder holds the image
  // of the USB stick that the board uses.
  SystemPartition card;
  card.run("truncate -s 16M stick");
  Session session = Session::booted();
  card.insert_into(session);
  session.board().usb.plug_in({.image = card.folder + "/stick"});
  session.run_ok("usb start");
  session.type(bootefi(session, "holds_everything.efi") + "\n");
  EXPECT_EQ(session.run_to_end(), Session::End::kPowerOff);  // the board reports devices that are still active
  session.board().usb.unplug_all();
  EXPECT_EQ(session.transcript().find("Unable to delete"), std::string::npos) << session.transcript();
}

// A program's events, keys, protocols and tables are removed when it ends, because its memory may be reused.
TEST(Bootefi, ResourcesOfAProgramAreRemovedWhenItEnds) {
  SystemPartition card;
  Session session = Session::booted();
  card.insert_into(session);
  std::string output = session.run_ok(bootefi(session, "leaves_everything.efi"));
  unsigned long start, size;
  size_t place = output.find("lay at ");
  // The position is tested first, because output can't be indexed with npos. Unless both numbers
  // are read, the test ends here, since start and size would have no value.
  ASSERT_TRUE(place != output.npos && std::sscanf(&output[place], "lay at %lx %lx", &start, &size) == 2) << output;
  EXPECT_EQ(session.board().ethernet.at_work(), nullptr);
  // Filling the program's former memory makes a forgotten pointer into it lead to garbage instead
  // of to code and data that happen to be intact.
  session.write_memory(start, std::string(size, '\xff'));
  // One command line collects the output for both checks below: the program's block device must be
  // gone, and its identifier must appear in neither the tables nor the handles.
  output = session.run_ok("part set efiloader 0 dos; efidebug tables; efidebug dh; bootefi hello");
  EXPECT_NE(output.find("Bad device"), output.npos) << output;
  EXPECT_EQ(output.find("964e5b21"), output.npos) << output;
  // The program had registered a function for all keys. It must not be called when keys are read later, as here for the
  // description of a new boot option.
  for (const char *keys : {"eficonfig\r", "\r", "\r", "key\r", "\33", "\33"}) {
    session.type(keys);
    // The menu gets a second to handle each key before the next one is typed.
    session.run_for(kSecond);
  }
  // The two escape keys must have left the menus. A prompt at the very end shows that the loader
  // is waiting for commands again.
  EXPECT_TRUE(session.transcript().ends_with(Session::kPrompt)) << session.transcript();
  session.expect(Session::kPrompt);
  // A second program must still be able to take the devices and run until the board is switched
  // off.
  session.type(bootefi(session, "holds_everything.efi") + "\n");
  EXPECT_EQ(session.run_to_end(), Session::End::kPowerOff) << session.transcript();
}

}  // namespace
}  // namespace tarn
