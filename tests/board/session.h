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

  // Switches a board on. Image and tree default to those of this build. `prepare` runs before the first instruction: it
  // may add peripherals or change what the earlier boot stage has set up.
  explicit Session(BoardOptions options = {}, const std::function<void(Board &)> &prepare = {});
  // Returns a session on a board at its first prompt. Boards with equal options start from the same saved state.
  static Session booted(BoardOptions options = {});
  // Continues from a saved state, which only one session at a time can use.
  struct Saved;
  explicit Session(std::shared_ptr<Saved> saved);
  // Saves the board's state and ends this session. Only for a session that has switched on its own board.
  std::shared_ptr<Saved> save();
  ~Session();
  Session(const Session &) = delete;
  Session &operator=(const Session &) = delete;

  Board &board() { return *board_; }

  // Runs until the console has printed `text` after what was read before. Returns the output up to and including
  // `text`. Fails the test if `text` doesn't appear within the given virtual time, or if the board switches itself off.
  std::string read_until(std::string_view text, Nanoseconds patience = 60 * kSecond);
  void expect(std::string_view text, Nanoseconds patience = 60 * kSecond) { read_until(text, patience); }
  // Types text at the console. The first character comes after a short reaction time, as from a person who has read
  // what was expected, the others as fast as the firmware takes them.
  void type(std::string_view text);

  // Runs from power-on to the prompt, and stops the countdown by a key.
  void boot_to_prompt();
  // Types a command at the prompt. Returns its output without the echo, the next prompt, and carriage returns.
  std::string run_command(std::string_view command, Nanoseconds patience = 60 * kSecond);
  // Like run_command(), but fails the test if the command fails (the shell's "$?" isn't 0).
  std::string run_ok(std::string_view command, Nanoseconds patience = 60 * kSecond);

  // Types a command that must break a rule of the hardware, and returns the board's report.
  std::string run_into_violation(std::string_view command);

  // Lets the board run for a while, whatever it prints.
  void run_for(Nanoseconds time);
  enum class End { kStillRunning, kReset, kPowerOff, kHandover, kViolation };
  // Runs until a reset, a power-off or, after cpu.stop_at_handover(true), a hand-over.
  End run_to_end(Nanoseconds patience = 60 * kSecond);
  void restart() { board_->start(simboard::Reset::kSystem); }
  // Switches the power off and on again at the current instruction: RAM and backup registers are lost, fuses and media
  // keep their contents.
  void cycle_power();
  unsigned resets() const { return resets_; }

  std::span<std::byte> memory(uint64_t address, uint64_t length) { return board_->memory.at(address, length); }
  void write_memory(uint64_t address, std::span<const std::byte> bytes);
  void write_memory(uint64_t address, std::string_view text) {
    write_memory(address, std::as_bytes(std::span(text.data(), text.size())));
  }
  uint32_t word(uint64_t address);

  // All output since the first power-on, including that from before a saved state, with carriage returns.
  const std::string &transcript() const { return console_.output; }

  // Connects a program of the host to the console in place of this session, and runs both until the program ends. The
  // program first gets the board's output that this session hasn't read yet.
  // It uses its standard input and output, or opens the terminal itself: "{tty}" in an argument is replaced by the
  // terminal's path.
  // `cable`, if given, may damage or drop bytes on the way. Returns the program's exit status.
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

// Returns the board's device tree with `nodes`, in dtc's source format, added to the root node.
Bytes board_tree_with(const std::string &nodes);
// Returns the board's device tree, changed by "fdtput" commands, which are given without the file name.
Bytes changed_board_tree(const std::vector<std::string> &changes);

// Runs a shell command on the host, and returns what it prints.
std::string output_of(const std::string &command);

// A cable that can damage or lose bytes: `disturb` gets every byte with its direction and number, and returns the byte
// that arrives, or nothing if it is lost.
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
