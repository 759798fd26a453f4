// The Ethernet port in use: with servers made by others, and over a cable that loses frames.
#include <cstdlib>
#include <random>

#include "served_folder.h"
#include "simboard/media/network/recorded_network.h"
#include "tests/board/session.h"
#include "tests/wire.h"

namespace tarn {
namespace {

using simboard::DisturbedNetwork;
using simboard::Frame;
using simboard::Network;
using simboard::RecordedNetwork;
using simboard::ScriptedNetwork;
using wire::ip;
using wire::Octets;
using wire::operator+;

// Checks the loader's DHCP, ping and TFTP commands against two kinds of server. The first test
// plugs in a user network that serves a folder, records the frames and lets tshark judge them. The
// second puts a FileServer behind a network that drops about one frame in twenty, loads three
// files and starts a kernel with them. Both compare the board's memory with the files through
// holds().
constexpr uint64_t kLoadAddress = 0x90000000;

bool holds(Session &session, uint64_t address, std::string_view bytes) {
  return std::ranges::equal(session.memory(address, bytes.size()), std::as_bytes(std::span(bytes)));
}

TEST(Network, AddressAndFilesComeFromServers) {
  const std::string file = random_bytes(3'000'000);
  ServedFolder folder;
  folder.put("kernel", file);
  const std::string recording = folder.path() / "frames";
  auto session = Session::booted();
  session.board().ethernet.plug_into(std::make_shared<RecordedNetwork>(folder.network("kernel"), recording));

  EXPECT_NE(session.run_ok("dhcp").find("DHCP client bound to address 10.0.2.15 ("), std::string::npos);
  EXPECT_EQ(session.run_command("echo $ipaddr $serverip $netmask $gatewayip $dnsip $bootfile"),
            "10.0.2.15 10.0.2.2 255.255.255.0 10.0.2.2 10.0.2.3 kernel\n");
  EXPECT_TRUE(session.run_ok("ping 10.0.2.2").ends_with("host 10.0.2.2 is alive\n"));

  // Loading must cost fewer than two instructions a byte, so under 6,000,000 for these 3,000,000
  // bytes.
  uint64_t before = session.board().clock.state.instructions;
  std::string output = session.run_ok("tftpboot 90000000");
  EXPECT_LT(double(session.board().clock.state.instructions - before) / double(file.size()), 2.0);
  EXPECT_TRUE(output.ends_with("\ndone\nBytes transferred = 3000000 (2dc6c0 hex)\n")) << output;
  EXPECT_TRUE(holds(session, kLoadAddress, file));

  EXPECT_NE(session.run_command("tftpboot 90000000 nothing").find("TFTP error: 'File not found' (1)"),
            std::string::npos);
  // With autoload set, dhcp also fetches the boot file. It goes to another address, because the
  // first copy still lies at 0x90000000.
  session.run_command("setenv autoload yes");
  session.run_ok("dhcp 98000000");
  EXPECT_TRUE(holds(session, 0x98000000, file));
  EXPECT_FALSE(session.board().ethernet.listens());

  // An independent tool must find no malformed frame and no wrong checksum in what was sent.
  const std::string tshark = "tshark -r " + recording + " -o ip.check_checksum:TRUE -o udp.check_checksum:TRUE -Y '";
  EXPECT_EQ(output_of(tshark + "_ws.malformed || ip.checksum.status == \"Bad\" || udp.checksum.status == \"Bad\" || "
                               "icmp.checksum.status == \"Bad\"' 2>/dev/null"),
            "");
  // A tool that failed to run would print nothing above, either. Finding the ping shows that it
  // has read the recording.
  EXPECT_NE(output_of(tshark + "icmp || tftp' -c 3000 2>/dev/null").find("Echo (ping) request"), std::string::npos);
}

// Serves `files` by TFTP, in windows of several blocks.
class FileServer : public ScriptedNetwork {
 public:
  // 1468 bytes of data, 4 of TFTP, 8 of UDP and 20 of IP header fill an Ethernet packet of 1500
  // bytes.
  static constexpr size_t kBlockSize = 1468, kWindow = 16;
  std::map<std::string, std::string> files;

