// Partitions of flash memories. They forward every operation to the memory that contains them.
#include "drivers/mtd/mtd_partitions.h"

#include <algorithm>
#include <cstring>

#include "common/heap/owner.h"
#include "common/panic/bug.h"
#include "common/text/format.h"
#include "devicetree/ofnode.h"
#include "drivers/core/device.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Forwards an operation that has an address as its second parameter, and adds the partition's offset to it.
template <auto Slot>
struct Shifted;
template <class Result, class Address, class... Rest, Result (*mtd_info::*Slot)(mtd_info *, Address, Rest...)>
struct Shifted<Slot> {
  static Result call(mtd_info *part, Address address, Rest... rest) {
    return (part->parent->*Slot)(part->parent, Address(address + part->offset), rest...);
  }
};

// Forwards an operation that concerns the whole memory, with unchanged arguments.
template <auto Slot>
struct Unchanged;
template <class Result, class... Arguments, Result (*mtd_info::*Slot)(mtd_info *, Arguments...)>
struct Unchanged<Slot> {
  static Result call(mtd_info *part, Arguments... arguments) {
    return (part->parent->*Slot)(part->parent, arguments...);
  }
};

int part_read(mtd_info *part, loff_t from, size_t len, size_t *retlen, u8 *buf) {
  mtd_info *master = part->parent;
  mtd_ecc_stats before = master->ecc_stats;
  int result = master->_read(master, from + part->offset, len, retlen, buf);
  if (result == -EBADMSG) part->ecc_stats.failed += master->ecc_stats.failed - before.failed;
  else part->ecc_stats.corrected += master->ecc_stats.corrected - before.corrected;
  return result;
}

bool leaves_partition(const mtd_info *part, loff_t address, const mtd_oob_ops *ops) {
  return address < 0 || u64(address) >= part->size || (ops->datbuf && ops->len > part->size - u64(address));
}

int part_read_oob(mtd_info *part, loff_t from, mtd_oob_ops *ops) {
  if (leaves_partition(part, from, ops)) return -EINVAL;
  if (ops->oobbuf) {
    u64 each = ops->mode == MTD_OPS_AUTO_OOB ? part->oobavail : part->oobsize;
    u64 pages = mtd_div_by_ws(part->size, part) - mtd_div_by_ws(from, part);
    if (ops->ooboffs + ops->ooblen > pages * each) return -EINVAL;
  }
  int result = part->parent->_read_oob(part->parent, from + part->offset, ops);
  if (result == -EUCLEAN) part->ecc_stats.corrected++;
  if (result == -EBADMSG) part->ecc_stats.failed++;
  return result;
}

int part_write_oob(mtd_info *part, loff_t to, mtd_oob_ops *ops) {
  if (leaves_partition(part, to, ops)) return -EINVAL;
  return part->parent->_write_oob(part->parent, to + part->offset, ops);
}

int part_erase(mtd_info *part, erase_info *instr) {
  instr->addr += part->offset;
  int result = part->parent->_erase(part->parent, instr);
  if (result && instr->fail_addr != MTD_FAIL_ADDR_UNKNOWN) instr->fail_addr -= part->offset;
  instr->addr -= part->offset;
  return result;
}

int part_block_markbad(mtd_info *part, loff_t ofs) {
  int result = part->parent->_block_markbad(part->parent, ofs + part->offset);
  if (!result) part->ecc_stats.badblocks++;
  return result;
}

// Gives the partition a forwarder for each operation that the master has.
void install_forwarders(mtd_info *part) {
  auto install = [part](auto slot, auto forwarder) {
    if (part->parent->*slot) part->*slot = forwarder;
  };
  auto shifted = [&]<auto Slot>() { install(Slot, Shifted<Slot>::call); };
  auto unchanged = [&]<auto Slot>() { install(Slot, Unchanged<Slot>::call); };
  part->_erase = part_erase;
  install(&mtd_info::_read, part_read);
  install(&mtd_info::_read_oob, part_read_oob);
  install(&mtd_info::_write_oob, part_write_oob);
  install(&mtd_info::_block_markbad, part_block_markbad);
  // Here, the offset comes after the length.
  install(
      &mtd_info::_get_unmapped_area, +[](mtd_info *part, ulong len, ulong offset, ulong flags) {
        return part->parent->_get_unmapped_area(part->parent, len, offset + part->offset, flags);
      });
  shifted.template operator()<&mtd_info::_write>();
  shifted.template operator()<&mtd_info::_panic_write>();
  shifted.template operator()<&mtd_info::_lock>();
  shifted.template operator()<&mtd_info::_unlock>();
  shifted.template operator()<&mtd_info::_is_locked>();
  shifted.template operator()<&mtd_info::_block_isreserved>();
  shifted.template operator()<&mtd_info::_block_isbad>();
  unchanged.template operator()<&mtd_info::_sync>();
  unchanged.template operator()<&mtd_info::_get_user_prot_info>();
  unchanged.template operator()<&mtd_info::_get_fact_prot_info>();
  unchanged.template operator()<&mtd_info::_read_user_prot_reg>();
  unchanged.template operator()<&mtd_info::_read_fact_prot_reg>();
  unchanged.template operator()<&mtd_info::_write_user_prot_reg>();
  unchanged.template operator()<&mtd_info::_lock_user_prot_reg>();
}

