// The peripheral reset lines of this SoC: bits of the clock controller's registers.
#include "common/time/timing.h"
#include "drivers/core/device_read.h"
#include "drivers/reset/reset.h"
#include "lib/error_codes.h"
#include "lib/mmio.h"

namespace tarn {
namespace {

struct vexa_reset_cfg {
  u16 offset;
  u8 bit_idx = 0;
  bool set_clr = false;  // writing 1 here sets the bit, writing 1 to the next register clears it
};

constexpr vexa_reset_cfg set_clear(u16 offset, u8 bit) { return {offset, bit, true}; }

// Indexed by the reset numbers of the device tree; each row has ten.
// clang-format off
constexpr vexa_reset_cfg vexor25_reset[] = {
    {0x700}, {0x704}, {0x708}, {0x70c}, {0x710}, {0x714}, {0x718}, {0x71c}, {0x720}, {0x724},
    {0x728}, {0x72c}, {0x730}, {0x734}, {0x738}, {0x73c}, {0x740}, {0x744}, {0x748}, {0x74c},
    {0x750}, {0x754}, {0x758}, {0x75c}, {0x760}, {0x764}, {0x768}, {0x76c}, {0x770}, {0x774},
    {0x778}, {0x77c}, {0x780}, {0x784}, {0x788}, {0x78c}, {0x790}, {0x794}, {0x798}, {0x79c},
    {0x7a0}, {0x58c}, {0x7a4}, {0x7a8}, {0x7ac}, {0x7b0}, {0x7b4}, {0x7b8}, {0x7bc}, {0x7c0},
    {0x7c4}, {0x7c8}, {0x7cc}, {0x7d0}, {0x7d8}, {0x7dc}, {0x7e0}, {0x7e4}, {0x7e8}, {0x7ec},
    {0x7f0}, {0x7f4}, {0x7fc}, {0x800}, {0x804}, {0x808}, {0x80c}, {0x814}, {0x818}, {0x830},
    {0x830, 16}, {0x834}, {0x834, 16}, {0x838}, {0x838, 16}, {0x83c}, {0x840}, {0x844}, {0x850}, {0x858},
    {0x85c}, {0x860}, {0x864}, {0x868}, {0x89c}, {0x8a0}, {0x8a8}, {0x8ac}, {0x8b4}, {0x8b8},
    {0x8bc}, {0x8c8}, {0x8cc}, {0x8d0}, {0x8d4}, set_clear(0x470, 18), set_clear(0x480, 18), {0x870}, {0x874}, {0x878},
    {0x87c}, {0x880}, {0x884}, {0x810},
};
// clang-format on
static_assert(std::size(vexor25_reset) == 104);

constexpr u32 kClearOffset = 4;
constexpr ulong kReleaseTimeUs = 10'000;

struct vexa_reset_priv {
  ulong base;
};

const vexa_reset_cfg *vexa_get_reset_line(const reset_ctl *ctl) {
  return ctl->id < std::size(vexor25_reset) ? &vexor25_reset[ctl->id] : nullptr;
}

int rst_assert(reset_ctl *ctl) {
  const vexa_reset_cfg *line = vexa_get_reset_line(ctl);
  if (!line) return -1;
  Mmio regs{priv<vexa_reset_priv>(ctl->dev)->base};
  Reg32 reg{line->offset};
  u32 bit = 1u << line->bit_idx;
  if (line->set_clr) regs.write(reg, bit);
  else regs.set_bits(reg, bit);
  return 0;
}

// The bit stays set until the peripheral has left its reset.
int rst_deassert(reset_ctl *ctl) {
  const vexa_reset_cfg *line = vexa_get_reset_line(ctl);
  if (!line) return -1;
  Mmio regs{priv<vexa_reset_priv>(ctl->dev)->base};
  Reg32 reg{line->offset + (line->set_clr ? kClearOffset : 0)};
  u32 bit = 1u << line->bit_idx;
  if (line->set_clr) regs.write(reg, bit);
  else regs.clear_bits(reg, bit);
  return wait_until([&] { return !(regs.read(reg) & bit); }, kReleaseTimeUs) ? 0 : -ETIMEDOUT;
}

int vexa_reset_probe(udevice *dev) {
  fdt_addr_t base = dev_read_addr(dev);
  if (base == FDT_ADDR_T_NONE) return -EINVAL;
  priv<vexa_reset_priv>(dev)->base = base;
  return 0;
}

constexpr reset_ops vexa_reset_ops = {.rst_assert = rst_assert, .rst_deassert = rst_deassert};

}  // namespace

// Bound by the vexa-rcc driver, on the node of the reset and clock controller.
DRIVER(vexor25_reset) = {
    .name = "vexor25_reset",
    .id = UCLASS_RESET,
    .probe = vexa_reset_probe,
    .priv_auto = sizeof(vexa_reset_priv),
    .ops = &vexa_reset_ops,
};

}  // namespace tarn
