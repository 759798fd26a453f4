// Tests the UEFI interfaces of disks, also after the disks were removed.
#include "efi/disk/disk.h"

#include <algorithm>
#include <cstring>
#include <numeric>

#include "common/events/event.h"
#include "drivers/core/device.h"
#include "efi/uefi_memory.h"
#include "fs/fat/fat_card.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Gives null for a device that carries no EFI tag, so that callers can tell a device without a
// handle.
efi_handle_t handle_of(udevice *dev) {
  void *handle = nullptr;
  return dev_tag_get_ptr(dev, DM_TAG_EFI, &handle) ? nullptr : static_cast<efi_handle_t>(handle);
}

struct Disks : UefiMemory {
  FatCard card{"-F 16 -s 1", 5000};
  udevice *disk = card.disk.device.bdev;

  // The partitions' devices have to exist before the event is sent. The event names only the disk,
  // yet the tests find a handle on the partition afterwards.
  void add() {
    ASSERT_EQ(part_create_block_devices(disk), 0);
    event event{.type = EVT_DM_POST_PROBE, .data = {.dm = {disk}}};
    ASSERT_EQ(efi_disk_probe(nullptr, &event), 0);
  }
  // Undoes add() in reverse order: the EFI side goes while the partitions' devices still exist. It
  // fails the test if something still holds the disk exclusively, because efi_disk_remove then
  // returns -EBUSY.
  void remove() {
    event event{.type = EVT_DM_PRE_REMOVE, .data = {.dm = {disk}}};
    ASSERT_EQ(efi_disk_remove(nullptr, &event), 0);
    ASSERT_EQ(part_remove_block_devices(disk), 0);
  }
  // Returns the first child of the disk, or null if it has none.
  udevice *partition() {
    for (udevice &child : children(disk)) return &child;
    return nullptr;
  }
};

// A program, or the loader itself, may still have files open when a disk is removed.
TEST_F(Disks, ReturnErrorsAfterRemoval) {
  card.write("file", "contents");
  // In the first pass no program is running, and `volume` and `blocks` aren't touched after the
  // removal. In the second one, a handle marked as a started image exists, and both interfaces
  // must still answer with an error.
  for (bool by_program : {false, true}) {
    efi_handle_t program = nullptr;
    if (by_program) {
      ASSERT_EQ(efi_create_handle(&program), EFI_SUCCESS);
      program->type = EFI_OBJECT_TYPE_STARTED_IMAGE;
    }
    add();
    efi_handle_t handle = handle_of(partition());
    auto *volume = efi_interface<efi_simple_file_system_protocol>(handle, efi_simple_file_system_protocol_guid);
    auto *blocks = efi_interface<efi_block_io>(handle, efi_block_io_guid);
    ASSERT_TRUE(volume && blocks);
    efi_file_handle *root, *file, *other;
    ASSERT_EQ(volume->open_volume(volume, &root), EFI_SUCCESS);
    ASSERT_EQ(root->open(root, &file, u"file", EFI_FILE_MODE_READ, 0), EFI_SUCCESS);
    alignas(512) char data[512];
    // Reads 4 of the 8 bytes. The later read of 4 more therefore can't pass for a regular end of
    // the file.
    size_t size = 4;
    EXPECT_EQ(file->read(file, &size, data), EFI_SUCCESS);
    size = sizeof data;
    EXPECT_EQ(root->read(root, &size, data), EFI_SUCCESS);

    // A missing buffer is only an error if there is something to transfer: 512 bytes are refused,
    // 0 bytes succeed.
    EXPECT_EQ(blocks->read_blocks(blocks, blocks->media->media_id, 0, 512, nullptr), EFI_INVALID_PARAMETER);
    EXPECT_EQ(blocks->write_blocks(blocks, blocks->media->media_id, 0, 512, nullptr), EFI_INVALID_PARAMETER);
    EXPECT_EQ(blocks->read_blocks(blocks, blocks->media->media_id, 0, 0, nullptr), EFI_SUCCESS);

    remove();
    // The size is also an output of these calls, so it is set anew for each of them.
    EXPECT_EQ(file->read(file, &(size = 4), data), EFI_DEVICE_ERROR);
    // In UEFI, the highest position stands for the end of the file.
    EXPECT_EQ(file->setpos(file, ~u64{0}), EFI_DEVICE_ERROR);
    EXPECT_NE(root->read(root, &(size = sizeof data), data), EFI_SUCCESS);
    EXPECT_EQ(root->open(root, &other, u"file", EFI_FILE_MODE_READ, 0), EFI_NOT_FOUND);
    EXPECT_EQ(root->getinfo(root, &efi_file_system_info_guid, &(size = sizeof data), data), EFI_NO_MEDIA);
    // Closing must still succeed after the removal, since it is how the owner gives up its open
    // files.
    EXPECT_EQ(file->close(file), EFI_SUCCESS);
    EXPECT_EQ(root->close(root), EFI_SUCCESS);
    if (by_program) {
      EXPECT_EQ(volume->open_volume(volume, &root), EFI_NO_MEDIA);
      EXPECT_EQ(blocks->read_blocks(blocks, blocks->media->media_id, 0, 512, data), EFI_NO_MEDIA);
      efi_delete_handle(program);
    }
  }
  add();  // the removed disks must have left nothing behind
  remove();
}

