// The clocks of this SoC that the loader can reach: 140, each with a gate and some with a multiplexer, fed by the
// clocks of the secure firmware. A parent is a position in the "clocks" list of the controller's node in
// dts/clocks.dtsi.
#include "clk_vexa.h"
#include "common/console/log.h"
#include "drivers/core/device_read.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Name, register and bit of each gate. Clocks of one peripheral often share a gate. Gates that none of our clocks uses
// are named by their number.
// clang-format off
#define VEXOR25_GATES(X) \
  X(ADC12, 0x7e8, 1) X(ADC3, 0x7ec, 1) X(ADF1, 0x7dc, 1) X(CCI, 0x860, 1) X(CRC, 0x8b4, 1) X(CRYP1, 0x880, 1) \
  X(CRYP2, 0x884, 1) X(CSI, 0x858, 1) X(DCMIPP, 0x85c, 1) X(9, 0x560, 1) X(DSI, 0x844, 1) \
  X(DTS, 0x8ac, 1) X(ETH1, 0x7f0, 5) X(ETH1MAC, 0x7f0, 1) X(ETH1RX, 0x7f0, 10) X(ETH1STP, 0x7f0, 4) \
  X(ETH1TX, 0x7f0, 8) X(ETH2, 0x7f4, 5) X(ETH2MAC, 0x7f4, 1) X(ETH2RX, 0x7f4, 10) X(ETH2STP, 0x7f4, 4) \
  X(ETH2TX, 0x7f4, 8) X(ETHSW, 0x818, 5) X(ETHSWMAC, 0x818, 1) X(24, 0x820, 1) \
  X(ETHSWREF, 0x818, 21) X(FDCAN, 0x7e0, 1) X(GPU, 0x83c, 1) X(HASH, 0x87c, 1) X(HDP, 0x7e4, 1) \
  X(I2C1, 0x7a4, 1) X(I2C2, 0x7a8, 1) X(I2C3, 0x7ac, 1) X(I2C4, 0x7b0, 1) X(I2C5, 0x7b4, 1) X(I2C6, 0x7b8, 1) \
  X(I2C7, 0x7bc, 1) X(I2C8, 0x7c0, 1) X(I3C1, 0x8c8, 1) X(I3C2, 0x8cc, 1) X(I3C3, 0x8d0, 1) X(I3C4, 0x8d4, 1) \
  X(IS2M, 0x58c, 1) X(IWDG1, 0x888, 1) X(IWDG2, 0x88c, 1) X(IWDG3, 0x890, 1) X(IWDG4, 0x894, 1) \
  X(IWDG5, 0x898, 1) X(LPTIM1, 0x744, 1) X(LPTIM2, 0x748, 1) X(LPTIM3, 0x74c, 1) X(LPTIM4, 0x750, 1) \
  X(LPTIM5, 0x754, 1) X(LPUART1, 0x7a0, 1) X(LTDC, 0x840, 1) X(LVDS, 0x850, 1) X(MCO1, 0x494, 8) \
  X(MCO2, 0x498, 8) X(MDF1, 0x7d8, 1) X(OSPIIOM, 0x8bc, 1) X(60, 0x810, 1) X(PKA, 0x874, 1) \
  X(RNG, 0x870, 1) X(SAES, 0x878, 1) X(SAI1, 0x7c4, 1) X(SAI2, 0x7c8, 1) X(SAI3, 0x7cc, 1) X(SAI4, 0x7d0, 1) \
  X(SDMMC1, 0x830, 1) X(SDMMC2, 0x834, 1) X(SDMMC3, 0x838, 1) X(SERC, 0x8b8, 1) X(SPDIFRX, 0x778, 1) \
  X(SPI1, 0x758, 1) X(SPI2, 0x75c, 1) X(SPI3, 0x760, 1) X(SPI4, 0x764, 1) X(SPI5, 0x768, 1) X(SPI6, 0x76c, 1) \
  X(SPI7, 0x770, 1) X(SPI8, 0x774, 1) X(STGEN, 0x824, 1) X(82, 0x568, 1) X(83, 0x564, 1) \
  X(84, 0x56c, 1) X(TIM1, 0x700, 1) X(TIM10, 0x720, 1) X(TIM11, 0x724, 1) X(TIM12, 0x728, 1) \
  X(TIM13, 0x72c, 1) X(TIM14, 0x730, 1) X(TIM15, 0x734, 1) X(TIM16, 0x738, 1) X(TIM17, 0x73c, 1) \
  X(TIM2, 0x704, 1) X(TIM20, 0x740, 1) X(TIM3, 0x708, 1) X(TIM4, 0x70c, 1) X(TIM5, 0x710, 1) \
  X(TIM6, 0x714, 1) X(TIM7, 0x718, 1) X(TIM8, 0x71c, 1) X(102, 0x574, 1) X(UART4, 0x788, 1) \
  X(UART5, 0x78c, 1) X(UART7, 0x794, 1) X(UART8, 0x798, 1) X(UART9, 0x79c, 1) X(USART1, 0x77c, 1) \
  X(USART2, 0x780, 1) X(USART3, 0x784, 1) X(USART6, 0x790, 1) X(USB2PHY1, 0x800, 1) X(USB2PHY2, 0x804, 1) \
  X(USB3DR, 0x808, 1) X(USB3PCIEPHY, 0x80c, 1) X(USBH, 0x7fc, 1) X(USBTC, 0x814, 1) X(VDEC, 0x864, 1) \
  X(VENC, 0x868, 1) X(VREF, 0x8a8, 1) X(WWDG1, 0x89c, 1) X(WWDG2, 0x8a0, 1)

