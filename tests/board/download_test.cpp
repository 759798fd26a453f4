// Ordinary programs send files over the console's serial line. The files must arrive intact, even if the line has
// errors.
#include <algorithm>
#include <filesystem>
#include <fstream>
#include <random>

#include "tests/board/session.h"

namespace tarn {

namespace {

// Sends files to a simulated board and compares its memory or flash with what was sent. transfer()
// does one run on a fresh session: it starts the receiving command, waits for the ready message,
// lets a host program send, and leaves the comparison to expect_received(). The parameterized
// tests run it for each protocol, on an undisturbed line and on a disturbed one. S-Records are
// typed as text instead, and further tests check refused or aborted downloads. The commands repeat
// this address as text, so both must be changed together.
constexpr uint64_t kAddress = 0x90000000;

struct Protocol {
  const char *name;
  const char *command;
  const char *sender;  // a shell command; $1 is the file and $2 the terminal
};

// The sender speaks the protocol on its standard input and output, so the shell connects both to
// the terminal.
const Protocol kXmodem{"Xmodem", "loadx", "sx -q $1 <$2 >$2 2>/dev/null"};
const Protocol kXmodem1k{"Xmodem1k", "loadx", "sx -q -k $1 <$2 >$2 2>/dev/null"};
const Protocol kYmodem{"Ymodem", "loady", "sb -q $1 <$2 >$2"};
// Kermit's short checksum can miss two errors in one packet, so packets are kept short.
const Protocol kKermit{"Kermit", "loadb",
                       "kermit -Y -q -l $2 -C 'set carrier-watch off, set transfer display none, "
                       "set file type binary, set send packet-length 250, send '$1', exit'"};

// Random data with runs of the characters that have a meaning in the protocols.
std::string file_content(size_t size) {
  // The size is also the seed, so a size gives the same content in each run. It must not be 0,
  // because back() needs a character.
  std::mt19937 random{uint32_t(size)};
  std::string content(size, '\0');
  for (char &c : content) c = char(random());
  // As 1009 % 6 is 1, successive runs take the six characters in turn: 100 % 6 is 4 and gives '#',
  // 1109 % 6 is 5 and gives 0x03, 2118 % 6 is 0 and gives 0x1a.
  for (size_t i = 100; i + 40 < size; i += 1009) content.replace(i, 30, 30, "\x1a\x18\x01\x04#\x03"[i % 6]);
  // These runs end just before a multiple of 1024, so a full block can end like padding. With size
  // 1025, positions 1016 to 1023 are 0x1a and one character follows; with size 1024 the condition
  // fails.
  for (size_t i = 1016; i + 8 < size; i += 1024) content.replace(i, 8, 8, '\x1a');
  content.back() = 'e';  // X-Modem cannot tell padding from data
  return content;
}

class TemporaryFile {
 public:
  // The temporary stream is closed at the end of the statement, so the file is complete before a
  // sender opens it.
  explicit TemporaryFile(const std::string &content) { std::ofstream{path_, std::ios::binary} << content; }
  ~TemporaryFile() { std::filesystem::remove(path_); }
  std::string path() const { return path_; }

