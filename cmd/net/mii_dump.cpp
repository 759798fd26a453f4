// See mii_dump.h.
#include "mii_dump.h"

#include <span>

#include "common/console/console.h"
#include "common/text/format.h"
#include "drivers/net/phy/mii_registers.h"

namespace tarn {
namespace {

enum class Kind : u8 { kNumber, kSpeed, kDuplex, kSelector };

struct Field {
  u8 high, low;
  const char *name;
  Kind kind = Kind::kNumber;

  // The two bits of the speed aren't adjacent.
  uint mask() const {
    if (kind == Kind::kSpeed) return BMCR_SPEED100 | BMCR_SPEED1000;
    return (2u << high) - (1u << low);
  }
};

constexpr Field kControl[] = {
    {15, 15, "reset"},
    {14, 14, "loopback"},
    {13, 6, "speed selection", Kind::kSpeed},
    {12, 12, "A/N enable"},
    {11, 11, "power-down"},
    {10, 10, "isolate"},
    {9, 9, "restart A/N"},
    {8, 8, "duplex", Kind::kDuplex},
    {7, 7, "collision test enable"},
    {5, 0, "(reserved)"},
};
constexpr Field kStatus[] = {
    {15, 15, "100BASE-T4 able"},
    {14, 14, "100BASE-X  full duplex able"},
    {13, 13, "100BASE-X  half duplex able"},
    {12, 12, "10 Mbps    full duplex able"},
    {11, 11, "10 Mbps    half duplex able"},
    {10, 10, "100BASE-T2 full duplex able"},
    {9, 9, "100BASE-T2 half duplex able"},
    {8, 8, "extended status"},
    {7, 7, "(reserved)"},
    {6, 6, "MF preamble suppression"},
    {5, 5, "A/N complete"},
    {4, 4, "remote fault"},
    {3, 3, "A/N able"},
    {2, 2, "link status"},
    {1, 1, "jabber detect"},
    {0, 0, "extended capabilities"},
};
constexpr Field kId1[] = {{15, 0, "OUI portion"}};
constexpr Field kId2[] = {
    {15, 10, "OUI portion"},
    {9, 4, "manufacturer part number"},
    {3, 0, "manufacturer rev. number"},
};
constexpr Field kAdvertisement[] = {
    {15, 15, "next page able"},   {14, 14, "(reserved)"},
    {13, 13, "remote fault"},     {12, 12, "(reserved)"},
    {11, 11, "asymmetric pause"}, {10, 10, "pause enable"},
    {9, 9, "100BASE-T4 able"},    {8, 8, "100BASE-TX full duplex able"},
    {7, 7, "100BASE-TX able"},    {6, 6, "10BASE-T   full duplex able"},
    {5, 5, "10BASE-T   able"},    {4, 0, "selector", Kind::kSelector},
};
constexpr Field kPartner[] = {
    {15, 15, "next page able"},        {14, 14, "acknowledge"},
    {13, 13, "remote fault"},          {12, 12, "(reserved)"},
    {11, 11, "asymmetric pause able"}, {10, 10, "pause able"},
    {9, 9, "100BASE-T4 able"},         {8, 8, "100BASE-X full duplex able"},
    {7, 7, "100BASE-TX able"},         {6, 6, "10BASE-T full duplex able"},
    {5, 5, "10BASE-T able"},           {4, 0, "partner selector", Kind::kSelector},
};
constexpr Field kGigabitControl[] = {
    {15, 13, "test mode"},
    {12, 12, "manual master/slave enable"},
    {11, 11, "manual master/slave value"},
    {10, 10, "multi/single port"},
    {9, 9, "1000BASE-T full duplex able"},
    {8, 8, "1000BASE-T half duplex able"},
    {7, 7, "automatic TDR on link down"},
    {6, 0, "(reserved)"},
};
constexpr Field kGigabitStatus[] = {
    {15, 15, "master/slave config fault"},
    {14, 14, "master/slave config result"},
    {13, 13, "local receiver status OK"},
    {12, 12, "remote receiver status OK"},
    {11, 11, "1000BASE-T full duplex able"},
    {10, 10, "1000BASE-T half duplex able"},
    {9, 8, "(reserved)"},
    {7, 0, "1000BASE-T idle error counter"},
};

constexpr struct {
  uint number;
  const char *name;
  std::span<const Field> fields;
} kRegisters[] = {
    {MII_BMCR, "PHY control register", kControl},
    {MII_BMSR, "PHY status register", kStatus},
    {MII_PHYSID1, "PHY ID 1 register", kId1},
    {MII_PHYSID2, "PHY ID 2 register", kId2},
    {MII_ADVERTISE, "Autonegotiation advertisement register", kAdvertisement},
    {MII_LPA, "Autonegotiation partner abilities register", kPartner},
    {MII_CTRL1000, "1000BASE-T control register", kGigabitControl},
    {MII_STAT1000, "1000BASE-T status register", kGigabitStatus},
};

void show_speed(const Field &field, uint value) {
  uint fast = value >> 6 & 1, slow = value >> 13 & 1;
  const char *speed = fast == slow ? "10" : fast ? "1000" : "100";
  printf("%2u,%2u =   b%u%u    speed selection = %s Mbps", field.low, field.high, fast, slow, speed);
}

void show_field(const Field &field, uint value) {
  if (field.kind == Kind::kSpeed) return show_speed(field, value);
  uint number = (value & field.mask()) >> field.low;
  if (field.high == field.low) printf("%2u   ", field.high);
  else printf("%2u-%2u", field.high, field.low);
  printf(" = %5u\t  %s", number, field.name);
  if (field.kind == Kind::kDuplex) printf(" = %s", number ? "full" : "half");
  if (field.kind == Kind::kSelector)
    printf(" = %s", number == 1 ? "IEEE 802.3 CSMA/CD" : number == 2 ? "IEEE 802.9 ISLAN-16T" : "???");
}

}  // namespace

void mii_dump(const u16 (&values)[kDumpedRegisters], NumberRange registers) {
  for (const auto &reg : kRegisters) {
    if (!registers.holds(reg.number)) continue;
    uint value = values[reg.number];
    printf("%u.     (%04x)                 -- %s --\n", reg.number, value, reg.name);
    for (const Field &field : reg.fields) {
      printf("  (%04x:%04x) %u.", field.mask(), value & field.mask(), reg.number);
      show_field(field, value);
      putc('\n');
    }
    putc('\n');
  }
  putc('\n');
}

}  // namespace tarn
