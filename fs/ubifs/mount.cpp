// Finds a volume by its name and mounts it.
#include "mount.h"

#include <algorithm>
#include <bit>
#include <new>
#include <optional>

#include "common/dma/dma.h"
#include "common/text/format.h"
#include "files.h"
#include "fs/ubifs/index/lprops.h"
#include "fs/ubifs/index/tnc.h"
#include "fs/ubifs/recovery/journal.h"
#include "lib/error_codes.h"
#include "lib/text/text.h"
#include "node_io.h"

namespace tarn {
namespace {

ubifs_info *mounted_fs;

// Reads the number of a device or a volume, and moves `text` past it. Returns nothing if "0x" is not followed by a
// digit.
std::optional<int> take_number(const char *&text) {
  char *end;
  ulong number = simple_strtoul(text, &end, 0);
  text = end;
  if (!is_hex_digit(end[-1])) return std::nullopt;
  return int(std::min(number, 0x7ffffffful));
}

// "ubi:NAME", "ubi0:NAME", "ubi3" (a volume of device 0) or "ubi0_3". An exclamation mark may replace the colon.
ubi_volume_desc *open_ubi(const char *name) {
  auto invalid = error_pointer<ubi_volume_desc>(-EINVAL);
  auto is_separator = [](char c) { return c == ':' || c == '!'; };
  if (!name || strncmp(name, "ubi", 3)) return invalid;
  name += 3;
  int dev = 0;
  if (is_digit(*name)) {
    std::optional<int> number = take_number(name);
    if (!number) return invalid;
    dev = *number;
    if (!*name) return ubi_open_volume(0, dev, UBI_READONLY);
    if (*name == '_' && is_digit(name[1])) {
      number = take_number(++name);
      return number && !*name ? ubi_open_volume(dev, *number, UBI_READONLY) : invalid;
    }
  }
  return is_separator(name[0]) && name[1] ? ubi_open_volume_nm(dev, name + 1, UBI_READONLY) : invalid;
}

int init_constants_early(ubifs_info *c) {
  c->leb_size = c->vi.usable_leb_size;
  c->leb_cnt = c->vi.size;
  c->min_io_size = c->di.min_io_size;
  c->max_write_size = c->di.max_write_size;
  if (c->leb_size < UBIFS_MIN_LEB_SZ) {
    ubifs_err(c, "init_constants_early", "too small LEBs (%d bytes), min. is %d bytes", c->leb_size, UBIFS_MIN_LEB_SZ);
    return -EINVAL;
  }
  if (c->leb_cnt < UBIFS_MIN_LEB_CNT) {
    ubifs_err(c, "init_constants_early", "too few LEBs (%d), min. is %d", c->leb_cnt, UBIFS_MIN_LEB_CNT);
    return -EINVAL;
  }
  if (!std::has_single_bit(u32(c->min_io_size))) {
    ubifs_err(c, "init_constants_early", "bad min. I/O size %d", c->min_io_size);
    return -EINVAL;
  }
  if (c->max_write_size < c->min_io_size || !std::has_single_bit(u32(c->max_write_size))) {
    ubifs_err(c, "init_constants_early", "bad write buffer size %d for %d min. I/O unit", c->max_write_size,
              c->min_io_size);
    return -EINVAL;
  }
  if (c->min_io_size == 1) {
    // The system that wrote to the flash may have a larger write buffer than this driver. A power cut then leaves a
    // longer incomplete write.
    constexpr int kLargestWrite = 4096;
    c->max_write_size = std::max(c->max_write_size, kLargestWrite);
  }
  c->min_io_size = std::max(c->min_io_size, 8);  // the alignment of nodes

  auto exactly = [](int len) { return ubifs_node_range{len, len}; };
  c->ranges[UBIFS_INO_NODE] = {sizeof(ubifs_ino_node), UBIFS_MAX_INO_NODE_SZ};
  c->ranges[UBIFS_DATA_NODE] = {sizeof(ubifs_data_node), UBIFS_MAX_DATA_NODE_SZ};
  c->ranges[UBIFS_DENT_NODE] = {sizeof(ubifs_dent_node), UBIFS_MAX_DENT_NODE_SZ};
  c->ranges[UBIFS_XENT_NODE] = c->ranges[UBIFS_DENT_NODE];
  c->ranges[UBIFS_TRUN_NODE] = exactly(sizeof(ubifs_trun_node));
  c->ranges[UBIFS_PAD_NODE] = exactly(sizeof(ubifs_pad_node));
  c->ranges[UBIFS_SB_NODE] = exactly(sizeof(ubifs_sb_node));
  c->ranges[UBIFS_MST_NODE] = exactly(sizeof(ubifs_mst_node));
  c->ranges[UBIFS_REF_NODE] = exactly(sizeof(ubifs_ref_node));
  c->ranges[UBIFS_IDX_NODE] = {sizeof(ubifs_idx_node) + sizeof(ubifs_branch), c->leb_size};
  c->ranges[UBIFS_CS_NODE] = exactly(sizeof(ubifs_cs_node));
  c->ranges[UBIFS_ORPH_NODE] = {sizeof(ubifs_orph_node) + sizeof(le64), c->leb_size};
  return 0;
}

int check_volume_is_not_empty(const ubifs_info *c) {
  for (int lnum = 0; lnum < c->leb_cnt; ++lnum) {
    int mapped = ubi_is_mapped(c->ubi, lnum);
    if (mapped > 0) return 0;
    if (mapped < 0) {
      ubifs_err(c, "ubifs_is_mapped", "ubi_is_mapped failed for LEB %d, error %d", lnum, mapped);
      return mapped;
    }
  }
  bool ro_media = c->vi.corrupted || c->di.ro_mode || c->vi.vol_type == UBI_STATIC_VOLUME;
  ubifs_err(c, "mount_ubifs", "can't format empty UBI volume: read-only %s", ro_media ? "UBI volume" : "mount");
  return -EROFS;
}

// Applies what was written after the last commit, and recovers from an interrupted write.
int bring_up_to_date(ubifs_info *c) {
  if (int err = ubifs_replay_journal(c)) return err;
  c->bi.min_idx_lebs = ubifs_calc_min_idx_lebs(c);
  if (int err = ubifs_mount_orphans(c)) return err;
  if (c->need_recovery) return ubifs_recover_size(c);
  return ubifs_change_one_lp(c, c->gc_lnum, c->leb_size, 0, LPROPS_TAKEN, 0);
}

int mount_ubifs(ubifs_info *c) {
  if (int err = init_constants_early(c)) return err;
  if (int err = check_volume_is_not_empty(c)) return err;
  c->sbuf = dma_buffer(size_t(c->leb_size));
  if (!c->sbuf) return -ENOMEM;

  c->mounting = true;
  if (int err = ubifs_read_superblock(c)) return err;
  if (int err = ubifs_calc_lpt_geom(c)) return err;
  if (int err = ubifs_read_master(c)) return err;
  c->bi.reserved = ubifs_reported_space(c, c->rp_size);
  if (int err = ubifs_lpt_init(c)) return err;
  if (int err = bring_up_to_date(c)) return err;
  c->mounting = false;
  ubifs_inode root;
  return ubifs_iget(c, UBIFS_ROOT_INO, &root);
}

void release(ubifs_info *c) {
  ubifs_tnc_close(c);
  ubifs_destroy_size_tree(c);
  ubifs_free_buds(c);
  ubifs_lpt_free(c);
  ubi_close_volume(c->ubi);
  c->~ubifs_info();
  free(c);
}

}  // namespace

ubifs_info *ubifs_mounted() { return mounted_fs; }

int ubifs_mount(const char *name) {
  ubi_volume_desc *ubi = open_ubi(name);
  if (is_error(ubi)) {
    log_err(LOGC_FS, "UBIFS error (pid: %d): cannot open \"%s\", error %d\n", 1, name, pointer_error(ubi));
    return pointer_error(ubi);
  }
  void *memory = malloc(sizeof(ubifs_info));
  if (!memory) {
    ubi_close_volume(ubi);
    return -ENOMEM;
  }
  auto *c = new (memory) ubifs_info{};
  c->ubi = ubi;
  ubi_get_volume_info(ubi, &c->vi);
  for (ubifs_jhead &jhead : c->jheads) INIT_LIST_HEAD(&jhead.buds_list);
  for (list_head *list : {&c->uncat_list, &c->empty_list, &c->freeable_list, &c->frdi_idx_list}) INIT_LIST_HEAD(list);
  int err = ubi_get_device_info(c->vi.ubi_num, &c->di);
  if (!err) err = mount_ubifs(c);
  if (err) release(c);
  else mounted_fs = c;
  return err;
}

void ubifs_umount() {
  if (mounted_fs) release(std::exchange(mounted_fs, nullptr));
}

}  // namespace tarn
