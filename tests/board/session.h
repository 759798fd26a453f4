// A board test reads like a session at the board's console: switch on, expect, type, expect.
//
//   auto session = Session::booted();                      // at the prompt, from a saved state: a few milliseconds
//   EXPECT_EQ(session.run_command("echo hello"), "hello\n");
//
//   Session session{{.exception_level = 1}};               // a real power-on
//   session.expect("Hit any key");
//   session.type(" ");
//   session.expect(Session::kPrompt);
#pragma once

#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include <gtest/gtest.h>

#include "simboard/board.h"

namespace tarn {

using simboard::Board;
using simboard::BoardOptions;
using simboard::Bytes;
using simboard::kSecond;
using simboard::Nanoseconds;
using simboard::PsciVersion;
using simboard::SerialPeer;
using simboard::TreePlace;

class Session {
 public:
  static constexpr std::string_view kPrompt = "VEXOR> ";

  // Switches a board on. Image and tree default to those of this build. `prepare` may add peripherals or change the
  // earlier stage's work before the first instruction.
  explicit Session(BoardOptions options = {}, const std::function<void(Board &)> &prepare = {});
  // A board that waits at its first prompt. Boards with equal options start from one saved state.
  static Session booted(BoardOptions options = {});
  // Goes on where a board was saved, for which only one session at a time can be in progress.
  struct Saved;
  explicit Session(std::shared_ptr<Saved> saved);
  // Ends this session, of a board that was switched on for it.
  std::shared_ptr<Saved> save();
  ~Session();
  Session(const Session &) = delete;
  Session &operator=(const Session &) = delete;

  Board &board() { return *board_; }

  // Runs until the console has printed `text` after what was read before, and returns everything up to and with it.
  // Fails the test when that does not happen in the virtual time given, or when the board switches itself off.
  std::string read_until(std::string_view text, Nanoseconds patience = 60 * kSecond);
  void expect(std::string_view text, Nanoseconds patience = 60 * kSecond) { read_until(text, patience); }
  // The first character comes a moment later, as from a person who has read what was expected; the others as fast as
  // the firmware takes them.
  void type(std::string_view text);

  // From power-on to the prompt, through the countdown.
  void boot_to_prompt();
  // Types a command at the prompt; returns what it printed, with plain line ends, without its echo and the next prompt.
  std::string run_command(std::string_view command, Nanoseconds patience = 60 * kSecond);
  // The same, for a command that must succeed (the shell's "$?" is 0).
  std::string run_ok(std::string_view command, Nanoseconds patience = 60 * kSecond);

  // Types a command that must break a rule of the hardware, and returns the board's report.
  std::string run_into_violation(std::string_view command);

  // Lets the board run for a while, whatever it prints.
  void run_for(Nanoseconds time);
  enum class End { kStillRunning, kReset, kPowerOff, kHandover, kViolation };
  // Runs until the firmware resets or switches off the board or enters an operating system.
  End run_to_end(Nanoseconds patience = 60 * kSecond);
  void restart() { board_->start(simboard::Reset::kSystem); }
  // Power off and on again, at this very instruction: RAM and backup registers are lost, fuses and media stay.
  void cycle_power();
  unsigned resets() const { return resets_; }

  std::span<std::byte> memory(uint64_t address, uint64_t length) { return board_->memory.at(address, length); }
  void write_memory(uint64_t address, std::span<const std::byte> bytes);
  void write_memory(uint64_t address, std::string_view text) {
    write_memory(address, std::as_bytes(std::span(text.data(), text.size())));
  }
  uint32_t word(uint64_t address);

  // Everything printed since power-on (or since the saved state), carriage returns included.
  const std::string &transcript() const { return console_.output; }

  // Connects a program of the host to the console, lets both run until the program ends, and gives back the console.
  // What the board has printed beyond the last text read is still on the line for it.
  // The program talks through its standard input and output, or opens the terminal itself: "{tty}" in an argument
  // becomes its path.
  // Returns its exit status. `cable`, if given, may damage or drop what passes.
  int run_host_program(const std::vector<std::string> &arguments,
                       const std::function<SerialPeer &(SerialPeer &)> &cable = {});

 private:
  struct Console : SerialPeer {
    bool has_byte() override { return next < input.size() && board->clock.now() >= reaction; }
    uint8_t take_byte() override { return uint8_t(input[next++]); }
    void put_byte(uint8_t byte) override;

    std::string input, output, awaited;
    size_t next = 0, read = 0;  // positions in `input` and `output`
    Nanoseconds reaction = 0;
    Board *board = nullptr;
  };

  void connect();
  End run_until_stop(Nanoseconds patience, const std::function<bool()> &done);

  bool violation_expected_ = false;
  std::shared_ptr<Saved> saved_;
  std::unique_ptr<Board> own_;
  Board *board_;
  Console console_;
  unsigned resets_ = 0;
  bool powered_ = true;
};

// The board's device tree with more in its root node, in the source form of dtc.
Bytes board_tree_with(const std::string &nodes);
// The same after some "fdtput" commands, given without the file's name.
Bytes changed_board_tree(const std::vector<std::string> &changes);

// What a program of the host prints.
std::string output_of(const std::string &command);

// A cable that can be disturbed: `disturb` sees every byte with its number and direction and returns what arrives,
// or nothing when the byte is lost.
class DisturbedCable : public SerialPeer {
 public:
  enum class Direction { kToBoard, kFromBoard };
  using Disturb = std::function<std::optional<uint8_t>(Direction, uint64_t number, uint8_t byte)>;

  DisturbedCable(SerialPeer &end, Disturb disturb) : end_(end), disturb_(std::move(disturb)) {}
  bool has_byte() override;
  uint8_t take_byte() override;
  void put_byte(uint8_t byte) override;

 private:
  SerialPeer &end_;
  Disturb disturb_;
  std::optional<uint8_t> next_;
  uint64_t to_board_ = 0, from_board_ = 0;
};

}  // namespace tarn
