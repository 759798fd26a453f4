// Watchdogs: which ones are started, and that they are serviced from then on. The one here belongs to the secure
// firmware.
#include "drivers/watchdog/watchdog.h"

#include "common/time/cyclic.h"
#include "common/time/timing.h"
#include "driver_model.h"
#include "platform.h"
#include "secure_world.h"

namespace tarn {

namespace {

// Plays the firmware's side: the driver's calls change these fields, and the tests read them.
struct SecureWatchdog {
  ulong most_seconds = 120, timeout = 0;
  bool running = false;
  int served = 0;

  arm_smccc_res call(ulong function, ulong request, ulong argument) {
    if (function != 0x82003d06) return {-1ul, 0, 0, 0};
    switch (request) {
      case 0: return {0, 1, most_seconds, 0};
      case 1: timeout = argument; return {};
      case 2: running = argument; return {};
      case 3: served++; return {};
      // Any other request asks for the state; a result of 0 means that the watchdog is already
      // running.
      default: return {running ? 0 : ulong(-8), 0, 0, 0};
    }
  }
};

class Watchdogs : public DriverModelTest {
 protected:
  Watchdogs() {
    secure_call = [this](ulong function, ulong a1, ulong a2, ulong) { return watchdog_.call(function, a1, a2); };
  }
  ~Watchdogs() override {
    // Has to happen before watchdog_ is gone, since servicing it leads to the handler that refers
    // to this object.
    cyclic_unregister_all();
    secure_call = nullptr;
  }
  // Starts the devices anew, but watchdog_ keeps its state from one call to the next. Only the
  // output of initr_watchdog() is returned.
  std::string start_up(const std::string &properties) {
    stop();
    cyclic_unregister_all();
    start("wdt { compatible = \"arm,smc-wdt\"; " + properties + " };");
    take_output();
    EXPECT_EQ(initr_watchdog(), 0);
    return take_output();
  }
  SecureWatchdog watchdog_;
};

TEST_F(Watchdogs, StartWhenAskedForOrAlreadyRunning) {
  EXPECT_EQ(start_up(""), "WDT:   Not starting wdt\n");
  EXPECT_EQ(start_up("q-tarn,autostart; q-tarn,noautostart;"), "WDT:   Not starting wdt\n");
  EXPECT_FALSE(watchdog_.running);
  EXPECT_EQ(start_up("q-tarn,autostart; timeout-sec = <20>;"),
            "WDT:   Started wdt with servicing every 1000ms (20s timeout)\n");
  EXPECT_EQ(watchdog_.timeout, 20u);
  // The watchdog still runs from the step before, so it is serviced in spite of noautostart.
  // Without timeout-sec, 60 seconds are used.
  EXPECT_EQ(start_up("q-tarn,noautostart; hw_margin_ms = <2000>;"),
            "WDT:   Started wdt with servicing every 500ms (60s timeout)\n");
  EXPECT_EQ(start_up("q-tarn,autostart; timeout-sec = <1>;"),  // once a second would be too late
            "WDT:   Started wdt with servicing every 500ms (1s timeout)\n");
  // The default of 60 seconds is more than this watchdog allows.
  watchdog_ = {.most_seconds = 30};
  EXPECT_NE(start_up("q-tarn,autostart;").find("WDT:   Failed to start wdt\n"), std::string::npos);
}

TEST_F(Watchdogs, AreServedWhileTheLoaderWaits) {
  start_up("q-tarn,autostart;");
  // Waits 10.5 seconds in all. Servicing once a second gives about ten calls, and the limits leave
  // room for one or two more.
  for (int i = 0; i < 105; i++) mdelay(100);
  EXPECT_GE(watchdog_.served, 10);
  EXPECT_LE(watchdog_.served, 12);
}

}  // namespace

}  // namespace tarn
