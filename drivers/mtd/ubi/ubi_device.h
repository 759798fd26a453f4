// Internal to UBI: the records of an attached device and its volumes, and the interfaces of its layers. From the lowest
// to the highest, these are physical I/O, attaching, volume table, wear levelling, the mapping of LEBs to PEBs (EBA),
// and volumes.
//
// There are no threads: erasures and moves run inside the call that caused them. During any ubi_wl_get_peb(),
// ubi_wl_put_peb() or ubi_wl_scrub_peb(), every LEB may move to another PEB, so PEB numbers must be read from `eba_tbl`
// again afterwards.
#pragma once

#include "common/console/log.h"
#include "common/dma/dma.h"
#include "common/heap/owner.h"
#include "drivers/core/device.h"
#include "drivers/mtd/mtd.h"
#include "drivers/mtd/ubi/ubi.h"
#include "drivers/mtd/ubi/ubi_format.h"
#include "lib/containers/rbtree.h"

namespace tarn {

struct ubi_volume {
  ubi_device *ubi;
  int vol_id;
  int ref_count, readers, writers, exclusive, metaonly;
  int reserved_pebs;  // the size in LEBs
  int vol_type;
  int usable_leb_size;
  int used_ebs;
  u32 last_eb_bytes;
  s64 used_bytes;
  int alignment, data_pad;
  int name_len;
  char name[UBI_VOL_NAME_MAX + 1];
  int upd_ebs;
  s64 upd_bytes, upd_received;
  u8 *upd_buf;   // only while an update runs
  int *eba_tbl;  // the PEB of each LEB, -1: none
  bool skip_check, checked, corrupted;
  bool upd_marker;  // the content is damaged until the next complete update
  bool updating;
};

// The state of a PEB, and the tree or list that it is in. Untracked PEBs are bad or corrupted, belong to unknown
// internal volumes, or were part of a failed move.
enum class WlPlace : u8 { untracked, free, used, scrub, erroneous, protection, erase_queue, moving };

struct ubi_wl_entry {
  union {
    rb_node rb;
    list_head link;
  };
  int ec, pnum;
  int vol_id, lnum;  // for a PEB in the erase queue: the LEB that it held last
  WlPlace place;
  bool torture;
};

constexpr int UBI_WL_THRESHOLD = 4096;
constexpr int UBI_PROT_QUEUE_LEN = 10;

struct ubi_device {
  int ubi_num;
  char ubi_name[9];
  int vol_count;  // including the layout volume
  ubi_volume *volumes[UBI_MAX_VOLUMES + 1];
  int ref_count;
  u32 image_seq;

  // The numbers of PEBs that are reserved, for volumes and other purposes, and of those still available.
  int rsvd_pebs, avail_pebs;
  int beb_rsvd_pebs, beb_rsvd_level, bad_peb_limit;
  int bad_peb_count, good_peb_count, corr_peb_count;

  int autoresize_vol_id;
  int vtbl_slots, vtbl_size;
  ubi_vtbl_record *vtbl;

  int max_ec, mean_ec;
  u64 global_sqnum;

  // Wear levelling. The trees are sorted by erase counter.
  ubi_wl_entry *wl_entries;  // one for each PEB
  rb_root used, erroneous, free, scrub;
  list_head pq[UBI_PROT_QUEUE_LEN];
  int pq_head;
  list_head erase_queue, erase_later;
  bool move_wanted, move_failed;
  int erroneous_peb_count, max_erroneous;
  bool thread_enabled;  // queued work may run

  s64 flash_size;
  int peb_count, peb_size;
  int min_io_size, hdrs_min_io_size, max_write_size;
  int leb_size, leb_start;
  int ec_hdr_alsize, vid_hdr_alsize, vid_hdr_offset, vid_hdr_aloffset, vid_hdr_shift;
  bool bad_allowed, nor_flash;
  bool ro_mode;
  mtd_info *mtd;
  u8 *peb_buf;  // a buffer for operations on a whole PEB
};

// Logs an error. `operation` is the name of what has failed, which may not be a function in this code.
#define ubi_err(ubi, operation, format, ...) \
  log_err(::tarn::LOGC_NONE, "ubi%d error: %s: " format, (ubi)->ubi_num, operation __VA_OPT__(, ) __VA_ARGS__)

// While an object of this class exists, changes of the flash come from UBI itself, which then stays attached.
class UbiOwnChange {
 public:
  UbiOwnChange() { is_going_on = true; }
  UbiOwnChange(const UbiOwnChange &) = delete;
  ~UbiOwnChange() { is_going_on = false; }

