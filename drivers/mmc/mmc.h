// SD cards and eMMC: the state of a card and of its slot, what can be asked of a card, and the operations that a host
// controller's driver offers.
#pragma once

#include "lib/types.h"

namespace tarn {

struct bd_info;
struct blk_desc;
struct udevice;

// Card type and version: the type in the top bits, then major, minor and change number, a byte each.
enum mmc_version : uint {
  SD_VERSION_SD = 0x80000000,
  MMC_VERSION_MMC = 0x40000000,

  SD_VERSION_1_0 = 0x80010000,
  SD_VERSION_1_10 = 0x80010a00,
  SD_VERSION_2 = 0x80020000,
  SD_VERSION_3 = 0x80030000,

  MMC_VERSION_UNKNOWN = MMC_VERSION_MMC,
  MMC_VERSION_1_2 = 0x40010200,
  MMC_VERSION_1_4 = 0x40010400,
  MMC_VERSION_2_2 = 0x40020200,
  MMC_VERSION_3 = 0x40030000,
  MMC_VERSION_4 = 0x40040000,
  MMC_VERSION_4_1 = 0x40040100,
  MMC_VERSION_4_2 = 0x40040200,
  MMC_VERSION_4_3 = 0x40040300,
  MMC_VERSION_4_4 = 0x40040400,
  MMC_VERSION_4_41 = 0x40040401,
  MMC_VERSION_4_5 = 0x40040500,
  MMC_VERSION_5_0 = 0x40050000,
  MMC_VERSION_5_1 = 0x40050100,
};

enum bus_mode : uint {
  MMC_LEGACY,
  MMC_HS,
  SD_HS,
  MMC_HS_52,
  MMC_DDR_52,
  UHS_SDR12,
  UHS_SDR25,
  UHS_SDR50,
  UHS_DDR50,
  UHS_SDR104,
  MMC_HS_200,
  MMC_HS_400,
  MMC_HS_400_ES,
  MMC_MODES_END,
};

enum mmc_voltage : uint {
  MMC_SIGNAL_VOLTAGE_000 = 0,
  MMC_SIGNAL_VOLTAGE_120 = 1,
  MMC_SIGNAL_VOLTAGE_180 = 2,
  MMC_SIGNAL_VOLTAGE_330 = 4,
};

// Capabilities of hosts and cards: one bit for each bus mode, and these.
constexpr uint MMC_CAP(bus_mode mode) { return 1u << mode; }
constexpr uint MMC_CAP_NONREMOVABLE = 0x4000;
constexpr uint MMC_CAP_NEEDS_POLL = 0x8000;  // card detect is broken
constexpr uint MMC_CAP_CD_ACTIVE_HIGH = 0x10000;
constexpr uint MMC_MODE_1BIT = 0x10000000;
constexpr uint MMC_MODE_4BIT = 0x20000000;
constexpr uint MMC_MODE_8BIT = 0x40000000;
constexpr uint UHS_CAPS =
    MMC_CAP(UHS_SDR12) | MMC_CAP(UHS_SDR25) | MMC_CAP(UHS_SDR50) | MMC_CAP(UHS_DDR50) | MMC_CAP(UHS_SDR104);
// Every mode that needs another signalling voltage than the one a card starts with.
constexpr uint MMC_LOW_VOLTAGE_CAPS = UHS_CAPS | MMC_CAP(MMC_HS_200) | MMC_CAP(MMC_HS_400) | MMC_CAP(MMC_HS_400_ES);

// Response types: what a command's answer consists of.
enum mmc_response : uint {
  MMC_RSP_PRESENT = 0x1,
  MMC_RSP_136 = 0x2,
  MMC_RSP_CRC = 0x4,
  MMC_RSP_BUSY = 0x8,
  MMC_RSP_OPCODE = 0x10,

