// The commands "mii" and "mdio", on two simulated PHYs.
#include "driver_model.h"
#include "fake_phy.h"
#include "platform.h"
#include "shell/cli.h"

namespace tarn {

DRIVER(test_mdio_mac) = {.name = "test_mdio_mac", .id = UCLASS_NOP};

namespace {

// Two PHYs with different identifiers share one bus, so the tests can tell whose registers a
// command has reached.
struct MiiCommands : DriverModelTest {
  MiiCommands() {
    wire.add(1, 0x001cc916);
    wire.add(2, 0x12345678);
  }
  // Discards earlier output first, so the returned text comes from this command alone. Its return
  // value is left in "result".
  std::string run(const char *line) {
    take_output();
    result = run_command(line, 0);
    return take_output();
  }

  FakeBus wire{"wire"};
  udevice *dev = nullptr;
  int result = 0;
};

TEST_F(MiiCommands, Mii) {
  EXPECT_EQ(run("mii device"), "MII devices: 'wire' \nCurrent device: 'wire'\n");
  // The values are cut out of the identifier: 0x001cc916 shifted right by 10 bits is 0x0732, the
  // six bits above the lowest four are 0x11, and the lowest four are 6.
  EXPECT_EQ(run("mii info"),
            "PHY 0x01: OUI = 0x0732, Model = 0x11, Rev = 0x06, 100baseT, FDX\n"
            "PHY 0x02: OUI = 0x48D15, Model = 0x27, Rev = 0x08, 100baseT, FDX\n");
  EXPECT_EQ(run("mii read 1 2"), "001C\n");
  EXPECT_EQ(run("mii read 1-2 2-3"),
            "addr=01 reg=02 data=001C\naddr=01 reg=03 data=C916\n\n"
            "addr=02 reg=02 data=1234\naddr=02 reg=03 data=5678\n\n");

  wire.phys[1].standard[MII_BMCR] = 0x8c01;
  // The numbers are the data and then the mask. 0x8c01 without the mask 0x1300 is 0x8c01, and with
  // 0x1200 it becomes 0x9e01. The simulated PHY clears the reset bit when it is written, which
  // leaves 0x1e01.
  EXPECT_EQ(run("mii modify 1 0 1200 1300"), "");
  EXPECT_EQ(wire.phys[1].standard[MII_BMCR], 0x1e01);
  EXPECT_EQ(run("mii write 2 4 abcd"), "");
  EXPECT_EQ(wire.phys[2].standard[MII_ADVERTISE], 0xabcd);

  // Numbers are hexadecimal, so the range ends at address 32, one too many.
  EXPECT_EQ(run("mii read 0-20 1").find("Incorrect PHY address. Range should be 0-31\n"), 0u);
  EXPECT_EQ(run("mii dump 1 11"), "The MII dump command only formats the standard MII registers, 0-5, 9-a.\n");
  EXPECT_EQ(result, 1);
  // Every number is tried. Those above 31 fail: they must not wrap around to other registers.
  std::string all = run("mii read 1 0-ff");
  EXPECT_EQ(result, 1);
  EXPECT_TRUE(all.ends_with("Error reading from the PHY addr=01 reg=ff\n"));
}

TEST_F(MiiCommands, DumpShowsRegistersInWords) {
  wire.phys[1].standard[MII_BMCR] = 0x2100;
  // The brackets show a field's mask and its bits in the register. The speed is split over bits 6
  // and 13: 0x2100 has just bit 13 of the two, which gives b01.
  EXPECT_EQ(run("mii dump 1 0"),
            "0.     (2100)                 -- PHY control register --\n"
            "  (8000:0000) 0.15    =     0\t  reset\n"
            "  (4000:0000) 0.14    =     0\t  loopback\n"
            "  (2040:2000) 0. 6,13 =   b01    speed selection = 100 Mbps\n"
            "  (1000:0000) 0.12    =     0\t  A/N enable\n"
            "  (0800:0000) 0.11    =     0\t  power-down\n"
            "  (0400:0000) 0.10    =     0\t  isolate\n"
            "  (0200:0000) 0. 9    =     0\t  restart A/N\n"
            "  (0100:0100) 0. 8    =     1\t  duplex = full\n"
            "  (0080:0000) 0. 7    =     0\t  collision test enable\n"
            "  (003f:0000) 0. 5- 0 =     0\t  (reserved)\n"
            "\n\n");
  EXPECT_NE(run("mii dump 1 3-4").find("  (001f:0001) 4. 4- 0 =     1\t  selector = IEEE 802.3 CSMA/CD\n"),
            std::string::npos);
}

TEST_F(MiiCommands, Mdio) {
  start("");
  ASSERT_EQ(device_bind_driver(dm_root(), "test_mdio_mac", "eth7", &dev), 0);
  // No PHY is connected yet, so the bus is given by name and the PHY by address.
  EXPECT_EQ(run("mdio read wire 2 2-3"), "Reading from bus wire\nPHY at address 2:\n2 - 0x1234\n3 - 0x5678\n");
  // From here on the PHY belongs to eth7, and that name can replace the bus and the address.
  phy_device *phy = phy_connect(wire.bus, 1, dev, PHY_INTERFACE_MODE_RGMII);
  ASSERT_TRUE(phy);
  EXPECT_EQ(run("mdio list"), "wire:\n1 - RealTek RTL8211F <--> eth7\n");

  wire.phys[1].extended = {{{3, 0}, 0x10}, {{3, 1}, 0x11}};
  // The first argument is tried as the name of an Ethernet device, hence the message. It is then
  // taken as an address on the current bus.
  EXPECT_EQ(run("mdio read 1 3.0-1"),
            "1 is not a known ethernet\nReading from bus wire\nPHY at address 1:\n3.0 - 0x10\n3.1 - 0x11\n");
  EXPECT_EQ(run("mdio write eth7 3.1 beef"), "");
  EXPECT_EQ((wire.phys[1].extended[{3, 1}]), 0xbeef);

  // Another page is selected beforehand, because the commands have to restore the page they found
  // and not simply select page 0.
  wire.phys[1].page = 0xa43;
  EXPECT_EQ(run("mdio wx eth7 0xd08.0x11 1234"), "");
  // Page and register are printed in decimal: 0xd08 is 3336 and 0x11 is 17.
  EXPECT_EQ(run("mdio rx eth7 0xd08.0x11"), "Reading from bus wire\nPHY at address 1:\n3336.17 - 0x1234\n");
  EXPECT_EQ(wire.phys[1].page, 0xa43);

  // A range that ends at 32, an address that is too high, an unknown bus, a register and a value
  // that are no hexadecimal numbers, register 32, and an unknown device.
  for (const char *wrong :
       {"mdio read wire 1f-20 2", "mdio read wire 40 2", "mdio read nowhere 1 2", "mdio read wire 1 x",
        "mdio write eth7 3.1 beeg", "mdio read wire 1 20", "mdio rx eth8 1.1"}) {
    run(wrong);
    EXPECT_NE(result, 0) << wrong;
  }
}

}  // namespace
}  // namespace tarn
