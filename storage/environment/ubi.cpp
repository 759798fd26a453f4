// The environment on raw NAND flash: two copies, each in a UBI volume of its own.
#include "drivers/mtd/ubi/ubi.h"

#include <cstring>

#include "common/console/console.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "drivers/mtd/mtd_partitions.h"
#include "drivers/mtd/ubi/ubi_device.h"
#include "env_private.h"
#include "fs/ubifs/ubifs.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr char kPartition[] = "UBI";
constexpr const char *kVolume[] = {"qtarn_config", "qtarn_config_r"};

// Returns the partition on the memory that the board booted from, because others may have one of the same name. Null if
// there is none.
mtd_info *find_own_partition() {
  mtd_probe_devices();
  for (mtd_info &mtd : mtd_devices())
    if (mtd.parent && !strcmp(mtd.name, kPartition) && mtd_is_boot_memory(&mtd)) return &mtd;
  return nullptr;
}

// Attaches UBI to the partition with the environment. If that is on the boot memory, the destructor attaches the user's
// former partition again, and remounts the file system that was mounted there.
class AttachedPartition {
 public:
  AttachedPartition() {
    mtd_info *own = find_own_partition();
    if (own) remember_former(own);
    attached_ = own ? !ubi_part_on(own) : !ubi_part(kPartition, nullptr);
    if (!attached_) printf("\n** Cannot find mtd partition \"%s\"\n", kPartition);
  }
  AttachedPartition(const AttachedPartition &) = delete;
  ~AttachedPartition() {
    // Both report errors themselves.
    if (former_ && !ubi_part_on(former_, former_offset_) && *mounted_) (void)cmd_ubifs_mount(mounted_);
  }
  explicit operator bool() const { return attached_; }

 private:
  void remember_former(const mtd_info *own) {
    const ubi_device *former = ubi_current_device();
    if (!former || former->mtd == own) return;
    former_ = former->mtd;
    former_offset_ = former->vid_hdr_offset;
    for (int id = 0; ubifs_is_mounted() && id < former->vtbl_slots; id++)
      if (former->volumes[id] && former->volumes[id]->ref_count) snprintf(mounted_, sizeof mounted_, "ubi0_%d", id);
  }

  mtd_info *former_ = nullptr;
  int former_offset_ = 0;
  char mounted_[12] = "";
  bool attached_;
};

void read_copies(EnvironmentCopies *copies) {
  copies->read([](int copy, environment_s *block) {
    int error = ubi_volume_read(kVolume[copy], block, kEnvironmentSize);
    // The volume doesn't exist, or saving to it was interrupted.
    return error == ENODEV || error == EBADF ? -ENOENT : -error;
  });
}

int env_ubi_load() {
  EnvironmentCopies copies;
  const AttachedPartition partition;
  if (!copies || !partition) {
    env_set_default(nullptr, 0);
    return -EIO;
  }
  read_copies(&copies);
  if (!copies.readable[0]) printf("\n** Unable to read env from %s:%s **\n", kPartition, kVolume[0]);
  if (!copies.readable[1]) printf("\n** Unable to read redundant env from %s:%s **\n", kPartition, kVolume[1]);
  return copies.import();
}

int env_ubi_save() {
  EnvironmentCopies copies;
  const AttachedPartition partition;
  if (!copies || !partition) return 1;
  read_copies(&copies);
  if (!copies.find_current()) return 1;
  bool second = EnvironmentCopies::saves_to_second();
  environment_s *block = copies.block[second].get();
  if (int ret = env_export(block)) return ret;
  puts(second ? "Writing to redundant UBI... " : "Writing to UBI... ");
  if (ubi_volume_write(kVolume[second], block, kEnvironmentSize)) {
    printf("\n** Unable to write env to %s:%s **\n", kPartition, kVolume[second]);
    return 1;
  }
  printf("done\n");
  EnvironmentCopies::saved(second);
  return 0;
}

int env_ubi_erase() {
  auto zeros = EnvironmentCopies::allocate();
  const AttachedPartition partition;
  if (!zeros || !partition) return 1;
  int result = 0;
  for (const char *volume : kVolume) {
    if (!ubi_volume_write(volume, zeros.get(), kEnvironmentSize)) continue;
    printf("\n** Unable to erase env to %s:%s **\n", kPartition, volume);
    result = 1;
  }
  return result;
}

}  // namespace

ENV_DRIVER(ubi) = {
    .name = "UBI",
    .location = ENVL_UBI,
    .load = env_ubi_load,
    .save = env_ubi_save,
    .erase = env_ubi_erase,
};

}  // namespace tarn
