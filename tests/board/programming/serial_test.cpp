// The programming service on a serial port, used by a host tool that follows the protocol, or breaks it.
#include <numeric>

#include "simboard/soc/system/tamp.h"
#include "tests/board/programming/product.h"
#include "tests/board/usb/dfu_host.h"
#include "tests/images.h"

namespace tarn {
namespace {

using simboard::kMicrosecond;
using simboard::kMillisecond;

// Plays the host's part of the serial programming protocol against a simulated board. Flasher is
// the other end of the console's line: send() queues bytes, and receive() lets the board's clock
// run, while the board fetches them through take_byte() and answers through put_byte(). Commands,
// packets and whole images build on these two. A test starts a board with the boot context of a
// serial start, waits for its NACK, connects, and then follows the phases that the board asks for,
// or disturbs them.
constexpr uint8_t kAck = 0x79, kNack = 0x1f, kAbort = 0x5f, kNothing = 0;

// The host at the other end of the line: 115200 baud, eight bits and even parity.
class Flasher : public SerialPeer {
 public:
  enum Command : uint8_t {
    kGet = 0x00,
    kGetVersion = 0x01,
    kGetId = 0x02,
    kGetPhase = 0x03,
    kReadMemory = 0x11,
    kReadPartition = 0x12,
    kStart = 0x21,
    kDownload = 0x31,
  };
  // Given to start() in place of an address, this tells the board that the data of the current
  // phase is complete.
  static constexpr uint32_t kEndOfPhase = 0xffffffff;
  // With start, parity and stop bit, a byte takes 11 bits, and 11 / 115200 s is about 95
  // microseconds.
  Nanoseconds byte_time = 95 * kMicrosecond;

  // The destructor detaches this object through session_, so the session must outlive it.
  explicit Flasher(Session &session) : session_(session) { session.board().console().connect(this); }
  ~Flasher() override { session_.board().console().connect(nullptr); }

  // Only queues the bytes; they travel while the session runs. The first is due one byte time from
  // now at the earliest.
  void send(std::string_view bytes) {
    next_ = std::max(next_, session_.board().clock.now() + byte_time);
    sent_ += bytes;
  }
  // Runs the board until count bytes are there, the patience is over or the board resets, so it
  // may return fewer. Surplus bytes stay for the next call. One step covers all that is still
  // queued: for a packet of 258 bytes, 200 + 258 * 95 = 24710 microseconds.
  std::string receive(size_t count, Nanoseconds patience = 2 * kSecond) {
    Nanoseconds end = session_.board().clock.now() + patience;
    while (received_.size() < count && session_.board().clock.now() < end && !session_.resets())
      session_.run_for(200 * kMicrosecond + sent_.size() * byte_time);
    std::string bytes = received_.substr(0, count);
    received_.erase(0, count);
    return bytes;
  }
  // Silence becomes kNothing, so a zero byte from the board can't be told from it.
  uint8_t answer(Nanoseconds patience = 2 * kSecond) {
    std::string byte = receive(1, patience);
    return byte.empty() ? kNothing : uint8_t(byte[0]);
  }

  // The board starts with a NACK. The host answers with this byte to connect.
  bool connect() {
    send("\x7f");
    return answer() == kAck;
  }
  // The code is followed by its complement, 0x03 by 0xfc, which lets the board notice damage.
  uint8_t command(Command id) {
    send(std::string{char(id), char(~id)});
    return answer();
  }
  // Returns the data of an answer, which is preceded by its length minus one.
  std::string ask(Command id) {
    if (command(id) != kAck) return "refused";
    std::string length = receive(1), text = receive(length.empty() ? 0 : size_t(uint8_t(length[0])) + 1);
    return answer() == kAck ? text : "not ended";
  }

