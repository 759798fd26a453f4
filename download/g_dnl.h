// The download gadget: the board as a USB device with one function, through which a host tool accesses the board's
// media. The function is chosen by name and registers itself:
//
//   G_DNL_BIND_CALLBACK(usb_dnl_dfu, dfu_add);
//
// The code that runs it uses a DownloadGadget, which owns the controller:
//
//   DownloadGadget gadget{controller_index};
//   if (int error = gadget.initialize()) ...
//   if (int error = gadget.start("usb_dnl_dfu")) ...
//   while (...) gadget.handle_events();
#pragma once

#include "drivers/usb/gadget/composite.h"
#include "lib/containers/linker_list.h"

namespace tarn {

struct g_dnl_bind_callback {
  const char *usb_function_name;
  int (*fptr)(usb_configuration *config);  // adds the function
};
LINKER_LIST(g_dnl_bind_callback, g_dnl_bind_callbacks)
#define G_DNL_BIND_CALLBACK(function_name, callback) \
  LINKER_LIST_ENTRY(::tarn::g_dnl_bind_callback, g_dnl_bind_callbacks, function_name) = {#function_name, callback}

[[nodiscard]] int g_dnl_register(const char *name);
void g_dnl_unregister();

// These take effect when the gadget is started next. Null restores the default product string, or removes the serial
// number.
void g_dnl_set_product(const char *s);
void g_dnl_set_serialnumber(const char *s);

// When the host has finished, a function calls g_dnl_trigger_detach() to end the loop that runs it.
[[nodiscard]] bool g_dnl_detach();
void g_dnl_trigger_detach();
void g_dnl_clear_detach();

// 1 or 0, or -EOPNOTSUPP when the board cannot tell.
int g_dnl_board_usb_cable_connected();

// Runs the download gadget on a USB controller. The destructor stops it.
class DownloadGadget {
 public:
  explicit DownloadGadget(int controller) : controller_{controller} {}
  DownloadGadget(const DownloadGadget &) = delete;
  ~DownloadGadget() { stop(); }

  [[nodiscard]] int initialize();
  [[nodiscard]] int start(const char *function);
  void handle_events() const { usb_gadget_handle_interrupts(controller_); }
  // Unregisters the gadget and releases the controller. No transfers take place after that.
  void stop();

 private:
  int controller_;
  bool initialized_ = false;
  bool started_ = false;
};

}  // namespace tarn