void place(mtd_info *part, const mtd_partition &wanted, u64 running) {
  const mtd_info *master = part->parent;
  part->size = wanted.size;
  part->offset = wanted.offset;
  if (wanted.offset >= MTDPART_OFS_RETAIN) part->offset = running;
  if (wanted.offset == MTDPART_OFS_NXTBLK && master->erasesize)
    part->offset += (master->erasesize - running % master->erasesize) % master->erasesize;
  if (wanted.offset == MTDPART_OFS_RETAIN && running < master->size)
    part->size = master->size - running >= wanted.size ? master->size - running - wanted.size : 0;
  if (part->offset >= master->size) {
    part->size = part->offset = 0;
    printf("mtd: partition \"%s\" is out of reach -- disabled\n", part->name);
    return;
  }
  u64 room = master->size - part->offset;
  if (wanted.size == MTDPART_SIZE_FULL && wanted.offset != MTDPART_OFS_RETAIN) part->size = room;
  if (part->size > room) {
    part->size = room;
    printf("mtd: partition \"%s\" extends beyond the end of device \"%s\" -- size truncated to %#llx\n", part->name,
           master->name, room);
  }
}

// The largest erase block among the regions that the partition overlaps.
u32 largest_erase_block(const mtd_info *part) {
  const mtd_info *master = part->parent;
  if (master->numeraseregions <= 1) return master->erasesize;
  const mtd_erase_region_info *region = master->eraseregions, *end = region + master->numeraseregions;
  while (region + 1 < end && region[1].offset <= part->offset) region++;
  u32 largest = 0;
  for (; region < end && region->offset < part->offset + part->size; region++)
    largest = std::max(largest, region->erasesize);
  warn_on(!largest);
  return largest;
}

// Makes the partition read-only if it shares a block with a neighbour: erasing the block would also erase the
// neighbour's data.
void protect_shared_blocks(mtd_info *part) {
  auto aligned = [part](u64 value) { return part->erasesize ? value % part->erasesize == 0 : !value; };
  if (part->flags & MTDF_WRITABLE && !aligned(part->offset)) {
    part->flags &= ~MTDF_WRITABLE;
    printf("mtd: partition \"%s\" doesn't start on an erase block boundary -- force read-only\n", part->name);
  }
  if (part->flags & MTDF_WRITABLE && !aligned(part->size)) {
    part->flags &= ~MTDF_WRITABLE;
    printf("mtd: partition \"%s\" doesn't end on an erase block -- force read-only\n", part->name);
  }
}

void count_bad_blocks(mtd_info *part) {
  if (!part->parent->_block_isbad || !part->erasesize) return;
  for (u64 offset = 0; offset < part->size; offset += part->erasesize)
    if (mtd_block_isbad(part->parent, loff_t(part->offset + offset)) > 0) part->ecc_stats.badblocks++;
}