// A program opens an existing file with EFI_FILE_MODE_CREATE, and one or two reads of the disk fail. The file must not
// be mistaken for a missing one and replaced by an empty one.
TEST_F(Disks, AFileThatCannotBeReadIsNotReplaced) {
  card.write("file", "contents");
  add();
  auto *volume =
      efi_interface<efi_simple_file_system_protocol>(handle_of(partition()), efi_simple_file_system_protocol_guid);
  efi_file_handle *root, *file;
  ASSERT_EQ(volume->open_volume(volume, &root), EFI_SUCCESS);
  for (ulong errors : {1, 2}) {
    // The rest of the counter tells when to stop: as long as it is used up, the open has got as
    // far as the error. Once something is left, the open needs fewer reads than that, and every
    // earlier read has failed in some pass.
    for (ulong reads = card.disk.reads_until_error = 0; !card.disk.reads_until_error; reads++) {
      // With blocks still in the cache, the open would not read the disk and would not meet the
      // error.
      blkcache_invalidate(-1, 0);
      card.disk.reads_until_error = reads;
      card.disk.errors = errors;
      // The open may succeed or fail. What counts is that the card still has the file's contents
      // afterwards.
      if (root->open(root, &file, u"file", EFI_FILE_MODE_READ | EFI_FILE_MODE_WRITE | EFI_FILE_MODE_CREATE, 0) ==
          EFI_SUCCESS)
        file->close(file);
      blkcache_invalidate(-1, 0);
      ASSERT_NE(card.tool("mtype -i {} ::file").find("contents"), std::string::npos) << errors << " after " << reads;
    }
  }
  // The last pass has not used up its errors, and they could hit the closing and the removal.
  card.disk.errors = 0;
  root->close(root);
  remove();
}

// systemd-boot does this at each start, also while a hibernated system has the volume mounted.
TEST_F(Disks, OverwritingASmallFileChangesNothingElse) {
  card.write("file", "contents");
  add();
  auto *volume =
      efi_interface<efi_simple_file_system_protocol>(handle_of(partition()), efi_simple_file_system_protocol_guid);
  efi_file_handle *root, *file;
  ASSERT_EQ(volume->open_volume(volume, &root), EFI_SUCCESS);
  ASSERT_EQ(root->open(root, &file, u"file", EFI_FILE_MODE_READ | EFI_FILE_MODE_WRITE, 0), EFI_SUCCESS);
  // The new text has the same 8 bytes as the old one, so neither the size nor the clusters change.
  // Just the block with the data may be written, but not the FAT or the directory entry.
  const ulong written = card.disk.blocks_written;
  char text[] = "CONTENTS";
  size_t size = strlen(text);
  EXPECT_EQ(file->write(file, &size, text), EFI_SUCCESS);
  EXPECT_EQ(card.disk.blocks_written, written + 1);
  EXPECT_EQ(card.tool("mtype -i {} ::file"), text);

  // After a power cut, the file may have lost its cluster. It then gets a new one.
  memset(&std::ranges::search(card.disk.data, std::string{"FILE"}).begin()[26], 0, 2);
  // The number of the first cluster, at offset 26 of the directory entry, was cleared directly in
  // the card's data. A cached copy of that block would hide the change.
  blkcache_invalidate(-1, 0);
  // The first write has moved the position to 8. Without going back, the text would be written
  // behind the old end.
  EXPECT_EQ(file->setpos(file, 0), EFI_SUCCESS);
  EXPECT_EQ(file->write(file, &size, text), EFI_SUCCESS);
  EXPECT_EQ(card.tool("mtype -i {} ::file"), text);
  file->close(file);
  root->close(root);
  remove();
}

