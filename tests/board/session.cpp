/*
 * Drives a simulated board through its console and collects what it prints. Everything that lets
 * the board run goes through run_until_stop(), which looks at its condition only when the board
 * stops; the console therefore requests a stop as soon as the awaited text is complete. Typed text
 * waits in the console's input until the board takes it, and `read` marks how much of the output
 * has been consumed. Booted boards are kept with a snapshot and lent to one session at a time. The
 * rest builds device trees with host tools and puts host programs or a lossy cable at the serial
 * port.
 */
#include "tests/board/session.h"

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <list>
#include <unistd.h>

#include "tests/board/host_program.h"

namespace tarn {

using simboard::Cpu;
using simboard::Reset;

// Owns the board as well as its snapshot, because a new session rewinds this same board instead of
// building another.
struct Session::Saved {
  std::unique_ptr<Board> board;
  std::shared_ptr<const Board::Snapshot> snapshot;
  std::string transcript;
  bool in_use = false;
};

namespace {

// Ends endless loops, which would take much too long to reach the limit of virtual time.
constexpr uint64_t kMostInstructions = 6'000'000'000;

// Filling in the defaults before booted() compares options makes an empty image equal to the
// explicit default. A second call changes nothing.
BoardOptions with_defaults(BoardOptions options) {
  static const Bytes image = simboard::read_file(BUILD_DIRECTORY "/q-tarn.bin");
  static const Bytes tree = simboard::read_file(BUILD_DIRECTORY "/vexor-board.dtb");
  if (options.image.empty()) options.image = image;
  if (options.tree.empty()) options.tree = tree;
  return options;
}

std::string plain_line_ends(std::string_view text) {
  std::string plain(text);
  std::erase(plain, '\r');
  return plain;
}

}  // namespace

// The size check keeps text that was already read from counting: with `read` at 10 and 7 awaited
// characters, no stop is requested before the output has 17.
void Session::Console::put_byte(uint8_t byte) {
  output.push_back(char(byte));
  if (!awaited.empty() && output.size() >= read + awaited.size() && output.ends_with(awaited))
    board->cpu.request_stop();
}

Session::Session(BoardOptions options, const std::function<void(Board &)> &prepare)
    : own_(std::make_unique<Board>(with_defaults(std::move(options)))), board_(own_.get()) {
  // The console is connected before the start, so that the transcript has the first byte.
  if (prepare) prepare(*board_);
  connect();
  board_->start(Reset::kPowerOn);
}

Session::Session(std::shared_ptr<Saved> saved) : saved_(std::move(saved)), board_(saved_->board.get()) {
  EXPECT_FALSE(saved_->in_use) << "two sessions would share a board";
  saved_->in_use = true;
  board_->restore(*saved_->snapshot);
  connect();
  console_.output = saved_->transcript;
  // Output from before the snapshot stays in the transcript but can't satisfy a later
  // read_until().
  console_.read = console_.output.size();
}

// A saved board outlives its session, so it must not keep pointers to this console or callbacks
// into this object.
Session::~Session() {
  board_->cpu.stop_at_handover(false);
  board_->console().connect(nullptr);
  board_->cpu.set_periodic_check({});
  board_->clock.set_waiting({});
  if (saved_) saved_->in_use = false;
}

void Session::connect() {
  console_.board = board_;
  board_->console().connect(&console_);
}

// `board_` still points to the board after ownership has moved, so the result must outlive this
// session's destructor.
std::shared_ptr<Session::Saved> Session::save() {
  auto saved = std::make_shared<Saved>();
  saved->transcript = transcript();
  saved->snapshot = board_->save();
  saved->board = std::move(own_);
  return saved;
}

Session Session::booted(BoardOptions options) {
  constexpr size_t kKept = 6;
  static std::list<std::pair<BoardOptions, std::shared_ptr<Saved>>> boards;  // most recently used first
  options = with_defaults(std::move(options));
  // A board in use is passed over even if its options match, so two simultaneous sessions with
  // equal options get two entries.
  auto found =
      std::ranges::find_if(boards, [&](auto &board) { return !board.second->in_use && board.first == options; });
  if (found != boards.end()) {
    boards.splice(boards.begin(), boards, found);
  } else {
    Session first(options);
    first.boot_to_prompt();
    // Saves the state in which the firmware waits for a key, shortly after it has printed the prompt.
    first.run_for(simboard::kMillisecond);
    boards.emplace_front(options, first.save());
    // Dropping an entry whose board is in use is harmless to its session, which shares ownership
    // of it.
    if (boards.size() > kKept) boards.pop_back();
  }
  return Session(boards.front().second);
}

// Returns kStillRunning both when `done` holds and when time or instructions run out, so callers
// that care must check which it was. After a power-off or violation it returns kPowerOff at once,
// until cycle_power().
Session::End Session::run_until_stop(Nanoseconds patience, const std::function<bool()> &done) {
  if (!powered_) return End::kPowerOff;
  Nanoseconds deadline = board_->clock.now() + patience;
  uint64_t last_instruction = board_->clock.state.instructions + kMostInstructions;
  auto expired = [&] {
    return board_->clock.now() >= deadline || board_->clock.state.instructions >= last_instruction;
  };
  auto look = [&] {
    if (expired()) board_->cpu.request_stop();
  };
  board_->cpu.set_periodic_check(look);
  board_->clock.set_waiting(look);
  End end = End::kStillRunning;
  while (!done() && !expired() && end == End::kStillRunning) {
    Cpu::Stop stop = board_->run();
    // A power cut takes precedence over whatever else stopped the board.
    if (board_->power.is_cut()) stop = Cpu::Stop::kPowerOff;
    switch (stop) {
      case Cpu::Stop::kRequested: break;
      case Cpu::Stop::kReset:
        resets_++;
        end = End::kReset;
        break;
      case Cpu::Stop::kPowerOff:
        powered_ = false;
        end = End::kPowerOff;
        break;
      case Cpu::Stop::kViolation:
        if (!violation_expected_)
          ADD_FAILURE() << "the firmware broke a rule of the hardware: " << *board_->rules.report();
        powered_ = false;
        end = End::kViolation;
        break;
      case Cpu::Stop::kHandover: end = End::kHandover; break;
    }
  }
  // The callbacks refer to local variables of this call, so they must be gone before it returns.
  board_->cpu.set_periodic_check({});
  board_->clock.set_waiting({});
  return end;
}

void Session::type(std::string_view text) {
  constexpr Nanoseconds kReactionTime = 300 * simboard::kMicrosecond;
  // Only text typed into an empty queue gets a new reaction time. In run_command(), the "\r" joins
  // the command that is still waiting and doesn't delay it.
  if (console_.next == console_.input.size()) console_.reaction = board_->clock.now() + kReactionTime;
  console_.input.append(text);
}

std::string Session::read_until(std::string_view text, Nanoseconds patience) {
  Nanoseconds deadline = board_->clock.now() + patience;
  console_.awaited = text;
  size_t found = std::string::npos;
  int restarts_left = 20;  // a board that restarts at once hardly uses up any time
  auto look = [&] { return (found = console_.output.find(text, console_.read)) != std::string::npos; };
  while (!look() && board_->clock.now() < deadline) {
    End end = run_until_stop(deadline - board_->clock.now(), look);
    // After 20 restarts, the next reset ends the wait. Running on without the text means that time
    // or the instruction limit is used up; another round would grant a fresh instruction limit.
    if (end == End::kReset && restarts_left--) restart();
    else if (end != End::kStillRunning) break;
    else if (!look()) break;
  }
  console_.awaited.clear();
  size_t start = console_.read;
  if (!look()) {
    // Shows at most the last 3000 characters, and none that were read before: with `read` at 100
    // and 10000 characters of output, it starts at 7000.
    size_t shown = std::max(start, console_.output.size() - std::min<size_t>(console_.output.size(), 3000));
    ADD_FAILURE() << "the board did not print \"" << text << "\" but:\n"
                  << plain_line_ends(console_.output.substr(shown));
    // Skips the unread output, so that the next read doesn't match leftovers of this failure.
    console_.read = console_.output.size();
    return console_.output.substr(start);
  }
  console_.read = found + text.size();
  return console_.output.substr(start, console_.read - start);
}

void Session::boot_to_prompt() {
  // If the countdown is disabled, the prompt appears without it, and no key is needed.
  console_.awaited = "Hit any key";
  auto ready = [&] {
    return console_.output.find("Hit any key", console_.read) != std::string::npos ||
           console_.output.find(kPrompt, console_.read) != std::string::npos;
  };
  run_until_stop(20 * kSecond, ready);
  // A key typed when the prompt is already there would end up in the next command.
  if (console_.output.find(kPrompt, console_.read) == std::string::npos) type(" ");
  expect(kPrompt);
}

std::string Session::run_command(std::string_view command, Nanoseconds patience) {
  type(command);
  type("\r");
  std::string output = plain_line_ends(read_until(kPrompt, patience));
  // For "echo hello\nhello\nVEXOR> ", this drops the echo up to the first line end and then the
  // prompt, which leaves "hello\n". A timed-out read may have no prompt to remove.
  size_t echo_end = output.find('\n');
  output.erase(0, echo_end == std::string::npos ? output.size() : echo_end + 1);
  if (output.ends_with(kPrompt)) output.erase(output.size() - kPrompt.size());
  // Removes the firmware's query for the terminal's size, which terminals don't display.
  constexpr std::string_view question = "\0337\033[r\033[999;999H\033[6n\0338";
  if (size_t place = output.find(question); place != std::string::npos) output.erase(place, question.size());
  return output;
}

std::string Session::run_ok(std::string_view command, Nanoseconds patience) {
  std::string output = run_command(command, patience);
  // This must be the very next command, since each command replaces "$?".
  EXPECT_EQ(run_command("echo $?"), "0\n") << "after: " << command << "\n" << output;
  return output;
}

// Doesn't wait for a prompt, as the violation stops the board. The session needs cycle_power()
// before it can run again.
std::string Session::run_into_violation(std::string_view command) {
  violation_expected_ = true;
  type(command);
  type("\r");
  End end = run_to_end();
  violation_expected_ = false;
  EXPECT_EQ(end, End::kViolation) << command;
  return board_->rules.report().value_or("");
}

// Ends early if the board resets or stops; a reset then shows only in resets().
void Session::run_for(Nanoseconds time) {
  run_until_stop(time, [] { return false; });
}

Session::End Session::run_to_end(Nanoseconds patience) {
  return run_until_stop(patience, [] { return false; });
}

void Session::cycle_power() {
  powered_ = true;
  board_->start(Reset::kPowerOn);
}

void Session::write_memory(uint64_t address, std::span<const std::byte> bytes) {
  std::ranges::copy(bytes, memory(address, bytes.size()).begin());
  // The bytes were written straight into the board's memory, so the board has to be told.
  board_->memory_changed(address, bytes.size());
}

uint32_t Session::word(uint64_t address) {
  uint32_t value;
  std::ranges::copy(memory(address, 4), reinterpret_cast<std::byte *>(&value));
  return value;
}

int Session::run_host_program(const std::vector<std::string> &arguments,
                              const std::function<SerialPeer &(SerialPeer &)> &cable) {
  HostProgram program(arguments);
  SerialPeer &end = cable ? cable(program) : program;
  board_->console().connect(&end);
  // Hands over the unread output and marks it as read. What the board prints from here on goes to
  // the program and not into the transcript.
  for (; console_.read < console_.output.size(); console_.read++) end.put_byte(uint8_t(console_.output[console_.read]));
  board_->clock.set_partner([&](Nanoseconds ahead) { return program.wait(ahead); });
  while (!program.finished()) {
    // Short slices let the loop notice soon that the program has ended, even if nothing stops the
    // board.
    End stopped = run_until_stop(kSecond / 10, [&] { return program.finished(); });
    if (stopped != End::kStillRunning) {
      ADD_FAILURE() << "the board stopped while it talked to " << arguments.front();
      break;
    }
  }
  // The callback refers to `program`, which is destroyed on return.
  board_->clock.set_partner({});
  board_->console().connect(&console_);
  return program.exit_status();
}

std::string output_of(const std::string &command) {
  std::string output;
  FILE *pipe = popen(command.c_str(), "r");
  // An int keeps the byte 0xff apart from EOF, so binary output such as a device tree blob
  // survives.
  for (int c; (c = fgetc(pipe)) != EOF;) output.push_back(char(c));
  EXPECT_EQ(pclose(pipe), 0) << command;
  return output;
}

Bytes board_tree_with(const std::string &nodes) {
  std::string source = output_of("dtc -q -I dtb -O dts " BUILD_DIRECTORY "/vexor-board.dtb");
  // dtc merges a second root node into the first, so `nodes` can add nodes or override properties
  // of existing ones. The quoted 'END' stops the shell from expanding anything in the source.
  std::string blob = output_of("dtc -q -I dts -O dtb <<'END'\n" + source + "/ {" + nodes + "};\nEND\n");
  auto bytes = std::as_bytes(std::span(blob));
  return {bytes.begin(), bytes.end()};
}

Bytes changed_board_tree(const std::vector<std::string> &changes) {
  // The process number keeps tests that run in parallel from sharing the file.
  const std::string file = testing::TempDir() + "changed-board-" + std::to_string(getpid()) + ".dtb";
  output_of("cp " BUILD_DIRECTORY "/vexor-board.dtb " + file);
  for (const std::string &change : changes) output_of("fdtput " + file + " " + change);
  Bytes tree = simboard::read_file(file);
  std::filesystem::remove(file);
  return tree;
}

// Takes bytes from the other end until one survives, and keeps it in `next_`, so repeated calls
// don't disturb it twice. Lost bytes are numbered too: if 0 and 1 are lost, the next has number 2.
bool DisturbedCable::has_byte() {
  while (!next_ && end_.has_byte()) next_ = disturb_(Direction::kToBoard, to_board_++, end_.take_byte());
  return next_.has_value();
}

// Needs a preceding has_byte() that returned true, because only that fills `next_`.
uint8_t DisturbedCable::take_byte() { return *std::exchange(next_, std::nullopt); }

void DisturbedCable::put_byte(uint8_t byte) {
  if (auto arriving = disturb_(Direction::kFromBoard, from_board_++, byte)) end_.put_byte(*arriving);
}

}  // namespace tarn