  MMC_RSP_NONE = 0,
  MMC_RSP_R1 = MMC_RSP_PRESENT | MMC_RSP_CRC | MMC_RSP_OPCODE,
  MMC_RSP_R1b = MMC_RSP_R1 | MMC_RSP_BUSY,
  MMC_RSP_R2 = MMC_RSP_PRESENT | MMC_RSP_136 | MMC_RSP_CRC,
  MMC_RSP_R3 = MMC_RSP_PRESENT,
  MMC_RSP_R6 = MMC_RSP_R1,
  MMC_RSP_R7 = MMC_RSP_R1,
};

struct mmc_cmd {
  u16 cmdidx;
  uint resp_type;
  uint cmdarg;
  uint response[4];  // a 136-bit response fills all four, its highest bits first
};

enum mmc_data_flags : uint { MMC_DATA_READ = 1, MMC_DATA_WRITE = 2 };

struct mmc_data {
  union {
    char *dest;
    const char *src;
  };
  uint flags;
  uint blocks;
  uint blocksize;  // bytes
};

// What a host can do; owned by its driver.
struct mmc_config {
  const char *name;
  uint host_caps;
  uint voltages;  // supported voltages, as bits of the operating-conditions register
  uint f_min, f_max;
  uint b_max;    // maximum number of blocks per transfer
  u8 part_type;  // initial value for the block descriptor
};

// The speed class data of an SD card.
struct sd_ssr {
  uint au;                           // allocation unit in blocks of 512 bytes
  uint erase_timeout, erase_offset;  // ms
};

// A card slot. It's part of the host driver's data, and all zero before `mmc_bind`.
struct mmc {
  mmc_config *cfg;
  uint version;
  void *priv;  // the host controller
  uint has_init;
  int high_capacity;  // addressed in blocks, not in bytes
  bool clk_disable;
  uint bus_width;
  uint clock;  // Hz
  uint saved_clock;
  mmc_voltage signal_voltage;
  uint card_caps, host_caps;
  uint ocr;
  uint dsr;  // driver-stage value to program, 0xffffffff for none
  uint dsr_imp;
  uint scr[2], csd[4], cid[4];
  u16 rca;
  // Values from the extended CSD of an eMMC.
  u8 part_support;
  u8 part_attr;
  u8 wr_rel_set;
  u8 part_config;                      // kNoHardwarePartitions when the card has none
  u8 gen_cmd6_time, part_switch_time;  // in units of 10 ms
  uint tran_speed, legacy_speed;       // Hz
  uint read_bl_len;                    // bytes
  bool can_trim;
  uint write_bl_len;                    // bytes
  int block_length;                     // last set since the card's reset; 0: none
  uint erase_grp_size, hc_wp_grp_size;  // blocks
  sd_ssr ssr;
  // The currently selected hardware partition, or kHardwarePartitions if unknown. Each transfer selects the one it
  // needs.
  u8 hwpart;
  u64 capacity_user, capacity_boot, capacity_rpmb, capacity_gp[4];
  u64 enh_user_start, enh_user_size;
  char op_cond_pending, init_in_progress, preinit;
  int ddr_mode;
  udevice *dev;
  udevice *vmmc_supply, *vqmmc_supply;
  u8 *ext_csd;  // copy of 512 bytes, null for SD and old MMC cards
  u32 cardtype;
  mmc_voltage current_voltage;
  bus_mode selected_mode, best_mode;
  u32 quirks;
  u8 hs400_tuning;
  bus_mode user_speed_mode;
};

constexpr u8 kNoHardwarePartitions = 0xff;
inline bool is_sd(const mmc *card) { return card->version & SD_VERSION_SD; }

// The operations of a host controller's driver. Each may be null.
struct dm_mmc_ops {
  int (*deferred_probe)(udevice *dev);
  int (*reinit)(udevice *dev);
  // Runs one command with its optional data phase and fills in the response. Returns 0, -ETIMEDOUT if the card doesn't
  // answer, or another negative errno.
  int (*send_cmd)(udevice *dev, mmc_cmd *cmd, mmc_data *data);
  int (*set_ios)(udevice *dev);  // applies `clock`, `clk_disable`, `bus_width` and `ddr_mode`
  int (*get_cd)(udevice *dev);   // 0 when there is no card
  int (*get_wp)(udevice *dev);   // 1 when the card is write-protected
  int (*wait_dat0)(udevice *dev, int state, int timeout_us);
  int (*host_power_cycle)(udevice *dev);
  int (*get_b_max)(udevice *dev, void *dst, lbaint_t blkcnt);
  int (*hs400_prepare_ddr)(udevice *dev);
};

// Class data of a host controller.
struct mmc_uclass_priv {
  tarn::mmc *mmc;
};

// For drivers of host controllers.
[[nodiscard]] int mmc_bind(udevice *dev, mmc *card, mmc_config *cfg);
[[nodiscard]] int mmc_of_parse(udevice *dev, mmc_config *cfg);  // adds the capabilities that the device tree gives

// Finding cards.
int mmc_initialize(bd_info *bis);   // probes all hosts, once
mmc *find_mmc_device(int dev_num);  // prints a message if there is none
mmc *mmc_get_mmc_dev(const udevice *dev);
blk_desc *mmc_get_blk_desc(mmc *card);
int get_mmc_num();  // the highest device number plus 1
void print_mmc_devices(char separator);
void mmc_do_preinit();
mmc *init_mmc_device(int dev, bool force_init);  // a ready card, or null

// The card. An initialised card stays initialised until its `has_init` is cleared.
[[nodiscard]] int mmc_start_init(mmc *card);
[[nodiscard]] int mmc_init(mmc *card);
const char *mmc_mode_name(bus_mode mode);
[[nodiscard]] int mmc_set_dsr(mmc *card, u16 val);  // takes effect with the next initialisation
[[nodiscard]] int mmc_switch_part(mmc *card, uint part_num);
u64 mmc_capacity(const mmc *card, uint hwpart);  // in bytes; 0 when the card has no such area
[[nodiscard]] int mmc_switch(mmc *card, u8 set, u8 index, u8 value);
[[nodiscard]] int mmc_send_ext_csd(mmc *card, u8 *ext_csd);  // 512 bytes, aligned for transfers
[[nodiscard]] int mmc_send_status(mmc *card, uint *status);
[[nodiscard]] int mmc_set_blocklen(mmc *card, int len);
[[nodiscard]] int mmc_go_idle(mmc *card);
[[nodiscard]] int mmc_set_clock(mmc *card, uint clock, bool disable);

// These call the operations of the card's host controller.
[[nodiscard]] int mmc_send_cmd(mmc *card, mmc_cmd *cmd, mmc_data *data);
[[nodiscard]] int mmc_set_ios(mmc *card);
int mmc_getcd(mmc *card);
int mmc_getwp(mmc *card);
[[nodiscard]] int mmc_wait_dat0(mmc *card, int state, int timeout_us);
[[nodiscard]] int mmc_deferred_probe(mmc *card);
[[nodiscard]] int mmc_reinit(mmc *card);
[[nodiscard]] int mmc_host_power_cycle(mmc *card);
int mmc_get_b_max(mmc *card, void *dst, lbaint_t blkcnt);

// Hardware partitions of an eMMC. Sizes and addresses are in blocks of 512 bytes.
struct mmc_hwpart_conf {
  struct {
    uint enh_start, enh_size;
    uint wr_rel_change : 1, wr_rel_set : 1;
  } user;
  struct {
    uint size;
    uint enhanced : 1, wr_rel_change : 1, wr_rel_set : 1;
  } gp_part[4];
};

enum mmc_hwpart_conf_mode {
  MMC_HWPART_CONF_CHECK,
  MMC_HWPART_CONF_SET,
  MMC_HWPART_CONF_COMPLETE,  // can be done only once in a card's life
};

[[nodiscard]] int mmc_hwpart_config(mmc *card, const mmc_hwpart_conf *conf, mmc_hwpart_conf_mode mode);
[[nodiscard]] int mmc_boot_partition_size_change(mmc *card, ulong bootsize, ulong rpmbsize);  // MiB
[[nodiscard]] int mmc_set_boot_bus_width(mmc *card, u8 width, u8 reset, u8 mode);
[[nodiscard]] int mmc_set_part_conf(mmc *card, u8 ack, u8 part_num, u8 access);
[[nodiscard]] int mmc_set_rst_n_function(mmc *card, u8 enable);
[[nodiscard]] int mmc_boot_wp(mmc *card);
[[nodiscard]] int mmc_boot_wp_single_partition(mmc *card, int partition);

}  // namespace tarn
