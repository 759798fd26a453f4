// The D-PHY's settings by lane rate.
#include "drivers/video/vexa/vexa_dsi_tables.h"

#include <algorithm>
#include <iterator>

namespace tarn {
namespace {

// Turns a lane rate in Mbps into PLL settings and lane switching times. The first lookup picks a
// row from this table, and the second uses that row's rate, not the one asked for, to interpolate
// in the smaller table below. Both searches stop at the first match, so the rows of both tables
// must stay in ascending order.
constexpr dphy_pll_parameter_map dppa_map_phy_141[] = {
    {80, 0x00, 3, 15, 11},  {90, 0x10, 3, 15, 11},  {100, 0x20, 3, 15, 11}, {110, 0x30, 3, 15, 11},
    {120, 0x01, 3, 7, 11},  {130, 0x11, 3, 7, 11},  {140, 0x21, 3, 7, 11},  {150, 0x31, 3, 7, 11},
    {160, 0x02, 2, 15, 11}, {170, 0x12, 2, 15, 11}, {180, 0x22, 2, 15, 11}, {190, 0x32, 2, 15, 11},
    {205, 0x03, 2, 15, 11}, {220, 0x13, 2, 15, 11}, {235, 0x23, 2, 7, 11},  {250, 0x33, 2, 7, 11},
    {275, 0x04, 2, 7, 11},  {300, 0x14, 2, 7, 11},  {325, 0x25, 1, 15, 11}, {350, 0x35, 1, 15, 11},
    {400, 0x05, 1, 15, 11}, {450, 0x16, 1, 7, 11},  {500, 0x26, 1, 7, 11},  {550, 0x37, 1, 7, 11},
    {600, 0x07, 1, 7, 11},  {650, 0x18, 0, 15, 11}, {700, 0x28, 0, 15, 11}, {750, 0x39, 0, 15, 11},
    {800, 0x09, 0, 15, 11}, {850, 0x19, 0, 15, 11}, {900, 0x29, 0, 7, 11},  {950, 0x3a, 0, 7, 11},
    {1000, 0x0a, 0, 7, 11}, {1050, 0x1a, 0, 7, 11}, {1100, 0x2a, 0, 7, 11}, {1150, 0x3b, 0, 7, 11},
    {1200, 0x0b, 0, 7, 11}, {1250, 0x1b, 0, 7, 11}, {1300, 0x2b, 0, 3, 11}, {1350, 0x3c, 0, 3, 11},
    {1400, 0x0c, 0, 3, 11}, {1450, 0x1c, 0, 3, 11}, {1500, 0x2c, 0, 3, 11}, {1550, 0x3d, 0, 3, 11},
    {1600, 0x0d, 0, 3, 11}, {1650, 0x1d, 0, 3, 11}, {1700, 0x2e, 0, 3, 11}, {1750, 0x3e, 0, 3, 11},
    {1800, 0x0e, 0, 3, 11}, {1850, 0x1e, 0, 3, 11}, {1900, 0x2f, 0, 3, 11}, {1950, 0x3f, 0, 3, 11},
    {2000, 0x0f, 0, 3, 11}, {2050, 0x40, 0, 3, 11}, {2100, 0x41, 0, 3, 11}, {2150, 0x42, 0, 3, 11},
    {2200, 0x43, 0, 1, 11}, {2250, 0x44, 0, 1, 11}, {2300, 0x45, 0, 1, 12}, {2350, 0x46, 0, 1, 12},
    {2400, 0x47, 0, 1, 12}, {2450, 0x48, 0, 1, 12}, {2500, 0x49, 0, 1, 12},
};

// How long the lanes take to change between low-power and high-speed mode. Values for rates between these are
// interpolated.
struct hstt {
  // The lane rate in Mbps for which `timing` holds without interpolation.
  uint maxfreq;
  mipi_dsi_phy_timing timing;
};
// The last rate must not be below the highest one in the table above, or dphy_timing() would run
// past the end.
constexpr hstt hstt_phy_141_table[] = {
    {80, {10, 15, 17, 21}},
    {500, {24, 54, 41, 71}},
    {1000, {38, 99, 63, 128}},
    {2500, {68, 227, 118, 281}},
};

}  // namespace

const dphy_pll_parameter_map &dphy_pll_parameters(uint lane_mbps) {
  // The row must lie above the rate, not at it: 324 gets the row for 325, but 325 gets the one for
  // 350. From 2500 on, the last row is used.
  const auto *row = std::ranges::find_if(dppa_map_phy_141, [=](auto &row) { return row.data_rate > lane_mbps; });
  return row == std::end(dppa_map_phy_141) ? row[-1] : *row;
}

mipi_dsi_phy_timing dphy_timing(uint lane_mbps) {
  uint rate = dphy_pll_parameters(lane_mbps).data_rate;
  const hstt *above = std::ranges::find_if(hstt_phy_141_table, [=](auto &row) { return row.maxfreq >= rate; });
  // Nothing lies below the first entry to interpolate from, so a rate of 80 takes its values as
  // they are.
  if (above == hstt_phy_141_table) return above->timing;
  const hstt &below = above[-1];
  auto between = [&](u16 mipi_dsi_phy_timing::*field) {
    uint low = below.timing.*field, high = above->timing.*field, span = above->maxfreq - below.maxfreq;
    // Rounds up, so that a time isn't given too short. At 325 Mbps, between 80 and 500, the values
    // 10 and 24 give 10 + (14 * 245 + 419) / 420 = 19. The arithmetic is unsigned, so values must
    // not fall from one entry to the next.
    return u16(low + ((high - low) * (rate - below.maxfreq) + span - 1) / span);
  };
  // The values are assigned by position, so they must follow the order of the structure's fields.
  return {between(&mipi_dsi_phy_timing::data_hs2lp), between(&mipi_dsi_phy_timing::data_lp2hs),
          between(&mipi_dsi_phy_timing::clk_hs2lp), between(&mipi_dsi_phy_timing::clk_lp2hs)};
}

}  // namespace tarn
