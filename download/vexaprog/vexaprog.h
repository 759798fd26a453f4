// The programming service. A host tool sends a FlashLayout, which describes the new contents of the board's media, and
// then the contents, one partition after the other. Each partition is programmed in a phase of its own. After an error,
// the service keeps a message for the host tool, and resets the board once that has been read.
#pragma once

#include "common/text/checked_format.h"
#include "download/vexaprog/flash_layout.h"
#include "drivers/block/partitions/part.h"
#include "storage/dfu/dfu.h"

namespace tarn {

struct mmc;
struct mtd_info;

enum vexaprog_phase : uint {
  PHASE_FLASHLAYOUT = 0,
  PHASE_FIRST_USER = 1,
  PHASE_LAST_USER = kLastPartitionPhase,
  // Virtual devices.
  PHASE_CMD = 0xf1,
  PHASE_OTP = 0xf2,
  PHASE_PMIC = 0xf4,
  PHASE_END = 0xfe,
  PHASE_RESET = 0xff,      // an error: reset once the host has read it
  PHASE_DO_RESET = 0x1ff,  // reset now
};

constexpr ulong kLayoutAddress = 0x89800000;  // where the host puts a layout
constexpr int kMostDevices = 5;
constexpr u32 kNoAddress = 0xffffffff;

struct vexaprog_dev_t {
  vexaprog_target target;
  u8 dev_id;
  u32 erase_size;
  struct mmc *mmc;
  mtd_info *mtd;
  u64 first, end;    // the bytes that partitions may use
  bool full_update;  // every partition in the layout is programmed
};

struct vexaprog_data {
  int dev_nb;
  vexaprog_dev_t dev[kMostDevices];
  FlashLayout layout;
  uint phase;
  u32 offset;  // where in the partition the host's next transfer starts
  char error[255];
  vexaprog_part_t *cur_part;

  // Images of the virtual devices.
  HeapPtr<u8> otp_part;
  u8 pmic_part[8];

  // Addresses of images that were received into memory, to be started at the end; 0 for none.
  ulong qimage, dtb, initrd, script;
  size_t initrd_size;

  udevice *tee;
  u32 tee_session;

  // State of the serial link.
  u32 cursor, packet_number;
  int dfu_seq;
  u8 read_phase;  // phase of the partition that was read last; that read ended at `read_offset`
  u32 read_offset;
};

// The running service, or null.
extern vexaprog_data *vexaprog_session;

// Logs an error and keeps its message for the host. The phase becomes PHASE_RESET, in which further errors are ignored.
void vexaprog_error_unchecked(const char *format, ...);
template <class... Arguments>
[[gnu::always_inline]] inline void vexaprog_error(Format<Arguments...> format, Arguments... arguments) {
  vexaprog_error_unchecked(format.text, arguments...);
}
const char *vexaprog_get_error();

// --- Phases ---

void vexaprog_init(vexaprog_data *data, ulong addr, ulong size);
// Prepares the media if there is a layout, and builds the list of alternates.
[[nodiscard]] int vexaprog_dfu_init(vexaprog_data *data);
void vexaprog_next_phase(vexaprog_data *data);
// Processes the data received in the current phase, which ends at `offset`.
void vexaprog_end_phase(vexaprog_data *data, u64 offset);
// To be called when the host has read the phase. If that was PHASE_RESET, the board is reset when the service ends.
void vexaprog_do_reset(vexaprog_data *data);
vexaprog_part_t *vexaprog_find_part(vexaprog_data *data, uint id);
// The alternate of the current phase; null when there is none.
dfu_entity *vexaprog_current_entity(const vexaprog_data *data);

// Calls the program at an address chosen by the host. Returns false if there is no memory at that address.
[[nodiscard]] bool vexaprog_start_application(ulong address);

// --- Preparing the media ---

[[nodiscard]] int vexaprog_open_devices(vexaprog_data *data);      // finds them and checks the layout against them
[[nodiscard]] int vexaprog_write_partitions(vexaprog_data *data);  // erases, and writes partition tables
[[nodiscard]] int vexaprog_add_alternates(vexaprog_data *data);
[[nodiscard]] int vexaprog_copy_fsbl(const vexaprog_part_t &part);
// Makes the board boot from this hardware partition of the card from now on.
void vexaprog_select_boot_area(const vexaprog_part_t &part);

// --- One-time-programmable words and the power chip ---

bool vexaprog_otp_is_offered(vexaprog_data *data);
void vexaprog_otp_close(vexaprog_data *data);
u32 vexaprog_otp_size(const vexaprog_data *data);
// Writing stores an image in memory, and starting programs it. Reading and writing return the number of bytes
// transferred, starting returns 0. All return a negative error if they fail. The power chip (PMIC) can't be read or
// programmed, so vexaprog_pmic_read() and vexaprog_pmic_start() always fail.
[[nodiscard]] int vexaprog_otp_write(vexaprog_data *data, u64 offset, ByteView image);
[[nodiscard]] int vexaprog_otp_read(vexaprog_data *data, u64 offset, ByteSpan buffer);
[[nodiscard]] int vexaprog_otp_start(vexaprog_data *data);
[[nodiscard]] int vexaprog_pmic_write(vexaprog_data *data, u64 offset, ByteView image);
[[nodiscard]] int vexaprog_pmic_read();
[[nodiscard]] int vexaprog_pmic_start();

// --- The links to the host. The loops return whether the board must be reset. ---

[[nodiscard]] int vexaprog_serial_init(vexaprog_data *data, int link_dev);
[[nodiscard]] bool vexaprog_serial_loop(vexaprog_data *data);
[[nodiscard]] bool vexaprog_usb_loop(vexaprog_data *data, int dev);
extern const dfu_medium_ops vexaprog_virtual_medium;

// --- The whole service, for the command ---

enum class VexaprogLink { kSerial, kUsb };
// `addr` and `size` describe a layout in memory. If `size` is 0, it is read from the layout's header; if there is no
// header, the host must send the layout.
[[nodiscard]] int run_vexaprog(VexaprogLink link, int dev, ulong addr, ulong size);

}  // namespace tarn
