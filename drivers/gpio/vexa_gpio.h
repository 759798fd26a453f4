// The registers of a GPIO bank, which its GPIO driver shares with the pin controller.
#pragma once

#include "drivers/core/device.h"
#include "lib/mmio.h"

namespace tarn {

enum vexa_gpio_mode : u8 { VEXA_GPIO_MODE_IN, VEXA_GPIO_MODE_OUT, VEXA_GPIO_MODE_AF, VEXA_GPIO_MODE_AN };
enum vexa_gpio_otype : u8 { VEXA_GPIO_OTYPE_PP, VEXA_GPIO_OTYPE_OD };
enum vexa_gpio_speed : u8 {
  VEXA_GPIO_SPEED_2M,
  VEXA_GPIO_SPEED_25M,
  VEXA_GPIO_SPEED_50M,
  VEXA_GPIO_SPEED_100M,
};
enum vexa_gpio_pupd : u8 { VEXA_GPIO_PUPD_NO, VEXA_GPIO_PUPD_UP, VEXA_GPIO_PUPD_DOWN };

constexpr uint kVexaGpiosPerBank = 16;

// A setting of each line: `bits` wide, packed into one or two registers.
struct LineSetting {
  u32 offset, bits;
  constexpr Field<u32> of(uint line) const {
    uint lines = 32 / bits, low = line % lines * bits;
    return {Reg32{offset + line / lines * 4}, low + bits - 1, low};
  }
};

namespace vexa_gpio_regs {
constexpr LineSetting moder{0x00, 2}, otyper{0x04, 1}, ospeedr{0x08, 2}, pupdr{0x0c, 2}, idr{0x10, 1}, odr{0x14, 1},
    afr{0x20, 4}, seccfgr{0x30, 1}, delayr{0x40, 4}, advcfgr{0x48, 4};
constexpr Reg32 bsrr{0x18};
}  // namespace vexa_gpio_regs

// The features of an SoC variant's GPIO banks, which the pin controller passes to them as driver data.
enum vexa_gpio_features : ulong {
  VEXA_GPIO_SECURE_CONTROL = 1 << 0,
  VEXA_GPIO_IO_SYNC_CONTROL = 1 << 1,
  VEXA_GPIO_RIF_CONTROL = 1 << 2,
};

struct vexa_gpio_priv {
  Mmio regs;
  uint gpio_range;  // the lines that the bank has
};

// Whether the firewall lets us use the line. Takes the semaphore of a shared line if it is free.
bool vexa_gpio_rif_valid(Mmio regs, uint line);

}  // namespace tarn