mtd_info *allocate_partition(mtd_info *master, const mtd_partition &wanted, u64 running) {
  HeapPtr<mtd_info> part = HeapPtr<mtd_info>::zeroed();
  HeapPtr<char> name{wanted.name ? strdup(wanted.name) : nullptr};
  if (!part || !name) {
    printf("memory allocation error while creating partitions for \"%s\"\n", master->name);
    return nullptr;
  }
  part->type = master->type;
  part->flags = master->flags & ~wanted.mask_flags;
  part->writesize = master->writesize;
  part->writebufsize = master->writebufsize;
  part->oobsize = master->oobsize;
  part->oobavail = master->oobavail;
  part->subpage_sft = master->subpage_sft;
  part->owner = master->owner;
  part->name = name.release();
  part->parent = master;
  part->flash_node = ofnode_null();
  install_forwarders(part.get());
  place(part.get(), wanted, running);
  part->erasesize = master->erasesize;  // also for disabled partitions, since callers divide by it
  if (part->size) {
    part->erasesize = largest_erase_block(part.get());
    protect_shared_blocks(part.get());
    part->ecclayout = master->ecclayout;
    part->ooblayout = master->ooblayout;
    part->ecc_step_size = master->ecc_step_size;
    part->ecc_strength = master->ecc_strength;
    part->bitflip_threshold = master->bitflip_threshold;
    count_bad_blocks(part.get());
  }
  return part.release();
}

void free_partition(mtd_info *part) {
  tarn::free(part->name);
  tarn::free(part);
}

// `running` is the end of the previous partition, and is set to the end of the new one.
int add_partition(mtd_info *master, const mtd_partition &wanted, u64 *running) {
  mtd_info *part = allocate_partition(master, wanted, *running);
  if (!part) return -ENOMEM;
  if (add_mtd_device(part)) {
    free_partition(part);
    return -ENOSPC;
  }
  list_add_tail(&part->node, &master->partitions);
  *running = part->offset + part->size;
  return 0;
}

}  // namespace

int add_mtd_partitions(mtd_info *master, const mtd_partition *parts, int n) {
  u64 running = 0;
  for (int i = 0; i < n; i++) {
    if (int error = add_partition(master, parts[i], &running)) return error;
  }
  return 0;
}

static ofnode partition_list(ofnode flash) {
  return ofnode_valid(flash) ? ofnode_find_subnode(flash, "partitions") : ofnode_null();
}

int add_mtd_partitions_of(mtd_info *master) {
  ofnode list = partition_list(master->dev ? dev_ofnode(master->dev) : ofnode_null());
  // The device of a raw NAND chip is its controller; the chip has a node of its own.
  if (!ofnode_valid(list)) list = partition_list(master->flash_node);
  if (!ofnode_valid(list) || !ofnode_is_enabled(list) || !ofnode_device_is_compatible(list, "fixed-partitions"))
    return 0;
  for (ofnode node : ofnode_subnodes(list)) {
    if (!ofnode_is_enabled(node)) continue;
    fdt_size_t size;
    fdt_addr_t offset = ofnode_get_addr_size_index_notrans(node, 0, &size);
    if (offset == FDT_ADDR_T_NONE || size == FDT_SIZE_T_NONE || !size) continue;
    const char *name = ofnode_read_string(node, "label");
    if (!name) name = ofnode_read_string(node, "name");
    if (!name) name = ofnode_get_name(node);
    u32 mask = ofnode_read_bool(node, "read-only") ? MTDF_WRITABLE : 0;
    if (ofnode_read_bool(node, "lock")) mask |= MTDF_POWERUP_LOCK;
    u64 unused = 0;
    mtd_partition part = {const_cast<char *>(name), size, offset, mask, master->ecclayout};
    if (int error = add_partition(master, part, &unused)) return error;
  }
  return 0;
}

int del_mtd_partitions(mtd_info *master) {
  int result = 0;
  if (list_empty(&master->partitions)) return 0;
  for (mtd_info &part : list_range<&mtd_info::node>(&master->partitions)) {
    if (int error = del_mtd_partitions(&part)) {
      result = error;
      continue;
    }
    if (int error = del_mtd_device(&part)) {
      printf("Error when deleting partition \"%s\" (%d)\n", part.name, error);
      result = error;
      continue;
    }
    list_del(&part.node);
    free_partition(&part);
  }
  return result;
}

bool mtd_partitions_used(const mtd_info *master) {
  if (list_empty(&master->partitions)) return false;
  for (const mtd_info &part : list_range<&mtd_info::node>(&master->partitions))
    if (part.usecount) return true;
  return false;
}

bool mtd_is_used(const mtd_info *master) { return master->usecount || mtd_partitions_used(master); }

const mtd_info *mtd_partition_by_number(const mtd_info *master, ulong number) {
  for (const mtd_info &part : list_range<&mtd_info::node>(&master->partitions))
    if (!--number) return &part;
  return nullptr;
}

u64 mtd_get_device_size(const mtd_info *mtd) { return mtd->parent ? mtd->parent->size : mtd->size; }

}  // namespace tarn
