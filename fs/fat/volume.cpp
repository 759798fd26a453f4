// Recognises a FAT volume and works out its layout.
#include "fs/fat/volume.h"

#include <algorithm>

#include "common/console/log.h"
#include "common/text/format.h"
#include "fs/fat/fat.h"
#include "fs/fs_types.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr uint kLargestCluster = 65536, kLargestSector = 4096;

// The lowest value with a special meaning. Cluster numbers are below it.
constexpr u32 first_special_value(uint fat_bits) {
  return fat_bits == 12 ? 0xff7 : fat_bits == 16 ? 0xfff7 : 0x0ffffff7;
}

int refuse_damaged() {
  log_err(LOGC_FS, "Invalid values in the FAT boot sector\n");
  return -ENXIO;
}

// open_volume() calls this before it divides by the sector size, and place_clusters() divides by
// the cluster size, so neither may be 0 afterwards.
int check_sizes(const FatVolume &volume) {
  if (volume.sector_size != volume.device->blksz) {
    log_err(LOGC_FS, "FAT sector size mismatch (fs=%u, dev=%lu)\n", volume.sector_size, volume.device->blksz);
    return -ENXIO;
  }
  if (!volume.cluster_sectors) {
    log_err(LOGC_FS, "FAT cluster size not set\n");
    return -ENXIO;
  }
  if (volume.cluster_size > kLargestCluster) {
    log_err(LOGC_FS, "FAT cluster size too big (cs=%u, max=%u)\n", volume.cluster_size, kLargestCluster);
    return -ENXIO;
  }
  return volume.fat_start && volume.fat_length && volume.fats ? 0 : refuse_damaged();
}

// A volume may be larger than its partition, for example if its image was copied there. Only the part within the
// partition is used.
int place_clusters(FatVolume &volume, u64 total_sectors) {
  // This is a reference: the limit is stored in the volume's copy of the partition, where
  // FatVolume::write() checks against it.
  lbaint_t &size = volume.partition.size;
  if (total_sectors) size = std::min(size, total_sectors);
  if (volume.data_start >= size) return refuse_damaged();
  u64 clusters = (size - volume.data_start) / volume.cluster_sectors;
  u64 entries = u64(volume.fat_length) * volume.sector_size * 8 / volume.fat_bits;
  // The smallest limit wins. With 20000 sectors, data from sector 100 and 4 sectors per cluster,
  // there are 4975 clusters, numbered up to 4976. But a FAT16 table of 16 sectors of 512 bytes has
  // only 4096 entries, so `clusters_end` is 4096 and not 4977.
  volume.clusters_end = u32(std::min({clusters + 2, entries, u64(first_special_value(volume.fat_bits))}));
  // is_cluster() depends on `clusters_end`, so this check has to follow the assignment.
  if (volume.fat_bits == 32 && !volume.is_cluster(volume.root_cluster)) return refuse_damaged();
  return 0;
}

}  // namespace

int fat_probe(blk_desc *device, const disk_partition &partition) {
  alignas(64) u8 sector[kLargestSector];
  // The sector must reach the signature in bytes 510 and 511, and must fit into the buffer.
  if (device->blksz < 512 || device->blksz > sizeof sector) return -ENODATA;
  if (blk_dread(device, partition.start, 1, sector) != 1) return -EIO;
  bool signature = sector[510] == 0x55 && sector[511] == 0xaa;
  // The type is at byte 54 on FAT12 and FAT16, and at byte 82 on FAT32. This test is looser than
  // open_volume(), which may still refuse a volume that passes here.
  bool fat = !memcmp(sector + kVolumeInfoOffset + offsetof(volume_info, fs_type), "FAT", 3) ||
             !memcmp(sector + kVolumeInfoOffset32 + offsetof(volume_info, fs_type), "FAT32", 5);
  return signature && fat ? 0 : -ENODATA;
}

bool FatVolume::read(u64 sector, u64 offset, u64 size, void *buffer) const {
  return fs_devread(device, &partition, sector, offset, size, buffer);
}

bool FatVolume::write(u64 sector, u64 count, const void *buffer) const {
  // Comparing `count` with the sectors that remain avoids the sum `sector + count`, which could
  // wrap round.
  if (sector > partition.size || count > partition.size - sector) {
    printf("error: overflow occurs\n");
    return false;
  }
  return blk_dwrite(device, partition.start + sector, count, buffer) == count;
}

int read_bootsectandvi(FatVolume &volume) {
  if (!volume.read(0, 0, sizeof volume.boot, &volume.boot)) return -EIO;
  bool fat32 = !volume.boot.fat_length;
  if (!volume.read(0, fat32 ? kVolumeInfoOffset32 : kVolumeInfoOffset, sizeof volume.info, &volume.info)) return -EIO;

  std::string_view type{volume.info.fs_type, sizeof volume.info.fs_type};
  // The type must match in full, with its padding blanks, and must agree with `fat_length`.
  // Otherwise `fat_bits` is 0 and the result is -ENODATA.
  if (fat32) volume.fat_bits = type == "FAT32   " ? 32 : 0;
  else volume.fat_bits = type == "FAT12   " ? 12 : type == "FAT16   " ? 16 : 0;
  return volume.fat_bits ? 0 : -ENODATA;
}

int open_volume(FatVolume &volume) {
  if (int error = read_bootsectandvi(volume)) {
    // After -EIO the type may not have been read, so it is printed only for -ENODATA.
    if (error == -ENODATA) log_err(LOGC_FS, "FAT type not supported: \"%.8s\"\n", volume.info.fs_type);
    return error;
  }
  const boot_sector &boot = volume.boot;
  bool fat32 = volume.fat_bits == 32;
  volume.sector_size = boot.sector_size;
  volume.cluster_sectors = boot.cluster_size;
  volume.cluster_size = volume.sector_size * volume.cluster_sectors;
  volume.fat_start = boot.reserved;
  volume.fat_length = fat32 ? u32{boot.fat32_length} : u32{boot.fat_length};
  volume.fats = boot.fats;
  if (int error = check_sizes(volume)) return error;

  u64 fats_end = volume.fat_start + u64(volume.fat_length) * volume.fats;
  if (fats_end > volume.partition.size) return refuse_damaged();
  volume.root_start = fat32 ? 0 : u32(fats_end);
  // For example, 512 entries of 32 bytes fill 32 sectors of 512 bytes. On FAT32 the root is a
  // chain of clusters, and the data follows the tables directly.
  volume.root_length = fat32 ? 0 : boot.dir_entries * sizeof(dir_entry) / volume.sector_size;
  volume.root_cluster = fat32 ? u32{boot.root_cluster} : 0;
  volume.data_start = fats_end + volume.root_length;
  return place_clusters(volume, boot.sectors ? u32{boot.sectors} : u32{boot.total_sect});
}

}  // namespace tarn
