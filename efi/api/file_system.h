// Files and volumes.
#pragma once

#include "efi/api/types.h"

namespace tarn {

// Defines how applications reach files: open_volume yields a handle for the root directory, open
// on a handle yields further handles, and the other operations work on the handle they are given.
// Metadata travels through getinfo and setinfo as one of the records below, chosen by a GUID.
// Handles hold a position that read and write advance, so the order of calls on one handle
// matters.
struct efi_event;

constexpr u64 EFI_FILE_MODE_READ = 1, EFI_FILE_MODE_WRITE = 2, EFI_FILE_MODE_CREATE = 1ull << 63;
constexpr u64 EFI_FILE_READ_ONLY = 0x1, EFI_FILE_HIDDEN = 0x2, EFI_FILE_SYSTEM = 0x4, EFI_FILE_RESERVED = 0x8,
              EFI_FILE_DIRECTORY = 0x10, EFI_FILE_ARCHIVE = 0x20;

// With a null event the operation blocks; otherwise the token and its buffer must stay valid until
// the event is signalled, and status holds the result.
struct efi_file_io_token {
  efi_event *event;
  efi_status_t status;
  size_t buffer_size;
  void *buffer;
};

struct efi_file_handle {
  // Callers must check this before using open_ex and the members after it, which exist only from
  // revision 2 on.
  u64 rev;
  efi_status_t (*open)(efi_file_handle *self, efi_file_handle **new_handle, const char16_t *name, u64 open_mode,
                       u64 attributes);
  efi_status_t (*close)(efi_file_handle *self);
  // This also closes the handle, even if the file couldn't be deleted. The underscore avoids the
  // C++ keyword.
  efi_status_t (*delete_)(efi_file_handle *self);
  // buffer_size goes in as capacity and comes out as the amount read. On a directory, one call
  // returns one efi_file_info, and a size of 0 marks the end.
  efi_status_t (*read)(efi_file_handle *self, size_t *buffer_size, void *buffer);
  efi_status_t (*write)(efi_file_handle *self, size_t *buffer_size, void *buffer);
  efi_status_t (*getpos)(efi_file_handle *self, u64 *position);
  efi_status_t (*setpos)(efi_file_handle *self, u64 position);
  efi_status_t (*getinfo)(efi_file_handle *self, const efi_guid_t *info_type, size_t *buffer_size, void *buffer);
  efi_status_t (*setinfo)(efi_file_handle *self, const efi_guid_t *info_type, size_t buffer_size, void *buffer);
  efi_status_t (*flush)(efi_file_handle *self);
  // Revision 2
  efi_status_t (*open_ex)(efi_file_handle *self, efi_file_handle **new_handle, const char16_t *name, u64 open_mode,
                          u64 attributes, efi_file_io_token *token);
  efi_status_t (*read_ex)(efi_file_handle *self, efi_file_io_token *token);
  efi_status_t (*write_ex)(efi_file_handle *self, efi_file_io_token *token);
  efi_status_t (*flush_ex)(efi_file_handle *self, efi_file_io_token *token);
};
constexpr u64 EFI_FILE_PROTOCOL_REVISION2 = 0x20000;

struct efi_simple_file_system_protocol {
  u64 rev;
  efi_status_t (*open_volume)(efi_simple_file_system_protocol *self, efi_file_handle **root);
};
constexpr u64 EFI_SIMPLE_FILE_SYSTEM_PROTOCOL_REVISION = 0x10000;

// size covers the record with its name and terminator: "a.txt" needs 80 + 6 * 2 = 92 bytes.
struct efi_file_info {
  u64 size;
  u64 file_size, physical_size;
  efi_time create_time, last_access_time, modification_time;
  u64 attribute;
  char16_t file_name[];
};
static_assert(sizeof(efi_file_info) == 80);

struct efi_file_system_info {
  u64 size;
  u8 read_only;
  u8 pad1[7];
  u64 volume_size, free_space;
  u32 block_size;
  char16_t volume_label[];
};
// The label starts inside what sizeof counts as tail padding, so sizes must be computed from
// offset 36: "EFI" with its terminator needs 36 + 8 = 44 bytes.
static_assert(sizeof(efi_file_system_info) == 40 && offsetof(efi_file_system_info, volume_label) == 36);

inline constexpr efi_guid_t efi_simple_file_system_protocol_guid = "964e5b22-6459-11d2-8e39-00a0c969723b"_guid;
inline constexpr efi_guid_t efi_file_info_guid = "09576e92-6d3f-11d2-8e39-00a0c969723b"_guid;
inline constexpr efi_guid_t efi_file_system_info_guid = "09576e93-6d3f-11d2-8e39-00a0c969723b"_guid;
inline constexpr efi_guid_t efi_system_volume_label_id = "db47d7d3-fe81-11d3-9a35-0090273fc14d"_guid;

}  // namespace tarn
