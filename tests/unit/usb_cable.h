// A USB device controller with a cable and a host at its other end, for gadgets and their functions. The host is a
// function of the test: it runs whenever the loader looks for events, and waits where a host would wait.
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

  // The answer, or nothing when the device stalls. `data` goes to the device, `length` bytes may come back.
  std::optional<std::string> control(u8 type, u8 request, u16 value, u16 index, u16 length,
                                     const std::string &data = {});
  // The host loses interest before the data have moved.
  void abandon_control(u8 type, u8 request, u16 value, u16 index, u16 length);
  std::optional<std::string> descriptor(u8 type, u8 index = 0, u16 length = 4096, u16 language = 0);
  // Resets the device and chooses its first configuration.
  void enumerate();
  void reset();
  // A whole transfer by the endpoint's number; false when the device stalls or has gone.
  bool send(int endpoint, const std::string &data);
  // Up to `length` bytes, or what comes before a short packet.
  std::string receive(int endpoint, size_t length);

  // Lets the loader go on for a while.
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

  // Either the loader runs or the host.
  std::thread host_;
  std::mutex mutex_;
  std::condition_variable turn_;
  bool hosts_turn_ = false, host_is_done_ = true;
};

}  // namespace tarn