// Describes one SoC's clock tree as constant tables and hands them to the family's registration
// code when the clock device is probed. One macro list yields both the gate numbers and the gate
// rows, so the two can't drift apart; the multiplexers' numbers and rows are kept in step by hand.
// A clock row ties a device-tree number to a gate, to a parent position or a multiplexer, and to
// an access check. The probe brings up the firmware's clocks before it registers these, because
// parents are looked up among them.
enum Gate : int {
// The prefix turns entries named by a number into identifiers, such as GATE_9. Numbering follows
// the list: ADF1 is third, so GATE_ADF1 is 2. A gate inserted further up shifts the later ones,
// and GATE_9 would no longer be 9.
#define X(name, offset, bit) GATE_##name,
  VEXOR25_GATES(X)
#undef X
  GATE_COUNT
};

// Offsets count from the controller's base. Entry 16, ETH1TX, is bit 8 of the register at base +
// 0x7f0, which it shares with ETH1, ETH1MAC, ETH1RX and ETH1STP; each of these has its own bit and
// its own use counter.
constexpr vexa_gate_cfg vexor25_gates[] = {
#define X(name, offset, bit) {offset, bit},
  VEXOR25_GATES(X)
#undef X
};
// clang-format on
static_assert(std::size(vexor25_gates) == 123);

// Each value is a position in vexor25_muxes, and nothing but the order ties the two together: a
// new multiplexer needs its enumerator and its row in the same place. ADC3_SRC is 3 and so picks
// the fourth row, adc3_src at 0x7ec. Values start at 0, which leaves -1 free to mark a clock
// without a multiplexer.
enum Mux : int {
  MCO1_SRC,
  MCO2_SRC,
  ADC12_SRC,
  ADC3_SRC,
  USB2PHY1_SRC,
  USB2PHY2_SRC,
  USB3PCIPHY_SRC,
  DSIBLANE_SRC,
  DSIPHY_SRC,
  LVDSPHY_SRC,
  DTS_SRC,
};

// The null name makes the registration use the index. Positions count from 0, and an empty entry
// of the "clocks" list takes one up, too.
constexpr clk_parent_data from_list(int index) { return {nullptr, index}; }