  struct Phase {
    int number = -1;
    std::string message;
  };
  Phase phase() {
    // The answer holds the phase, four bytes that aren't looked at, the length of the message and
    // the message. With 36 characters, that makes 42 bytes, announced as 41. An incomplete answer
    // yields the number -1.
    if (command(kGetPhase) != kAck) return {};
    size_t length = size_t(answer());
    std::string bytes = receive(length + 1);
    if (bytes.size() != length + 1 || bytes.size() < 6 || answer() != kAck) return {};
    EXPECT_EQ(size_t(uint8_t(bytes[5])), bytes.size() - 6);
    return {uint8_t(bytes[0]), bytes.substr(6)};
  }

  // Big-endian, followed by the XOR of the four bytes: 0x10 becomes 00 00 00 10 10.
  static std::string word(uint32_t value) {
    std::string bytes = {char(value >> 24), char(value >> 16), char(value >> 8), char(value)};
    return bytes + sum(bytes);
  }
  static char sum(std::string_view bytes) {
    return std::accumulate(bytes.begin(), bytes.end(), char(0), [](char a, char b) { return char(a ^ b); });
  }

  // The first byte is the size minus one, so data must have 1 to 256 bytes. The sum covers that
  // byte, too.
  static std::string framed(std::string_view data) {
    std::string packet = char(data.size() - 1) + std::string(data);
    return packet + sum(packet);
  }
  // Takes bytes that are already framed, so that a test can damage them. The top byte of the
  // number selects the operation, as 0xf2 does for the fuses; the rest counts the packets.
  uint8_t packet(uint32_t number, std::string_view bytes) {
    if (uint8_t refused = command(kDownload); refused != kAck) return refused;
    send(word(number));
    if (uint8_t refused = answer(); refused != kAck) return refused;
    send(bytes);
    return answer();
  }
  // Numbers the packets from 0 and stops at the first that isn't acknowledged. Empty data sends
  // nothing and returns kAck.
  uint8_t download(std::string_view data) {
    constexpr size_t kPacket = 256;
    uint8_t result = kAck;
    for (uint32_t number = 0; !data.empty() && result == kAck; number++) {
      result = packet(number, framed(data.substr(0, kPacket)));
      data.remove_prefix(std::min(kPacket, data.size()));
    }
    return result;
  }
  uint8_t start(uint32_t address = kEndOfPhase) {
    if (uint8_t refused = command(kStart); refused != kAck) return refused;
    send(word(address));
    return answer(60 * kSecond);
  }
  // Phase and offset share one sum, so the sum that word() adds is cut off. The count travels
  // minus one, then as its complement: 100 is sent as 0x63 0x9c.
  std::string read_partition(uint8_t phase, uint32_t offset, size_t count) {
    if (command(kReadPartition) != kAck) return "refused";
    std::string place = char(phase) + word(offset).substr(0, 4);
    send(place + sum(place));
    if (answer() != kAck) return "refused";
    send(std::string{char(count - 1), char(~(count - 1))});
    uint8_t result = answer();
    return result == kAck ? receive(count) : result == kAbort ? "aborted" : "refused";
  }

  // Sends everything that the board asks for, in the board's order.
  void program(const Product &product) {
    // A failed ASSERT leaves just this method; the test that called it goes on.
    ASSERT_EQ(phase().number, 0);
    ASSERT_EQ(download(product.layout), kAck);
    ASSERT_EQ(start(), kAck);
    send_images(product);
  }
  void send_images(const Product &product) {
    byte_time = 0;  // the layout was sent at the line's real speed; for the images, that would only take time
    // The map yields the phases in ascending order. An image is skipped if the board is already at
    // a later phase; otherwise the numbers have to agree.
    for (auto &[expected, image] : product.images) {
      Phase now = phase();
      if (now.number > expected) continue;
      ASSERT_EQ(now.number, expected) << now.message;
      ASSERT_EQ(download(image), kAck) << expected;
      ASSERT_EQ(start(), kAck) << expected;
    }
    EXPECT_EQ(phase().number, 0xfe);
  }
  // Ends the service, which resets the board.
  void finish() {
    EXPECT_EQ(start(0xfe), kAck);
    EXPECT_EQ(start(), kAck);
    // Lets the board run until it resets; what it sends meanwhile isn't looked at.
    receive(100);
    EXPECT_EQ(session_.resets(), 1u);
  }

