// Tests the network loop, ARP, ping, and which frames are accepted.
#include <random>

#include <gtest/gtest.h>

#include "env/env.h"
#include "lib/error_codes.h"
#include "net/eth_current.h"
#include "net/network.h"
#include "net/protocol.h"
#include "platform.h"
#include "shell/cli.h"

namespace tarn {
namespace {

class StackTest : public NetworkTest {
 protected:
  StackTest() {
    set("ipaddr", "10.0.0.5");
    set("netmask", "255.255.255.0");
    set("serverip", "10.0.0.1");
    take_output();
  }
  std::string run(const std::string &command) { return run_command(command.c_str(), 0) ? "failed" : "ok"; }
  int ping(u32 address) {
    net_ping_ip = {address};
    return net_loop(PING);
  }
  // Adds a host that answers pings.
  void add_living(const Host &host) {
    // add_host() comes first: it answers ARP and makes sure that `next` below isn't empty.
    add_host(host);
    port().on_send = [this, host, next = port().on_send](const Bytes &frame) {
      next(frame);
      // Only ICMP frames (protocol 1) to this host's MAC address pass. The IP address isn't
      // compared.
      if (big16_at(frame, 12) != 0x800 || frame[23] != 1 || Bytes(&frame[0], &frame[6]) != host.mac) return;
      Bytes reply(frame.begin() + 34, frame.end());
      // Type 0 turns the copied echo request into an echo reply with the same id, sequence number
      // and data.
      reply[0] = 0;
      port().deliver(host.ipv4(kBoard, 1, reply));
    };
  }
  size_t frames() { return port().sent.size(); }
  // Takes a copy, so the caller's frame stays intact whatever the processing does to the buffer.
  void receive(Bytes frame) { net_process_received_packet(frame.data(), int(frame.size())); }

