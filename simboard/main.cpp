// simboard: runs a loader image on the simulated board, with the board's console in this terminal.
#include <cstdio>
#include <fstream>
#include <functional>
#include <iostream>
#include <string_view>
#include <utility>

#include "simboard/handover.h"
#include "simboard/media/cards/emmc.h"
#include "simboard/media/cards/sd_card.h"
#include "simboard/media/flash/spi_nor.h"
#include "simboard/media/network/recorded_network.h"
#include "simboard/media/network/tap_network.h"
#include "simboard/media/network/user_network.h"
#include "simboard/media/usb/remote_computer.h"
#include "simboard/options.h"
#include "simboard/terminal.h"

namespace tarn::simboard {

namespace {

// Builds a board from the command line, runs it with its console in the terminal, and turns the
// reason for stopping into the exit code. main_program() attaches media and network before
// power-on, then run() repeats board.run() until a stop is final. Checks made during the run only
// set flags and request a stop; run() then decides what the flags mean. The requested result files
// are written after the run, whatever its exit code, unless an exception ends the program.
enum ExitCode { kDone = 0, kFailed = 1, kWasReset = 2, kLimitReached = 3, kBrokeRule = 4, kPowerCut = 5 };

constexpr std::string_view kPrompt = "VEXOR> ";

// Connects the console to the terminal, and records when the console prints its first character and its first prompt.
class WatchedConsole : public SerialPeer {
 public:
  WatchedConsole(Terminal &terminal, Board &board) : terminal_(terminal), board_(board) {}
  // The order matters: held_back() looks at the terminal's next byte, so there must be one.
  bool has_byte() override { return terminal_.has_byte() && !held_back(); }
  uint8_t take_byte() override {
    uint8_t byte = terminal_.take_byte();
    // The byte that ends a line is still delivered; those after it wait until held_back() clears
    // the flag.
    ends_line_ = byte == '\n' || byte == '\r' || byte == kInterrupt;
    return byte;
  }
  void put_byte(uint8_t byte) override {
    terminal_.put_byte(byte);
    previous_ = std::exchange(last_, char(byte));
    // Once the whole prompt has been seen, neither milestone is reported again.
    if (matched_ == kPrompt.size()) return;
    board_.milestone("console ready");
    // After a mismatch, the same character may begin a new match: in "VEVEXOR> ", the second V
    // fails as the third character and then counts as the first. Starting over is enough because V
    // occurs only once in the prompt.
    if (char(byte) != kPrompt[matched_]) matched_ = 0;
    if (char(byte) == kPrompt[matched_]) matched_++;
    if (matched_ == kPrompt.size()) board_.milestone("prompt");
  }

 private:
  static constexpr uint8_t kInterrupt = 3;  // Ctrl-C
  static constexpr Nanoseconds kSilentQuestion = 10 * kSecond;

  // A running command polls for Ctrl-C and discards other keys. So the next line of a script is held back until the
  // firmware waits for it, as a person would do.
  bool held_back() {
    // The next line is released at once for a person at the terminal, for Ctrl-C or when the
    // console offers a choice. Otherwise the firmware must have waited for input for 1 ms after a
    // prompt or question, or for 10 s after other output. The flag then stays clear, so the rest
    // of the line passes without further waiting.
    if (terminal_.interactive() || terminal_.next_byte() == kInterrupt ||
        (last_ == ' ' && board_.console().offers_choice()) ||
        board_.console().waited_for_input() >= (asks() ? kMillisecond : kSilentQuestion))
      ends_line_ = false;
    return ends_line_;
  }

  // Whether the console's last output is a prompt or a question. Otherwise the firmware is probably waiting for
  // something else, such as a reply from the network, and only polls for Ctrl-C.
  bool asks() const { return last_ == ' ' && std::string_view(">?:").contains(previous_); }

