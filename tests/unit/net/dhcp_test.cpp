// The DHCP client.
#include <random>

#include <gtest/gtest.h>

#include "env/env.h"
#include "lib/error_codes.h"
#include "net/bootp.h"
#include "net/fetch.h"
#include "net/network.h"
#include "platform.h"
#include "shell/cli.h"

namespace tarn {
namespace {

constexpr u8 kOffer = 2, kAck = 5, kNak = 6;
const Bytes kCookie{99, 130, 83, 99};

// `header` is the fixed part before the cookie, so its offsets are those of the message. If an
// option occurs twice, the last one stays.
struct Request {
  u8 type;
  Bytes id, header;
  std::map<u8, Bytes> options;
};

// The options start at 240 as code, length and data, and end with code 255. The bytes 53, 1, 3
// there give options[53] = {3} and move `at` to 243. at() throws if the end marker or some data is
// missing, so a malformed request fails the test.
Request parse(const Bytes &message) {
  Request request{.id = Bytes(&message[4], &message[8]), .header = Bytes(&message[0], &message[236])};
  EXPECT_EQ(Bytes(&message[236], &message[240]), kCookie);
  for (size_t at = 240; message.at(at) != 255;) {
    u8 code = message[at], size = message.at(at + 1);
    request.options[code] = Bytes(&message[at + 2], &message.at(at + 1 + size) + 1);
    at += 2 + size;
  }
  request.type = request.options[53].at(0);
  return request;
}

class DhcpTest : public NetworkTest {
 protected:
  DhcpTest() {
    set("autoload", "no");
    // The request is stored before the handler runs, so requests.size() already counts it there.
    // The handler's reference stays valid because answer() only queues a frame and can't make
    // `requests` grow.
    add_host(kServer, [this](const Datagram &datagram) {
      if (datagram.to_port != 67) return;
      EXPECT_EQ(datagram.from_port, 68u);
      EXPECT_EQ(datagram.from.address, 0u);
      requests.push_back(parse(datagram.payload));
      times.push_back(clock_us);
      on_request(requests.back());
    });
    take_output();
  }
  struct Reply {
    u8 type;
    Bytes options;
    std::string file = "", server_name = "";
    u32 address = ip(10, 0, 0, 5), next_server = 0;
  };
  // Builds the reply field by field: 44 bytes up to the end of the hardware address, 64 for the
  // server name and 128 for the file make the 236 before the cookie. field() pads short values
  // with zeros.
  void answer(const Request &request, const Reply &reply) {
    auto field = [](const std::string &value, size_t size) {
      Bytes bytes(value.begin(), value.end());
      bytes.resize(size);
      return bytes;
    };
    Bytes message = Bytes{2, 1, 6, 0} + request.id + Bytes(8) + big32(reply.address) + big32(reply.next_server) +
                    Bytes(4) + kBoard.mac + Bytes(10) + field(reply.server_name, 64) + field(reply.file, 128) +
                    kCookie + Bytes{53, 1, reply.type} + reply.options;
    if (terminated) message = message + Bytes{255};
    port().deliver(kServer.udp({Bytes(6, 0xff), ip(255, 255, 255, 255)}, 67, 68, message));
  }
  // Answers all requests like an ordinary server.
  void serve(Reply reply) {
    // The lambda owns a copy of the reply and sets its type anew for each request: a discovery (1)
    // gets an offer, anything else an acknowledgement.
    on_request = [this, reply](const Request &request) mutable {
      reply.type = request.type == 1 ? kOffer : kAck;
      answer(request, reply);
    };
  }

