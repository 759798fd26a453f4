// A computer at the other end of a USB cable, as far as its host controller goes: it makes packets of whole transfers
// and repeats what the device isn't ready for. Who owns it decides what is said.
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
    uint8_t endpoint = 0;           // with kIn; 0 for a control transfer of either direction
    std::optional<UsbSetup> setup;  // of a control transfer
    std::vector<std::byte> data;    // to the device
    size_t length = 0;              // at most from it
    // With what was received, or as much as was sent.
    std::function<void(Result, std::vector<std::byte> data)> finished = {};
    uint64_t id = 0;  // for `cancel`
  };

  explicit UsbComputer(UsbSpeed fastest = UsbSpeed::kHigh) : fastest_(fastest) {}

  // The device has come (and been reset) or gone.
  std::function<void(UsbSpeed)> attached;
  std::function<void()> detached;

  // Transfers of one endpoint follow each other.
  void submit(Transfer transfer);
  void cancel(uint64_t id);                                  // it ends as failed
  void reset_bus();                                          // gives up all transfers; the device is at address 0 again
  void set_address(uint8_t address) { address_ = address; }  // once it has accepted it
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
