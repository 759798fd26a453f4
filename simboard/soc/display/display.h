// The board's display: the SoC's blocks from the controller to the connectors, and the panel that is plugged in, with
// its supply, reset and light.
#pragma once

#include <optional>
#include <span>
#include <string_view>

#include "simboard/soc/buses/gpio.h"
#include "simboard/soc/display/dsi.h"
#include "simboard/soc/display/lvds.h"
#include "simboard/soc/system/syscfg.h"

namespace tarn::simboard {

enum class Panel { kNone, kLvds, kOtm8009a, kRm68200, kHx8394 };

// The names are those in --help.
std::optional<Panel> panel_named(std::string_view name);

class Display {
 public:
  Display(const Bus &bus, const Rcc &rcc, const Rifsc &firewall, const Syscfg &syscfg, const Clock &clock)
      : clocks_(rcc), ltdc(bus, firewall), dsi(clocks_, clock), lvds(clocks_), syscfg_(syscfg) {}

  void set_firmware(const ScmiServer &server) { clocks_.set_firmware(server); }
  // Plugs in a panel, and enables it in the device tree. Lines of `gpio` control its supply, reset and light.
  void connect(Panel panel, Gpio &gpio, std::span<std::byte> tree);

  // What a person in front of the panel sees. If it is dark, `dark_because` is the reason. Without a panel, the picture
  // has no size.
  struct View {
    Picture picture;
    std::string dark_because;
  };
  View look() const;

  // Must match the device tree.
  struct LvdsPanel {
    unsigned width, height;
    Lvds::BitOrder order = Lvds::BitOrder::kVesa;
  } lvds_panel{800, 480};

 private:
  DisplayClocks clocks_;

 public:
  Ltdc ltdc;
  Dsi dsi;
  Lvds lvds;

 private:
  bool is_high(unsigned line) const { return gpio_->level(line); }
  std::expected<VideoStream, std::string> sent() const;
  std::string fault(const VideoStream &stream) const;

  const Syscfg &syscfg_;
  const Gpio *gpio_ = nullptr;
  Panel panel_ = Panel::kNone;
};

}  // namespace tarn::simboard
