// Panels stay dark unless they are set up as their data sheets demand.
#include <gtest/gtest.h>

#include "simboard/media/displays/dsi_panel.h"

namespace tarn::simboard {
namespace {

// Takes one panel through six start-ups and compares the reason it gives for staying dark. Each
// case resets the panel, waits, sends the settings, then 0x11 and, after a second wait, 0x29. The
// first case gets an empty reason; the others have one wait that is too short or lack one setting.
TEST(DsiPanel, ReportsWrongTimingAndRegisterValues) {
  const DsiPanelShape simple{
      "simple", 720, 1280, 2, DsiPanelShape::Addressing::kBanks, false, "B9:FF 83;1B1:2*07;D3:?3;"};
  using Messages = std::vector<DsiParameters>;
  // The 0xbd pairs switch banks around b1: without index 1, b1 goes to the wrong bank and 1b1 is
  // reported.
  const Messages settings = {{0xb9, 0xff, 0x83}, {0xbd, 1}, {0xb1, 7, 7}, {0xbd, 0}, {0xd3, 1, 2, 3}};
  const struct {
    Nanoseconds after_reset, asleep;  // milliseconds
    // 9 is past the last setting, so nothing is left out.
    size_t left_out;                  // index of a setting that isn't sent, if any
    const char *result;
  } cases[] = {
      {10, 120, 9, ""},
      {1, 120, 9, "got a command before it was ready"},
      {10, 60, 9, "got a command before it was ready"},
      {10, 120, 0, "has a wrong value in register b9"},
      {10, 120, 1, "has a wrong value in register 1b1"},
      {10, 120, 4, "has a wrong value in register d3"},
  };
  for (auto &c : cases) {
    DsiPanel panel(simple);
    panel.reset(kSecond);
    Nanoseconds now = kSecond + c.after_reset * kMillisecond;
    for (size_t i = 0; i < settings.size(); i++)
      if (i != c.left_out) panel.receive(settings[i], now);
    panel.receive(DsiParameters{0x11}, now);
    panel.receive(DsiParameters{0x29}, now + c.asleep * kMillisecond);
    EXPECT_EQ(panel.dark_because(), c.result);
    panel.reset(now + kSecond);
    EXPECT_NE(panel.dark_because(), "") << "a reset clears all settings";
  }
}

}  // namespace
}  // namespace tarn::simboard
