// See usb_host.h.
#include "simboard/soc/usb/usb_host.h"

namespace tarn::simboard {

namespace {

// Splits one register window between two controllers: offsets below kEhci go to the OHCI, and the
// others to the EHCI, counted from its own start. An access goes through only if the transceiver
// provides a clock.
constexpr uint32_t kStructuralParameters = 4, kPorts = 0xf;  // EHCI

}  // namespace

uint32_t UsbHost::read(uint32_t offset, unsigned width) {
  // A read that can't reach the controller gives all ones, and such a write is dropped; neither
  // gets to the emulator.
  if (!reachable(transceiver_.fault(), offset)) return ~0u;
  if (offset < kEhci) return machine_.read(UsbController::kOhci, offset, width);
  uint32_t value = machine_.read(UsbController::kEhci, offset - kEhci, width);
  // The emulator's controller has more ports, but nothing is connected to them.
  if (offset == kEhci + kStructuralParameters) value = (value & ~kPorts) | UsbMachine::kSockets;
  return value;
}

void UsbHost::write(uint32_t offset, unsigned width, uint32_t value) {
  if (!reachable(transceiver_.fault(), offset)) return;
  if (offset < kEhci) machine_.write(UsbController::kOhci, offset, width, value);
  else machine_.write(UsbController::kEhci, offset - kEhci, width, value);
}

const char *UsbHost::left_undone() const {
  // This doesn't start the emulator: without one, both answers are false.
  bool runs = machine_.runs(UsbController::kEhci) || machine_.runs(UsbController::kOhci);
  return runs ? "a controller still works on its lists in memory" : nullptr;
}

}  // namespace tarn::simboard