  // Disconnects the cable: what hasn't arrived yet is lost.
  void cut() {
    // The order matters: the queue is dropped, then the board has a second to give up the broken
    // packet, and what it says in that time is thrown away, so that the next answer belongs to the
    // next question.
    sent_.clear();
    session_.run_for(kSecond);
    received_.clear();
  }

 private:
  // Holds a byte back until its time has come, which gives the line its speed.
  bool has_byte() override { return !sent_.empty() && session_.board().clock.now() >= next_; }
  uint8_t take_byte() override {
    uint8_t byte = uint8_t(sent_[0]);
    sent_.erase(0, 1);
    next_ = session_.board().clock.now() + byte_time;
    return byte;
  }
  void put_byte(uint8_t byte) override {
    EXPECT_TRUE(session_.board().console().has_even_parity()) << "sent with the wrong parity: " << int(byte);
    received_ += char(byte);
  }

  Session &session_;
  std::string sent_, received_;
  Nanoseconds next_ = 0;
};

// A board that was started over the console's serial port.
BoardOptions started_by_host() {
  constexpr uint32_t kFromSerialPort = 0x5200;
  return {.presets = {{simboard::Tamp::kBase + simboard::Tamp::kBootContext, kFromSerialPort}}};
}

struct SerialProgramming : testing::Test {
  SerialProgramming() {
    EXPECT_EQ(host.answer(10 * kSecond), kNack);
    EXPECT_TRUE(host.connect());
  }
  // The members must be built in this order: the session's callback needs the card, and the host
  // needs the session.
  std::shared_ptr<simboard::Emmc> emmc = blank_emmc();
  Session session{started_by_host(), [this](Board &board) { board.emmc_slot().insert(emmc); }};
  Flasher host{session};
};

TEST_F(SerialProgramming, ProgramsAnEmptyBoard) {
  EXPECT_EQ(host.ask(Flasher::kGet), std::string("\x40\x00\x01\x02\x03\x11\x12\x21\x31", 9));
  EXPECT_EQ(host.command(Flasher::kGetVersion), kAck);
  // This answer has no length byte, so ask() can't read it: the version is followed directly by
  // the ACK, 0x79.
  EXPECT_EQ(host.receive(2), "\x03\x79");
  EXPECT_EQ(host.ask(Flasher::kGetId).size(), 2u);
  host.program(product());
  const std::string &image = product().images.at(0x06);
  EXPECT_EQ(host.read_partition(0x06, 512, 100), image.substr(512, 100));
  EXPECT_EQ(host.read_partition(0x06, 612, 256), image.substr(612, 256)) << "continues where the last read ended";
  EXPECT_EQ(host.read_partition(0x05, 0, 100), product().images.at(0x05).substr(0, 100));
  constexpr uint32_t kSize = 512 << 10;
  EXPECT_EQ(host.read_partition(0x06, kSize - 512, 256).size(), 256u);
  EXPECT_EQ(host.read_partition(0x06, kSize - 256, 200).size(), 200u);
  // The partition ends 56 bytes into this read, so these come from the card and the other 44 are
  // zero.
  EXPECT_EQ(host.read_partition(0x06, kSize - 56, 100), std::string(100, '\xee').replace(56, 44, 44, '\0'));
  EXPECT_EQ(host.read_partition(0x06, kSize, 100), "aborted");
  host.finish();
  expect_programmed(emmc);
}

// The host's script also runs on a board that otherwise runs only signed scripts.
TEST(SerialProgrammingOfASecuredBoard, RunsTheScriptOfTheHost) {
  BoardOptions options = started_by_host();
  options.tree =
      board_tree_with("config { bootsecure = <1>; bootcmd = \"boot\"; }; signature { key { required = \"conf\"; }; };");
  Session session{options};
  Flasher host{session};
  EXPECT_EQ(host.answer(10 * kSecond), kNack);
  EXPECT_TRUE(host.connect());
  // The script is sent where a layout is otherwise expected. It leaves a word in memory, which is
  // read after the reset.
  ASSERT_EQ(host.download(LegacyImage{.type = 6}.with(several_files({"mw a0000000 12345678"}))), kAck);
  ASSERT_EQ(host.start(), kAck);
  host.finish();
  EXPECT_EQ(session.word(0xa0000000), 0x12345678u);
}

TEST_F(SerialProgramming, ContinuesAfterABrokenConnection) {
  const std::string &layout = product().layout, &image = product().images.at(0x04);
  // Sends up to 100 bytes of a packet, cuts the cable and connects again. With 100 bytes queued at
  // the usual speed, receive() runs one step of 200 + 100 * 95 = 9700 microseconds, so they reach
  // the board before the cut.
  auto half_a_packet = [&](uint32_t number, std::string_view data) {
    ASSERT_EQ(host.command(Flasher::kDownload), kAck);
    host.send(Flasher::word(number));
    ASSERT_EQ(host.answer(), kAck);
    host.send(Flasher::framed(data.substr(0, 256)).substr(0, 100));
    host.receive(2, 9 * kMillisecond);
    host.cut();
    ASSERT_TRUE(host.connect());
  };
  half_a_packet(0, layout);
  ASSERT_EQ(host.packet(0, Flasher::framed(layout.substr(0, 256))), kAck);
  half_a_packet(1, layout.substr(256));
  host.byte_time *= 2;  // a slower line: a packet takes 49 ms
  // The layout starts again from packet 0, although the board has already accepted that one.
  ASSERT_EQ(host.download(layout), kAck);
  ASSERT_EQ(host.start(), kAck);

  const std::string old(100, '\xee');
  EXPECT_EQ(host.read_partition(0x07, 0, 100), old) << "the old contents can be read";
  ASSERT_EQ(host.packet(0, Flasher::framed(image.substr(0, 256))), kAck);
  ASSERT_EQ(host.packet(1, Flasher::framed(image.substr(256, 256))), kAck);
  half_a_packet(2, image.substr(512));
  EXPECT_EQ(host.packet(0, Flasher::framed(image.substr(0, 256))), kAck);  // repeated below, as if its answer were lost
  host.send_images(product());
  EXPECT_EQ(host.read_partition(0x07, 100, 100), old);
  host.finish();
  expect_programmed(emmc);
}

TEST_F(SerialProgramming, RejectsDamagedAndUnexpectedPackets) {
  host.send("\x55");
  EXPECT_EQ(host.answer(), kNack);
  // The second byte isn't the complement of the first.
  host.send("\x03\x03");
  EXPECT_EQ(host.answer(), kNack);
  const std::string &layout = product().layout;
  std::string wrong = Flasher::framed(layout.substr(0, 256));
  wrong[7] ^= 1;
  EXPECT_EQ(host.packet(0, wrong), kNack);
  EXPECT_EQ(host.packet(0, Flasher::framed(layout.substr(0, 256))), kAck);
  // The packet is one byte shorter than its first byte says, so the board has to stop waiting for
  // the rest.
  EXPECT_EQ(host.packet(1, Flasher::framed("a byte less").erase(3, 1)), kNack);
  EXPECT_EQ(host.packet(2, Flasher::framed("more")), kNack) << "packet 1 is missing";
  EXPECT_EQ(host.packet(0x77000000, "x"), kNack) << "no such operation";
  // The address itself is accepted; what fails is reading the four bytes that the count 0x03 asks
  // for.
  EXPECT_EQ(host.command(Flasher::kReadMemory), kAck);
  host.send(Flasher::word(0x10));
  EXPECT_EQ(host.answer(), kAck);
  host.send("\x03\xfc");
  EXPECT_EQ(host.answer(), kNack) << "no memory";
  EXPECT_EQ(host.phase().number, 0);
  EXPECT_EQ(host.read_partition(0x04, 0, 16), "aborted");
  // Packet 0 was accepted and the transfer wasn't ended, so the board names the next number, 1.
  EXPECT_EQ(host.phase().message, "DFU write pending for phase 0, seq 1");
  host.receive(100);
  EXPECT_EQ(session.resets(), 1u);
}

// With the secure OS, and without it.
TEST(ProgrammingFuses, BurnsFusesOnlyAfterACompleteTransfer) {
  for (bool secure_os : {true, false}) {
    SCOPED_TRACE(secure_os);
    BoardOptions options = started_by_host();
    if (!secure_os) options.tree = changed_board_tree({"-r /firmware/optee"});
    Session session{options};
    Flasher host{session};
    EXPECT_EQ(host.answer(10 * kSecond), kNack);
    ASSERT_TRUE(host.connect());
    std::string image;
    // The body sets length before the step expression uses it, so the last read asks just for the
    // remaining bytes.
    for (size_t length; image.size() < simboard::Bsec::kImageSize;
         image += host.read_partition(0xf2, uint32_t(image.size()), length))
      length = std::min<size_t>(256, simboard::Bsec::kImageSize - image.size());
    const auto &fuses = session.board().bsec;
    EXPECT_TRUE(std::ranges::equal(std::as_bytes(std::span(image)), fuses.image()));

    constexpr uint32_t kWord = 300, kFuses = 0xf2000000;
    // The image has 8 bytes of header and 8 bytes for each word, so word 300 begins at 8 + 2400 =
    // 2408. Its value comes first, in little-endian order.
    image.replace(8 + 8 * kWord, 4, "\x04\x03\x02\x01");
    for (uint32_t number = 0; number * 256 < image.size(); number++)
      ASSERT_EQ(host.packet(kFuses | number, Flasher::framed(std::string_view(image).substr(number * 256, 256))), kAck);
    // Receiving the image must burn nothing; that waits for the start command.
    EXPECT_EQ(fuses.read_fuse(kWord), 0u);
    EXPECT_EQ(host.start(0xf2), kAck);
    EXPECT_EQ(fuses.read_fuse(kWord), 0x01020304u);
    EXPECT_EQ(host.phase().number, 0);
    EXPECT_EQ(host.start(0xf2), kAbort) << "there was no new image";
    EXPECT_EQ(host.phase().message, "start OTP without data");
  }
}

// Otherwise, a board could be closed without the key that its firmware needs.
TEST(ProgrammingFuses, ReportsChangesOfLockedWords) {
  constexpr uint32_t kWord = 300;
  for (bool secure_os : {true, false}) {
    SCOPED_TRACE(secure_os);
    BoardOptions options = started_by_host();
    if (!secure_os) options.tree = changed_board_tree({"-r /firmware/optee"});
    Session session{options, [](Board &board) { board.bsec.lock(kWord); }};
    Flasher host{session};
    EXPECT_EQ(host.answer(10 * kSecond), kNack);
    ASSERT_TRUE(host.connect());
    // An image of ones asks for a change of the locked word, too. The 13 packets hold 3328 bytes,
    // and word 300, at 2408, lies in the tenth.
    const std::string image(256, '\xff');
    for (uint32_t number = 0; number < 13; number++) host.packet(0xf2000000 | number, Flasher::framed(image));
    EXPECT_EQ(host.start(0xf2), kAbort);
    EXPECT_TRUE(host.phase().message.starts_with("OTP write issue"));
  }
}

TEST(ProgrammingFuses, FailsOnAClosedDevice) {
  constexpr uint32_t kLifeCycle = 18, kOther = 300;
  for (bool writes : {false, true}) {
    SCOPED_TRACE(writes);
    Session session{started_by_host(), [](Board &board) { board.bsec.set_word(kLifeCycle, 0xff); }};
    Flasher host{session};
    EXPECT_EQ(host.answer(10 * kSecond), kNack);
    ASSERT_TRUE(host.connect());
    if (writes) {
      const std::string image(256, '\xff');
      for (uint32_t number = 0; number < 12; number++) host.packet(0xf2000000 | number, Flasher::framed(image));
      EXPECT_EQ(host.start(0xf2), kAbort);
      EXPECT_EQ(session.board().bsec.read_fuse(kOther), 0u);
    } else {
      EXPECT_EQ(host.read_partition(0xf2, 0, 256), "aborted");
    }
    EXPECT_EQ(host.phase().message, writes ? "OTP write issue -13" : "OTP read issue -13");
  }
}

TEST(ProgrammingLayouts, AreCheckedAgainstTheBoard) {
  // Partitions must lie between 0x80000, one erase size, and 0xf80000, which is the card's
  // 0x1000000 less the same amount. Lines that begin with - name partitions that must already
  // exist. They are compared with old, whose 0x100000 bytes are fewer than the expected 0xf80000 -
  // 0x100000 = 0xe80000.
  const struct {
    const char *layout, *message;
  } cases[] = {
      {"P\t1\ta\tBinary\tnone\t0", "Layout: selected none phase = 0x1 for part a"},
      {"P\t1\ta\tBinary\tmmc0\t1048576", "mmc device 0 not found"},
      {"P\t1\ta\tBinary\tnand0\t0", "MTD device nand0 not found"},
      {"P\t1\ta\tBinary\tmmc1\t0", "a (0x1): invalid address 0x0 (min=0x80000)"},
      {"P\t1\ta\tBinary\tmmc1\t99999744", "a (0x1): invalid address 0x5f5e000 (max=0xf80000)"},
      {"P\t1\ta\tBinary\tmmc1\t1048577", "a (0x1): not aligned address : 0x100001 on erase size 0x80000"},
      {"P\t1\ta\tBinary\tmmc1\t1048576\nP\t1\tb\tBinary\tmmc1\t2097152",
       "Layout: duplicated phase 0x1 for part a and b"},
      {"P\t1\ta\tBinary\tmmc1\t1048576\nP\t2\tb\tBinary\tmmc1\t1048576",
       "a (0x1): same address : 0x100000 == b (0x2): 0x100000"},
      {"-\t1\ta\tBinary\tmmc1\t1048576\n-\t2\tb\tBinary\tmmc1\t2097152",
       "b (0x2):Couldn't find part 2 on device mmc 1"},
      {"-\t1\ta\tBinary\tmmc1\t1572864", "a (0x1): Bad address for partition 1 (old) = 0x100000 <> 0x180000 expected"},
      {"-\t1\ta\tBinary\tmmc1\t1048576",
       "a (0x1): Bad size for partition 1 (old) at 0x100000 = 0x100000 <> 0xe80000 expected"},
      {"P\t1\ta(2)\tBinary(2)\tmmc1\t1048576", "a(2) (0x1): multiple binary 2 not supported"},
      {"P\t1\ta\";reset;\"\tBinary\tmmc1\t1048576", "GPT partitionning fail: mmc1"},
      {"#nothing", "Layout: no partition found"},
      {"P\t1\ta\tBinary\tmmc1", "Layout line 1: no enought column"},
  };
  auto emmc = blank_emmc();
  Session before = Session::booted();
  before.board().emmc_slot().insert(emmc);
  // The cases share this card, and some with - rely on the table written here, so no case before
  // them may change it.
  before.run_ok("gpt write mmc 1 'name=old,start=1M,size=1M'");
  for (auto &[layout, message] : cases) {
    SCOPED_TRACE(message);
    Session session{started_by_host(), [&](Board &board) { board.emmc_slot().insert(emmc); }};
    Flasher host{session};
    EXPECT_EQ(host.answer(10 * kSecond), kNack);
    ASSERT_TRUE(host.connect());
    EXPECT_EQ(host.download(layout), kAck);
    // This answer isn't checked: the refusal shows in phase 0xff and its message.
    host.start();
    Flasher::Phase phase = host.phase();
    EXPECT_EQ(phase.number, 0xff);
    EXPECT_EQ(phase.message, message);
    host.receive(100);
    EXPECT_EQ(session.resets(), 1u) << "the board resets after the host has read the message";
  }
}

}  // namespace
}  // namespace tarn
