// The text that describes a partition table to the "gpt" command, such as
//   uuid_disk=...;name=boot,size=64M,bootable;name=rootfs,size=-
#pragma once

#include "common/heap/owner.h"
#include "drivers/block/partitions/part.h"
#include "lib/text/uuid.h"

namespace tarn {

struct PartitionList {
  char disk_guid[UUID_STR_LEN + 1];
  HeapPtr<disk_partition> partitions;
  int count;
};

// Returns 0, -ENODATA if there is no text, -EINVAL if it is incomplete or malformed, -E2BIG or -ENOMEM. A value
// "${name}" means that of the variable, which gets a new GUID if it is unset.
[[nodiscard]] int parse_partition_list(const blk_desc *desc, const char *text, PartitionList *list);

}  // namespace tarn
