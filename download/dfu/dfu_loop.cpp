// The loop that serves a host while it downloads firmware to the board.
#include "board/board.h"
#include "common/console/console.h"
#include "common/console/log.h"
#include "common/heap/owner.h"
#include "common/time/cyclic.h"
#include "download/dfu/dfu_usb.h"
#include "download/g_dnl.h"
#include "drivers/sysreset/sysreset.h"
#include "storage/dfu/dfu.h"

namespace tarn {

dfu_entity *dfu_defer_flush;

namespace {

constexpr int kRoundsAfterDetach = 10'000;  // of event handling, to deliver the last answers to the host

// Sets `*restart` if the host has detached the board and reset the bus: it then expects the new firmware to start.
int serve(const DownloadGadget &gadget, bool *restart) {
  int rounds_left = kRoundsAfterDetach;
  while (true) {
    if (dfu_defer_flush) {
      gadget.handle_events();  // meanwhile the host keeps asking for the status
      int error = dfu_flush_step(dfu_defer_flush);
      schedule();
      if (error > 0) continue;  // neither Ctrl-C nor a detach interrupts the writing
      dfu_defer_flush = nullptr;
      if (error) {
        log_err(LOGC_NONE, "Deferred dfu_flush() failed!");
        return error;
      }
    }
    if (g_dnl_detach()) {
      *restart = dfu_usb_get_reset();
      if (*restart || !rounds_left--) return 0;
    }
    if (ctrlc() || dfu_reinit_needed) return 0;
    schedule();
    gadget.handle_events();
  }
}

}  // namespace

int run_usb_dnl_gadget(int usbctrl_index, const char *usb_dnl_gadget) {
  DownloadGadget gadget{usbctrl_index};
  if (gadget.initialize()) {
    log_err(LOGC_NONE, "usb_gadget_initialize failed\n");
    return 1;
  }
  g_dnl_clear_detach();
  dfu_defer_flush = nullptr;
  if (gadget.start(usb_dnl_gadget)) {
    log_err(LOGC_NONE, "g_dnl_register failed");
    return 1;
  }
  bool restart = false;
  int error = serve(gadget, &restart);
  gadget.stop();
  if (restart) do_reset(nullptr, 0, 0, nullptr);
  g_dnl_clear_detach();
  dfu_defer_flush = nullptr;
  return error;
}

int serve_dfu(int controller, const char *interface, const char *devstr) {
  ScopeExit release{dfu_free_entities};
  int error;
  do {
    error = dfu_init_env_entities(interface, devstr);
    if (!error) error = run_usb_dnl_gadget(controller, "usb_dnl_dfu");
  } while (!error && dfu_reinit_needed);
  return error;
}

}  // namespace tarn
