// The USB host controller of a computer at the other end of the cable: it splits transfers into packets, and repeats
// packets that the device isn't ready for. The owner of this object submits the transfers.
#pragma once

#include <deque>
#include <functional>
#include <map>
#include <optional>

#include "simboard/media/usb/usb_cable.h"

namespace tarn::simboard {

class UsbComputer : public UsbComputerEnd {
 public:
  enum class Result { kDone, kStalled, kFailed };
  static constexpr uint8_t kIn = 0x80;

  struct Transfer {
    uint8_t endpoint = 0;           // includes kIn; 0 for control transfers in both directions
    std::optional<UsbSetup> setup;  // of a control transfer
    std::vector<std::byte> data;    // to the device
    size_t length = 0;              // maximum to receive from the device
    // `data` is what was received or, for transfers to the device, what was submitted.
    std::function<void(Result, std::vector<std::byte> data)> finished = {};
    uint64_t id = 0;  // for `cancel`
  };

  explicit UsbComputer(UsbSpeed fastest = UsbSpeed::kHigh) : fastest_(fastest) {}

  // Called after a device was connected and reset, and after it was disconnected.
  std::function<void(UsbSpeed)> attached;
  std::function<void()> detached;

  // Transfers of the same endpoint are carried out one after the other.
  void submit(Transfer transfer);
  void cancel(uint64_t id);                                  // the transfer ends as failed
  void reset_bus();                                          // gives up all transfers; the device is at address 0 again
  void set_address(uint8_t address) { address_ = address; }  // once the device has accepted it
  void suspend(bool suspended) { wants_suspended_ = suspended; }

  Nanoseconds attend(UsbDeviceEnd &device, Nanoseconds now) override;
  void restart() override;

 private:
  enum class Stage { kSetup, kData, kStatus };
  struct Running : Transfer {
    Stage stage = Stage::kSetup;
    size_t moved = 0;
    unsigned silence = 0;
  };
  using Answer = UsbDeviceEnd::Answer;

  void give_up_all();
  void look_at_plug(UsbDeviceEnd &device, Nanoseconds now);
  bool advance(UsbDeviceEnd &device, Running &transfer);  // false: the device isn't ready
  Answer exchange(UsbDeviceEnd &device, Running &transfer, bool &complete);
  Answer control(UsbDeviceEnd &device, Running &transfer, bool &complete);
  Answer data(UsbDeviceEnd &device, Running &transfer, uint8_t endpoint, size_t longest, bool &complete);

  const UsbSpeed fastest_;
  UsbSpeed speed_ = UsbSpeed::kHigh;
  uint8_t address_ = 0;
  bool present_ = false, wants_reset_ = false, wants_suspended_ = false, suspended_ = false;
  std::optional<Nanoseconds> seen_at_;
  Nanoseconds ready_at_ = 0;
  std::map<uint8_t, std::deque<Running>> queues_;  // by endpoint; none is empty
};

}  // namespace tarn::simboard
