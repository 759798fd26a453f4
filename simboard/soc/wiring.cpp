// See wiring.h. Drivers and device trees use the same numbers, so no test can tell whether they match the real SoC.
#include "simboard/soc/wiring.h"

#include <algorithm>

namespace tarn::simboard {

namespace {

constexpr int kNone = Wiring::kNone;
constexpr uint32_t kByFirmware = Wiring::kByFirmware;

// Bit 0 of each register holds the peripheral in reset, bit 1 lets its bus and kernel clocks run.
// Further bits:
//   eth1, eth2   4 stp, 5 kernel and ptp, 8 tx, 10 rx clock
//   sdmmc1-3     16 reset of the delay block (reset numbers 70, 72, 74)
//   usb3pciphy, usb2phy1, usb2phy2, adc12, adc3, dsi, lvds, dts: source of the kernel clock in bits 12 to 15
// Reset numbers 95 and 96 are bit 18 of 0x470 and 0x480, which only set bits; the register after each one clears them.
constexpr Wiring kWiring[] = {
    // name, register, firewall, reset
    {"tim1", 0x700, 0, 0},
    {"tim2", 0x704, 1, 1},
    {"tim3", 0x708, 2, 2},
    {"tim4", 0x70c, 3, 3},
    {"tim5", 0x710, 4, 4},
    {"tim6", 0x714, 5, 5},
    {"tim7", 0x718, 6, 6},
    {"tim8", 0x71c, 7, 7},
    {"tim10", 0x720, 8, 8},
    {"tim11", 0x724, 9, 9},
    {"tim12", 0x728, 10, 10},
    {"tim13", 0x72c, 11, 11},
    {"tim14", 0x730, 12, 12},
    {"tim15", 0x734, 13, 13},
    {"tim16", 0x738, 14, 14},
    {"tim17", 0x73c, 15, 15},
    {"tim20", 0x740, 16, 16},
    {"lptim1", 0x744, 17, 17},
    {"lptim2", 0x748, 18, 18},
    {"lptim3", 0x74c, 19, 19},
    {"lptim4", 0x750, 20, 20},
    {"lptim5", 0x754, 21, 21},
    {"spi1", 0x758, 22, 22},
    {"spi2", 0x75c, 23, 23},
    {"spi3", 0x760, 24, 24},
    {"spi4", 0x764, 25, 25},
    {"spi5", 0x768, 26, 26},
    {"spi6", 0x76c, 27, 27},
    {"spi7", 0x770, 28, 28},
    {"spi8", 0x774, 29, 29},
    {"spdifrx", 0x778, 30, 30},
    {"usart1", 0x77c, 31, 31},
    {"usart2", 0x780, 32, 32},
    {"usart3", 0x784, 33, 33},
    {"uart4", 0x788, 34, 34},
    {"uart5", 0x78c, 35, 35},
    {"usart6", 0x790, 36, 36},
    {"uart7", 0x794, 37, 37},
    {"uart8", 0x798, 38, 38},
    {"uart9", 0x79c, 39, 39},
    {"lpuart1", 0x7a0, 40, 40},
    {"i2c1", 0x7a4, 41, 42},
    {"i2c2", 0x7a8, 42, 43},
    {"i2c3", 0x7ac, 43, 44},
    {"i2c4", 0x7b0, 44, 45},
    {"i2c5", 0x7b4, 45, 46},
    {"i2c6", 0x7b8, 46, 47},
    {"i2c7", 0x7bc, 47, 48},
    {"i2c8", 0x7c0, 48, 49},
    {"sai1", 0x7c4, 49, 50},
    {"sai2", 0x7c8, 50, 51},
    {"sai3", 0x7cc, 51, 52},
    {"sai4", 0x7d0, 52, 53},
    {"mdf1", 0x7d8, 54, 54},
    {"adf1", 0x7dc, 55, 55},
    {"fdcan", 0x7e0, 56, 56},
    {"hdp", 0x7e4, 57, 57},
    {"adc12", 0x7e8, 58, 58},
    {"adc3", 0x7ec, 59, 59},
    {"eth1", 0x7f0, 60, 60},
    {"eth2", 0x7f4, 61, 61},
    {"ethsw", 0x818, 70, 68},
    {"usb2", 0x7fc, 63, 62},
    {"usb2phy1", 0x800, 63, 63},
    {"usb2phy2", 0x804, 66, 64},
    {"usb3dr", 0x808, 66, 65},
    {"usb3pciphy", 0x80c, 67, 66},
    {"pcie", 0x810, 68, 103},
    {"usbtc", 0x814, 69, 67},
    {"sdmmc1", 0x830, 76, 69},
    {"sdmmc2", 0x834, 77, 71},
    {"sdmmc3", 0x838, 78, 73},
    {"gpu", 0x83c, 79, 75},
    {"ltdc", 0x840, 80, 76},
    {"dsi", 0x844, 81, 77},
    {"lvds", 0x850, 84, 78},
    {"csi", 0x858, 86, 79},
    {"dcmipp", 0x85c, 87, 80},
    {"cci", 0x860, 88, 81},
    {"vdec", 0x864, 89, 82},
    {"venc", 0x868, 90, 83},
    {"rng", 0x870, 92, 97},
    {"pka", 0x874, 93, 98},
    {"saes", 0x878, 94, 99},
    {"hash", 0x87c, 95, 100},
    {"cryp1", 0x880, 96, 101},
    {"cryp2", 0x884, 97, 102},
    {"iwdg1", 0x888, 98, kNone},
    {"iwdg2", 0x88c, 99, kNone},
    {"iwdg3", 0x890, 100, kNone},
    {"iwdg4", 0x894, 101, kNone},
    {"iwdg5", 0x898, 102, kNone},
    {"wwdg1", 0x89c, 103, 84},
    {"wwdg2", 0x8a0, 104, 85},
    {"stgen", 0x824, 73, kNone},
    {"vref", 0x8a8, 106, 86},
    {"dts", 0x8ac, 107, 87},
    {"crc", 0x8b4, 109, 88},
    {"serc", 0x8b8, 110, 89},
    {"i3c1", 0x8c8, 114, 91},
    {"i3c2", 0x8cc, 115, 92},
    {"i3c3", 0x8d0, 116, 93},
    {"i3c4", 0x8d4, 117, 94},
    {"ospi1", kByFirmware, 74, kNone},
    {"ospi2", kByFirmware, 75, kNone},
    {"ospiiom", 0x8bc, 111, 90},
    {"is2m", 0x58c, kNone, 41},
    // The clocks of the following peripherals are switched by the secure firmware, on request through its SCMI server.
    {"gpioa", kByFirmware, kNone, kNone},
    {"gpiob", kByFirmware, kNone, kNone},
    {"gpioc", kByFirmware, kNone, kNone},
    {"gpiod", kByFirmware, kNone, kNone},
    {"gpioe", kByFirmware, kNone, kNone},
    {"gpiof", kByFirmware, kNone, kNone},
    {"gpiog", kByFirmware, kNone, kNone},
    {"gpioh", kByFirmware, kNone, kNone},
    {"gpioi", kByFirmware, kNone, kNone},
    {"gpioj", kByFirmware, kNone, kNone},
    {"gpiok", kByFirmware, kNone, kNone},
    {"gpioz", kByFirmware, kNone, kNone},
    {"ipcc", kByFirmware, kNone, kNone},
    {"fmc", kByFirmware, kNone, kNone},
    {"rtc", kByFirmware, kNone, kNone},
};

}  // namespace

std::span<const Wiring> all_wiring() { return kWiring; }

const Wiring *wiring_of(std::string_view name) {
  auto found = std::ranges::find(kWiring, name, &Wiring::name);
  return found == std::end(kWiring) ? nullptr : found;
}

}  // namespace tarn::simboard
