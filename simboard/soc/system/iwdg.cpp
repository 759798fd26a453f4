// See iwdg.h.
#include "simboard/soc/system/iwdg.h"

#include <algorithm>

namespace tarn::simboard {

namespace {

// Models the watchdog as a deadline: no counter is stored, serving it computes the time at which
// it bites, and bites_at() reports that time once it runs. Writes to the key register unlock the
// settings, serve the watchdog or start it, and the settings feed the next deadline. Values
// written before the start are only marked, and start() then begins their take-over.
enum Register : uint32_t {
  kKey = 0x00,
  kPrescaler = 0x04,
  kReload = 0x08,
  kStatus = 0x0c,
  kWindow = 0x10,
  kVerr = 0x3f4
};
enum Key : uint32_t { kUnlock = 0x5555, kServe = 0xaaaa, kStart = 0xcccc };

}  // namespace

// The counter is in another clock domain: it takes over a new value after some ticks of its own clock, which doesn't
// run until the watchdog is started.
void Iwdg::take_over(bool &written, Nanoseconds &busy) {
  constexpr Nanoseconds kTicks = 6;
  // Six ticks at 32 kHz are 187.5 microseconds. Before the start the mark stays set, so that
  // start() can begin this wait later.
  if (state.running && written) busy = clock_.now() + kTicks * kSecond / kOscillator;
  if (state.running) written = false;
}

void Iwdg::serve() {
  // Prescaler 0 divides by 4, and 8 or more by 1024. With the reset values, 4096 counts * 4 /
  // 32000 Hz give 0.512 seconds.
  Nanoseconds divider = Nanoseconds(4) << std::min(state.prescaler, 8u);
  state.bites_at = clock_.now() + (state.reload + 1) * divider * kSecond / kOscillator;
  clock_.alarm_changed();
  clock_.end_of_wait();  // the firmware is active, even if it goes on waiting afterwards
}

void Iwdg::start() {
  // Must come first: take_over() does nothing while the watchdog is off.
  state.running = true;
  take_over(state.prescaler_written, state.prescaler_busy);
  take_over(state.reload_written, state.reload_busy);
  serve();
}

uint32_t Iwdg::read(uint32_t offset, unsigned) {
  switch (offset) {
    case kPrescaler: return state.prescaler;
    case kReload: return state.reload;
    case kWindow: return state.window;
    case kVerr: return kVersion;
    case kStatus: {
      return (clock_.now() < state.prescaler_busy) | (clock_.now() < state.reload_busy) << 1 | state.running << 8;
    }
    default: return 0;
  }
}

void Iwdg::write(uint32_t offset, unsigned, uint32_t value) {
  if (offset == kKey) {
    // Any other key, serving and starting included, locks the settings again.
    state.unlocked = value == kUnlock;
    if (value == kServe && state.running) serve();
    if (value == kStart) start();
    return;
  }
  if (offset != kPrescaler && offset != kReload && offset != kWindow) return;
  if (!state.unlocked) return violation("written without the key");
  if (clock_.now() < (offset == kPrescaler ? state.prescaler_busy : state.reload_busy))
    return violation("written before the previous value has taken effect");
  if (offset == kPrescaler) {
    state.prescaler = value & 0xf;
    state.prescaler_written = true;
    take_over(state.prescaler_written, state.prescaler_busy);
  } else if (offset == kReload) {
    state.reload = value & 0xfff;
    state.reload_written = true;
    take_over(state.reload_written, state.reload_busy);
  } else {
    state.window = value & 0xfff;
  }
}

}  // namespace tarn::simboard
