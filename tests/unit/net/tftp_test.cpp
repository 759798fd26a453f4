// Tests the TFTP client with a server that follows the standards, over a connection that may lose, repeat or reorder
// frames.
#include <algorithm>
#include <random>

#include <gtest/gtest.h>

#include "env/env.h"
#include "lib/error_codes.h"
#include "net/network.h"
#include "platform.h"

namespace tarn {
namespace {

// Answers of the server go through the server.send hook to answer(), which puts them on the
// simulated wire. Tests replace that hook to lose, repeat, forge or change messages.
class TftpTest : public NetworkTest {
 protected:
  TftpTest() {
    set("ipaddr", "10.0.0.5");
    set("serverip", "10.0.0.1");
    strcpy(net_boot_file_name, "kernel");
    // The client keeps these settings for later transfers, so every test sets them again.
    set("tftpblocksize", "1468");
    set("tftpwindowsize", "1");
    set("tftptimeout", "5000");
    set("tftptimeoutcountmax", "10");
    server.send = [this](unsigned port, Bytes message) { answer(port, std::move(message)); };
    add_host(kServer, [this](const Datagram &datagram) {
      // The port must be known before the server handles the datagram, because answer() addresses
      // its replies to it.
      client_port = datagram.from_port;
      server.receive(datagram);
    });
    take_output();
  }
  void answer(unsigned from_port, Bytes message) {
    // Each frame gets a later arrival time than the previous one, so a window sent at one moment
    // stays in order. With the clock at 100 and nothing under way, frames arrive at 111, 112 and
    // 113.
    next_arrival = std::max(next_arrival, clock_us + 10) + 1;
    // The extra delay isn't stored in next_arrival, so a frame with a large one is overtaken by
    // those that follow with a small one.
    port().deliver(kServer.udp(kBoard, from_port, client_port, message), next_arrival + late - clock_us);
  }
  void serve(size_t size) {
    server.file.resize(size);
    std::mt19937 random(unsigned(size) + 1);
    for (u8 &byte : server.file) byte = u8(random());
    give_memory(size + 4096);
  }
  bool file_arrived() const { return std::equal(server.file.begin(), server.file.end(), memory.begin()); }

