// Installs a simulated disk, on which the firmware has to find a partition with files.
#include <algorithm>
#include <cstring>
#include <string_view>

#include "efi/api/block_io.h"
#include "efi/api/file_system.h"
#include "efi/selftest/units/disk_image.h"
#include "efi/selftest/units/program_image.h"

namespace tarn {
namespace {

// The disk's content, its handle and its device path. The setup fills them in this order apart
// from the path, which comes last, and tear_down() uses null to tell what was never reached.
u8 *image;
efi_handle_t disk_handle;
VendorPath *dp;

// Returns null if the request exceeds the disk.
u8 *place(u64 lba, size_t size) {
  // The block number is checked first, so that a huge one can't overflow the multiplication. The
  // size is then compared with what is left behind that block, which avoids an addition that could
  // wrap around.
  return lba <= kDiskBlocks && size <= kDiskSize - lba * kDiskBlock ? image + lba * kDiskBlock : nullptr;
}

efi_status_t reset(efi_block_io *, bool) { return EFI_SUCCESS; }
// The media ID is ignored. A request that reaches beyond the disk is refused as a whole, so
// nothing is copied in part.
efi_status_t read_blocks(efi_block_io *, u32, u64 lba, size_t size, void *buffer) {
  const u8 *from = place(lba, size);
  if (!from) return EFI_INVALID_PARAMETER;
  efi_st.boot->copy_mem(buffer, from, size);
  return EFI_SUCCESS;
}
efi_status_t write_blocks(efi_block_io *, u32, u64 lba, size_t size, void *buffer) {
  u8 *to = place(lba, size);
  if (!to) return EFI_INVALID_PARAMETER;
  efi_st.boot->copy_mem(to, buffer, size);
  return EFI_SUCCESS;
}
// Writes go straight to memory, so there is nothing to flush.
efi_status_t flush_blocks(efi_block_io *) { return EFI_SUCCESS; }

// The last block is an index, hence one less than the number of blocks.
efi_block_io_media media{.block_size = kDiskBlock, .last_block = kDiskBlocks - 1};
efi_block_io block_io{.media = &media,
                      .reset = reset,
                      .read_blocks = read_blocks,
                      .write_blocks = write_blocks,
                      .flush_blocks = flush_blocks};

int set_up() {
  // An earlier run may have left pointers to freed memory here. They must be cleared before the
  // first step that can fail, as the teardown runs in that case too.
  disk_handle = nullptr;
  dp = nullptr;
  image = efi_st_create_disk_image();
  if (!image) return efi_st_error("Out of memory\n");
  // With a null handle the firmware creates a new one and stores it in `disk_handle`. The device
  // path is then added to that same handle.
  if (efi_st.boot->install_protocol_interface(&disk_handle, &efi_block_io_guid, EFI_NATIVE_INTERFACE, &block_io))
    return efi_st_error("Failed to install block I/O protocol\n");
  dp = efi_st_allocate<VendorPath>(sizeof(VendorPath));
  if (!dp) return efi_st_error("Out of memory\n");
  *dp = {vendor_node("dbca4c98-6cb0-694d-0872-819c650cb7b8"_guid)};
  if (efi_st.boot->install_protocol_interface(&disk_handle, &efi_guid_device_path, EFI_NATIVE_INTERFACE, dp))
    return efi_st_error("InstallProtocolInterface failed\n");
  return 0;
}

// Adds up the nodes before the end node, which isn't counted. The path must have an end node, as
// nothing else stops the loop.
size_t nodes_size(const efi_device_path *path) {
  size_t size = 0;
  while (path->type != DEVICE_PATH_TYPE_END) {
    size += path->length;
    path = reinterpret_cast<const efi_device_path *>(reinterpret_cast<const u8 *>(path) + path->length);
  }
  return size;
}

// Returns the first device whose path continues that of the disk. If there is none, prints a message and returns null.
efi_handle_t find_partition() {
  efi_handle_t *handles, found = nullptr;
  size_t count;
  if (efi_st.boot->locate_handle_buffer(BY_PROTOCOL, &efi_guid_device_path, nullptr, &count, &handles)) {
    efi_st_error("Failed to locate handles\n");
    return nullptr;
  }
  for (size_t i = 0; i < count && !found; ++i) {
    auto *path = efi_st_open<efi_device_path>(handles[i], efi_guid_device_path);
    if (!path) {
      efi_st_error("Failed to open device path protocol\n");
      return nullptr;
    }
    // A partition's path starts with the disk's node and goes on after it. Requiring more than
    // that node excludes the disk itself, and it also keeps memcmp() within the path.
    if (nodes_size(path) > sizeof dp->vendor && !memcmp(path, dp, sizeof dp->vendor)) found = handles[i];
  }
  if (efi_st.boot->free_pool(handles)) {
    efi_st_error("Failed to free pool memory\n");
    return nullptr;
  }
  if (!found) efi_st_error("Partition handle not found\n");
  return found;
}

int check_volume(efi_file_handle *root) {
  // The label follows 36 bytes of fixed fields. Its 11 characters and terminator take 24 more, so
  // 60 of the 64 bytes are needed.
  alignas(efi_file_system_info) u8 buffer[64]{};
  auto &info = *reinterpret_cast<efi_file_system_info *>(buffer);
  size_t size = sizeof buffer;
  if (root->getinfo(root, &efi_file_system_info_guid, &size, buffer))
    return efi_st_error("Failed to get file system info\n");
  if (info.block_size != kDiskBlock) return efi_st_error("Wrong block size %u, expected 512\n", info.block_size);
  // Reported as a known gap, so a different label doesn't fail the unit.
  if (efi_st_strcmp_16_8(info.volume_label, "Q-TARN TEST"))
    efi_st_todo("Wrong volume label '%ps', expected 'Q-TARN TEST'\n", info.volume_label);
  return 0;
}

int open_file(efi_file_handle *root, const char16_t *name, u64 mode, efi_file_handle *&file) {
  return root->open(root, &file, name, mode, 0) ? efi_st_error("Failed to open file\n") : 0;
}
int close_file(efi_file_handle *file) { return file->close(file) ? efi_st_error("Failed to close file\n") : 0; }
int check_position(efi_file_handle *file, u64 expected) {
  u64 position;
  if (file->getpos(file, &position)) return efi_st_error("GetPosition failed\n");
  return position == expected ? 0
                              : efi_st_error("GetPosition returned %u, expected %u\n", u32(position), u32(expected));
}
// The buffer is larger than the rest of the file.
int read_file(efi_file_handle *file, char (&buffer)[16], size_t expected) {
  // At most 15 bytes are requested, so the last one stays zero and the buffer can be printed as a
  // string.
  size_t size = sizeof buffer - 1;
  memset(buffer, 0, sizeof buffer);
  if (file->read(file, &size, buffer)) return efi_st_error("Failed to read file\n");
  return size == expected ? 0 : efi_st_error("Wrong number of bytes read: %u\n", u32(size));
}

// Reads the same text through the file system and through the partition's blocks, which shows that
// both refer to the same place on the disk.
int check_reading(efi_file_handle *root, efi_block_io *partition) {
  efi_file_handle *file;
  char buffer[16];
  if (open_file(root, u"hello.txt", EFI_FILE_MODE_READ, file)) return 1;
  // Starting at 1 checks that the position is respected. Reading the remaining 12 bytes then has
  // to end at position 13.
  if (file->setpos(file, 1)) return efi_st_error("SetPosition failed\n");
  if (read_file(file, buffer, 12)) return 1;
  if (memcmp(buffer, kHelloText + 1, 11)) return efi_st_error("Unexpected file content\n");
  if (check_position(file, 13) || close_file(file)) return 1;

  alignas(kDiskBlock) static char block[kDiskBlock];
  if (partition->read_blocks(partition, partition->media->media_id, kHelloBlock, sizeof block, block))
    return efi_st_error("ReadBlocks failed\n");
  // `buffer` starts with the file's second byte, so the block is compared from its second byte,
  // too.
  return memcmp(block + 1, buffer, 11) ? efi_st_error("Unexpected block content\n") : 0;
}

// Writes a file, closes it, and opens it again to read it back, so that the check doesn't depend
// on the state of the first handle.
int check_writing(efi_file_handle *root) {
  constexpr char16_t name[] = u"q-tarn.txt";
  char text[] = "Q-Tarn", buffer[16];
  efi_file_handle *file;
  if (open_file(root, name, EFI_FILE_MODE_READ | EFI_FILE_MODE_WRITE | EFI_FILE_MODE_CREATE, file)) return 1;
  // The terminator is written as well: 6 letters make 7 bytes, and 7 is the position expected
  // afterwards.
  size_t size = sizeof text;
  if (file->write(file, &size, text) || size != sizeof text) return efi_st_error("Failed to write file\n");
  if (check_position(file, sizeof text) || close_file(file)) return 1;

  if (open_file(root, name, EFI_FILE_MODE_READ, file) || read_file(file, buffer, sizeof text)) return 1;
  if (memcmp(buffer, text, sizeof text)) return efi_st_error("Unexpected file content %s\n", buffer);
  return close_file(file);
}

int execute() {
  // Connects recursively, so that drivers also get to the partitions that appear on the disk.
  // Until then there is no partition for find_partition() to find.
  if (efi_st.boot->connect_controller(disk_handle, nullptr, nullptr, true))
    return efi_st_error("Failed to connect controller\n");
  efi_handle_t handle = find_partition();
  if (!handle) return 1;
  auto *partition = efi_st_open<efi_block_io>(handle, efi_block_io_guid);
  if (!partition) return efi_st_error("Failed to open block IO protocol\n");
  // The partition counts its blocks from its own start, so its last block depends on its size and
  // not on its place on the disk.
  if (partition->media->last_block != kPartitionBlocks - 1)
    return efi_st_error("Last LBA of partition %x, expected %x\n", u32(partition->media->last_block),
                        kPartitionBlocks - 1);
  auto *file_system = efi_st_open<efi_simple_file_system_protocol>(handle, efi_simple_file_system_protocol_guid);
  if (!file_system) return efi_st_error("Failed to open simple file system protocol\n");
  efi_file_handle *root;
  if (file_system->open_volume(file_system, &root)) return efi_st_error("Failed to open volume\n");
  // The steps stop at the first failure, which has already been printed by the function that found
  // it.
  if (check_volume(root) || check_reading(root, partition) || check_writing(root)) return 1;
  return root->close(root) ? efi_st_error("Failed to close volume\n") : 0;
}

// The firmware may still access the disk if it can't be uninstalled. Its memory isn't freed then.
int tear_down() {
  // A null handle means that nothing was installed, and only memory may be left to free.
  if (disk_handle) {
    int result = 0;
    if (dp && efi_st.boot->uninstall_protocol_interface(disk_handle, &efi_guid_device_path, dp))
      result = efi_st_error("Uninstall device path failed\n");
    // Tried even if the device path couldn't be uninstalled, so that both problems are reported.
    if (efi_st.boot->uninstall_protocol_interface(disk_handle, &efi_block_io_guid, &block_io))
      result = efi_st_error("Failed to uninstall block I/O protocol\n");
    if (result) return result;
  }
  if ((dp && efi_st.boot->free_pool(dp)) || (image && efi_st.boot->free_pool(image)))
    return efi_st_error("Failed to free image\n");
  return 0;
}

}  // namespace

// Without a phase the unit runs completely before ExitBootServices, which it needs, as its disk
// callbacks and checks use boot services.
EFI_UNIT_TEST(blkdev) = {.name = "block device", .setup = set_up, .execute = execute, .teardown = tear_down};

}  // namespace tarn
