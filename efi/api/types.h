// Basic definitions of the UEFI standard: status codes, GUIDs, table headers, time. The layouts in this folder are
// the standard's, because applications use these structures directly.
#pragma once

#include <cstring>

#include "lib/text/guid.h"
#include "lib/types.h"

namespace tarn {

constexpr efi_status_t EFI_SUCCESS = 0;
constexpr efi_status_t EFI_ERROR_BIT = 1ull << 63;
constexpr efi_status_t EFI_LOAD_ERROR = EFI_ERROR_BIT | 1;
constexpr efi_status_t EFI_INVALID_PARAMETER = EFI_ERROR_BIT | 2;
constexpr efi_status_t EFI_UNSUPPORTED = EFI_ERROR_BIT | 3;
constexpr efi_status_t EFI_BAD_BUFFER_SIZE = EFI_ERROR_BIT | 4;
constexpr efi_status_t EFI_BUFFER_TOO_SMALL = EFI_ERROR_BIT | 5;
constexpr efi_status_t EFI_NOT_READY = EFI_ERROR_BIT | 6;
constexpr efi_status_t EFI_DEVICE_ERROR = EFI_ERROR_BIT | 7;
constexpr efi_status_t EFI_WRITE_PROTECTED = EFI_ERROR_BIT | 8;
constexpr efi_status_t EFI_OUT_OF_RESOURCES = EFI_ERROR_BIT | 9;
constexpr efi_status_t EFI_VOLUME_CORRUPTED = EFI_ERROR_BIT | 10;
constexpr efi_status_t EFI_VOLUME_FULL = EFI_ERROR_BIT | 11;
constexpr efi_status_t EFI_NO_MEDIA = EFI_ERROR_BIT | 12;
constexpr efi_status_t EFI_MEDIA_CHANGED = EFI_ERROR_BIT | 13;
constexpr efi_status_t EFI_NOT_FOUND = EFI_ERROR_BIT | 14;
constexpr efi_status_t EFI_ACCESS_DENIED = EFI_ERROR_BIT | 15;
constexpr efi_status_t EFI_NO_RESPONSE = EFI_ERROR_BIT | 16;
constexpr efi_status_t EFI_NO_MAPPING = EFI_ERROR_BIT | 17;
constexpr efi_status_t EFI_TIMEOUT = EFI_ERROR_BIT | 18;
constexpr efi_status_t EFI_NOT_STARTED = EFI_ERROR_BIT | 19;
constexpr efi_status_t EFI_ALREADY_STARTED = EFI_ERROR_BIT | 20;
constexpr efi_status_t EFI_ABORTED = EFI_ERROR_BIT | 21;
constexpr efi_status_t EFI_PROTOCOL_ERROR = EFI_ERROR_BIT | 24;
constexpr efi_status_t EFI_INCOMPATIBLE_VERSION = EFI_ERROR_BIT | 25;
constexpr efi_status_t EFI_SECURITY_VIOLATION = EFI_ERROR_BIT | 26;
constexpr efi_status_t EFI_CRC_ERROR = EFI_ERROR_BIT | 27;
constexpr efi_status_t EFI_END_OF_FILE = EFI_ERROR_BIT | 31;
constexpr efi_status_t EFI_INVALID_LANGUAGE = EFI_ERROR_BIT | 32;
constexpr efi_status_t EFI_WARN_DELETE_FAILURE = 2;

// The status as messages show it: without the error bit.
constexpr ulong efi_error_number(efi_status_t status) { return status & ~EFI_ERROR_BIT; }

// A handle is the address of its object.
struct efi_object;
using efi_handle_t = efi_object *;

struct efi_table_hdr {
  u64 signature;
  u32 revision;
  u32 headersize;
  u32 crc32;
  u32 reserved;
};
constexpr u32 EFI_SPECIFICATION_VERSION = 2 << 16 | 100;

struct efi_time {
  u16 year;
  u8 month, day, hour, minute, second, pad1;
  u32 nanosecond;
  s16 timezone;  // minutes
  u8 daylight, pad2;
};
constexpr s16 EFI_UNSPECIFIED_TIMEZONE = 2047;
constexpr u8 EFI_TIME_ADJUST_DAYLIGHT = 1, EFI_TIME_IN_DAYLIGHT = 2;

struct efi_time_cap {
  u32 resolution, accuracy;
  u8 sets_to_zero;
};

struct efi_mac_address {
  u8 mac_addr[32];
};
struct efi_ip_address {
  alignas(4) u8 ip_addr[16];
};

// The vendor GUID of device path nodes that only this loader defines, such as the first node of each device's path.
inline constexpr efi_guid_t efi_q_tarn_guid = "6f5f1c6e-2d3a-4c0b-9a4e-7d1b0e5c83f2"_guid;

}  // namespace tarn