TEST_F(Disks, AcceptUnalignedBuffers) {
  add();
  // The arrays themselves are aligned, so that adding 3 and 1 below is certain to give unaligned
  // addresses.
  alignas(512) u8 written[3 * 512], read[2 * 512 + 1];
  // Neighbouring bytes differ, so data that is shifted by a few bytes is noticed.
  std::iota(std::begin(written), std::end(written), u8{});
  const u64 inside = 1000, start = plat<disk_part>(partition())->gpt_part_info.start;
  // Both pairs name the same place: block 1000 of the partition is block `start` + 1000 of the
  // disk. It lies inside the partition, away from the partition table.
  for (auto [dev, block] : {std::pair{disk, start + inside}, {partition(), inside}}) {
    auto *blocks = efi_interface<efi_block_io>(handle_of(dev), efi_block_io_guid);
    const u32 medium = blocks->media->media_id;
    EXPECT_EQ(blocks->write_blocks(blocks, medium, block, 1024, written + 3), EFI_SUCCESS);
    EXPECT_EQ(blocks->read_blocks(blocks, medium, block, 1024, read + 1), EFI_SUCCESS);
    EXPECT_EQ(memcmp(read + 1, written + 3, 1024), 0);
  }
  remove();
}

TEST_F(Disks, ReportFailedWrites) {
  add();
  auto *blocks = efi_interface<efi_block_io>(handle_of(partition()), efi_block_io_guid);
  u8 data[1024] = {};
  // 1023 bytes are no multiple of the block size. This is tried while the disk is still writable,
  // so the error can only come from the size.
  EXPECT_EQ(blocks->write_blocks(blocks, blocks->media->media_id, 0, 1023, data), EFI_BAD_BUFFER_SIZE);
  card.disk.write_protected = true;
  EXPECT_EQ(blocks->write_blocks(blocks, blocks->media->media_id, 0, 1024, data), EFI_DEVICE_ERROR);
  remove();
}

TEST_F(Disks, CannotBeRemovedWhileInExclusiveUse) {
  add();
  efi_handle_t agent, held = handle_of(partition());
  ASSERT_EQ(efi_create_handle(&agent), EFI_SUCCESS);
  void *interface;
  // Both the partition's handle and the disk's are held in turn, but the event is for the disk
  // each time: using one partition exclusively is enough to keep the whole disk.
  for (efi_handle_t handle : {held, handle_of(disk)}) {
    ASSERT_EQ(efi_open_protocol(handle, &efi_block_io_guid, &interface, agent, handle, EFI_OPEN_PROTOCOL_EXCLUSIVE),
              EFI_SUCCESS);
    event event{.type = EVT_DM_PRE_REMOVE, .data = {.dm = {disk}}};
    EXPECT_EQ(efi_disk_remove(nullptr, &event), -EBUSY);
    // A refused removal must not be half done, so both devices keep their handles and device
    // paths, and the partition its file system.
    for (udevice *dev : {disk, partition()}) {
      ASSERT_TRUE(handle_of(dev));
      EXPECT_TRUE(efi_interface<efi_device_path>(handle_of(dev), efi_guid_device_path));
    }
    EXPECT_TRUE(efi_interface<void>(handle_of(partition()), efi_simple_file_system_protocol_guid));
    // Without this, the next pass would not show which handle blocks the removal, and remove() at
    // the end would fail.
    efi_close_protocol(handle, &efi_block_io_guid, agent, handle);
  }
  remove();
  efi_delete_handle(agent);
}

}  // namespace
}  // namespace tarn
