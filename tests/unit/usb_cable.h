// A fake USB device controller, connected to a host that the test provides as a function. The function and the loader
// take turns: the host continues whenever the loader polls for events.
//
//   UsbCable cable;
//   cable.plug_in([&] {
//     cable.enumerate();
//     EXPECT_TRUE(cable.send(2, "getvar:version"));
//     EXPECT_EQ(cable.receive(1, 64), "OKAY0.4");
//   });
//   run("fastboot 0");  // the user presses Ctrl-C when the host is done
#pragma once

#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "drivers/usb/gadget/gadget.h"

namespace tarn {

class UsbCable {
 public:
  explicit UsbCable(usb_device_speed speed = USB_SPEED_HIGH);
  ~UsbCable();
  UsbCable(const UsbCable &) = delete;

  void plug_in(std::function<void()> host);

  // --- For the host's function ---

  // Sends `data` to the device or receives up to `length` bytes. Returns the answer, or nothing if the device stalls.
  std::optional<std::string> control(u8 type, u8 request, u16 value, u16 index, u16 length,
                                     const std::string &data = {});
  // Begins a control transfer, but gives up before its data stage.
  void abandon_control(u8 type, u8 request, u16 value, u16 index, u16 length);
  std::optional<std::string> descriptor(u8 type, u8 index = 0, u16 length = 4096, u16 language = 0);
  // Resets the device and chooses its first configuration.
  void enumerate();
  void reset();
  // Sends a whole transfer to the endpoint with this number. Returns false if the device stalls or has disconnected.
  bool send(int endpoint, const std::string &data);
  // Receives up to `length` bytes, or less if a short packet ends the transfer.
  std::string receive(int endpoint, size_t length);

  // Lets the loader continue until it has polled for events `polls` times.
  void let_pass(int polls = 1);

  // --- For the loader's side ---

  void poll();
  int requests_in_use = 0;  // allocated and not freed

 private:
  struct Endpoint;
  struct Request;
  static int queue(usb_ep *ep, usb_request *request);
  static int dequeue(usb_ep *ep, usb_request *request);
  usb_request *await_request(Endpoint &endpoint);
  void finish(Endpoint &endpoint, int status);
  std::optional<std::string> data_stage(u16 length, bool in, const std::string &data);
  void create_endpoints();

  usb_gadget gadget_{};
  usb_gadget_driver *driver_ = nullptr;
  bool connected_ = false;
  usb_device_speed speed_;
  std::vector<std::unique_ptr<Endpoint>> endpoints_;

  // The loader and the host take turns, so only one of them runs at a time.
  std::thread host_;
  std::mutex mutex_;
  std::condition_variable turn_;
  bool hosts_turn_ = false, host_is_done_ = true;
};

}  // namespace tarn