// The order in these lists is that of the selector's values, so sorting them would connect clocks
// to the wrong parents. In adc12_src, 0 selects position 53 and 1 selects position 7.
constexpr clk_parent_data mco1_src[] = {from_list(68)};
constexpr clk_parent_data mco2_src[] = {from_list(69)};
constexpr clk_parent_data adc12_src[] = {from_list(53), from_list(7)};
// Three parents are as many as CompositeParts has room for; a longer list needs its kMostParents
// raised first.
constexpr clk_parent_data adc3_src[] = {from_list(54), from_list(7), from_list(53)};
constexpr clk_parent_data usb2phy1_src[] = {from_list(64), from_list(5)};
constexpr clk_parent_data usb2phy2_src[] = {from_list(65), from_list(5)};
constexpr clk_parent_data usb3pciphy_src[] = {from_list(41), from_list(5)};
// The second parent is one of this controller's own clocks, so it is given by name, and the 0
// beside it is not used. The name must be spelled as in the row of ck_ker_ltdc, which stands above
// clk_lanebyte in the table and is therefore registered first, if its access check passes.
constexpr clk_parent_data dsiblane_src[] = {from_list(79), {"ck_ker_ltdc", 0}};
constexpr clk_parent_data dsiphy_src[] = {from_list(35), from_list(0)};
constexpr clk_parent_data lvdsphy_src[] = {from_list(39), from_list(0)};
constexpr clk_parent_data dts_src[] = {from_list(1), from_list(0), from_list(2)};

// Shift and width place the selector in its register: for adc3_src, width 2 gives the mask (1 <<
// 2) - 1 = 3 at shift 12, so bits 12 and 13. Registers are shared: 0x844 holds two selectors, at
// bits 12 and 15, and the DSI gate at bit 1, so a write must preserve the other bits.
constexpr vexa_mux_cfg vexor25_muxes[] = {
    {mco1_src, 0x494, 0, 1},        {mco2_src, 0x498, 0, 1},      {adc12_src, 0x7e8, 12, 1},
    {adc3_src, 0x7ec, 12, 2},       {usb2phy1_src, 0x800, 15, 1}, {usb2phy2_src, 0x804, 15, 1},
    {usb3pciphy_src, 0x80c, 15, 1}, {dsiblane_src, 0x844, 12, 1}, {dsiphy_src, 0x844, 15, 1},
    {lvdsphy_src, 0x850, 15, 1},    {dts_src, 0x8ac, 12, 2},
};

// A `sec_id` for a peripheral's number in the firewall; plain numbers are resources of the clock controller itself.
constexpr int rif(int peripheral) { return int(kRifPeripheral | uint(peripheral)); }

// `security` is rif() of a peripheral or a plain resource number. rif(58) sets bit 31, which
// check_security strips before it asks the firewall about 58. The plain 107 of ck_icn_p_is2m goes
// to check_resource, which reads bit 11 at base + 12 and, if that is clear, the registers from
// base + 0x388. `flags` is used by ck_ker_ltdc alone: its gate can't set rates, so clk_set_rate
// passes the request to its parent.
constexpr clock_config gated(uint id, const char *name, int parent, Gate gate, int security, u32 flags = 0) {
  return {id, name, from_list(parent), flags, security, gate, -1};
}
constexpr clock_config composite(uint id, const char *name, Mux mux, Gate gate, int security) {
  // The parents come from the multiplexer's list. The empty parent_data reads as position 0, which
  // is a valid one, so mux_id has to be looked at first, as Registration::add does.
  return {id, name, {}, 0, security, gate, mux};
}

