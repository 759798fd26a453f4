// Driver of the SoC's SD and MMC host controllers. Their own DMA moves the data.
#include "arch/arm/cpu/armv8/cpu.h"
#include "common/console/log.h"
#include "common/dma/dma.h"
#include "common/time/cyclic.h"
#include "common/time/timing.h"
#include "devicetree/ofnode.h"
#include "drivers/clk/clk.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "drivers/gpio/gpio.h"
#include "drivers/pinctrl/pinctrl.h"
#include "drivers/power/regulator/regulator.h"
#include "drivers/reset/reset.h"
#include "lib/error_codes.h"
#include "lib/mmio.h"
#include "mmc_private.h"

namespace tarn {
namespace {

struct Power {
  static constexpr Reg32 reg{0x00};
  static constexpr Field state{reg, 1, 0};
  static constexpr Bit direction_polarity{reg, 4};
};
enum PowerState : u32 { kPowerOff = 0, kPowerCycle = 2, kPowerOn = 3 };

// The card's clock is the kernel clock divided by twice the divider, or the kernel clock itself with divider 0.
struct ClockControl {
  static constexpr Reg32 reg{0x04};
  static constexpr Field divider{reg, 9, 0}, bus_width{reg, 15, 14};
  static constexpr Bit negative_edge{reg, 16}, flow_control{reg, 17}, ddr{reg, 18}, feedback_clock{reg, 20};
  static constexpr u32 highest_divider = 0x3ff;
};

struct Command {
  static constexpr Reg32 argument{0x08}, reg{0x0c};
  static constexpr Bit data{reg, 6}, stop{reg, 7}, enable{reg, 12};
  static constexpr Field response{reg, 9, 8};
};
enum ResponseKind : u32 { kNoResponse, kShortWithCrc, kShortWithoutCrc, kLong };
constexpr Reg32 kResponse[] = {{0x14}, {0x18}, {0x1c}, {0x20}};

struct Data {
  static constexpr Reg32 timer{0x24}, length{0x28}, control{0x2c}, left{0x30};
  static constexpr Bit from_card{control, 1};
  static constexpr Field block_size{control, 7, 4};  // log2 of the size in bytes
};

struct Status {
  static constexpr Reg32 reg{0x34}, clear{0x38};
  static constexpr Bit command_crc{reg, 0}, data_crc{reg, 1}, command_timeout{reg, 2}, data_timeout{reg, 3},
      underrun{reg, 4}, overrun{reg, 5}, responded{reg, 6}, sent{reg, 7}, data_end{reg, 8}, busy{reg, 20},
      busy_end{reg, 21}, dma_error{reg, 27};
  static constexpr u32 all = 0x1fe00fff;
};

struct Dma {
  static constexpr Reg32 control{0x50}, buffer{0x58};
  static constexpr Bit enable{control, 0};
};

constexpr ulong kCommandTimeoutUs = 10'000, kBusyTimeoutUs = 10'000'000;

struct vexa_sdmmc2_plat {
  mmc_config cfg;
  tarn::mmc mmc;
  Mmio base;
  tarn::clk clk;
  reset_ctl reset;
  gpio_desc cd_gpio;
  u32 clk_reg_msk, pwr_reg_msk;  // bits that are always set in the clock and power registers
  bool vqmmc_enabled;
  bool last_read_timed_out;