  const Host kGateway{{2, 0, 0, 0, 0, 0x99}, ip(10, 0, 0, 254)};
};

TEST_F(StackTest, PingWorksLocallyAndThroughTheGateway) {
  add_living(kServer);
  EXPECT_EQ(ping(kServer.address), 0);
  EXPECT_EQ(take_output(), "Using mac@0 device\n");
  set("gatewayip", "10.0.0.254");
  const Host far{kGateway.mac, ip(192, 168, 1, 1)};
  add_host(kGateway);
  add_living(far);
  EXPECT_EQ(ping(far.address), 0);
  EXPECT_FALSE(port().running);
}

int inner_result;
// A protocol that pings a host before it continues.
NET_PROTOCOL(test_outer) = {
    .id = UDP,
    .start =
        [] {
          net_ping_ip = {ip(10, 0, 0, 1)};
          // Runs a whole second loop inside the start of the first one. The timeout is set only
          // afterwards and belongs to the outer protocol, whose time_out then succeeds only if the
          // inner loop has left the device active.
          inner_result = net_loop(PING);
          net_set_timeout(100);
        },
    .time_out = [] { conversation().state = eth_is_active(eth_get_dev()) ? NETLOOP_SUCCESS : NETLOOP_FAIL; },
};

TEST_F(StackTest, AProtocolMayStartAnother) {
  add_living(kServer);
  // With -1 as the start value, a later 0 proves that the inner ping ran.
  inner_result = -1;
  EXPECT_EQ(net_loop(UDP), 0);
  EXPECT_EQ(inner_result, 0);
  EXPECT_FALSE(port().running);
  EXPECT_EQ(net_loop(NFS), -ENONET) << "this protocol isn't supported";
}

TEST_F(StackTest, ADeadHostGetsFourArpRequests) {
  u64 before = clock_us;
  EXPECT_EQ(ping(kServer.address), -ENONET);
  // clock_us counts microseconds: 20 s in all, with a tolerance of 0.1 s.
  EXPECT_NEAR(double(clock_us - before), 20e6, 1e5);
  EXPECT_EQ(frames(), 4u);
  EXPECT_EQ(take_output(), "Using mac@0 device\n\nARP Retry count exceeded; starting again\n");
  // This host only answers ARP requests.
  add_host(kServer);
  before = clock_us;
  EXPECT_EQ(ping(kServer.address), -ENONET);
  EXPECT_NEAR(double(clock_us - before), 10e6, 1e5);
}

TEST_F(StackTest, CtrlCEndsATransferAtOnce) {
  console_input = "\x03";
  EXPECT_EQ(ping(kServer.address), -EINTR);
  EXPECT_TRUE(take_output().ends_with("\nAbort\n"));
  EXPECT_FALSE(port().running);
}

TEST_F(StackTest, MissingSettingsAreNamed) {
  EXPECT_EQ(ping(0), -ENODEV);
  EXPECT_EQ(take_output(), "*** ERROR: ping address not given\n");
  set("serverip", "");
  EXPECT_EQ(net_loop(TFTPGET), -ENODEV);
  // "host" isn't an IP address, so the prefix doesn't replace the missing serverip.
  strcpy(net_boot_file_name, "host:file");
  EXPECT_EQ(net_loop(TFTPGET), -ENODEV);
  EXPECT_EQ(take_output(), "*** ERROR: `serverip' not set\n*** ERROR: `serverip' not set\n");
  set("ipaddr", "");
  EXPECT_EQ(ping(1), -ENODEV);
  EXPECT_EQ(take_output(), "*** ERROR: `ipaddr' not set\n");
}

TEST_F(StackTest, NetretrySetsTheNumberOfAttempts) {
  add_host(kServer);
  for (auto &[retry, attempts] : std::map<std::string, int>{{"no", 1}, {"once", 2}, {"2", 3}}) {
    set("netretry", retry);
    port().starts = 0;
    u64 before = clock_us;
    EXPECT_EQ(ping(kServer.address), -ENONET);
    EXPECT_EQ(port().starts, attempts) << retry;
    // Each attempt lasts 10 s, with another 10 s between two attempts. For "2" these are three
    // attempts and two pauses, 50 s together.
    EXPECT_NEAR(double(clock_us - before), 10e6 * attempts + 10e6 * (attempts - 1), 1e5) << retry;
  }
  set("netretry", "yes");
  port().on_send = [this, next = port().on_send](const Bytes &frame) {
    next(frame);
    // "yes" repeats without this limit, so only Ctrl-C ends the loop here.
    if (port().starts > 10) console_input = "\x03";
  };
  EXPECT_EQ(ping(kServer.address), -EINTR);
  // The user presses Ctrl-C while the device waits for its link.
  port().on_send = [this](const Bytes &) { port().start_result = -EINTR; };
  // The first attempt still starts and sends a frame, which makes the next start fail with -EINTR.
  // That ends the loop although netretry is "yes".
  EXPECT_EQ(ping(kServer.address), -ENONET);
}

TEST_F(StackTest, ADeadServerDoesNotDisturbTheNextProtocol) {
  EXPECT_EQ(net_loop(TFTPGET), -ENONET);
  EXPECT_NE(take_output().find("ARP Retry count exceeded"), std::string::npos);
  // The first transfer gave up with its ARP request unanswered. DHCP only broadcasts, so a
  // leftover of that request would show up as a sixth frame or as another ARP message.
  port().sent.clear();
  set("bootpretryperiod", "5000");
  EXPECT_EQ(net_loop(DHCP), -ENONET);
  EXPECT_EQ(frames(), 5u);
  EXPECT_EQ(take_output().find("ARP Retry"), std::string::npos);
}

TEST_F(StackTest, AnswersArpAndPingRequests) {
  net_init();
  port().on_send = nullptr;
  EXPECT_EQ(eth_init(), 0);
  receive(kServer.arp(1, kBoard));
  ASSERT_EQ(frames(), 1u);
  EXPECT_EQ(port().sent[0], kBoard.arp(2, kServer));
  receive(kServer.arp(1, {kBoard.mac, ip(10, 0, 0, 6)}));
  Bytes echo = Bytes{8, 0, 0, 0, 0, 7, 0, 9} + text("odd");
  // The checksum is computed while its field is still zero and then stored there. "odd" makes the
  // message 11 bytes long, so the last byte has no partner in the sum.
  unsigned sum = checksum(echo);
  echo[2] = u8(sum >> 8), echo[3] = u8(sum);
  receive(kServer.ipv4(kBoard, 1, echo));
  ASSERT_EQ(frames(), 2u);
  check_frame(port().sent[1]);
  EXPECT_EQ(port().sent[1][34], 0);
  // The ICMP message starts at 34. Its first four bytes are type, code and checksum, which may
  // differ; id, sequence number and data must come back unchanged.
  EXPECT_EQ(Bytes(port().sent[1].begin() + 38, port().sent[1].end()), Bytes(echo.begin() + 4, echo.end()));
  // An echo request that doesn't fit into a transmit buffer isn't answered.
  receive(kServer.ipv4(kBoard, 1, echo + Bytes(1530)));
  EXPECT_EQ(frames(), 2u);
  eth_halt();
}

struct Received {
  Bytes payload;
  unsigned port;
};
// This is global because the lambda of kListener captures nothing.
std::vector<Received> received;
constexpr NetProtocol kListener = {.receive = [](const UdpMessage &message) {
  auto *payload = reinterpret_cast<const u8 *>(message.payload.data());
  received.push_back({Bytes(payload, payload + message.payload.size()), message.to_port});
}};

TEST_F(StackTest, OnlyValidDatagramsForThisHostAreAccepted) {
  net_init();
  // Installs the listener directly, so that packets can be passed in without running net_loop().
  // It is removed at the end, as the conversation outlives the test.
  conversation().protocol = &kListener;
  const Bytes good = kServer.udp(kBoard, 9, 5000, text("hello"));
  // Renews the checksum of the IP header (bytes 14 to 33, checksum at 24) after a change.
  // Otherwise each changed header would be rejected for its checksum, and the check under test
  // would never be reached.
  auto accepted = [&](Bytes frame, bool new_checksum = true) {
    received.clear();
    if (new_checksum) {
      frame[24] = frame[25] = 0;
      unsigned sum = checksum(Bytes(&frame[14], &frame[34]));
      frame[24] = u8(sum >> 8), frame[25] = u8(sum);
    }
    receive(frame);
    return received.size() == 1 && received[0].payload == text("hello") && received[0].port == 5000;
  };
  auto with = [&](size_t offset, int value) {
    Bytes frame = good;
    frame[offset] = u8(value);
    return frame;
  };
  EXPECT_TRUE(accepted(good));
  // Bytes behind the IP length are padding and must not become part of the payload.
  EXPECT_TRUE(accepted(good + Bytes(7)));
  EXPECT_FALSE(accepted(with(24, ~good[24]), false));
  EXPECT_FALSE(accepted(with(14, 0x46)));          // options
  EXPECT_FALSE(accepted(with(20, 0x20)));          // more fragments
  EXPECT_FALSE(accepted(with(21, 1)));             // a later fragment
  EXPECT_FALSE(accepted(with(33, 6)));             // another receiver
  EXPECT_FALSE(accepted(with(17, good[17] + 1)));  // longer than the frame
  // The length in byte 39 includes the UDP header of 8 bytes, so 7 is impossible.
  EXPECT_FALSE(accepted(with(39, 7)));             // shorter than its header
  EXPECT_FALSE(accepted(with(39, good[39] + 1)));  // longer than the packet
  EXPECT_TRUE(accepted(kServer.udp({kBoard.mac, ip(255, 255, 255, 255)}, 9, 5000, text("hello"))));
  net_ip = {};
  // While the board has no address of its own, it accepts datagrams for any address.
  EXPECT_TRUE(accepted(with(33, 6)));
  conversation().protocol = nullptr;
}

TEST_F(StackTest, VlansAreKeptApart) {
  net_init();
  conversation().protocol = &kListener;
  const Bytes plain = kServer.udp(kBoard, 9, 5000, text("x"));
  // The tag of four bytes goes between the two MAC addresses and the original type.
  auto tagged = [&](unsigned vlan) {
    return Bytes(&plain[0], &plain[12]) + big16(0x8100) + big16(vlan) + Bytes(plain.begin() + 12, plain.end());
  };
  auto accepted = [&](const Bytes &frame) {
    received.clear();
    receive(frame);
    return !received.empty();
  };
  EXPECT_FALSE(accepted(tagged(5)));
  set("vlan", "5");
  EXPECT_TRUE(accepted(tagged(5)));
  // The low 12 bits of the tag are the VLAN's number: 0xe005 is VLAN 5 with priority 7.
  EXPECT_TRUE(accepted(tagged(0xe005)));  // the priority does not matter
  EXPECT_FALSE(accepted(tagged(6)));
  EXPECT_FALSE(accepted(plain));
  set("nvlan", "5");
  // nvlan names the VLAN to which frames without a tag belong, so the plain frame now counts as
  // one of VLAN 5.
  EXPECT_TRUE(accepted(plain));
  u8 header[18];
  // The header now has the usual 14 bytes and the tag's 4.
  EXPECT_EQ(net_set_ether(header, net_bcast_ethaddr, PROT_IP), 18);
  EXPECT_EQ(Bytes(header + 12, header + 18), big16(0x8100) + big16(5) + big16(0x0800));
  set("vlan", "");
  EXPECT_EQ(net_eth_hdr_size(), 14);
  conversation().protocol = nullptr;
}

// Truncates and changes frames of every protocol at random. The sanitizer detects invalid accesses, and check_frame()
// invalid answers.
TEST_F(StackTest, MutatedFramesDoNoHarm) {
  add_host(kServer);
  const Bytes seeds[] = {
      kServer.arp(1, kBoard),
      kServer.arp(2, kBoard),
      kServer.ipv4(kBoard, 1, {8, 0, 0, 0, 0, 0, 0, 0, 1}),
      kServer.ipv4(kBoard, 1, {5, 1, 0, 0, 10, 0, 0, 9}),
      kServer.udp(kBoard, 69, 1024, big16(3) + big16(1) + text("data")),
      Bytes(12) + big16(40) + Bytes{0xaa, 0xaa, 3, 0, 0, 0, 8, 6} + Bytes(28),
  };
  std::mt19937 random(7);
  EXPECT_EQ(eth_init(), 0);
  for (int i = 0; i < 30'000; i++) {
    Bytes frame = seeds[random() % std::size(seeds)];
    for (unsigned n = random() % 4; n; n--) frame[random() % frame.size()] = u8(random());
    if (random() % 3 == 0) frame.resize(random() % frame.size());
    // About half of the longer frames get a valid IP checksum again, so that damage also reaches
    // the code behind that check.
    if (frame.size() > 34 && random() % 2) {
      frame[24] = frame[25] = 0;
      unsigned sum = checksum(Bytes(&frame[14], &frame[34]));
      frame[24] = u8(sum >> 8), frame[25] = u8(sum);
    }
    // A shortened vector keeps its capacity, so reads past the frame could still hit its memory.
    // This buffer ends exactly with the frame.
    auto exact = std::make_unique<u8[]>(frame.size());
    std::ranges::copy(frame, exact.get());
    net_process_received_packet(exact.get(), int(frame.size()));
  }
  eth_halt();
}

TEST_F(StackTest, FileNamesAreCopiedWithoutTheirQuotes) {
  char name[8];
  // The limit of 4 covers the skipped quote and the terminator, which leaves two characters.
  copy_filename(name, "\"abc\"", 4);
  EXPECT_STREQ(name, "ab");
  copy_filename(name, "abcdef", 4);
  EXPECT_STREQ(name, "abc");
  in_addr server{7};
  char file[16];
  strcpy(net_boot_file_name, "no.address.but.long:file");
  // The colon makes the result 1 even though the text before it is no address. The server then
  // keeps its value, and that text, cut to 15 characters and a terminator, becomes the file name.
  EXPECT_EQ(net_parse_bootfile(&server, file, sizeof file), 1);
  EXPECT_STREQ(file, "no.address.but.");
  EXPECT_EQ(server.s_addr, 7u);
}

TEST_F(StackTest, CommandsReportWhatTheyFound) {
  add_living(kServer);
  EXPECT_EQ(run("ping 10.0.0.1"), "ok");
  EXPECT_TRUE(take_output().ends_with("host 10.0.0.1 is alive\n"));
  // An incomplete address counts as wrong usage, while a valid one without a host makes the ping
  // itself fail.
  EXPECT_EQ(run("ping 10.0.0"), "failed");
  EXPECT_NE(take_output().find("Usage:\nping pingAddress"), std::string::npos);
  EXPECT_EQ(run("ping 10.0.0.9"), "failed");
  EXPECT_TRUE(take_output().ends_with("ping failed; host 10.0.0.9 is not alive\n"));
  EXPECT_EQ(run("net list"), "ok");
  EXPECT_EQ(take_output(), "eth0 : mac@0 02:54:41:52:4e:01 active\n");
  EXPECT_EQ(run("net stats nobody"), "failed");
  EXPECT_EQ(take_output(), "Could not find device nobody\n");
  // The test driver's kOps sets no operation for statistics.
  EXPECT_EQ(run("net stats mac@0"), "failed");
  EXPECT_EQ(take_output(), "Driver does not implement stats dump!\n");
}

}  // namespace
}  // namespace tarn