  TftpServer server;
  unsigned client_port = 0;
  u64 next_arrival = 0, late = 0;
};

TEST_F(TftpTest, AcknowledgesOnceForEachNegotiatedWindow) {
  // 16155 bytes, or 0x3f1b, make eleven full blocks and a twelfth of 7 bytes, which ends the
  // transfer.
  serve(11 * 1468 + 7);
  set("tftpwindowsize", "4");
  server.block_size = 1468;
  server.window = 4;
  // Option names are case-insensitive, so the client must accept BLKSIZE as the answer to the
  // blksize that it sent.
  server.option_reply = text("BLKSIZE") + text("1468") + text("windowsize") + text("4") + text("timeout") + text("5");
  EXPECT_EQ(net_loop(TFTPGET), int(server.file.size()));
  EXPECT_TRUE(file_arrived());
  EXPECT_EQ(server.request,
            (std::vector<std::string>{"kernel", "octet", "timeout", "5", "blksize", "1468", "windowsize", "4"}));
  // Number 0 confirms the option reply. After that, one acknowledgement covers four blocks, and
  // the one for block 12 both completes a window and ends the file.
  EXPECT_EQ(server.acknowledged, (std::vector<unsigned>{0, 4, 8, 12}));
  EXPECT_EQ(variable("filesize"), "3f1b");
  EXPECT_FALSE(port().running);
  std::string output = take_output();
  EXPECT_TRUE(
      output.starts_with("Using mac@0 device\nTFTP from server 10.0.0.1; our IP address is 10.0.0.5\n"
                         "Filename 'kernel'.\nLoad address: 0x"))
      << output;
  EXPECT_NE(output.find("\ndone\nBytes transferred = 16155 (3f1b hex)\n"), std::string::npos) << output;
}

TEST_F(TftpTest, AnEmptyFileHasSizeZero) {
  set("filesize", "1234");
  serve(0);
  EXPECT_EQ(net_loop(TFTPGET), 0);
  EXPECT_EQ(variable("filesize"), "0");
}

TEST_F(TftpTest, BlockNumbersWrapInLargeFiles) {
  // The file takes 66001 blocks, more than a 16-bit block number can count. Blocks of 8 bytes, the
  // smallest size the standard allows, keep it to 528005 bytes.
  serve(66000 * 8 + 5);
  server.block_size = 8;
  server.window = 64;
  set("tftpwindowsize", "64");
  server.option_reply = text("blksize") + text("8") + text("windowsize") + text("64");
  EXPECT_EQ(net_loop(TFTPGET), int(server.file.size()));
  EXPECT_TRUE(file_arrived());
}

TEST_F(TftpTest, LargerWindowsSpeedUpSlowConnections) {
  serve(100'000);
  server.block_size = 1000;
  late = 5000;  // microseconds
  u64 times[2];
  for (unsigned window : {1u, 50u}) {
    set("tftpwindowsize", std::to_string(window));
    server.window = window;
    server.option_reply = text("blksize") + text("1000") + text("windowsize") + text(std::to_string(window));
    u64 before = clock_us;
    EXPECT_EQ(net_loop(TFTPGET), 100'000);
    times[window > 1] = clock_us - before;
  }
  // With a window of 1, each of the 100 full blocks costs a delay of 5 ms, which makes over 500
  // ms. With 50, four delays are enough, or 20 ms: the option reply, blocks 1 to 50, 51 to 100,
  // and the empty block 101.
  EXPECT_GT(times[0], 100 * late);
  EXPECT_LT(times[1], 6 * late);
}

// One frame in ten is lost, one repeated, one overtaken by others.
TEST_F(TftpTest, ArrivesWholeOverABadWire) {
  serve(400'000);
  set("tftptimeout", "1000");
  set("tftptimeoutcountmax", "100000");
  std::mt19937 random(1);
  // Of the ten values, 0 drops the message, 1 delays it by 300 microseconds so that others can
  // pass it, and 2 sends it twice. The delay must return to 0 for the other values, or nothing
  // would be overtaken.
  server.send = [&](unsigned from_port, Bytes message) {
    unsigned luck = random() % 10;
    if (luck == 0) return;
    late = luck == 1 ? 300 : 0;
    answer(from_port, message);
    if (luck == 2) answer(from_port, message);
  };
  for (unsigned window : {1u, 8u}) {
    set("tftpwindowsize", std::to_string(window));
    // Otherwise the bytes of the first transfer could hide blocks that the second one misses.
    std::ranges::fill(memory, 0);
    server.block_size = 1000;
    server.window = window;
    server.option_reply = text("blksize") + text("1000") + text("windowsize") + text(std::to_string(window));
    EXPECT_EQ(net_loop(TFTPGET), int(server.file.size()));
    EXPECT_TRUE(file_arrived());
  }
}

TEST_F(TftpTest, ARepeatedOptionReplyChangesNothing) {
  serve(3000);
  server.option_reply = text("blksize") + text("1000");
  server.block_size = 1000;
  server.send = [&](unsigned from_port, Bytes message) {
    bool first_block = message[1] == 3 && message[3] == 1;
    answer(from_port, message);
    if (first_block) answer(from_port, big16(6) + server.option_reply);
  };
  u64 before = clock_us;
  EXPECT_EQ(net_loop(TFTPGET), 3000);
  EXPECT_TRUE(file_arrived());
  // The timeout is 5 seconds, so finishing within one shows that the repeated reply didn't stall
  // the transfer.
  EXPECT_LT(clock_us - before, 1'000'000u);
}

TEST_F(TftpTest, RefusesOptionsThatWereNotOffered) {
  serve(3000);
  // The client offers blocks of 1468 bytes and a timeout of 5 seconds. 1469 is one too many, and
  // 66000 would look like an acceptable 464 if it were cut to 16 bits.
  for (auto &[reply, complaint] : std::map<Bytes, std::string>{
           {text("blksize") + text("1469"), "Invalid blk size(=1469)\n"},
           {text("blksize") + text("0"), "Invalid blk size(=0)\n"},
           {text("blksize") + text("66000"), "Invalid blk size(=66000)\n"},
           {text("timeout") + text("4"), "Invalid timeout val(=4 s)\n"},
       }) {
    server.option_reply = reply;
    EXPECT_EQ(net_loop(TFTPGET), -ENONET);
    EXPECT_NE(take_output().find(complaint), std::string::npos) << complaint;
    EXPECT_EQ(server.error, big16(5) + big16(8) + text("Option Negotiation Failed"));
  }
}

// Messages from other hosts, or from other ports of the server, are ignored.
TEST_F(TftpTest, OnlyTheServerThatAnsweredIsHeard) {
  serve(2000);
  const Host stranger{{2, 0, 0, 0, 0, 0x66}, ip(10, 0, 0, 66)};
  int forged = 0;
  server.send = [&](unsigned from_port, Bytes message) {
    late = 100;
    answer(from_port, message);
    if (message[3] != 1) return;
    // This block has the number that the client expects next and is short, so accepting it would
    // end the transfer with the wrong contents.
    const Bytes last_block = big16(3) + big16(2) + text("forged");
    for (auto &[host, port_of_host] : {std::pair{stranger, from_port}, {kServer, from_port + 1}}) {
      next_arrival++;
      port().deliver(host.udp(kBoard, port_of_host, client_port, last_block), next_arrival + late - clock_us);
      forged++;
    }
  };
  EXPECT_EQ(net_loop(TFTPGET), 2000);
  EXPECT_TRUE(file_arrived());
  EXPECT_EQ(forged, 2);
}

TEST_F(TftpTest, AnUnexpectedFirstBlockIsIgnored) {
  serve(2000);
  const Host stranger{{2, 0, 0, 0, 0, 0x66}, ip(10, 0, 0, 66)};
  bool first = true;
  server.send = [&](unsigned from_port, Bytes message) {
    // Only the first answer is replaced, by block 9 from a stranger. The server's own message is
    // lost, so the client has to ask again after its timeout.
    if (!std::exchange(first, false)) return answer(from_port, message);
    port().deliver(stranger.udp(kBoard, 4000, client_port, big16(3) + big16(9) + Bytes(512)));
  };
  EXPECT_EQ(net_loop(TFTPGET), 2000);
  EXPECT_TRUE(file_arrived());
}

// Each message is preceded by truncated or changed copies. They may damage the file, but nothing else.
TEST_F(TftpTest, MutatedMessagesDoNoHarm) {
  serve(40'000);
  server.option_reply = text("blksize") + text("1000") + text("windowsize") + text("2") + text("timeout") + text("5");
  server.block_size = 1000;
  server.window = 2;
  std::mt19937 random(3);
  server.send = [&](unsigned from_port, Bytes message) {
    for (int i = 0; i < 5; i++) {
      Bytes changed = message;
      // Changes up to three of the first 50 bytes, where headers and options are. This must come
      // before the truncation, which can leave no byte to choose from.
      for (unsigned n = random() % 4; n; n--) changed[random() % std::min<size_t>(changed.size(), 50)] = u8(random());
      changed.resize(random() % (changed.size() + 1));
      answer(from_port, changed);
    }
    answer(from_port, message);
  };
  for (int i = 0; i < 30; i++) (void)net_loop(TFTPGET);
}

TEST_F(TftpTest, NeverWritesBeyondFreeMemory) {
  for (size_t size : {5000, 4097}) {
    serve(size);
    // Replaces the larger memory that serve() has given. A file of 4097 bytes exceeds it by a
    // single byte.
    give_memory(4096);
    memory.reserve(8192);
    EXPECT_EQ(net_loop(TFTPGET), -ENONET) << size;
    std::string output = take_output();
    EXPECT_NE(output.find("\nTFTP error: trying to overwrite reserved memory...\n"), std::string::npos);
    EXPECT_EQ(output.find("done"), std::string::npos);
  }
}

TEST_F(TftpTest, PrintsErrorMessagesOfTheServer) {
  serve(100);
  // The second text has no terminator, so its length must come from the datagram. The third has an
  // escape sequence that must not reach the terminal.
  for (auto &[message, complaint] : std::map<Bytes, std::string>{
           {big16(5) + big16(1) + text("File not found"), "\nTFTP error: 'File not found' (1)\nNot retrying...\n"},
           {big16(5) + big16(2) + Bytes{'n', 'o'}, "\nTFTP error: 'no' (2)\nNot retrying...\n"},
           {big16(5) + big16(1) + text("red\x1b[31m"), "\nTFTP error: 'red' (1)\n"},
           {big16(5) + big16(0) + text("x"), "\nTFTP error: 'x' (0)\nStarting again\n\n"},
       }) {
    server.send = [&](unsigned from_port, Bytes) { answer(from_port, message); };
    EXPECT_EQ(net_loop(TFTPGET), -ENOENT);
    EXPECT_NE(take_output().find(complaint), std::string::npos) << complaint;
  }
}

TEST_F(TftpTest, GivesUpAfterElevenTimeouts) {
  serve(100);
  server.send = [](unsigned, Bytes) {};
  u64 before = clock_us;
  EXPECT_EQ(net_loop(TFTPGET), -ENONET);
  // The setting allows ten repetitions, each marked with a T, and the eleventh timeout gives up:
  // 11 times 5 seconds.
  EXPECT_NEAR(double(clock_us - before), 55e6, 1e6);
  EXPECT_NE(take_output().find("T T T T T T T T T T \nRetry count exceeded; starting again\n"), std::string::npos);
}

TEST_F(TftpTest, TheDefaultFileNameIsTheIpAddress) {
  serve(10);
  *net_boot_file_name = '\0';
  EXPECT_EQ(net_loop(TFTPGET), 10);
  EXPECT_EQ(server.request[0], "0A000005.img");
  // An address before the colon names the server, which is needed here as serverip is empty.
  strcpy(net_boot_file_name, "10.0.0.1:pxe/file");
  set("serverip", "");
  EXPECT_EQ(net_loop(TFTPGET), 10);
  EXPECT_EQ(server.request[0], "pxe/file");
  const std::string deep = std::string(70, 'a') + "/" + std::string(70, 'b') + "/Image";
  strcpy(net_boot_file_name, deep.c_str());
  set("serverip", "10.0.0.1");
  EXPECT_EQ(net_loop(TFTPGET), 10);
  EXPECT_EQ(server.request[0], deep);
}

}  // namespace
}  // namespace tarn