// Number in device trees, name, parent or multiplexer, gate, and `sec_id` for the access check.
constexpr clock_config vexor25_clock_cfg[] = {
    gated(101, "ck_icn_p_adc12", 7, GATE_ADC12, rif(58)),
    composite(308, "ck_ker_adc12", ADC12_SRC, GATE_ADC12, rif(58)),
    gated(102, "ck_icn_p_adc3", 7, GATE_ADC3, rif(59)),
    composite(309, "ck_ker_adc3", ADC3_SRC, GATE_ADC3, rif(59)),
    gated(336, "ck_icn_p_adf1", 7, GATE_ADF1, rif(55)),
    gated(337, "ck_ker_adf1", 49, GATE_ADF1, rif(55)),
    gated(104, "ck_icn_p_cci", 7, GATE_CCI, rif(88)),
    gated(207, "ck_icn_p_csi", 74, GATE_CSI, rif(86)),
    gated(290, "ck_ker_csi", 36, GATE_CSI, rif(86)),
    gated(291, "ck_ker_csitxesc", 37, GATE_CSI, rif(86)),
    gated(292, "ck_ker_csiphy", 38, GATE_CSI, rif(86)),
    gated(208, "ck_icn_p_dcmipp", 74, GATE_DCMIPP, rif(87)),
    gated(105, "ck_icn_p_crc", 7, GATE_CRC, rif(109)),
    gated(111, "ck_icn_p_cryp1", 7, GATE_CRYP1, rif(96)),
    gated(112, "ck_icn_p_cryp2", 7, GATE_CRYP2, rif(97)),
    gated(206, "ck_icn_p_ltdc", 74, GATE_LTDC, rif(80)),
    gated(339, "ck_ker_ltdc", 34, GATE_LTDC, rif(80), CLK_RATE_FROM_PARENT),
    gated(205, "ck_icn_p_dsi", 74, GATE_DSI, rif(81)),
    composite(288, "clk_lanebyte", DSIBLANE_SRC, GATE_DSI, rif(81)),
    gated(338, "ck_icn_p_lvds", 74, GATE_LVDS, rif(84)),
    composite(289, "ck_ker_dsiphy", DSIPHY_SRC, GATE_DSI, rif(81)),
    composite(293, "ck_ker_lvdsphy", LVDSPHY_SRC, GATE_LVDS, rif(84)),
    composite(326, "ck_ker_dts", DTS_SRC, GATE_DTS, rif(107)),
    gated(92, "ck_icn_p_eth1", 7, GATE_ETH1, rif(60)),
    gated(333, "ck_ker_eth1stp", 7, GATE_ETH1STP, rif(60)),
    gated(316, "ck_ker_eth1", 61, GATE_ETH1, rif(60)),
    gated(316, "ck_ker_eth1ptp", 63, GATE_ETH1, rif(60)),
    gated(329, "ck_ker_eth1mac", 7, GATE_ETH1MAC, rif(60)),
    gated(328, "ck_ker_eth1tx", 7, GATE_ETH1TX, rif(60)),
    gated(327, "ck_ker_eth1rx", 7, GATE_ETH1RX, rif(60)),
    gated(93, "ck_icn_p_eth2", 7, GATE_ETH2, rif(61)),
    gated(334, "ck_ker_eth2stp", 7, GATE_ETH2STP, rif(61)),
    gated(317, "ck_ker_eth2", 62, GATE_ETH2, rif(61)),
    gated(317, "ck_ker_eth2ptp", 63, GATE_ETH2, rif(61)),
    gated(332, "ck_ker_eth2mac", 7, GATE_ETH2MAC, rif(61)),
    gated(331, "ck_ker_eth2tx", 7, GATE_ETH2TX, rif(61)),
    gated(330, "ck_ker_eth2rx", 7, GATE_ETH2RX, rif(61)),
    gated(97, "ck_icn_p_ethsw", 7, GATE_ETHSWMAC, rif(70)),
    gated(322, "ck_ker_ethsw", 61, GATE_ETHSW, rif(70)),
    gated(323, "ck_ker_ethswref", 67, GATE_ETHSWREF, rif(70)),
    gated(188, "ck_icn_p_fdcan", 72, GATE_FDCAN, rif(56)),
    gated(287, "ck_ker_fdcan", 33, GATE_FDCAN, rif(56)),
    gated(91, "ck_icn_m_gpu", 66, GATE_GPU, rif(79)),
    gated(340, "ck_ker_gpu", 78, GATE_GPU, rif(79)),
    gated(109, "ck_icn_p_hash", 7, GATE_HASH, rif(95)),
    gated(203, "ck_icn_p_hdp", 73, GATE_HDP, rif(57)),
    gated(262, "ck_ker_i2c1", 19, GATE_I2C1, rif(41)),
    gated(263, "ck_ker_i2c2", 19, GATE_I2C2, rif(42)),
    gated(266, "ck_ker_i2c3", 20, GATE_I2C3, rif(43)),
    gated(267, "ck_ker_i2c5", 20, GATE_I2C5, rif(45)),
    gated(269, "ck_ker_i2c4", 21, GATE_I2C4, rif(44)),
    gated(270, "ck_ker_i2c6", 21, GATE_I2C6, rif(46)),
    gated(271, "ck_ker_i2c7", 22, GATE_I2C7, rif(47)),
    gated(299, "ck_ker_i2c8", 45, GATE_I2C8, rif(48)),
    gated(264, "ck_ker_i3c1", 19, GATE_I3C1, rif(114)),
    gated(265, "ck_ker_i3c2", 19, GATE_I3C2, rif(115)),
    gated(268, "ck_ker_i3c3", 20, GATE_I3C3, rif(116)),
    gated(297, "ck_ker_i3c4", 43, GATE_I3C4, rif(117)),
    gated(204, "ck_icn_p_is2m", 73, GATE_IS2M, 107),
    gated(195, "ck_icn_p_iwdg1", 73, GATE_IWDG1, rif(98)),
    gated(196, "ck_icn_p_iwdg2", 73, GATE_IWDG2, rif(99)),
    gated(197, "ck_icn_p_iwdg3", 73, GATE_IWDG3, rif(100)),
    gated(198, "ck_icn_p_iwdg4", 73, GATE_IWDG4, rif(101)),
    gated(140, "ck_icn_p_iwdg5", 7, GATE_IWDG5, rif(102)),
    gated(253, "ck_ker_lptim1", 14, GATE_LPTIM1, rif(17)),
    gated(254, "ck_ker_lptim2", 14, GATE_LPTIM2, rif(18)),
    gated(301, "ck_ker_lptim3", 47, GATE_LPTIM3, rif(19)),
    gated(302, "ck_ker_lptim4", 48, GATE_LPTIM4, rif(20)),
    gated(303, "ck_ker_lptim5", 48, GATE_LPTIM5, rif(21)),
    gated(300, "ck_ker_lpuart1", 46, GATE_LPUART1, rif(40)),
    composite(324, "ck_mco1", MCO1_SRC, GATE_MCO1, 108),
    composite(325, "ck_mco2", MCO2_SRC, GATE_MCO2, 109),
    gated(282, "ck_ker_mdf1", 30, GATE_MDF1, rif(54)),
    gated(107, "ck_icn_p_ospiiom", 7, GATE_OSPIIOM, rif(111)),
    gated(114, "ck_icn_p_pka", 7, GATE_PKA, rif(93)),
    gated(110, "ck_icn_p_rng", 7, GATE_RNG, rif(92)),
    gated(113, "ck_icn_p_saes", 7, GATE_SAES, rif(94)),
    gated(179, "ck_icn_p_sai1", 72, GATE_SAI1, rif(49)),
    gated(180, "ck_icn_p_sai2", 72, GATE_SAI2, rif(50)),
    gated(181, "ck_icn_p_sai3", 72, GATE_SAI3, rif(51)),
    gated(182, "ck_icn_p_sai4", 72, GATE_SAI4, rif(52)),
    gated(283, "ck_ker_sai1", 30, GATE_SAI1, rif(49)),
    gated(284, "ck_ker_sai2", 31, GATE_SAI2, rif(50)),
    gated(285, "ck_ker_sai3", 32, GATE_SAI3, rif(51)),
    gated(286, "ck_ker_sai4", 32, GATE_SAI4, rif(52)),
    gated(313, "ck_ker_sdmmc1", 58, GATE_SDMMC1, rif(76)),
    gated(314, "ck_ker_sdmmc2", 59, GATE_SDMMC2, rif(77)),
    gated(315, "ck_ker_sdmmc3", 60, GATE_SDMMC3, rif(78)),
    gated(202, "ck_icn_p_serc", 73, GATE_SERC, rif(110)),
    gated(261, "ck_ker_spdifrx", 18, GATE_SPDIFRX, rif(30)),
    gated(272, "ck_ker_spi1", 23, GATE_SPI1, rif(22)),
    gated(259, "ck_ker_spi2", 17, GATE_SPI2, rif(23)),
    gated(260, "ck_ker_spi3", 17, GATE_SPI3, rif(24)),
    gated(273, "ck_ker_spi4", 24, GATE_SPI4, rif(25)),
    gated(274, "ck_ker_spi5", 24, GATE_SPI5, rif(26)),
    gated(275, "ck_ker_spi6", 25, GATE_SPI6, rif(27)),
    gated(276, "ck_ker_spi7", 25, GATE_SPI7, rif(28)),
    gated(298, "ck_ker_spi8", 44, GATE_SPI8, rif(29)),
    gated(294, "ck_ker_stgen", 40, GATE_STGEN, rif(73)),
    gated(219, "ck_ker_tim2", 76, GATE_TIM2, rif(1)),
    gated(220, "ck_ker_tim3", 76, GATE_TIM3, rif(2)),
    gated(221, "ck_ker_tim4", 76, GATE_TIM4, rif(3)),
    gated(222, "ck_ker_tim5", 76, GATE_TIM5, rif(4)),
    gated(223, "ck_ker_tim6", 76, GATE_TIM6, rif(5)),
    gated(224, "ck_ker_tim7", 76, GATE_TIM7, rif(6)),
    gated(225, "ck_ker_tim10", 76, GATE_TIM10, rif(8)),
    gated(226, "ck_ker_tim11", 76, GATE_TIM11, rif(9)),
    gated(227, "ck_ker_tim12", 76, GATE_TIM12, rif(10)),
    gated(228, "ck_ker_tim13", 76, GATE_TIM13, rif(11)),
    gated(229, "ck_ker_tim14", 76, GATE_TIM14, rif(12)),
    gated(230, "ck_ker_tim1", 77, GATE_TIM1, rif(0)),
    gated(231, "ck_ker_tim8", 77, GATE_TIM8, rif(7)),
    gated(232, "ck_ker_tim15", 77, GATE_TIM15, rif(13)),
    gated(233, "ck_ker_tim16", 77, GATE_TIM16, rif(14)),
    gated(234, "ck_ker_tim17", 77, GATE_TIM17, rif(15)),
    gated(235, "ck_ker_tim20", 77, GATE_TIM20, rif(16)),
    gated(255, "ck_ker_usart2", 15, GATE_USART2, rif(32)),
    gated(256, "ck_ker_uart4", 15, GATE_UART4, rif(34)),
    gated(257, "ck_ker_usart3", 16, GATE_USART3, rif(33)),
    gated(258, "ck_ker_uart5", 16, GATE_UART5, rif(35)),
    gated(277, "ck_ker_usart1", 26, GATE_USART1, rif(31)),
    gated(278, "ck_ker_usart6", 27, GATE_USART6, rif(36)),
    gated(279, "ck_ker_uart7", 28, GATE_UART7, rif(37)),
    gated(280, "ck_ker_uart8", 28, GATE_UART8, rif(38)),
    gated(281, "ck_ker_uart9", 29, GATE_UART9, rif(39)),
    composite(320, "ck_ker_usb2phy1", USB2PHY1_SRC, GATE_USB2PHY1, rif(63)),
    gated(250, "ck_icn_m_usb2ohci", 11, GATE_USBH, rif(63)),
    gated(251, "ck_icn_m_usb2ehci", 11, GATE_USBH, rif(63)),
    composite(296, "ck_ker_usb2phy2_en", USB2PHY2_SRC, GATE_USB2PHY2, rif(66)),
    gated(214, "ck_icn_p_usb3pciephy", 74, GATE_USB3PCIEPHY, rif(67)),
    composite(295, "ck_ker_usb3pciephy", USB3PCIPHY_SRC, GATE_USB3PCIEPHY, rif(67)),
    gated(252, "ck_icn_m_usb3dr", 11, GATE_USB3DR, rif(66)),
    gated(321, "ck_ker_usb2phy2", 65, GATE_USB3DR, rif(66)),
    gated(212, "ck_icn_p_usbtc", 74, GATE_USBTC, rif(69)),
    gated(335, "ck_ker_usbtc", 42, GATE_USBTC, rif(69)),
    gated(216, "ck_icn_p_vdec", 74, GATE_VDEC, rif(89)),
    gated(217, "ck_icn_p_venc", 74, GATE_VENC, rif(90)),
    gated(200, "ck_icn_p_vref", 73, GATE_VREF, rif(106)),
    gated(199, "ck_icn_p_wwdg1", 73, GATE_WWDG1, rif(103)),
    gated(141, "ck_icn_p_wwdg2", 7, GATE_WWDG2, rif(104)),
};
// The count catches a lost or added row, not a repeated number: 316 stands for both ck_ker_eth1
// and ck_ker_eth1ptp, and clk_get_by_id takes the first record it meets. Rows that share a gate,
// like the four of GATE_CSI, share its counter: the first enable opens the gate and the last
// disable closes it.
static_assert(std::size(vexor25_clock_cfg) == 140);

