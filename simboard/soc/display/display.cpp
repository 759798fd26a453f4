// See display.h.
#include "simboard/soc/display/display.h"

#include <algorithm>

#include "simboard/device_tree.h"

namespace tarn::simboard {

namespace {

// Lines of the panel's connector. Reset is active low; panels without a reset have an input there that switches them
// on.
constexpr unsigned kSupply = 0, kReset = 1, kLight = 2;

// One row for each panel that can be plugged in, with the device tree nodes to enable for it.
// `dsi` stays null for a panel on the LVDS transmitter, and connect() tells the two kinds apart by
// that.
struct PanelKind {
  std::string_view name;
  Panel panel;
  std::string_view bridge, node;  // in the device tree
  const DsiPanelShape *dsi = nullptr;
};
constexpr PanelKind kPanels[] = {
    {"lvds", Panel::kLvds, "lvds@48060000", "panel-lvds"},
    {"otm8009a", Panel::kOtm8009a, "dsi@48000000", "panel-otm8009a@0", &kOtm8009a},
    {"rm68200", Panel::kRm68200, "dsi@48000000", "panel-rm68200@0", &kRm68200},
    {"hx8394", Panel::kHx8394, "dsi@48000000", "panel-hx8394@0", &kHx8394},
};

// The system controller's register that selects where the pixels go.
constexpr uint32_t kOutputSelection = 0x5000, kToLvds = 1, kToDsi = 2;

}  // namespace

// "none" has no row in the table, so it is answered first. An unknown name gives nullopt, which
// callers can tell from Panel::kNone.
std::optional<Panel> panel_named(std::string_view name) {
  if (name == "none") return Panel::kNone;
  auto found = std::ranges::find(kPanels, name, &PanelKind::name);
  return found == std::end(kPanels) ? std::nullopt : std::optional(found->panel);
}

// Must run with a real panel before fault() reads any line, because `gpio_` is null until then.
// Panel::kNone matches no row, so the tree stays as it is.
void Display::connect(Panel panel, Gpio &gpio, std::span<std::byte> tree) {
  panel_ = panel;
  gpio_ = &gpio;
  auto kind = std::ranges::find(kPanels, panel, &PanelKind::panel);
  if (kind == std::end(kPanels)) return;
  // The picture passes through all three nodes, so each must be enabled. The first name is wrapped
  // in a string_view because the list needs a single element type.
  for (std::string_view node : {std::string_view("display-controller@48010000"), kind->bridge, kind->node})
    enable_node(tree, node);
  if (!kind->dsi) return;
  dsi.connect(*kind->dsi);
  // A DSI panel loses its state when its supply changes in either direction, but on the reset line
  // only when the level goes high, which ends the reset. The callback holds `this`, so the display
  // must stay in place as long as the lines can change.
  gpio.changed = [this](unsigned line, bool level) {
    if (line == kSupply || (line == kReset && level)) dsi.reset_panel();
  };
}

// While the display controller sends to the LVDS transmitter, it runs from the transmitter's clock.
std::expected<VideoStream, std::string> Display::sent() const {
  bool to_lvds = syscfg_.setting(kOutputSelection) == kToLvds;
  return ltdc.output(to_lvds ? clocks_.pixels_following(lvds.pixel_clock()) : clocks_.pixels());
}

// Checks from the supply to the light and returns the first obstacle, or an empty string if the
// picture is visible.
std::string Display::fault(const VideoStream &stream) const {
  bool by_lvds = panel_ == Panel::kLvds;
  if (!is_high(kSupply)) return "the panel has no supply";
  if (!is_high(kReset)) return by_lvds ? "the panel is switched off" : "the panel is held in reset";
  if (syscfg_.setting(kOutputSelection) != (by_lvds ? kToLvds : kToDsi)) return "the pixels go to another connector";
  if (std::string problem = by_lvds ? lvds.fault(stream) : dsi.fault(stream); !problem.empty()) return problem;
  // The DSI panel's shape is read only if the panel isn't an LVDS one. A panel with its own light
  // doesn't need the backlight line.
  bool own_light = !by_lvds && dsi.state_of_panel().shape->own_light;
  return own_light || is_high(kLight) ? "" : "the backlight is off";
}

Display::View Display::look() const {
  if (panel_ == Panel::kNone) return {{}, "no panel is plugged in"};
  bool by_lvds = panel_ == Panel::kLvds;
  // Every failure below returns this picture, so a dark panel still has its proper size.
  Picture dark = by_lvds ? Picture(lvds_panel.width, lvds_panel.height)
                         : Picture(dsi.state_of_panel().shape->width, dsi.state_of_panel().shape->height);
  auto stream = sent();
  if (!stream) return {dark, stream.error()};
  if (stream->picture.width != dark.width || stream->picture.height != dark.height)
    return {dark, "the picture doesn't have the panel's size"};
  if (std::string problem = fault(*stream); !problem.empty()) return {dark, problem};
  // An LVDS picture is passed through the transmitter with the panel's bit order. A DSI picture
  // goes on unchanged, as fault() has already insisted on matching colour settings.
  return {by_lvds ? lvds.received(stream->picture, lvds_panel.order) : std::move(stream->picture), ""};
}

}  // namespace tarn::simboard
