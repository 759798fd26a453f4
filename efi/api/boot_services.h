// The boot services, which applications can call until they call ExitBootServices.
#pragma once

#include "efi/api/memory.h"
#include "efi/api/types.h"

namespace tarn {

struct efi_device_path;
struct efi_event;

using efi_notify_function = void (*)(efi_event *event, void *context);

constexpr u32 EVT_TIMER = 0x80000000;
constexpr u32 EVT_RUNTIME = 0x40000000;
constexpr u32 EVT_NOTIFY_WAIT = 0x100;
constexpr u32 EVT_NOTIFY_SIGNAL = 0x200;
constexpr u32 EVT_SIGNAL_EXIT_BOOT_SERVICES = 0x201;
constexpr u32 EVT_SIGNAL_VIRTUAL_ADDRESS_CHANGE = 0x60000202;

constexpr size_t TPL_APPLICATION = 4, TPL_CALLBACK = 8, TPL_NOTIFY = 16, TPL_HIGH_LEVEL = 31;

enum efi_timer_delay : int { EFI_TIMER_STOP, EFI_TIMER_PERIODIC, EFI_TIMER_RELATIVE };
enum efi_interface_type : int { EFI_NATIVE_INTERFACE };
enum efi_locate_search_type : int { ALL_HANDLES, BY_REGISTER_NOTIFY, BY_PROTOCOL };

constexpr u32 EFI_OPEN_PROTOCOL_BY_HANDLE_PROTOCOL = 0x01;
constexpr u32 EFI_OPEN_PROTOCOL_GET_PROTOCOL = 0x02;
constexpr u32 EFI_OPEN_PROTOCOL_TEST_PROTOCOL = 0x04;
constexpr u32 EFI_OPEN_PROTOCOL_BY_CHILD_CONTROLLER = 0x08;
constexpr u32 EFI_OPEN_PROTOCOL_BY_DRIVER = 0x10;
constexpr u32 EFI_OPEN_PROTOCOL_EXCLUSIVE = 0x20;

struct efi_open_protocol_info_entry {
  efi_handle_t agent_handle, controller_handle;
  u32 attributes, open_count;
};

struct efi_boot_services {
  efi_table_hdr hdr;
  size_t (*raise_tpl)(size_t new_tpl);
  void (*restore_tpl)(size_t old_tpl);
  efi_status_t (*allocate_pages)(int type, int memory_type, size_t pages, u64 *memory);
  efi_status_t (*free_pages)(u64 memory, size_t pages);
  efi_status_t (*get_memory_map)(size_t *size, efi_mem_desc *map, size_t *key, size_t *descriptor_size, u32 *version);
  efi_status_t (*allocate_pool)(int pool_type, size_t size, void **buffer);
  efi_status_t (*free_pool)(void *buffer);
  efi_status_t (*create_event)(u32 type, size_t notify_tpl, efi_notify_function function, void *context,
                               efi_event **event);
  efi_status_t (*set_timer)(efi_event *event, efi_timer_delay type, u64 trigger_time);
  efi_status_t (*wait_for_event)(size_t count, efi_event **events, size_t *index);
  efi_status_t (*signal_event)(efi_event *event);
  efi_status_t (*close_event)(efi_event *event);
  efi_status_t (*check_event)(efi_event *event);
  efi_status_t (*install_protocol_interface)(efi_handle_t *handle, const efi_guid_t *protocol, int interface_type,
                                             void *interface);
  efi_status_t (*reinstall_protocol_interface)(efi_handle_t handle, const efi_guid_t *protocol, void *old_interface,
                                               void *new_interface);
  efi_status_t (*uninstall_protocol_interface)(efi_handle_t handle, const efi_guid_t *protocol, void *interface);
  efi_status_t (*handle_protocol)(efi_handle_t handle, const efi_guid_t *protocol, void **interface);
  void *reserved;
  efi_status_t (*register_protocol_notify)(const efi_guid_t *protocol, efi_event *event, void **registration);
  efi_status_t (*locate_handle)(efi_locate_search_type type, const efi_guid_t *protocol, void *key, size_t *size,
                                efi_handle_t *buffer);
  efi_status_t (*locate_device_path)(const efi_guid_t *protocol, efi_device_path **path, efi_handle_t *device);
  efi_status_t (*install_configuration_table)(const efi_guid_t *guid, void *table);
  efi_status_t (*load_image)(bool boot_policy, efi_handle_t parent, efi_device_path *path, void *source_buffer,
                             size_t source_size, efi_handle_t *image);
  efi_status_t (*start_image)(efi_handle_t image, size_t *exit_data_size, char16_t **exit_data);
  efi_status_t (*exit)(efi_handle_t image, efi_status_t status, size_t exit_data_size, char16_t *exit_data);
  efi_status_t (*unload_image)(efi_handle_t image);
  efi_status_t (*exit_boot_services)(efi_handle_t image, size_t map_key);
  efi_status_t (*get_next_monotonic_count)(u64 *count);
  efi_status_t (*stall)(size_t microseconds);
  efi_status_t (*set_watchdog_timer)(size_t timeout, u64 code, size_t size, char16_t *data);
  efi_status_t (*connect_controller)(efi_handle_t controller, efi_handle_t *driver_images,
                                     efi_device_path *remaining_path, bool recursive);
  efi_status_t (*disconnect_controller)(efi_handle_t controller, efi_handle_t driver_image, efi_handle_t child);
  efi_status_t (*open_protocol)(efi_handle_t handle, const efi_guid_t *protocol, void **interface, efi_handle_t agent,
                                efi_handle_t controller, u32 attributes);
  efi_status_t (*close_protocol)(efi_handle_t handle, const efi_guid_t *protocol, efi_handle_t agent,
                                 efi_handle_t controller);
  efi_status_t (*open_protocol_information)(efi_handle_t handle, const efi_guid_t *protocol,
                                            efi_open_protocol_info_entry **entries, size_t *count);
  efi_status_t (*protocols_per_handle)(efi_handle_t handle, efi_guid_t ***protocols, size_t *count);
  efi_status_t (*locate_handle_buffer)(efi_locate_search_type type, const efi_guid_t *protocol, void *key,
                                       size_t *count, efi_handle_t **buffer);
  efi_status_t (*locate_protocol)(const efi_guid_t *protocol, void *registration, void **interface);
  efi_status_t (*install_multiple_protocol_interfaces)(efi_handle_t *handle, ...);
  efi_status_t (*uninstall_multiple_protocol_interfaces)(efi_handle_t handle, ...);
  efi_status_t (*calculate_crc32)(const void *data, size_t size, u32 *crc32);
  void (*copy_mem)(void *destination, const void *source, size_t length);
  void (*set_mem)(void *buffer, size_t size, u8 value);
  efi_status_t (*create_event_ex)(u32 type, size_t notify_tpl, efi_notify_function function, void *context,
                                  const efi_guid_t *group, efi_event **event);
};
static_assert(sizeof(efi_boot_services) == 376);
constexpr u64 EFI_BOOT_SERVICES_SIGNATURE = 0x56524553544f4f42;  // "BOOTSERV"

inline constexpr efi_guid_t efi_guid_event_group_exit_boot_services = "27abf055-b1b8-4c26-8048-748f37baa2df"_guid;
inline constexpr efi_guid_t efi_guid_event_group_before_exit_boot_services =
    "8be0e274-3970-4b44-80c5-1ab9502f3bfc"_guid;
inline constexpr efi_guid_t efi_guid_event_group_virtual_address_change = "13fa7698-c831-49c7-87ea-8f43fcc25196"_guid;
inline constexpr efi_guid_t efi_guid_event_group_memory_map_change = "78bee926-692f-48fd-9edb-01422ef0d7ab"_guid;
inline constexpr efi_guid_t efi_guid_event_group_reset_system = "62da6a56-13fb-485a-a8da-a3dd7912cb6b"_guid;

}  // namespace tarn
