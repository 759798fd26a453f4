// PHYs: how they are found, their drivers' settings, and the negotiated link.
#include "driver_model.h"
#include "drivers/net/phy/eth_phy.h"
#include "fake_phy.h"
#include "platform.h"

namespace tarn {

DRIVER(test_mac) = {.name = "test_mac", .id = UCLASS_NOP};

namespace {

constexpr u32 kRtl8211f = 0x001cc916, kDp83867 = 0x2000a231, kUnknown = 0x12345678;

// The device must be bound to a node of the tree, so the tree is started first. The bus is a
// member and exists before the constructor's body runs.
struct PhyTest : DriverModelTest {
  PhyTest() {
    start("mac: mac {};");
    EXPECT_EQ(device_bind_driver_to_node(dm_root(), "test_mac", "mac", ofnode_path("/mac"), &mac), 0);
  }
  phy_device *connect(int addr, phy_interface_t interface = PHY_INTERFACE_MODE_RGMII) {
    return phy_connect(wire.bus, addr, mac, interface);
  }

  udevice *mac = nullptr;
  FakeBus wire{"wire"};
};

TEST_F(PhyTest, IsFoundOnceWithItsDriver) {
  const struct {
    u32 id;
    // The last digit of a DP83867's identifier does not matter, while it tells the Realtek PHYs
    // apart. A Realtek identifier that no driver knows gets the generic one.
    const char *driver;
  } cases[] = {{kRtl8211f, "RealTek RTL8211F"},
               {0x001cc915, "RealTek RTL8211E"},
               {0x001cc914, "RealTek RTL8211DN"},
               {0x001cc912, "RealTek RTL8211B"},
               {0x001cc816, "RealTek RTL8201F 10/100Mbps Ethernet"},
               {0x2000a23f, "TI DP83867"},
               {0x001cc917, "Generic PHY"},
               {kUnknown, "Generic PHY"}};
  int addr = 3;
  for (auto &c : cases) {
    wire.add(addr, c.id);
    phy_device *phy = connect(addr);
    ASSERT_TRUE(phy);
    EXPECT_STREQ(phy->drv->name, c.driver);
    EXPECT_EQ(phy->addr, addr++);
  }
  // The address -1 accepts whatever is on the bus, and the lowest address in use is 3.
  phy_device *first = connect(-1);
  EXPECT_EQ(first->addr, 3);
  wire.accesses = 0;
  // A PHY that is already known is returned as the same object, without a single access to the
  // bus.
  EXPECT_EQ(phy_find_by_mask(wire.bus, 1 << 3), first);
  EXPECT_EQ(wire.accesses, 0);
  take_output();
  // Nobody answers at address 1, and address 32 does not exist on a bus.
  EXPECT_FALSE(connect(1));
  EXPECT_FALSE(connect(32));
  EXPECT_EQ(take_output(), "Could not get PHY for wire: addr 1\nCould not get PHY for wire: addr 32\n");
}

TEST_F(PhyTest, SpeedLimit) {
  wire.add(0, kRtl8211f);
  phy_device *phy = connect(0);
  // The modes of 10 Mbit/s are the bits 0x3, those of 100 Mbit/s 0xc and those of 1000 Mbit/s
  // 0x30, on top of 0x2c0, which stays. The limit rises from case to case, so a lower one must not
  // remove modes for good.
  const struct { u32 speed, supported; } cases[] = {{10, 0x2c3}, {100, 0x2cf}, {1000, 0x2ff}};
  for (auto &c : cases) {
    EXPECT_EQ(phy_set_supported(phy, c.speed), 0);
    EXPECT_EQ(phy->supported, c.supported);
  }
  EXPECT_EQ(phy_set_supported(phy, 2500), -ENOTSUPP);
}

TEST_F(PhyTest, TheFastestCommonLinkModeIsUsed) {
  FakePhy &registers = wire.add(0, kUnknown);
  phy_device *phy = connect(0);
  // The common modes are the offers of both sides combined with AND. In the fourth case 0x1e1 and
  // 0x0a1 leave 0x0a1, whose fastest mode is 100 Mbit/s with half duplex. The partner's gigabit
  // bits are two places higher than the own ones: 0x200 matches 0x800, and 0x100 matches 0x400.
  const struct {
    u16 offered, partner, gigabit_offered, gigabit_partner;
    int speed, duplex;
  } cases[] = {
      {0x1e1, 0x1e1, 0x200, 0x800, 1000, DUPLEX_FULL}, {0x1e1, 0x1e1, 0x300, 0x400, 1000, DUPLEX_HALF},
      {0x1e1, 0x1e1, 0x000, 0xc00, 100, DUPLEX_FULL},  {0x1e1, 0x0a1, 0x300, 0x000, 100, DUPLEX_HALF},
      {0x061, 0x1e1, 0x300, 0x000, 10, DUPLEX_FULL},   {0x1e1, 0x021, 0x300, 0x000, 10, DUPLEX_HALF},
  };
  for (auto &c : cases) {
    registers.standard[MII_ADVERTISE] = c.offered;
    registers.standard[MII_LPA] = c.partner;
    registers.standard[MII_CTRL1000] = c.gigabit_offered;
    registers.standard[MII_STAT1000] = c.gigabit_partner;
    ASSERT_EQ(phy_startup(phy), 0);
    EXPECT_EQ(phy->link, 1);
    // Prints the index of the case that failed.
    EXPECT_EQ(phy->speed, c.speed) << &c - cases;
    EXPECT_EQ(phy->duplex, c.duplex) << &c - cases;
  }
}

TEST_F(PhyTest, WaitsForAutoNegotiation) {
  FakePhy &registers = wire.add(0, kUnknown);
  phy_device *phy = connect(0);
  // Differs from the 0x796d of a finished negotiation in 0x24, the bits for "negotiation complete"
  // and "link up".
  registers.standard[MII_BMSR] = 0x7949;
  // The simulated clock shows how long the driver has waited, about 4 seconds.
  u64 start = clock_us;
  EXPECT_EQ(phy_startup(phy), -ETIMEDOUT);
  EXPECT_EQ(take_output(), "mac Waiting for PHY auto negotiation to complete......... TIMEOUT !\n");
  EXPECT_NEAR(double(clock_us - start), 4'050'000, 100'000);
  EXPECT_EQ(phy->link, 0);

  // Ctrl-C on the console ends the waiting early.
  console_input = "\x03";
  EXPECT_EQ(phy_startup(phy), -EINTR);
  EXPECT_EQ(take_output(), "mac Waiting for PHY auto negotiation to completeuser interrupt!\n");

  int polls = 0;
  // Called before the register's value is fetched, so the fifth poll already sees the finished
  // negotiation. The speed then comes from the 0x01e1 that both sides offer.
  registers.before_read = [&](int reg) {
    if (reg == MII_BMSR && ++polls == 5) registers.standard[MII_BMSR] = 0x796d;
  };
  EXPECT_EQ(phy_startup(phy), 0);
  EXPECT_EQ(take_output(), "mac Waiting for PHY auto negotiation to complete. done\n");
  EXPECT_EQ(phy->speed, 100);
}

TEST_F(PhyTest, AdvertisesSupportedModesAndRestartsNegotiation) {
  FakePhy &registers = wire.add(0, kUnknown);
  // This PHY is capable of 1000 Mbit/s with full duplex alone, so 0x0200 must be offered and not
  // the bit for half duplex.
  registers.standard[MII_ESTATUS] = 0x2000;
  phy_device *phy = connect(0);
  (void)phy_set_supported(phy, 1000);
  // An isolated PHY is cut off from the controller, so the configuration has to clear that bit
  // along with restarting the negotiation.
  registers.standard[MII_BMCR] = BMCR_ANENABLE | BMCR_ISOLATE;
  EXPECT_EQ(phy_config(phy), 0);
  EXPECT_EQ(registers.standard[MII_ADVERTISE], 0x01e1);
  EXPECT_EQ(registers.standard[MII_CTRL1000], 0x0200);
  EXPECT_EQ(registers.standard[MII_BMCR], BMCR_ANENABLE | BMCR_ANRESTART);

  // Nothing new to offer: the link stays.
  registers.standard[MII_BMCR] = BMCR_ANENABLE;
  // Restarting the negotiation would interrupt a working link for seconds.
  EXPECT_EQ(phy_config(phy), 0);
  EXPECT_EQ(registers.standard[MII_BMCR], BMCR_ANENABLE);
}

TEST_F(PhyTest, ClockDelaysFollowTheInterface) {
  wire.add(0, kRtl8211f);
  wire.add(1, 0x001cc915);
  // For the RTL8211E, 0x2000 is set in all four cases, 0x1000 adds the transmit delay and 0x0800
  // the receive delay, which gives 0x3800 for both.
  const struct {
    phy_interface_t interface;
    u16 transmit, receive, both;
  } cases[] = {{PHY_INTERFACE_MODE_RGMII, 0, 0, 0x2000},
               {PHY_INTERFACE_MODE_RGMII_ID, 0x100, 8, 0x3800},
               {PHY_INTERFACE_MODE_RGMII_RXID, 0, 8, 0x2800},
               {PHY_INTERFACE_MODE_RGMII_TXID, 0x100, 0, 0x3000}};
  for (auto &c : cases) {
    FakePhy &f = wire.phys[0], &e = wire.phys[1];
    // The transmit bit 0x100 is set at the start and the receive bit 8 is not, so the test covers
    // clearing one and setting the other. The remaining ones of 0x1111 must survive.
    f.paged = {{{0xd08, 17}, 0x1111}, {{0xd08, 21}, 0x1111}};
    e.paged = {{{7, 28}, 0x0001}};
    EXPECT_EQ(phy_config(connect(0, c.interface)), 0);
    EXPECT_EQ(phy_config(connect(1, c.interface)), 0);
    EXPECT_EQ((f.paged[{0xd08, 17}]), 0x1011 | c.transmit);
    EXPECT_EQ((f.paged[{0xd08, 21}]), 0x1111 | c.receive);
    EXPECT_EQ((e.paged[{7, 28}]), 0x0001 | c.both);
    // The generic registers are reached through page 0, so a driver must return to it.
    EXPECT_EQ(f.page, 0);
    EXPECT_EQ(e.page, 0);
  }
}

TEST_F(PhyTest, Dp83867TakesItsSettingsFromTheTree) {
  FakePhy &registers = wire.add(0, kDp83867);
  // The delays share a register, transmit in the upper four bits: 8 and 7 give 0x87. In the sixth
  // case clock 3 replaces the 0x0c of 0x0cd5, the disabling bit 0x40 is cleared and the lowest
  // five bits become 0x1f for the minimal impedance, which gives 0x039f. The maximal impedance
  // clears those five bits: 0x0cc0.
  const struct {
    const char *properties;
    phy_interface_t interface;
    int result;
    u16 delays, io_mux;
  } cases[] = {
      {"ti,rx-internal-delay = <7>; ti,tx-internal-delay = <8>;", PHY_INTERFACE_MODE_RGMII_ID, 0, 0x87, 0x0cd5},
      {"ti,tx-internal-delay = <8>;", PHY_INTERFACE_MODE_RGMII_ID, -EINVAL, 0, 0},
      {"ti,tx-internal-delay = <16>;", PHY_INTERFACE_MODE_RGMII_TXID, -EINVAL, 0, 0},
      {"ti,clk-output-sel = <13>;", PHY_INTERFACE_MODE_RGMII, -EINVAL, 0, 0},
      {"ti,clk-output-sel = <0xffffffff>;", PHY_INTERFACE_MODE_RGMII, 0, 0, 0x0cd5 | 0x40},
      {"ti,clk-output-sel = <3>; ti,min-output-impedance;", PHY_INTERFACE_MODE_RGMII, 0, 0, 0x039f},
      {"ti,max-output-impedance;", PHY_INTERFACE_MODE_RGMII, 0, 0, 0x0cc0},
  };
  std::string tree;
  // A case's index is its distance from the start of the array, which works because the loop
  // variable is a reference. Case 0 gets the node phy0.
  for (auto &c : cases) tree += "phy" + std::to_string(&c - cases) + " {" + c.properties + "};";
  start(tree);
  // Starting with another tree requires that the device is bound again, this time without a node.
  ASSERT_EQ(device_bind_driver(dm_root(), "test_mac", "mac", &mac), 0);
  for (auto &c : cases) {
    registers.extended = {{{0x1f, 0x170}, 0x0cd5}};
    phy_device *phy = connect(0, c.interface);
    // The PHY's object is the same in all cases, so it is pointed at the settings of the current
    // one.
    phy->node = ofnode_path(("/phy" + std::to_string(&c - cases)).c_str());
    int result = phy_config(phy);
    EXPECT_EQ(result != 0, c.result != 0) << c.properties;
    // A rejected configuration promises nothing about the registers.
    if (result) continue;
    EXPECT_EQ((registers.extended[{0x1f, 0x86}]), c.delays) << c.properties;
    EXPECT_EQ((registers.extended[{0x1f, 0x170}]), c.io_mux) << c.properties;
  }
  // The Ethernet controller's driver only prints an error number, so the PHY's driver has to explain it.
  EXPECT_NE(
      console_output.find("phy1: the PHY needs the property \"ti,rx-internal-delay\" with a value from 0 to 15\n"),
      std::string::npos);
}

TEST(MdioRegistry, NamesAreUniqueAndTheFirstBusIsCurrent) {
  console_output.clear();
  FakeBus first{"first"};
  {
    // The second of these has a name that is already in use and is not registered, but can still
    // be destroyed like the others.
    FakeBus second{"second"}, again{"second"};
    EXPECT_EQ(console_output, "mdio_register: non unique device name 'second'\n");
    EXPECT_EQ(mdio_get_current_dev(), first.bus);
    EXPECT_EQ(miiphy_set_current_dev("second"), 0);
    EXPECT_EQ(mdio_get_current_dev(), second.bus);
  }
  // The current bus has been destroyed with the block. There is no return to "first", which can
  // still be found by name.
  EXPECT_EQ(mdio_get_current_dev(), nullptr);
  EXPECT_EQ(miiphy_set_current_dev("second"), 1);
  EXPECT_EQ(miiphy_get_active_dev("first"), first.bus);
}

// Two controllers, of which only the first has a bus.
TEST_F(PhyTest, ControllersShareABus) {
  start(R"(owner: owner { phy-handle = <&phy0>; mdio { phy0: phy@0 { reg = <0>; }; phy1: phy@1 { reg = <1>; }; }; };
           guest: guest { phy-handle = <&phy1>; };)");
  udevice *owner, *guest;
  ASSERT_EQ(device_bind_driver_to_node(dm_root(), "test_mac", "owner", ofnode_path("/owner"), &owner), 0);
  ASSERT_EQ(device_bind_driver_to_node(dm_root(), "test_mac", "guest", ofnode_path("/guest"), &guest), 0);
  EXPECT_EQ(eth_phy_binds_nodes(owner), 0);
  // The guest has no "mdio" node of its own. Its handle leads to a PHY below the owner's node.
  EXPECT_EQ(eth_phy_binds_nodes(guest), -ENXIO);
  EXPECT_EQ(eth_phy_get_mdio_bus(owner), nullptr);
  EXPECT_EQ(eth_phy_get_mdio_bus(guest), nullptr);
  eth_phy_set_mdio_bus(owner, wire.bus);
  // The function answers for a bus that belongs to another controller. The owner has its own and
  // gets nothing, while the guest is given the owner's.
  EXPECT_EQ(eth_phy_get_mdio_bus(owner), nullptr);
  EXPECT_EQ(eth_phy_get_mdio_bus(guest), wire.bus);
  // Withdrawing the bus must reach the guest as well, or it would keep a pointer to a bus that may
  // be freed.
  eth_phy_set_mdio_bus(owner, nullptr);
  EXPECT_EQ(eth_phy_get_mdio_bus(guest), nullptr);
}

}  // namespace
}  // namespace tarn
