// Tests the class of Ethernet devices: their addresses, and the choice among several devices.
#include <gtest/gtest.h>

#include "lib/error_codes.h"
#include "net/eth_current.h"
#include "net/network.h"
#include "net/protocol.h"

namespace tarn {
namespace {

class AddressTest : public NetworkTest {
 protected:
  AddressTest() : NetworkTest("") {}
  // Starts the driver model with a device that has the given properties, looks the device up, and
  // returns only what that printed. The ports aren't cleared here, so a rom_address set before is
  // still found.
  std::string probe(const std::string &properties) {
    start("aliases { ethernet0 = \"/mac@0\"; }; mac@0 { compatible = \"test,ethernet\"; " + properties + " };");
    take_output();
    eth_get_dev();
    return take_output();
  }
  static constexpr char kInTree[] = "local-mac-address = [02 11 11 11 11 11];";
};

TEST_F(AddressTest, TheEnvironmentWinsOverTheDeviceTree) {
  EXPECT_EQ(probe(kInTree),
            "\nWarning: mac@0 MAC addresses don't match:\nAddress in DT is\t\t02:11:11:11:11:11\n"
            "Address in environment is\t02:54:41:52:4e:01\n");
  EXPECT_EQ(port().programmed_address, kBoard.mac);
}

TEST_F(AddressTest, AddressesOfTreeOrDeviceSetTheVariable) {
  set("ethaddr", "");
  EXPECT_EQ(probe(kInTree), "");
  EXPECT_EQ(variable("ethaddr"), "02:11:11:11:11:11");
  set("ethaddr", "");
  // ethaddr had to be deleted again, since the first probe has stored the tree's address in it.
  port().rom_address = {2, 9, 9, 9, 9, 9};
  EXPECT_EQ(probe(""), "");
  EXPECT_EQ(variable("ethaddr"), "02:09:09:09:09:09");
}

TEST_F(AddressTest, ARandomAddressIsUsedIfThereIsNoOther) {
  set("ethaddr", "");
  std::string warning = probe("");
  std::string address = variable("ethaddr");
  EXPECT_EQ(warning, "\nWarning: mac@0 (eth0) using random MAC address - " + address + "\n");
  // Of the two lowest bits of the first byte, 2 marks a locally administered address, and 1, which
  // must be clear, a multicast address.
  EXPECT_EQ(std::stoi(address.substr(0, 2), nullptr, 16) & 3, 2);
  // The random address is in the environment now, so another probe keeps it and prints no warning.
  EXPECT_EQ(probe(""), "");
  EXPECT_EQ(variable("ethaddr"), address);
}

TEST_F(AddressTest, ChangesReachTheDeviceUnlessForbidden) {
  probe("");
  set("ethaddr", "02:00:00:00:00:07");
  EXPECT_EQ(port().programmed_address, Bytes({2, 0, 0, 0, 0, 7}));
  set("ethmacskip", "1");
  set("ethaddr", "02:00:00:00:00:08");
  EXPECT_EQ(port().programmed_address, Bytes({2, 0, 0, 0, 0, 7}));
}

// Two devices whose names and numbers overlap: eth1@0 has number 0, and eth2@0 has number 1.
// ethaddr equals the first device's address in the tree, so the two don't conflict.
class SeveralDevicesTest : public NetworkTest {
 protected:
  SeveralDevicesTest()
      : NetworkTest(
            "aliases { ethernet0 = \"/eth1@0\"; ethernet1 = \"/eth2@0\"; };"
            "eth1@0 { compatible = \"test,ethernet\"; local-mac-address = [02 00 00 00 00 01]; };"
            "eth2@0 { compatible = \"test,ethernet\"; local-mac-address = [02 00 00 00 00 02]; };") {
    set("ethaddr", "02:00:00:00:00:01");
    set("ipaddr", "10.0.0.5");
    take_output();
  }
};

TEST_F(SeveralDevicesTest, AreListedAtStartUp) {
  set("ethprime", "eth2@0");
  EXPECT_EQ(eth_initialize(), 2);
  EXPECT_EQ(take_output(), "eth0: eth1@0, eth1: eth2@0 [PRIME]\n");
  EXPECT_EQ(variable("ethact"), "eth2@0");
  EXPECT_EQ(variable("eth1addr"), "02:00:00:00:00:02");
}

TEST_F(SeveralDevicesTest, AreFoundByNameAndByNumber) {
  EXPECT_STREQ(eth_get_dev_by_name("eth1@0")->name, "eth1@0");
  // No device is called just "eth1", so this means number 1, which is eth2@0.
  EXPECT_STREQ(eth_get_dev_by_name("eth1")->name, "eth2@0");
  EXPECT_EQ(eth_get_dev_by_name("eth1x"), nullptr);
  EXPECT_EQ(eth_get_dev_by_name("eth2"), nullptr);
}

TEST_F(SeveralDevicesTest, TheNextOneIsUsedWhenOneDoesNotStart) {
  port("eth1@0").start_result = -EIO;
  EXPECT_EQ(eth_init(), 0);
  EXPECT_EQ(variable("ethact"), "eth2@0");
  eth_halt();
  port("eth2@0").start_result = -ENODEV;
  // When both devices fail, the error of eth1@0 is returned, not that of eth2@0, which was the
  // active one.
  EXPECT_EQ(eth_init(), -EIO);
  set("ethrotate", "no");
  set("ethact", "nobody");
  EXPECT_EQ(eth_init(), -EINVAL);
}

TEST_F(SeveralDevicesTest, TakeTurnsWhileThereIsNoAnswer) {
  set("netretry", "3");
  net_ping_ip = {ip(10, 0, 0, 1)};
  // Three retries make four attempts, which are shared equally between the devices.
  EXPECT_EQ(net_loop(PING), -ENONET);
  EXPECT_EQ(port("eth1@0").starts, 2);
  EXPECT_EQ(port("eth2@0").starts, 2);
}

// A packet handler that restarts the device. The driver then takes back all its buffers, so eth_rx() must neither free
// the packet nor receive more of the burst.
void start_again(void *, int) {
  // This is cleared first so that the handler runs for one packet only.
  push_packet = nullptr;
  eth_halt();
  EXPECT_EQ(eth_init(), 0);
}

TEST_F(SeveralDevicesTest, RestartingADeviceEndsTheReceiveLoop) {
  EXPECT_EQ(eth_init(), 0);
  Port &first = port("eth1@0");
  // With a delay of 0, both frames are due in the same burst.
  first.deliver(Bytes(60), 0);
  first.deliver(Bytes(60), 0);
  push_packet = start_again;
  (void)eth_rx();
  EXPECT_EQ(first.incoming.size(), 1u);
  (void)eth_rx();
  EXPECT_TRUE(first.incoming.empty());
  for (int i = 0; i < 40; i++) first.deliver(Bytes(60), 0);
  (void)eth_rx();
  // One call takes at most 32 frames, so 8 of the 40 stay queued.
  EXPECT_EQ(first.incoming.size(), 8u);
  eth_halt();
}

}  // namespace
}  // namespace tarn