// The private data keeps a pointer to this table, and switch_gate reads the gate rows through it
// long after the probe, so it has to stay in static storage.
constexpr vexa_clock_match_data vexor25_data = {vexor25_clock_cfg, vexor25_gates, vexor25_muxes};

// Succeeds even if clocks are missing, because the rest are still of use, and because the class
// applies the defaults for this provider's own clocks only after a successful probe.
int vexor25_clk_probe(udevice *dev) {
  // The registers belong to the parent device. Their address is checked here because the result of
  // vexa_rcc_init, which would report this error too, is dropped.
  if (dev_read_addr(dev_get_parent(dev)) == FDT_ADDR_T_NONE) return -EINVAL;
  // Probe the secure firmware's clocks first: they are the parents of ours. A failure isn't fatal.
  udevice *firmware_clocks;
  // Getting the device runs scmi_clk_probe, which creates a child for each clock that the firmware
  // names. ParentList searches those children without probing their provider, so if registration
  // came first, the lookups would fail and the gates fed by the firmware would go unregistered.
  int error = uclass_get_device_by_driver(UCLASS_CLK, lists_driver_lookup_name("scmi_clk"), &firmware_clocks);
  // -ENODEV means that there is no such device, which gets no message. Registration goes on in
  // either case, as parents from other providers can still be found.
  if (error && error != -ENODEV) dev_err(dev, "can't use the secure firmware's clocks: %d\n", error);
  (void)vexa_rcc_init(dev, &vexor25_data);  // drivers report missing clocks themselves
  return 0;
}

}  // namespace

// Bound by the vexa-rcc driver, on the node of the reset and clock controller.
DRIVER(vexor25_clk) = {
    .name = "vexor25_clk",
    .id = UCLASS_CLK,
    .probe = vexor25_clk_probe,
    .priv_auto = sizeof(vexor_rcc_priv),
    .ops = &vexa_clk_ops,
};

}  // namespace tarn