  static constinit inline bool is_going_on = false;
};

// A buffer for a header and the rest of its I/O unit, initially zero. Converts to false if there was no memory for it.
template <class Header>
class UbiHeader {
 public:
  UbiHeader(int size, int shift) : buffer_{dma_buffer(size)}, shift_{shift} {
    if (buffer_) __builtin_memset(buffer_.get(), 0, size);
  }
  explicit operator bool() const { return bool(buffer_); }
  Header *get() const { return reinterpret_cast<Header *>(buffer_.get() + shift_); }
  Header *operator->() const { return get(); }

 private:
  HeapPtr<u8> buffer_;
  int shift_;
};
struct UbiEcHeader : UbiHeader<ubi_ec_hdr> {
  explicit UbiEcHeader(const ubi_device *ubi) : UbiHeader{ubi->ec_hdr_alsize, 0} {}
};
struct UbiVidHeader : UbiHeader<ubi_vid_hdr> {
  explicit UbiVidHeader(const ubi_device *ubi) : UbiHeader{ubi->vid_hdr_alsize, ubi->vid_hdr_shift} {}
};

// Physical I/O. Results are 0, one of these, or a negative error number.
enum ubi_io_result : int {
  UBI_IO_FF = 1,       // only 0xff: nothing was written
  UBI_IO_FF_BITFLIPS,  // the same, with corrected bit-flips
  UBI_IO_BAD_HDR,      // the header is damaged
  UBI_IO_BAD_HDR_EBADMSG,
  UBI_IO_BITFLIPS,  // valid, but with corrected bit-flips
};

[[nodiscard]] int ubi_io_read(const ubi_device *ubi, void *buf, int pnum, int offset, int len);
[[nodiscard]] int ubi_io_write(ubi_device *ubi, const void *buf, int pnum, int offset, int len);
[[nodiscard]] inline int ubi_io_read_data(const ubi_device *ubi, void *buf, int pnum, int offset, int len) {
  return ubi_io_read(ubi, buf, pnum, ubi->leb_start + offset, len);
}
[[nodiscard]] inline int ubi_io_write_data(ubi_device *ubi, const void *buf, int pnum, int offset, int len) {
  return ubi_io_write(ubi, buf, pnum, ubi->leb_start + offset, len);
}
// Returns how many times this call has erased the PEB, or a negative error number; -EIO if the PEB has gone bad.
[[nodiscard]] int ubi_io_sync_erase(ubi_device *ubi, int pnum, bool torture);
int ubi_io_is_bad(const ubi_device *ubi, int pnum);
[[nodiscard]] int ubi_io_mark_bad(ubi_device *ubi, int pnum);
[[nodiscard]] int ubi_io_read_ec_hdr(const ubi_device *ubi, int pnum, ubi_ec_hdr *ec_hdr, bool verbose);
[[nodiscard]] int ubi_io_read_vid_hdr(const ubi_device *ubi, int pnum, ubi_vid_hdr *vid_hdr, bool verbose);
// These fill in magic, version and checksum, and the fields that depend on the device.
[[nodiscard]] int ubi_io_write_ec_hdr(ubi_device *ubi, int pnum, ubi_ec_hdr *ec_hdr);
[[nodiscard]] int ubi_io_write_vid_hdr(ubi_device *ubi, int pnum, ubi_vid_hdr *vid_hdr);

bool ubi_check_pattern(const void *buf, u8 patt, int size);
// Returns the length of the data without trailing 0xff bytes, rounded up to whole I/O units.
int ubi_calc_data_len(const ubi_device *ubi, const void *buf, int length);

struct ubi_ainf_peb;
struct ubi_ainf_volume;
void ubi_dump_flash(const ubi_device *ubi, int pnum, int offset, int len);
void ubi_dump_ec_hdr(const ubi_ec_hdr *ec_hdr);
void ubi_dump_vid_hdr(const ubi_vid_hdr *vid_hdr);
void ubi_dump_vol_info(const ubi_volume *vol);
void ubi_dump_vtbl_record(const ubi_vtbl_record *r, int idx);
void ubi_dump_av(const ubi_ainf_volume *av);
void ubi_dump_aeb(const ubi_ainf_peb *aeb, int type);
void ubi_dump_bytes(const void *data, int length);

// Attaching.
struct ubi_attach_info;
[[nodiscard]] int ubi_attach(ubi_device *ubi);

// The volume table. Changes are atomic, even if they are interrupted.
[[nodiscard]] int ubi_read_volume_table(ubi_device *ubi, ubi_attach_info *ai);
// Writes a record, after storing its checksum in `*vtbl_rec`. Null removes the volume.
[[nodiscard]] int ubi_change_vtbl_record(ubi_device *ubi, int idx, ubi_vtbl_record *vtbl_rec);

// Wear levelling.
[[nodiscard]] int ubi_wl_init(ubi_device *ubi, ubi_attach_info *ai);
[[nodiscard]] int ubi_wl_get_peb(ubi_device *ubi);  // returns the number of an erased PEB
[[nodiscard]] int ubi_wl_put_peb(ubi_device *ubi, int vol_id, int lnum, int pnum, bool torture);
[[nodiscard]] int ubi_wl_scrub_peb(ubi_device *ubi, int pnum);
[[nodiscard]] int ubi_wl_flush(ubi_device *ubi, int vol_id, int lnum);  // -1: any
void ubi_do_worker(ubi_device *ubi);

// LEBs.
enum ubi_move_result : int {
  MOVE_CANCEL_RACE = 1,
  MOVE_SOURCE_RD_ERR,
  MOVE_TARGET_RD_ERR,
  MOVE_TARGET_WR_ERR,
  MOVE_TARGET_BITFLIPS,
  MOVE_RETRY,
};

[[nodiscard]] int ubi_eba_init(ubi_device *ubi, ubi_attach_info *ai);
[[nodiscard]] int ubi_eba_read_leb(ubi_device *ubi, ubi_volume *vol, int lnum, void *buf, int offset, int len,
                                   bool check);
[[nodiscard]] int ubi_eba_write_leb(ubi_device *ubi, ubi_volume *vol, int lnum, const void *buf, int offset, int len);
// For static volumes. Writes whole I/O units, so `buf` must be padded to the next multiple of their size.
[[nodiscard]] int ubi_eba_write_leb_st(ubi_device *ubi, ubi_volume *vol, int lnum, const void *buf, int len,
                                       int used_ebs);
[[nodiscard]] int ubi_eba_atomic_leb_change(ubi_device *ubi, ubi_volume *vol, int lnum, const void *buf, int len);
[[nodiscard]] int ubi_eba_unmap_leb(ubi_device *ubi, ubi_volume *vol, int lnum);
[[nodiscard]] int ubi_eba_copy_leb(ubi_device *ubi, int from, int to, ubi_vid_hdr *vid_hdr);

// Volumes.
int *ubi_new_eba_table(int lebs);                         // all LEBs are unmapped
void ubi_set_used_bytes(ubi_volume *vol, s64 bytes = 0);  // dynamic volumes always use their whole size
void ubi_free_volume(ubi_volume *vol);                    // may be null
[[nodiscard]] int ubi_resize_volume(ubi_volume_desc *desc, int reserved_pebs);
[[nodiscard]] int ubi_start_update(ubi_device *ubi, ubi_volume *vol, s64 bytes);
// Returns 0 if more data is expected, or a negative error number. The last piece completes the update; for this one,
// returns the number of bytes that were taken.
[[nodiscard]] s64 ubi_more_update_data(ubi_device *ubi, ubi_volume *vol, const void *buf, s64 count);
[[nodiscard]] int ubi_check_volume(ubi_device *ubi, int vol_id);  // 1: corrupted
// The reserve for PEBs that go bad. These calculate its intended size, and fill it up from the available PEBs.
void ubi_calculate_reserved(ubi_device *ubi);
int ubi_update_reserved(ubi_device *ubi);  // returns how many PEBs were added
// The size of a volume that is to fill the rest of the flash. Linux can't attach a flash that is full to the last PEB
// if it has "fastmap" support.
int ubi_largest_volume(const ubi_device *ubi);

// Devices.
struct mtd_dev_param {
  int ubi_num;  // -1: the first free one
  int vid_hdr_offs, max_beb_per1024;
};
// `fields` is "OFFSET[,BAD PEBS PER 1024[,DEVICE NUMBER]]", or null.
[[nodiscard]] int ubi_mtd_param_parse(const char *mtd_name, const char *fields, mtd_dev_param *param);
[[nodiscard]] int ubi_attach_mtd_dev(mtd_info *mtd, int ubi_num, int vid_hdr_offset, int max_beb_per1024);
[[nodiscard]] int ubi_detach_mtd_dev(int ubi_num, bool anyway);
ubi_device *ubi_get_device(int ubi_num);
void ubi_put_device(ubi_device *ubi);

}  // namespace tarn