  FileServer() : ScriptedNetwork([this](const Frame &frame) { return answer(frame); }) {
    server_.block_size = kBlockSize;
    server_.window = kWindow;
    // This reply is fixed, whatever the client asks for, so the window that the test sets on the
    // board has to match kWindow.
    server_.option_reply = wire::text("blksize") + wire::text(std::to_string(kBlockSize)) + wire::text("windowsize") +
                           wire::text(std::to_string(kWindow));
    // The server sends through this callback, which addresses the client that answer() noted last.
    server_.send = [this](unsigned port, const Octets &message) {
      reply(host_.udp(client_, port, client_port_, message));
    };
  }

 private:
  void reply(const Octets &frame) {
    auto bytes = std::as_bytes(std::span(frame));
    replies_.emplace_back(bytes.begin(), bytes.end());
  }

  // Collects the replies that one frame causes. The sender is noted before the server sees the
  // datagram, because the send callback needs its address and port.
  std::vector<Frame> answer(const Frame &frame) {
    auto *bytes = reinterpret_cast<const uint8_t *>(frame.data());
    const Octets octets(bytes, bytes + frame.size());
    if (auto who = wire::asks_for(octets, host_.address)) reply(host_.arp(2, *who));
    if (auto datagram = wire::datagram_in(octets)) {
      client_ = datagram->from;
      client_port_ = datagram->from_port;
      // A read request: the file name follows the two opcode bytes and ends with a null byte. A
      // name that isn't in files makes at() throw.
      if (datagram->payload[1] == 1) {
        const std::string &file = files.at(reinterpret_cast<const char *>(&datagram->payload[2]));
        server_.file.assign(file.begin(), file.end());
      }
      server_.receive(*datagram);
    }
    return std::exchange(replies_, {});
  }

  const wire::Host host_{{2, 0, 0, 0, 0, 0x11}, ip(10, 0, 0, 1)};
  wire::Host client_;
  unsigned client_port_ = 0;
  wire::TftpServer server_;
  std::vector<Frame> replies_;
};

TEST(Network, AKernelArrivesWholeAlthoughFramesAreLost) {
  auto server = std::make_shared<FileServer>();
  Bytes kernel = simboard::read_file(BUILD_DIRECTORY "/kernel/Image"),
        tree = simboard::read_file(BUILD_DIRECTORY "/vexor-board.dtb");
  server->files = {{"Image", {reinterpret_cast<const char *>(kernel.data()), kernel.size()}},
                   {"tree", {reinterpret_cast<const char *>(tree.data()), tree.size()}},
                   {"ramdisk", random_bytes(5'000'001)}};
  auto session = Session::booted();
  // The fixed seed repeats the same sequence of numbers in every run.
  std::mt19937 random(1);
  session.board().ethernet.plug_into(
      std::make_shared<DisturbedNetwork>(server, [&](auto, uint64_t, const Frame &frame) {
        // An empty list of arrivals is a lost frame.
        return random() % 100 < 5 ? std::vector<DisturbedNetwork::Arrival>()
                                  : std::vector{DisturbedNetwork::Arrival{frame}};
      }));
  session.run_command("setenv ipaddr 10.0.0.5; setenv serverip 10.0.0.1; setenv netmask 255.255.255.0");
  session.run_command("setenv tftpwindowsize 16; setenv tftptimeout 1000; setenv tftptimeoutcountmax 10000");
  // The ramdisk has to be last: $filesize holds the size of the latest transfer, and booti below
  // takes it for the ramdisk's.
  for (auto &[name, address] : {std::pair{"Image", 0x90000000}, {"tree", 0x88000000}, {"ramdisk", 0xa0000000}}) {
    char command[64];
    snprintf(command, sizeof command, "tftpboot %x %s", unsigned(address), name);
    session.run_ok(command, 3600 * kSecond);
    EXPECT_TRUE(holds(session, address, server->files[name])) << name;
  }
  session.board().cpu.stop_at_handover(true);
  session.type("booti 90000000 a0000000:$filesize 88000000\r");
  EXPECT_EQ(session.run_to_end(), Session::End::kHandover);
  EXPECT_FALSE(session.board().ethernet.listens());
}

}  // namespace
}  // namespace tarn