  void set_power(PowerState state) const { base.write(Power::reg, pwr_reg_msk | state); }
  void clear_status() const { base.write(Status::clear, Status::all); }
};

struct vexa_sdmmc2_ctx {
  DmaTransfer transfer;
  bool dpsm_abort = false;  // the data path must be ended by a STOP_TRANSMISSION
};

void vexa_sdmmc2_reset(const vexa_sdmmc2_plat *host) {
  if (reset_ctl line = host->reset; line.dev) (void)reset_pulse(&line);  // if this fails, so does the first command
  host->set_power(kPowerOff);
}

// --- Commands ---

int start_data(const vexa_sdmmc2_plat *host, const mmc_data *data, vexa_sdmmc2_ctx *ctx) {
  u32 length = data->blocks * data->blocksize;
  ctx->transfer = DmaTransfer::either_way(data->flags & MMC_DATA_READ, data->dest, length, kCardReach);
  if (!ctx->transfer) return -ENOMEM;
  host->base.write(Data::length, length);
  host->base.write(Data::control,
                   Data::block_size(__builtin_ctz(data->blocksize)) | Data::from_card(data->flags & MMC_DATA_READ));
  host->base.write(Dma::buffer, u32(ctx->transfer.address()));
  host->base.write(Dma::control, Dma::enable);
  return 0;
}

ResponseKind response_kind(const mmc_cmd *cmd) {
  if (!(cmd->resp_type & MMC_RSP_PRESENT)) return kNoResponse;
  if (cmd->resp_type & MMC_RSP_136) return kLong;
  return cmd->resp_type & MMC_RSP_CRC ? kShortWithCrc : kShortWithoutCrc;
}

// Returns the timeout for each block, in clocks of the card. Writing may take long, but a block that can't be read
// within two seconds never will be. After such a timeout, the next read gets only half a second: callers that search a
// failing card for something read many blocks.
u32 data_timeout(const vexa_sdmmc2_plat *host, const mmc_cmd *cmd, u32 extra) {
  if (extra & Command::data && host->base.get(Data::from_card))
    return host->last_read_timed_out ? host->mmc.clock / 2 : 2 * host->mmc.clock;
  return extra & Command::data || cmd->resp_type & MMC_RSP_BUSY ? kBusyTimeoutUs / 1'000'000 * host->mmc.clock : 0;
}

void vexa_sdmmc2_start_cmd(const vexa_sdmmc2_plat *host, const mmc_cmd *cmd, u32 extra) {
  const Mmio &regs = host->base;
  // The command state machine must be disabled before it accepts a new command.
  if (regs.get(Command::enable)) regs.write(Command::reg, 0);
  bool with_data = extra & Command::data;
  if (!with_data) regs.write(Data::control, 0);
  regs.write(Data::timer, data_timeout(host, cmd, extra));
  host->clear_status();
  regs.write(Command::argument, cmd->cmdarg);
  regs.write(Command::reg, cmd->cmdidx | Command::enable | extra | Command::response(response_kind(cmd)));
}

int wait_while_busy(const vexa_sdmmc2_plat *host, vexa_sdmmc2_ctx *ctx) {
  u32 status = 0;
  auto ended = [&] {
    return bool((status = host->base.read(Status::reg)) & (Status::busy_end | Status::data_timeout));
  };
  if (wait_until(ended, kBusyTimeoutUs) && !(status & Status::data_timeout)) return 0;
  ctx->dpsm_abort = true;
  return -ETIMEDOUT;
}

int vexa_sdmmc2_end_cmd(const vexa_sdmmc2_plat *host, mmc_cmd *cmd, vexa_sdmmc2_ctx *ctx) {
  const Mmio &regs = host->base;
  bool checked = cmd->resp_type & MMC_RSP_CRC;
  u32 end = Status::command_timeout | (cmd->resp_type & MMC_RSP_PRESENT ? u32(Status::responded) : u32(Status::sent));
  if (checked) end |= Status::command_crc;

  u32 status = 0;
  bool ended = wait_until([&] { return bool((status = regs.read(Status::reg)) & end); }, kCommandTimeoutUs);
  if (!ended || (status & Status::command_timeout)) {
    ctx->dpsm_abort = true;
    return -ETIMEDOUT;
  }
  if (checked && (status & Status::command_crc)) {
    ctx->dpsm_abort = true;
    return -EILSEQ;
  }
  if (!(status & Status::responded)) return 0;
  for (int i = 0; i < (cmd->resp_type & MMC_RSP_136 ? 4 : 1); i++) cmd->response[i] = regs.read(kResponse[i]);
  bool busy = (cmd->resp_type & MMC_RSP_BUSY) && (status & Status::busy);
  return busy ? wait_while_busy(host, ctx) : 0;
}

int end_data(const vexa_sdmmc2_plat *host, const mmc_data *data, vexa_sdmmc2_ctx *ctx) {
  constexpr u32 kErrors = Status::data_crc | Status::data_timeout | Status::dma_error;
  bool reading = data->flags & MMC_DATA_READ;
  u32 lost = reading ? Status::overrun : Status::underrun;
  ulong limit_ms = ctx->transfer.size() / 64;
  if (limit_ms < 5000) limit_ms = 5000;

  u32 status = 0;
  uint looks = 0;
  auto ended = [&] {
    if (looks++ % 64 == 0) schedule();  // not each time: it takes longer than reading the status
    status = host->base.read(Status::reg);
    return bool(status & (Status::data_end | kErrors | lost));
  };
  (void)wait_until(ended, limit_ms * 1000);  // a timeout shows in `status`

  if (status & Status::data_crc) {
    // A card that transfers several blocks continues until it is stopped, even after the last one.
    ctx->dpsm_abort = data->blocks > 1 || host->base.read(Data::left);
    return -EILSEQ;
  }
  if (!(status & Status::data_end) || (status & (kErrors | lost))) {
    ctx->dpsm_abort = true;
    return status & (Status::dma_error | lost) ? -EIO : -ETIMEDOUT;
  }
  return 0;
}

void stop_data_path(const vexa_sdmmc2_plat *host) {
  mmc_cmd stop = {.cmdidx = STOP_TRANSMISSION, .resp_type = MMC_RSP_R1b};
  vexa_sdmmc2_ctx ignored;
  vexa_sdmmc2_start_cmd(host, &stop, Command::stop);
  vexa_sdmmc2_end_cmd(host, &stop, &ignored);
  host->clear_status();
}

int try_command(const vexa_sdmmc2_plat *host, mmc_cmd *cmd, mmc_data *data) {
  vexa_sdmmc2_ctx ctx;
  if (data)
    if (int ret = start_data(host, data, &ctx)) return ret;
  vexa_sdmmc2_start_cmd(host, cmd, data ? u32(Command::data) : 0);
  int ret = vexa_sdmmc2_end_cmd(host, cmd, &ctx);
  if (data && !ret) ret = end_data(host, data, &ctx);
  host->clear_status();
  if (data) host->base.write(Dma::control, 0);
  if (!ret) ctx.transfer.finish();
  if (ctx.dpsm_abort && cmd->cmdidx != STOP_TRANSMISSION) stop_data_path(host);
  return ret;
}

int vexa_sdmmc2_send_cmd(udevice *dev, mmc_cmd *cmd, mmc_data *data) {
  auto *host = plat<vexa_sdmmc2_plat>(dev);
  schedule();
  for (int attempts_left = 3;; attempts_left--) {
    int ret = try_command(host, cmd, data);
    if (data && data->flags & MMC_DATA_READ) host->last_read_timed_out = ret == -ETIMEDOUT;
    if (!ret || ret == -ETIMEDOUT || ret == -ENOMEM || !attempts_left) return ret;
    dev_err(dev, "cmd %d failed, retrying ...\n", cmd->cmdidx);
  }
}

// --- Bus settings ---

void power_on(vexa_sdmmc2_plat *host) {
  PowerState state = PowerState(host->base.get(Power::state));
  if (state == kPowerOn) return;
  if (state == kPowerOff) host->set_power(kPowerCycle);
  host->set_power(kPowerOff);
  mdelay(1);
  host->set_power(kPowerOn);
  if (!host->vqmmc_enabled && host->mmc.vqmmc_supply)
    host->vqmmc_enabled = !regulator_set_enable_if_allowed(host->mmc.vqmmc_supply, true);
}

u32 clock_divider(const vexa_sdmmc2_plat *host, u32 kernel_rate) {
  const mmc &card = host->mmc;
  if (!card.clock) return 0;
  if (card.clock >= kernel_rate && !card.ddr_mode && (host->clk_reg_msk & ClockControl::negative_edge)) return 0;
  u64 twice = u64{card.clock} * 2, divider = (kernel_rate + twice - 1) / twice;
  return u32(divider < ClockControl::highest_divider ? divider : ClockControl::highest_divider);
}

int vexa_sdmmc2_set_ios(udevice *dev) {
  auto *host = plat<vexa_sdmmc2_plat>(dev);
  const mmc &card = host->mmc;
  if (!card.clk_disable) power_on(host);
  else if (host->base.get(Power::state) != kPowerCycle) vexa_sdmmc2_reset(host);

  ulong rate = clk_get_rate(&host->clk);
  if (clk_rate_is_error(rate)) return int(rate);
  u32 width = card.bus_width == 8 ? 2 : card.bus_width == 4 ? 1 : 0;
  host->base.write(ClockControl::reg, host->clk_reg_msk | clock_divider(host, u32(rate)) |
                                          ClockControl::ddr(card.ddr_mode) | ClockControl::bus_width(width) |
                                          ClockControl::flow_control);
  return 0;
}

int vexa_sdmmc2_getcd(udevice *dev) {
  const auto *host = plat<vexa_sdmmc2_plat>(dev);
  return dm_gpio_is_valid(&host->cd_gpio) ? dm_gpio_get_value(&host->cd_gpio) : 1;
}

int vexa_sdmmc2_host_power_cycle(udevice *dev) {
  plat<vexa_sdmmc2_plat>(dev)->set_power(kPowerCycle);
  return 0;
}

// --- Set-up ---

// Checks whether the feedback input follows the clock line. Without the level shifter that feeds the clock back, a
// board must use the internal receive clock.
bool feedback_clock_works(udevice *dev) {
  gpio_desc command{}, clock{}, feedback{};
  bool works = false;
  for (const char *line : {"zq,cmd-gpios", "zq,ck-gpios", "zq,ckin-gpios"}) gpio_take_from_pins(dev, line);
  if (!gpio_request_by_name(dev, "zq,cmd-gpios", 0, &command, GDF_OUT | GDF_OUT_ACTIVE) &&
      !gpio_request_by_name(dev, "zq,ck-gpios", 0, &clock, GDF_OUT | GDF_OUT_ACTIVE) &&
      !gpio_request_by_name(dev, "zq,ckin-gpios", 0, &feedback, GDF_IN)) {
    bool high = dm_gpio_get_value(&feedback) == 1;
    dm_gpio_set_value(&clock, 0);
    works = high && dm_gpio_get_value(&feedback) == 0;
    dm_gpio_set_dir_flags(&command, GDF_IN);
    dm_gpio_set_dir_flags(&clock, GDF_IN);
  }
  for (gpio_desc *line : {&feedback, &clock, &command}) {
    if (dm_gpio_is_valid(line)) dm_gpio_free(dev, line);
  }
  pinctrl_select_state(dev, "default");
  return works;
}

int vexa_sdmmc2_of_to_plat(udevice *dev) {
  auto *host = plat<vexa_sdmmc2_plat>(dev);
  fdt_addr_t address = dev_read_addr(dev);
  if (address == FDT_ADDR_T_NONE) return -EINVAL;
  host->base = Mmio{address};
  if (dev_read_bool(dev, "zq,neg-edge")) host->clk_reg_msk |= ClockControl::negative_edge;
  if (dev_read_bool(dev, "zq,sig-dir")) host->pwr_reg_msk |= Power::direction_polarity;
  if (dev_read_bool(dev, "zq,use-ckin")) host->clk_reg_msk |= ClockControl::feedback_clock;

  constexpr uint k1v8 = 0x80, k3v2To3v4 = 0x300000;
  host->cfg = {
      .name = "VEXA SD/MMC", .voltages = k1v8 | k3v2To3v4, .f_min = 400'000, .f_max = 52'000'000, .b_max = 65535};
  if (int ret = mmc_of_parse(dev, &host->cfg)) return ret;
  host->cfg.host_caps &= ~MMC_LOW_VOLTAGE_CAPS;  // the driver cannot change the signalling voltage

  if (int ret = clk_get_by_index(dev, 0, &host->clk)) return ret;
  // Reset line and card-detect pin are optional.
  (void)reset_get_by_index(dev, 0, &host->reset);
  (void)gpio_request_by_name(dev, "cd-gpios", 0, &host->cd_gpio, GDF_IN);
  return 0;
}

int vexa_sdmmc2_bind(udevice *dev) {
  auto *host = plat<vexa_sdmmc2_plat>(dev);
  return mmc_bind(dev, &host->mmc, &host->cfg);
}

int vexa_sdmmc2_probe(udevice *dev) {
  auto *host = plat<vexa_sdmmc2_plat>(dev);
  if (int ret = clk_enable(&host->clk)) {
    clk_free(&host->clk);
    return ret;
  }
  uclass_priv<mmc_uclass_priv>(dev)->mmc = &host->mmc;
  if ((host->clk_reg_msk & ClockControl::feedback_clock) && !feedback_clock_works(dev))
    host->clk_reg_msk &= ~ClockControl::feedback_clock;
  vexa_sdmmc2_reset(host);
  return 0;
}

constexpr udevice_id vexa_sdmmc2_ids[] = {{"zq,vexa-sdmmc2"}, {"zq,vexor25-sdmmc2"}, {}};

constexpr dm_mmc_ops vexa_sdmmc2_ops = {
    .send_cmd = vexa_sdmmc2_send_cmd,
    .set_ios = vexa_sdmmc2_set_ios,
    .get_cd = vexa_sdmmc2_getcd,
    .host_power_cycle = vexa_sdmmc2_host_power_cycle,
};

}  // namespace

DRIVER(vexa_sdmmc2) = {
    .name = "vexa_sdmmc2",
    .id = UCLASS_MMC,
    .of_match = vexa_sdmmc2_ids,
    .bind = vexa_sdmmc2_bind,
    .probe = vexa_sdmmc2_probe,
    .of_to_plat = vexa_sdmmc2_of_to_plat,
    .plat_auto = sizeof(vexa_sdmmc2_plat),
    .ops = &vexa_sdmmc2_ops,
};

}  // namespace tarn
