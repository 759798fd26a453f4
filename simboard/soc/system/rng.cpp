// See rng.h.
#include "simboard/soc/system/rng.h"

namespace tarn::simboard {

namespace {

// Produces repeatable words on a timetable: enabling the generator or releasing its conditional
// reset makes a word due 10 microseconds later, and so does taking the previous one. No event
// fires when it is due. Instead, each read first calls update(), which turns a planned seed error
// into status flags, and then works out from the clock and the flags whether a word is ready.
enum Register : uint32_t { kControl = 0x00, kStatus = 0x04, kData = 0x08, kNoise = 0x0c, kHealth = 0x10 };

constexpr uint32_t kEnable = 1 << 2, kConditionalReset = 1 << 30;
constexpr uint32_t kLocked = 1u << 31;
// Clock error detection, the divider and the three configuration fields.
constexpr uint32_t kConfiguration = 0x0fffff20;
constexpr uint32_t kReady = 1 << 0, kClockErrorNow = 1 << 1, kSeedErrorNow = 1 << 2, kClockError = 1 << 5,
                   kSeedError = 1 << 6;
constexpr Nanoseconds kResetTime = 5 * kMicrosecond, kWordTime = 10 * kMicrosecond;

}  // namespace

// Clearing the bit doesn't end the reset at once: it lasts 5 microseconds more, and the control
// register reads as if the bit were still set.
bool Rng::in_reset() const { return state.control & kConditionalReset || clock_.now() < state.reset_done; }

void Rng::prepare_word() { state.word_ready = clock_.now() + kWordTime; }

// Errors are found when a word should be ready.
void Rng::update() {
  if (!(state.control & kEnable) || in_reset() || clock_.now() < state.word_ready) return;
  // Each failure uses up one planned error, so after fail_seed(2) it takes two conditional resets
  // to get a word.
  if (state.errors & kSeedErrorNow) return;
  if (state.seed_errors) {
    state.seed_errors--;
    state.errors |= kSeedErrorNow | kSeedError;
  }
}

uint32_t Rng::read(uint32_t offset, unsigned) {
  update();
  bool ready = state.control & kEnable && !in_reset() && clock_.now() >= state.word_ready &&
               !(state.errors & (kSeedErrorNow | kSeedError));
  switch (offset) {
    case kControl: return state.control | (in_reset() ? kConditionalReset : 0);
    case kStatus: return state.errors | (ready ? kReady : 0);
    case kData: {
      if (!ready) return 0;
      clock_.end_of_wait();
      prepare_word();
      if (state.zero_words) return state.zero_words--, 0;
      state.sequence = state.sequence * 6364136223846793005 + 1442695040888963407;
      return uint32_t(state.sequence >> 32) | 1;
    }
    case kNoise: return state.noise;
    case kHealth: return state.health;
    default: return 0;
  }
}

void Rng::write(uint32_t offset, unsigned, uint32_t value) {
  switch (offset) {
    case kControl: {
      if (state.control & kLocked) return violation("the configuration is locked");
      // The write that sets the reset and the one that releases it may both carry a new
      // configuration.
      bool held = value & kConditionalReset || state.control & kConditionalReset;
      if (!held && ((value ^ state.control) & kConfiguration)) {
        violation("configured without holding the conditional reset");
        value = (value & ~kConfiguration) | (state.control & kConfiguration);
      }
      bool released = state.control & kConditionalReset && !(value & kConditionalReset);
      bool enabled = !(state.control & kEnable) && value & kEnable;
      state.control = value;
      if (released) {
        state.reset_done = clock_.now() + kResetTime;
        state.errors = 0;
      }
      if (released || enabled) prepare_word();
      // The field halves 64 MHz that many times: 0, its value after a reset, exceeds the limit of
      // 48 MHz, while 1 gives 32 MHz.
      if (enabled && kKernelClock >> (value >> 16 & 0xf) > kFastestNoiseClock)
        violation("the noise source's clock is too fast");
      break;
    }
    // Only the two lasting flags can be cleared here: writing 0 after a seed error turns 0x44 into
    // 0x04, and no word comes until a conditional reset is released.
    case kStatus: state.errors &= value | ~(kClockError | kSeedError); break;  // written 0 to clear
    case kNoise:
    case kHealth:
      if (!(state.control & kConditionalReset)) return violation("configured without holding the conditional reset");
      (offset == kNoise ? state.noise : state.health) = value;
      break;
    default: break;
  }
}

}  // namespace tarn::simboard