  Terminal &terminal_;
  Board &board_;
  size_t matched_ = 0;
  bool ends_line_ = false;
  char previous_ = 0, last_ = 0;  // the last two characters printed
};

// Each medium is optional and is attached only if its option is given.
void insert_media(Board &board, const Options &options) {
  if (options.sd) board.sd_slot().insert(std::make_shared<SdCard>(Image(*options.sd, Image::Changes::kWrittenToFile)));
  auto flash_image = [](const std::filesystem::path &file, uint64_t size) {
    // Erased flash reads as 0xff.
    return Image(file, Image::Changes::kWrittenToFile, size, std::byte(0xff));
  };
  if (options.hyperflash) {
    constexpr auto &kChip = HyperFlash::kS26hl512t;
    board.connect(std::make_shared<HyperFlash>(kChip, board.clock, flash_image(*options.hyperflash, kChip.size)));
  }
  if (options.spi_nand) {
    const SpiNandShape &shape = spi_nand_shape("W25N01GV");
    board.connect(std::make_shared<SpiNand>(shape, flash_image(*options.spi_nand, shape.size())));
  }
  if (options.nand) board.connect(std::make_shared<RawNand>(*options.nand));
  if (options.emmc) board.emmc_slot().insert(std::make_shared<Emmc>(*options.emmc));
  // On each port the first stick is plugged in directly and further ones sit behind a hub.
  // Addresses are compared instead of paths, so naming the same file twice still gives one direct
  // stick.
  for (const auto &[sticks, port] : {std::pair(&options.usb_sticks, UsbDisk::Port::kHost),
                                     std::pair(&options.usb3_sticks, UsbDisk::Port::kDualRole)})
    for (const std::filesystem::path &stick : *sticks)
      board.usb.plug_in({.image = stick, .port = port, .behind_hub = &stick != &sticks->front()});
  if (options.nor) board.spi.connect(0, std::make_shared<SpiNor>(*options.nor));
}

void plug_in(Board &board, const Options &options) {
  if (!options.usb_host.empty())
    board.usb_port.plug_into(std::make_shared<RemoteComputer>(options.usb_host, options.usb_host_monitor));
  std::shared_ptr<Network> network;
  if (options.tap.empty())
    network = std::make_shared<UserNetwork>(UserNetwork::Settings{options.tftp.value_or(""), options.boot_file});
  else network = std::make_shared<TapNetwork>(options.tap);
  // The recorder wraps whichever network was chosen, so it must come after that choice.
  if (options.pcap) network = std::make_shared<RecordedNetwork>(std::move(network), *options.pcap);
  board.ethernet.plug_into(std::move(network));
}

ExitCode run(Board &board, Terminal &terminal, const Options &options) {
  constexpr Nanoseconds kPatience = 5 * kSecond;
  // Without a limit this is the largest number of nanoseconds, which simulated time does not reach
  // in practice.
  const Nanoseconds limit = options.limit ? Nanoseconds(*options.limit * kSecond) : ~Nanoseconds(0);
  // Longer than the 128 s that WatchdogService allows at most, so a hang is declared only when
  // even the slowest watchdog would have acted.
  constexpr Nanoseconds kLongestWatchdog = 130 * kSecond;
  bool gave_up = false, input_over = false, hangs = false;
  // Sets the flags that the kRequested case reads. When a script's input has ended, the firmware
  // still gets 5 s of waiting for input before the run counts as over, so that the last command
  // can finish.
  auto look = [&] {
    gave_up = board.clock.now() >= limit;
    input_over = terminal.left() || terminal.output_failed() ||
                 (terminal.at_end() && board.console().waited_for_input() >= kPatience);
    hangs = board.cpu.hangs_for() >= kLongestWatchdog;
    if (gave_up || input_over || hangs) board.cpu.request_stop();
  };
  board.cpu.set_periodic_check([&] {
    terminal.flush();
    terminal.look_for_leave_key();
    look();
  });
  // The same check is made while the clock waits, so limits also apply then.
  board.clock.set_waiting(look);
  for (;;) {
    switch (board.run()) {
      case Cpu::Stop::kPowerOff: return kDone;
      case Cpu::Stop::kHandover:
        board.milestone("hand-over");
        terminal.flush();
        if (options.handover) write_handover(board, *options.handover);
        else
          std::cerr << "\r\nsimboard: the loader has handed over to an operating system. The simulated board runs only "
                       "the loader; scripts/boot-kernel also runs Linux.\r\n";
        return kDone;
      case Cpu::Stop::kReset:
        // With the reboot option, the board starts again and the loop goes on; the time limit is
        // not extended.
        if (!options.reboot) return kWasReset;
        board.start(Reset::kSystem);
        break;
      case Cpu::Stop::kViolation:
        terminal.flush();
        std::cerr << "\r\nsimboard: the firmware broke a rule of the hardware: " << *board.rules.report() << "\r\n";
        return kBrokeRule;
      case Cpu::Stop::kRequested:
        // This must come before the test of `input_over`, which look() also sets when output
        // fails; otherwise a lost console would count as success.
        if (terminal.output_failed()) throw std::runtime_error("cannot write the console to standard output");
        if (board.power.is_cut()) return kPowerCut;
        // Ranks above a hang or the time limit if several flags are set at once.
        if (input_over) return kDone;
        if (hangs) {
          terminal.flush();
          std::cerr << "\r\nsimboard: the firmware hangs, and no watchdog resets the board\r\n";
          return kLimitReached;
        }
        if (gave_up) {
          terminal.flush();
          std::cerr << "\r\nsimboard: the time limit is reached\r\n";
          return kLimitReached;
        }
        // No flag is set, so the board simply runs on.
        break;
    }
  }
}

// The stream is checked only after closing, so one test covers failures to open, to write and to
// flush.
void write_file(const std::filesystem::path &path, const std::function<void(std::ostream &)> &write) {
  std::ofstream file(path, std::ios::binary | std::ios::trunc);
  write(file);
  file.close();
  if (!file) throw std::runtime_error("cannot write " + path.string());
}

void write_results(Board &board, const Options &options) {
  for (auto &[address, length, path] : options.dumps)
    write_file(path, [&](std::ostream &file) {
      auto bytes = board.memory.at(address, length);
      file.write(reinterpret_cast<const char *>(bytes.data()), std::streamsize(bytes.size()));
    });
  if (options.screenshot) {
    Display::View view = board.display.look();
    if (!view.dark_because.empty()) std::cerr << "simboard: the display is dark: " << view.dark_because << "\r\n";
    // A dark display may still have a picture, which is saved; without a width there is none, and
    // no file appears.
    if (view.picture.width) write_picture(view.picture, *options.screenshot);
  }
  if (options.stats)
    write_file(*options.stats, [&](std::ostream &file) {
      // Added before the list is read, so that the table includes the end of the run.
      board.milestone("end");
      file << "point\tinstructions\tmicroseconds\n";
      for (auto &[name, instructions, time] : board.milestones())
        file << name << '\t' << instructions << '\t' << time / kMicrosecond << '\n';
    });
  if (options.trace)
    write_file(*options.trace, [&](std::ostream &file) {
      for (uint64_t block : board.cpu.traced_blocks()) file << "0x" << std::hex << board.link_address(block) << '\n';
    });
  if (options.profile)
    write_file(*options.profile, [&](std::ostream &file) {
      // The number base sticks to the stream, so each line must switch to hexadecimal for the
      // address and back to decimal for the count.
      for (auto [block, instructions] : board.cpu.block_profile())
        file << "0x" << std::hex << board.link_address(block) << ' ' << std::dec << instructions << '\n';
    });
}

int main_program(int argc, char **argv) {
  Options options = parse_options(argc, argv, std::filesystem::read_symlink("/proc/self/exe").parent_path());
  if (options.help) {
    std::cout << kUsage << std::flush;
    // The flush comes first, so that help text which cannot be written is reported as a failure.
    return std::cout ? kDone : kFailed;
  }
  Board board(std::move(options.board));
  if (options.real_time) board.clock.follow_wall_clock();
  // Tracing and profiling are switched on before the board starts, so that they cover its first
  // instructions.
  if (options.trace) board.cpu.trace(65536);
  if (options.profile) board.cpu.profile();
  board.cpu.stop_at_handover(true);
  insert_media(board, options);
  plug_in(board, options);
  board.start(Reset::kPowerOn);
  if (options.power_cut) board.power.cut_after(*options.power_cut);

  ExitCode code;
  {
    // The block ends the terminal's life before the results are written. The console refers to the
    // terminal, so it is declared second and destroyed first.
    Terminal terminal;
    WatchedConsole console(terminal, board);
    board.console().connect(&console);
    // Waits in the terminal only while input can still come. The end is tested again afterwards,
    // because input may end during the wait.
    board.clock.set_partner([&](Nanoseconds ahead) {
      if (!terminal.at_end()) terminal.wait(ahead);
      return !terminal.at_end();
    });
    code = run(board, terminal, options);
  }
  write_results(board, options);
  return code;
}

}  // namespace

}  // namespace tarn::simboard

// Errors from anywhere in the program end here as one message and exit code 1, the same number as
// kFailed.
int main(int argc, char **argv) {
  try {
    return tarn::simboard::main_program(argc, argv);
  } catch (const std::exception &error) {
    std::cerr << "simboard: " << error.what() << '\n';
    return 1;
  }
}
