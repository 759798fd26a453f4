/*
 * Runs the gadget loop on a simulated cable, with the board's reset and the DFU hooks replaced by
 * functions that read or count in static variables. The tests set these variables first; the
 * actions given to plug_in() then happen while the loop runs.
 */
#include <gtest/gtest.h>

#include "board/board.h"
#include "download/dfu/dfu_usb.h"
#include "download/g_dnl.h"
#include "drivers/sysreset/sysreset.h"
#include "lib/error_codes.h"
#include "platform.h"
#include "storage/dfu/dfu.h"
#include "usb_cable.h"

namespace tarn {

static bool bus_was_reset;
static int restarts, flush_result;

bool dfu_usb_get_reset() { return bus_was_reset; }
int do_reset(const cmd_tbl *, int, int, char *const[]) { return ++restarts; }
bool dfu_reinit_needed;
int dfu_flush_step(dfu_entity *) { return flush_result; }

// Binds successfully without adding any USB function, so the loop has nothing else to do.
G_DNL_BIND_CALLBACK(idle, [](usb_configuration *) { return 0; });

namespace {

TEST(DownloadLoop, DetachFollowedByABusResetRestartsTheBoard) {
  UsbCable cable;
  for (bool reset : {false, true}) {
    bus_was_reset = reset;
    for (bool sent_away : {false, true}) {
      restarts = 0;
      cable.plug_in([&] {
        cable.let_pass();
        if (sent_away) g_dnl_trigger_detach();
      });
      EXPECT_EQ(run_usb_dnl_gadget(0, "idle"), 0);
      EXPECT_EQ(restarts, reset && sent_away);
      // The request to detach must not outlive the loop, or the next run would see it.
      EXPECT_FALSE(g_dnl_detach());
      console_input.clear();
    }
  }
}

// If the loop continued, the host would be told that the download has succeeded.
TEST(DownloadLoop, EndsWhenTheLastDataCannotBeWritten) {
  UsbCable cable;
  dfu_entity entity{};
  cable.plug_in([&] {
    cable.let_pass();
    dfu_defer_flush = &entity;
  });
  flush_result = -EIO;
  EXPECT_EQ(run_usb_dnl_gadget(0, "idle"), -EIO);
  // The variable is shared by the tests, so the failure is taken back.
  flush_result = 0;
}

}  // namespace
}  // namespace tarn