  std::vector<Request> requests;
  std::vector<u64> times;
  std::function<void(const Request &)> on_request = [](const Request &) {};
  // If false, answer() leaves out the end marker 255, and the options stop where the frame does.
  bool terminated = true;
  const Bytes kIdentifier = Bytes{54, 4} + big32(ip(10, 0, 0, 1));
};

TEST_F(DhcpTest, TakesOverWhatTheServerOffers) {
  serve({.options = kIdentifier + Bytes{1,  4, 255, 255, 255, 0, 3,   8,   10,  0,   0,   254, 10, 0,   0,   253, 6,  4,
                                        10, 0, 0,   3,   12,  5, 'b', 'o', 'a', 'r', 'd', 17,  4,  '/', 'n', 'f', 's'},
         .file = "boot/file",
         .next_server = ip(10, 0, 0, 2)});
  EXPECT_EQ(run_command("dhcp", 0), 0);
  ASSERT_EQ(requests.size(), 2u);
  EXPECT_EQ(requests[0].options[93], big16(0x16));
  EXPECT_EQ(requests[0].options[60], Bytes({'Q', '-', 'T', 'a', 'r', 'n', '.', 'a', 'r', 'm', 'v', '8'}));
  EXPECT_EQ(requests[1].type, 3);
  EXPECT_EQ(requests[1].id, requests[0].id);
  EXPECT_EQ(requests[1].options[50], big32(ip(10, 0, 0, 5)));
  EXPECT_EQ(requests[1].options[54], big32(ip(10, 0, 0, 1)));
  std::map<std::string, std::string> expected{
      {"ipaddr", "10.0.0.5"}, {"serverip", "10.0.0.2"}, {"netmask", "255.255.255.0"}, {"gatewayip", "10.0.0.254"},
      {"dnsip", "10.0.0.3"},  {"hostname", "board"},    {"rootpath", "/nfs"},         {"bootfile", "boot/file"}};
  for (auto &[name, value] : expected) EXPECT_EQ(variable(name), value) << name;
  EXPECT_TRUE(take_output().starts_with("BOOTP broadcast 1\nDHCP client bound to address 10.0.0.5 ("));
}

TEST(DhcpOptions, NeverLeaveTheVendorArea) {
  EmptyEnvironment variables;
  env_set("pxeuuid", "00112233-4455-6677-8899-aabbccddeeff");
  env_set("bootp_vci", std::string(400, 'v').c_str());
  // `behind` starts as zeros, so a write past the vendor area shows up there. The vendor class of
  // 400 characters alone exceeds the 312 bytes, yet the end marker must still get the last one.
  struct {
    u8 options[sizeof bootp_hdr::bp_vend], behind[16];
  } area{};
  EXPECT_EQ(dhcp_extended(area.options, 3, {1}, {2}), 312);
  EXPECT_EQ(area.options[311], 255);
  for (u8 byte : area.behind) EXPECT_EQ(byte, 0);
}

TEST_F(DhcpTest, RepeatsRequestsWithGrowingPausesAndNewIds) {
  set("bootpretryperiod", "5000");
  set("bootp_arch", "0");
  set("pxeuuid", "no uuid");
  set("bootp_vci", std::string(300, 'v'));
  set("ipaddr", "10.0.0.9");
  EXPECT_EQ(net_loop(DHCP), -ENONET);
  EXPECT_EQ(net_ip.s_addr, ip(10, 0, 0, 9));  // still the address from the environment
  ASSERT_EQ(times.size(), 5u);
  // The pauses double: 0.25, 0.5, 1 and 2 s add up to 3.75 s. A sixth request would be due at 7.75
  // s, after the period of 5000 ms.
  const double seconds[] = {0, 0.25, 0.75, 1.75, 3.75};
  for (int i = 0; i < 5; i++) EXPECT_NEAR(double(times[size_t(i)] - times[0]), seconds[i] * 1e6, 2e4);
  EXPECT_NE(requests[0].id, requests[1].id);
  EXPECT_FALSE(requests[0].options.contains(93));
  EXPECT_FALSE(requests[0].options.contains(97));
  EXPECT_EQ(requests[0].options[60], Bytes(251, 'v'));
  std::string output = take_output();
  EXPECT_TRUE(output.starts_with("BOOTP broadcast 1\nInvalid pxeuuid: no uuid\nBOOTP broadcast 2\n")) << output;
  EXPECT_TRUE(output.ends_with("\nRetry time exceeded; starting again\n")) << output;
}

TEST_F(DhcpTest, AcceptsLateAnswersToTheLastFourDiscoveries) {
  on_request = [this](const Request &request) {
    if (request.type == 3) return answer(request, {.type = kAck});
    // At the fifth discovery, the last four are numbers 2 to 5, so the offer for the first is
    // ignored and a sixth follows. Then numbers 3 to 6 count, and the offer for the third,
    // requests[2], is accepted.
    if (requests.size() == 5) answer(requests[0], {.type = kOffer, .options = kIdentifier});
    if (requests.size() == 6) answer(requests[2], {.type = kOffer, .options = kIdentifier});
  };
  EXPECT_EQ(net_loop(DHCP), 0);
  ASSERT_EQ(requests.size(), 7u);
  EXPECT_EQ(requests[6].id, requests[2].id);
}

TEST_F(DhcpTest, ANakRestartsTheRequest) {
  on_request = [this](const Request &request) {
    // The current message is already counted: number 2 is refused, number 3 is the new discovery,
    // which follows after 5 s, and number 4 is acknowledged.
    answer(request, {.type = request.type == 1 ? kOffer : requests.size() < 3 ? kNak : kAck});
  };
  EXPECT_EQ(net_loop(DHCP), 0);
  EXPECT_EQ(requests.size(), 4u);
  EXPECT_NEAR(double(times[2] - times[1]), 5e6, 1e5);
}

TEST_F(DhcpTest, OptionsMayUseTheServerAndFileNameFields) {
  // Option 52 with value 3 says that both fields hold options: here option 12 (0x0c) in the file
  // field and option 17 (0x11) in the server name field. The boot file's name then has to come
  // from option 67.
  serve({.options = Bytes{52, 1, 3, 67, 4, 'f', 'i', 'l', 'e'},
         .file = std::string("\x0c\x04name\xff", 7),
         .server_name = std::string("\x11\x05/root\xff", 8)});
  EXPECT_EQ(run_command("dhcp", 0), 0);
  EXPECT_EQ(variable("hostname"), "name");
  EXPECT_EQ(variable("rootpath"), "/root");
  EXPECT_EQ(variable("bootfile"), "file");
}

TEST_F(DhcpTest, NothingIsReadBeyondTheReply) {
  terminated = false;
  // In turn: no options, a code without a length, a length of 200 with one byte of data, and
  // several options too short for their values. The client must still get its address but take
  // nothing from them.
  for (const Bytes &options : {Bytes{}, Bytes{12}, Bytes{12, 200, 'x'}, Bytes{1, 1, 255, 3, 0, 54, 2, 1, 1, 52, 0}}) {
    serve({.options = options});
    EXPECT_EQ(net_loop(DHCP), 0);
    EXPECT_EQ(std::string(net_hostname), "");
    EXPECT_EQ(net_netmask.s_addr, 0u);
  }
}

TEST_F(DhcpTest, AReplyWithoutItsEndIsIgnored) {
  on_request = [&](const Request &request) {
    // The message ends after 34 bytes, right behind the hardware address and long before the
    // cookie.
    Bytes start = Bytes{2, 1, 6, 0} + request.id + Bytes(8) + big32(ip(10, 0, 0, 5)) + Bytes(8) + kBoard.mac;
    port().deliver(kServer.udp({Bytes(6, 0xff), ip(255, 255, 255, 255)}, 67, 68, start));
  };
  EXPECT_NE(net_loop(DHCP), 0);
}

TEST_F(DhcpTest, MutatedRepliesDoNoHarm) {
  std::mt19937 random(5);
  on_request = [&](const Request &request) {
    for (int i = 0; i < 20; i++) {
      Bytes options = kIdentifier + Bytes{52, 1, 3, 12, 4, 'n', 'a', 'm', 'e', 17, 2, '/', 'x', 67, 1, 'f'};
      for (int n = 0; n < 3; n++) options[random() % options.size()] = u8(random());
      options.resize(random() % (options.size() + 1));
      terminated = random() % 2;
      // In the file field, 0x0c 0xff is an option 12 that claims 255 bytes, more than the field's
      // 128. It is only read as an option if option 52 has survived the changes.
      answer(request, {.type = u8(random() % 8), .options = options, .file = options.empty() ? "" : "\x0c\xff"});
    }
  };
  for (int i = 0; i < 30; i++) (void)net_loop(DHCP);
}

TEST_F(DhcpTest, LongNamesAreCut) {
  serve({.options = Bytes{12, 40} + Bytes(40, 'h') + Bytes{99, 1, 0}});
  EXPECT_EQ(net_loop(DHCP), 0);
  // The limit of 32 includes the terminator, so 31 characters remain.
  EXPECT_EQ(std::string(net_hostname), std::string(31, 'h'));
  std::string output = take_output();
  EXPECT_NE(output.find("*** WARNING: Host Name is too long (40 - max: 32) - truncated\n"
                        "*** Unhandled DHCP Option in OFFER/ACK: 99\n"),
            std::string::npos)
      << output;
}

TEST_F(DhcpTest, SettingsOfTheUserTakePrecedence) {
  // The file field wins over option 67, and its name ends at the newline.
  serve({.options = kIdentifier + Bytes{67, 3, 'o', 'p', 't'}, .file = "field\nmore"});
  set("serverip", "10.0.0.7");
  EXPECT_EQ(run_command("dhcp", 0), 0);
  EXPECT_EQ(net_server_ip.s_addr, ip(10, 0, 0, 7)) << "the reply names no server";
  EXPECT_EQ(variable("bootfile"), "field");
  requests.clear();
  EXPECT_EQ(run_command("dhcp mine", 0), 0);
  // Offset 108 is the file field, in which the client sends the name given by the user.
  EXPECT_EQ(std::string(&requests[0].header[108], &requests[0].header[112]), "mine");
  EXPECT_EQ(variable("bootfile"), "mine");
}

TEST_F(DhcpTest, StandardBootLeavesAutoloadAsItWas) {
  const Host file_server{{2, 0, 0, 0, 0, 0x12}, ip(10, 0, 0, 2)};
  bool was_asked = false;
  // This host gets the DHCP broadcasts too, so only port 69 (TFTP) counts.
  add_host(file_server, [&](const Datagram &datagram) { was_asked |= datagram.to_port == 69; });
  serve({.options = kIdentifier, .next_server = file_server.address});
  set("autoload", "");
  EXPECT_EQ(dhcp_run(0, nullptr, false), 0);
  EXPECT_EQ(variable("autoload"), "(unset)");
  take_output();
  give_memory(100);
  set("tftptimeoutcountmax", "0");
  EXPECT_EQ(dhcp_run(ulong(memory.data()), nullptr, true), -ENOENT);  // the file server doesn't answer
  EXPECT_TRUE(was_asked) << "the request must go to the file server";
  EXPECT_NE(take_output().find("Filename '0A000005.img'."), std::string::npos);
}

}  // namespace
}  // namespace tarn
