// Ends without cleaning up, and prints the address of its memory, so that the test can overwrite it. The program isn't
// relocated, so it sets its pointers at run time.
#include "efi/api/block_io.h"
#include "efi/api/boot_services.h"
#include "efi/api/console.h"
#include "efi/api/device_path.h"
#include "efi/api/driver_binding.h"
#include "efi/api/image.h"
#include "efi/api/network.h"
#include "efi/api/system_table.h"

using namespace tarn;

namespace {

// Registers events, a key handler, a disk, a RAM disk, a driver and a configuration table, then
// leaves from inside a disk read. The way out has two layers: efi_main reads from `partition`,
// whose driver passes the read on to read_blocks, and this calls exit with the handle of the
// image. The error numbers 1 to 5 tell which group of steps failed, and 6 means that the last read
// returned. The functions and most of the data that the loader gets pointers to lie in the image
// itself.
efi_boot_services *boot;

void ignore(efi_event *, void *) {}
efi_status_t ignore_key(efi_key_data *) { return EFI_SUCCESS; }

bool wait_for_everything(efi_system_table *system) {
  efi_event *timer, *group, *protocol, *exit;
  void *registration;
  // Success is 0, so the chain stops at the first call that fails. The timer counts in units of
  // 100 ns, so a period of 10 makes it due every microsecond.
  if (boot->create_event(EVT_TIMER | EVT_NOTIFY_SIGNAL, TPL_CALLBACK, ignore, nullptr, &timer) ||
      boot->set_timer(timer, EFI_TIMER_PERIODIC, 10) ||
      boot->create_event(EVT_SIGNAL_EXIT_BOOT_SERVICES, TPL_NOTIFY, ignore, nullptr, &exit) ||
      boot->create_event_ex(EVT_NOTIFY_SIGNAL, TPL_NOTIFY, ignore, nullptr, &efi_guid_event_group_memory_map_change,
                            &group) ||
      boot->create_event(EVT_NOTIFY_SIGNAL, TPL_CALLBACK, ignore, nullptr, &protocol) ||
      boot->register_protocol_notify(&efi_guid_loaded_image, protocol, &registration))
    return false;
  void *interface;
  if (boot->handle_protocol(system->con_in_handle, &efi_guid_text_input_ex_protocol, &interface)) return false;
  auto *input = static_cast<efi_simple_text_input_ex_protocol *>(interface);
  efi_key_data any{};
  // This overwrites the registration of the protocol event, which is fine because neither value is
  // used to unregister anything.
  return !input->register_key_notify(input, &any, ignore_key, &registration);
}

struct VendorPath {
  efi_device_path_vendor vendor;
  efi_device_path end;
};
constexpr VendorPath vendor_path(u8 type, const efi_guid_t &guid) {
  // A vendor node has subtype 3 among the media paths (type 4), but 4 among the hardware paths
  // (type 1). The length covers the vendor node alone, as the end node has its own header.
  return {{{type, type == 4 ? u8(3) : u8(4), sizeof(efi_device_path_vendor)}, guid},
          {DEVICE_PATH_TYPE_END, DEVICE_PATH_SUB_TYPE_END, sizeof(efi_device_path)}};
}

u8 blocks[64][512];
// last_block is the number of the last block, not a count, so it must stay one less than the
// length of `blocks`. read_blocks enforces io_align.
efi_block_io_media media{.media_present = true, .block_size = 512, .io_align = 4096, .last_block = 63};

// Must be null when offer_disk installs the protocols, so that a new handle is made and stored
// here. read_blocks then uses it to name the disk.
efi_handle_t disk_handle;
// Set if the disk could be disconnected from its driver in the middle of a read. offer_disk counts
// that as a failure.
bool may_go_while_read;
efi_handle_t exits_while_read;  // the handle of this image, if it is to exit during a read

efi_status_t read_blocks(efi_block_io *, u32, u64 first, size_t size, void *buffer) {
  // This comes before the exit, so a read ends the program only if the buffer that arrives here is
  // aligned to 4096 bytes.
  if (reinterpret_cast<u64>(buffer) % media.io_align) return EFI_INVALID_PARAMETER;
  if (exits_while_read) boot->exit(exits_while_read, EFI_SUCCESS, 0, nullptr);
  // The driver that asked for this read is still waiting for it, so the attempt to disconnect it
  // is expected to fail.
  if (!boot->disconnect_controller(disk_handle, nullptr, nullptr)) may_go_while_read = true;
  boot->copy_mem(buffer, blocks[first], size);
  return EFI_SUCCESS;
}
efi_status_t write_blocks(efi_block_io *, u32, u64 first, size_t size, void *buffer) {
  boot->copy_mem(blocks[first], buffer, size);
  return EFI_SUCCESS;
}

efi_block_io *partition;

// Installs a disk with one partition. The loader's own driver serves the partition, which the program keeps open.
bool offer_disk() {
  static VendorPath path = vendor_path(1, "5d4d5ba8-1a35-4e0b-9c8c-000000000001"_guid);
  constexpr u8 kEntry[] = {0, 0, 0, 0, 0x83, 0, 0, 0, 8, 0, 0, 0, 32};
  // The first partition entry of a master boot record begins at byte 446, and the signature fills
  // the last two bytes of the block. kEntry has 13 of the entry's 16 bytes; the other three stay
  // zero because `blocks` is static.
  for (size_t i = 0; i < sizeof kEntry; ++i) blocks[0][446 + i] = kEntry[i];
  blocks[0][510] = 0x55;
  blocks[0][511] = 0xaa;
  void *memory;
  if (boot->allocate_pool(EFI_LOADER_DATA, sizeof(efi_block_io), &memory)) return false;
  auto *disk = static_cast<efi_block_io *>(memory);
  *disk = {.media = &media, .read_blocks = read_blocks, .write_blocks = write_blocks};
  // The null pointer ends the list of GUIDs and interfaces. Connecting comes after the partition
  // table is complete, since the driver reads it then, and may_go_while_read has a meaning only
  // after these reads.
  if (boot->install_multiple_protocol_interfaces(&disk_handle, &efi_guid_device_path, &path, &efi_block_io_guid, disk,
                                                 nullptr) ||
      boot->connect_controller(disk_handle, nullptr, nullptr, true) || may_go_while_read)
    return false;
  size_t count;
  efi_handle_t *disks;
  // The disk and its partition both have block I/O, hence at least two handles. Taking the last
  // one relies on the partition, as the newest handle, being at the end of the list.
  return !boot->locate_handle_buffer(BY_PROTOCOL, &efi_block_io_guid, nullptr, &count, &disks) && count >= 2 &&
         !boot->open_protocol(disks[count - 1], &efi_block_io_guid, reinterpret_cast<void **>(&partition), disk_handle,
                              disk_handle, EFI_OPEN_PROTOCOL_EXCLUSIVE);
}

efi_status_t load_nothing(efi_load_file_protocol *, efi_device_path *, bool, size_t *, void *) { return EFI_NOT_FOUND; }

bool offer_initrd() {
  static VendorPath path = vendor_path(4, efi_lf2_initrd_guid);
  static efi_load_file_protocol load_file;
  // Set here and not in an initializer, because the address of the function is known only at run
  // time.
  load_file.load_file = load_nothing;
  efi_handle_t handle = nullptr;
  return !boot->install_multiple_protocol_interfaces(&handle, &efi_guid_device_path, &path,
                                                     &efi_guid_load_file2_protocol, &load_file, nullptr);
}

efi_status_t supports_nothing(efi_driver_binding_protocol *, efi_handle_t, efi_device_path *) {
  return EFI_UNSUPPORTED;
}

bool offer_driver(efi_handle_t image) {
  static efi_driver_binding_protocol binding;
  // Since every controller is refused, the members for starting and stopping can stay null.
  binding.supported = supports_nothing;
  binding.image_handle = image;
  efi_handle_t handle = nullptr;
  return !boot->install_multiple_protocol_interfaces(&handle, &efi_guid_driver_binding_protocol, &binding, nullptr);
}

bool start_network() {
  void *interface;
  if (boot->locate_protocol(&efi_net_guid, nullptr, &interface)) return false;
  auto *network = static_cast<efi_simple_network *>(interface);
  return !network->start(network) && !network->initialize(network, 0, 0);
}

void print_number(efi_simple_text_output_protocol *out, u64 number) {
  char16_t text[] = u"0000000000000000 ";
  // Fills the digits from the right, lowest four bits first: 0x1a puts `a` at index 15, `1` at
  // index 14 and zeros before them. The blank at index 16 stays and separates two numbers.
  for (int i = 16; i--; number >>= 4) text[i] = u"0123456789abcdef"[number & 15];
  out->output_string(out, text);
}

}  // namespace

