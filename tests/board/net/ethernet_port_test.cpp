// The board's Ethernet port with links of every kind, and with faulty neighbours.
#include <cstring>

#include "served_folder.h"
#include "simboard/media/cards/sd_card.h"
#include "simboard/soc/system/tamp.h"
#include "tests/board/session.h"

namespace tarn {
namespace {

using simboard::DisturbedNetwork;
using simboard::Frame;
using simboard::kMicrosecond;
using simboard::kMillisecond;
using Arrivals = std::vector<DisturbedNetwork::Arrival>;
using Direction = DisturbedNetwork::Direction;

constexpr char kAlive[] = "host 10.0.2.2 is alive\n";

struct EthernetPort : testing::Test {
  EthernetPort() { connect(folder.network()); }
  void connect(std::shared_ptr<simboard::Network> network) { session.board().ethernet.plug_into(std::move(network)); }
  void disturb(DisturbedNetwork::Disturb disturb) {
    connect(std::make_shared<DisturbedNetwork>(folder.network(), std::move(disturb)));
  }
  std::string ping() { return session.run_command("setenv ipaddr 10.0.2.15; ping 10.0.2.2"); }
  ServedFolder folder;
  Session session = Session::booted();
};

TEST_F(EthernetPort, AdaptsToTheSpeedOfTheLink) {
  const struct {
    uint16_t abilities, gigabit_abilities;
  } partners[] = {{0x45e1, 0x0800}, {0x4181, 0}, {0x4081, 0}, {0x4061, 0}, {0x4021, 0}};
  auto &phy = session.board().ethernet.phy();
  for (auto &partner : partners) {
    phy.plug_into(partner.abilities, partner.gigabit_abilities, session.board().clock.now());
    EXPECT_NE(ping().find(kAlive), std::string::npos) << partner.abilities;
  }
  phy.unplug(session.board().clock.now());
  std::string output = ping();
  EXPECT_NE(output.find(" TIMEOUT !\n"), output.npos) << output;
  EXPECT_EQ(output.find(kAlive), output.npos) << output;
  phy.plug_into(0x45e1, 0x0800, session.board().clock.now());
  EXPECT_NE(ping().find(kAlive), std::string::npos);
}

// Linux powers the PHY down with the interface. Otherwise, it allows the PHY to stop its clock while the other end
// saves energy. A reset of the board changes neither.
TEST_F(EthernetPort, APhyWithoutAClockIsReset) {
  constexpr uint16_t kPoweredDown = 0x1940, kClockMayStop[][2] = {{13, 3}, {14, 0}, {13, 0x4003}, {14, 0x400}};
  session.run_ok("sleep 2");  // the link is up
  for (auto &[number, value] : kClockMayStop)
    session.board().ethernet.phy().write(number, value, session.board().clock.now());
  EXPECT_NE(ping().find(kAlive), std::string::npos) << session.transcript();
  session.board().ethernet.phy().write(0, kPoweredDown, session.board().clock.now());
  session.restart();
  session.boot_to_prompt();
  EXPECT_NE(ping().find(kAlive), std::string::npos) << session.transcript();
}

// Until its clocks run, the controller can't leave a reset, nor reach the PHY.
TEST_F(EthernetPort, WorksAfterAStartWithoutAClock) {
  session.run_ok("mw 442007f0 102");
  EXPECT_EQ(ping().find(kAlive), std::string::npos);
  session.run_ok("mw 442007f0 502");
  EXPECT_NE(ping().find(kAlive), std::string::npos) << session.transcript();
}

// Damaged copies and random frames arrive before each good frame.
TEST_F(EthernetPort, InvalidFramesDoNoHarm) {
  std::minstd_rand random{2};
  auto any = [&](size_t limit) { return random() / 7 % limit; };
  auto nonsense = [&](size_t longest) {
    constexpr uint16_t kTypes[] = {0x0800, 0x0806, 0x8100, 0x0010, 0x05dc, 0x86dd, 0x8035};
    Frame frame(14 + any(longest));
    for (std::byte &byte : frame) byte = std::byte(any(256));
    uint16_t type = kTypes[any(std::size(kTypes))];
    frame[12] = std::byte(type >> 8), frame[13] = std::byte(type);
    if (type == 0x0800 && frame.size() > 14) frame[14] = std::byte(0x45);
    return frame;
  };
  disturb([&](Direction direction, uint64_t, const Frame &frame) -> Arrivals {
    if (direction == Direction::kFromBoard) return {{frame}};
    Frame flipped = frame, cut = frame;
    flipped[12 + any(22)] ^= std::byte(1 << any(8));  // type and IP header; the rest isn't checked
    size_t length = 14 + any(frame.size() - 14);
    if (frame.size() > 60) cut.resize(length);  // shorter ones are padded, and would look complete
    return {{flipped}, {nonsense(1500)}, {cut}, {nonsense(4000)}, {frame}};
  });
  const std::string content = random_bytes(1'000'000);
  folder.put("file", content);
  session.run_ok("setenv ipaddr 10.0.2.15; setenv serverip 10.0.2.2; tftpboot 90000000 file");
  EXPECT_FALSE(memcmp(session.memory(0x90000000, content.size()).data(), content.data(), content.size()));
  EXPECT_NE(ping().find(kAlive), std::string::npos);
}

// The other end of the cable carries frames of one VLAN only.
TEST_F(EthernetPort, WorksInAVlan) {
  const Frame tag{std::byte(0x81), std::byte(0), std::byte(0), std::byte(5)};
  disturb([&](Direction direction, uint64_t, const Frame &frame) -> Arrivals {
    Frame changed = frame;
    if (direction == Direction::kToBoard) changed.insert(changed.begin() + 12, tag.begin(), tag.end());
    else if (std::equal(tag.begin(), tag.end(), changed.begin() + 12))
      changed.erase(changed.begin() + 12, changed.begin() + 16);
    else return {};
    return {{changed}};
  });
  const std::string content = random_bytes(100'000);
  folder.put("file", content);
  session.run_ok("setenv vlan 5; dhcp; tftpboot 90000000 file");
  EXPECT_FALSE(memcmp(session.memory(0x90000000, content.size()).data(), content.data(), content.size()));
  EXPECT_NE(ping().find(kAlive), std::string::npos);
}

TEST_F(EthernetPort, WaitingForTheLinkCanBeInterrupted) {
  session.type("setenv ipaddr 10.0.2.15; ping 10.0.2.2\r");
  session.expect("auto negotiation");
  auto start = session.board().clock.now();
  session.type("\x03");
  session.expect(Session::kPrompt);
  EXPECT_LT(session.board().clock.now() - start, 200 * kMillisecond);
  EXPECT_NE(ping().find(kAlive), std::string::npos);
}

// The cable is unplugged for a moment. The second time, the link returns at another speed, so the port has to be
// restarted.
TEST_F(EthernetPort, TransfersContinueAfterALossOfTheLink) {
  const std::string content = random_bytes(1'000'000);
  folder.put("file", content);
  session.run_ok("setenv ipaddr 10.0.2.15; setenv serverip 10.0.2.2; setenv netretry once; ping 10.0.2.2");
  auto &phy = session.board().ethernet.phy();
  for (uint16_t gigabit_abilities : {0x0800, 0}) {
    session.type("tftpboot 90000000 file\r");
    session.expect("Loading: *\b##");
    phy.unplug(session.board().clock.now());
    session.run_for(kSecond);
    phy.plug_into(0x45e1, gigabit_abilities, session.board().clock.now());
    std::string output = session.read_until(Session::kPrompt, 120 * kSecond);
    EXPECT_NE(output.find("T "), output.npos);
    EXPECT_NE(output.find("done\r\n"), output.npos) << output;
    EXPECT_FALSE(memcmp(session.memory(0x90000000, content.size()).data(), content.data(), content.size()));
  }
}

TEST_F(EthernetPort, AFloodOfFramesDoesNotDelayTheEndOfACommand) {
  disturb([&](Direction direction, uint64_t, const Frame &frame) -> Arrivals {
    Arrivals arrivals{{frame}};
    Frame broadcast(60, std::byte(0xff));
    if (direction == Direction::kToBoard) arrivals.insert(arrivals.end(), 150, {broadcast});
    return arrivals;
  });
  ping();
  auto start = session.board().clock.now();
  EXPECT_NE(ping().find(kAlive), std::string::npos);
  EXPECT_LT(session.board().clock.now() - start, 600 * kMillisecond);
}

// It takes seconds until the link is up. The watchdog must be serviced meanwhile.
TEST(EthernetLink, TheWatchdogIsServicedWhileWaiting) {
  Session session{{.tree = board_tree_with("soc@0 { bus@42080000 { watchdog@44010000 { q-tarn,autostart; }; }; };")}};
  ServedFolder folder;
  session.board().ethernet.plug_into(folder.network());
  session.boot_to_prompt();
  const std::string output = session.run_ok("dhcp; dhcp");
  EXPECT_EQ(output.find("took too long"), output.npos) << output;
}

// If the fuses contain no address, a random one is used.
TEST(EthernetAddress, ARandomAddressStaysTheSameOnceSaved) {
  constexpr uint32_t kFromSd = 0x1100;
  Session session{{.presets = {{simboard::Tamp::kBase + simboard::Tamp::kBootContext, kFromSd}}}, [](Board &board) {
                    board.sd_slot().insert(std::make_shared<simboard::SdCard>(simboard::Image(16 << 20)));
                    for (uint32_t word = 247; word < 255; word++) board.bsec.set_word(word, 0);
                  }};
  session.boot_to_prompt();
  EXPECT_NE(session.transcript().find("using random MAC address"), std::string::npos);
  std::string address = session.run_ok("echo $ethaddr");
  session.run_ok("saveenv");
  session.run_for(12'345 * kMicrosecond);
  session.cycle_power();
  session.boot_to_prompt();
  EXPECT_EQ(session.run_ok("echo $ethaddr"), address);

  // If the fuses are burnt later, they only provide the addresses that the environment doesn't contain yet.
  for (uint32_t word = 247; word < 255; word++) session.board().bsec.set_word(word, 0x02020202);
  session.cycle_power();
  session.boot_to_prompt();
  EXPECT_EQ(session.run_ok("echo $ethaddr"), address);
  EXPECT_EQ(session.run_ok("echo $eth4addr"), "02:02:02:02:02:02\n");
}

}  // namespace
}  // namespace tarn