 private:
  // The process number keeps parallel test processes apart. Two objects alive in one process would
  // share the file, so one must be gone before the next is made.
  std::filesystem::path path_ =
      std::filesystem::path{testing::TempDir()} / ("download" + std::to_string(getpid()) + ".bin");
};

void expect_received(Session &session, const std::string &content) {
  session.run_for(2 * kSecond);
  // The dot ends the number, so a longer one can't match: 5000 bytes must give "size=1388.", in
  // hexadecimal.
  session.type("echo size=$filesize.\n");
  char size[32];
  snprintf(size, sizeof size, "size=%zx.", content.size());
  session.expect(size);
  session.expect(Session::kPrompt);
  // The extra byte shows whether the loader wrote too much. This relies on it being zero before
  // the download.
  auto memory = session.memory(kAddress, content.size() + 1);
  auto expected = std::as_bytes(std::span{content});
  // If nothing differs, in2 reaches the end of the content and its offset equals the size.
  // Otherwise the offset is the position of the first wrong byte.
  auto difference = std::ranges::mismatch(memory.first(content.size()), expected);
  EXPECT_EQ(difference.in2 - expected.begin(), ptrdiff_t(content.size())) << "the first different byte";
  EXPECT_EQ(memory[content.size()], std::byte{0}) << "written past the end";
}

void transfer(const Protocol &protocol, size_t size, const DisturbedCable::Disturb &disturb = {}) {
  SCOPED_TRACE(size);
  Session session = Session::booted();
  std::string content = file_content(size);
  TemporaryFile file{content};
  session.type(std::string{protocol.command} + " 90000000\n");
  session.expect("bps...\r\n");
  // The second "sh" becomes $0 of the script, which makes the path $1 and the terminal $2.
  std::vector<std::string> arguments{"sh", "-c", protocol.sender, "sh", file.path(), "{tty}"};
  // The cable is created by the callback but lives here, because the callback returns a reference
  // to it that must stay valid during the transfer.
  std::optional<DisturbedCable> cable;
  auto connect = [&](SerialPeer &end) -> SerialPeer & { return cable.emplace(end, disturb); };
  EXPECT_EQ(disturb ? session.run_host_program(arguments, connect) : session.run_host_program(arguments), 0);
  expect_received(session, content);
}

// Flash memory can't be written with ordinary stores, and only erased bytes can be programmed.
TEST(KermitTest, AFileIsWrittenToFlashOnlyIfItIsErased) {
  Session session = Session::booted({.hyperflash = true});
  auto send = [&](const std::string &content, const char *outcome) {
    TemporaryFile file{content};
    session.type("loadb 60800000\n");
    session.expect("bps...\r\n");
    // The sender's exit status is not checked, since one download is meant to be refused. The
    // loader's own status in $? decides.
    session.run_host_program({"sh", "-c", kKermit.sender, "sh", file.path(), "{tty}"});
    session.run_for(2 * kSecond);
    session.type("echo outcome=$?.\n");
    session.expect(outcome);
  };
  const std::string content = file_content(5001);
  send(content, "outcome=0.");
  send(std::string(100, '\xff'), "outcome=1.");
  Bytes stored(content.size());
  // The download address 0x60800000 is offset 0x800000 in the flash. Reading after the refused
  // download also proves that the first file survived it.
  session.board().octal1.hyperflash()->image().read(0x800000, stored);
  EXPECT_TRUE(std::ranges::equal(stored, std::as_bytes(std::span{content})));
}

class DownloadTest : public testing::TestWithParam<Protocol> {};

TEST_P(DownloadTest, FilesOfEverySizeArrive) {
  // None of these sizes needs only one or two characters of padding: X-Modem would take them for data.
  for (size_t size : {1, 125, 128, 129, 1021, 1024, 1025, 70000}) transfer(GetParam(), size);
}

// Bytes are lost and bits are flipped, about one in some thousand bytes, also in block headers.
TEST_P(DownloadTest, FilesArriveIntactOverANoisyLine) {
  std::mt19937 random{1};
  transfer(GetParam(), 20000, [&](DisturbedCable::Direction direction, uint64_t number, uint8_t byte) {
    std::optional<uint8_t> arriving = byte;
    // Only the sender's bytes are disturbed, and neither the first 200 nor those after number
    // 20000, so the start and the end of the transfer get through.
    if (direction == DisturbedCable::Direction::kFromBoard || number < 200 || number > 20000) return arriving;
    if (random() % 8000 == 0) arriving.reset();
    else if (random() % 3000 == 0) *arriving ^= uint8_t(1 << random() % 8);
    return arriving;
  });
}

INSTANTIATE_TEST_SUITE_P(Board, DownloadTest, testing::Values(kXmodem, kXmodem1k, kYmodem, kKermit),
                         [](const testing::TestParamInfo<Protocol> &info) { return std::string{info.param.name}; });

TEST(XModemTest, CtrlCEndsTheWaitForASender) {
  for (const char *command : {"loadx", "loady"}) {
    for (Nanoseconds wait : {1, 3}) {
      Session session = Session::booted();
      session.type(std::string{command} + "\n");
      session.expect("bps...\r\n");
      session.run_for(wait * kSecond);
      session.type("\3\3\3");
      session.expect("download aborted\r\nVEXOR> ", 5 * kSecond);
    }
  }
}

// Converts a file to S-Records: plain text, which is sent without a protocol.
std::string srec_cat(const std::string &path, const std::string &options) {
  std::string command = "srec_cat " + path + " -binary " + options + " -o - -motorola";
  FILE *pipe = popen(command.c_str(), "r");
  std::string text;
  // The result stays an int until it is compared, because a char could not tell the byte 0xff from
  // EOF.
  for (int c; (c = fgetc(pipe)) != EOF;) text.push_back(char(c));
  EXPECT_EQ(pclose(pipe), 0) << command;
  return text;
}

TEST(SRecordTest, FilesArrive) {
  for (size_t size : {1, 5000}) {
    Session session = Session::booted();
    std::string content = file_content(size);
    TemporaryFile file{content};
    session.type("loads 10000000\n");
    session.expect("Ready for S-Record download ...\r\n");
    // The loader adds its argument to the record addresses: 0x80000000 + 0x10000000 is kAddress.
    // The start address is printed without this addition.
    session.type(srec_cat(file.path(), "-offset 0x80000000 -execution-start-address 0x80000010"));
    session.expect("## Start Addr      = 0x80000010");
    session.expect(Session::kPrompt);
    expect_received(session, content);
  }
}

TEST(SRecordTest, ADamagedRecordAbortsTheDownload) {
  Session session = Session::booted();
  session.type("loads\n");
  session.expect("Ready for S-Record download ...\r\n");
  // A checksum is the complement of the sum's low byte. The first record adds up to 0x1fc, which
  // gives 03. The second adds up to 0x1fe and would need 01, but carries 02.
  session.type("S30790000000AABB03\nS30790000002AABB02\nS705900000006A\n");
  session.expect("## S-Record download aborted", 5 * kSecond);
}

TEST(SRecordTest, TheRunningLoaderIsProtected) {
  Session session = Session::booted();
  char address[32];
  // The program counter lies in the running loader. Used as the offset, it moves the record for
  // address 0 onto that code.
  snprintf(address, sizeof address, "%llx", (unsigned long long)session.board().cpu.pc());
  session.type(std::string{"loads "} + address + "\n");
  session.expect("Ready for S-Record download ...\r\n");
  session.type("S1050000AABB95\n");
  session.expect("Cannot overwrite reserved area");
  session.expect("## S-Record download aborted");
  session.expect(Session::kPrompt);
  EXPECT_EQ(session.run_command("echo alive"), "alive\n");
}

}  // namespace

}  // namespace tarn