extern "C" efi_status_t efi_main(efi_handle_t image, efi_system_table *system) {
  boot = system->boottime;
  void *info;
  if (!wait_for_everything(system)) return EFI_ERROR_BIT | 1;
  if (!offer_disk()) return EFI_ERROR_BIT | 2;
  if (!start_network() || !offer_initrd() || !offer_driver(image)) return EFI_ERROR_BIT | 3;
  static u64 table = 1;
  if (boot->install_configuration_table(&efi_block_io_guid, &table)) return EFI_ERROR_BIT | 4;
  if (boot->handle_protocol(image, &efi_guid_loaded_image, &info)) return EFI_ERROR_BIT | 5;
  system->con_out->output_string(system->con_out, u"lay at ");
  print_number(system->con_out, reinterpret_cast<u64>(static_cast<efi_loaded_image *>(info)->image_base));
  print_number(system->con_out, static_cast<efi_loaded_image *>(info)->image_size);
  // Must not be set earlier, or the reads during offer_disk would already end the program. The
  // address has to be printed before the read for the same reason: nothing after it is meant to
  // run.
  exits_while_read = image;
  alignas(512) static u8 block[512];
  partition->read_blocks(partition, partition->media->media_id, partition->media->last_block, sizeof block, block);
  return EFI_ERROR_BIT | 6;
}
