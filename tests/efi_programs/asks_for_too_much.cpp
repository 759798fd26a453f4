// Asks the services for more than there is room for. The number of the first one that gives it is what the program
// returns.
#include "efi/api/boot_services.h"
#include "efi/api/dt_fixup.h"
#include "efi/api/graphics_output.h"
#include "efi/api/network.h"
#include "efi/api/system_table.h"

using namespace tarn;

namespace {

// Makes four requests that the firmware must refuse: drawing outside the screen, changing a device
// tree in too small a buffer, receiving a frame into too small a buffer, and leaving the boot
// services with an old key. Each check returns true only if the refusal has the right status. The
// key comes last, because a successful exit would take away the services that the others call.
efi_boot_services *boot;

template <class Interface>
Interface *find_protocol(const efi_guid_t &guid) {
  // Stays null if the protocol isn't found, which callers treat as a failed check.
  void *interface = nullptr;
  boot->locate_protocol(&guid, nullptr, &interface);
  return static_cast<Interface *>(interface);
}

bool picture_beside_the_screen() {
  auto *screen = find_protocol<efi_gop>(efi_gop_guid);
  if (!screen) return false;
  efi_gop_pixel pixels[2] = {};
  const u32 width = screen->mode->info->width, height = screen->mode->info->height;
  auto draw = [&](size_t x, size_t y) {
    return screen->blt(screen, pixels, EFI_BLT_BUFFER_TO_VIDEO, 0, 0, x, y, 2, 1, 0);
  };
  // The strip is 2 pixels wide and 1 high. On a screen 1280 wide, x = 1278 just fits and x = 1279
  // sticks out by one. With the largest size_t, x + 2 wraps around to 1, so a check of the plain
  // sum would let it pass.
  return draw(width - 2, height - 1) == EFI_SUCCESS && draw(width - 1, 0) == EFI_INVALID_PARAMETER &&
         draw(0, height) == EFI_INVALID_PARAMETER && draw(~size_t{0}, 0) == EFI_INVALID_PARAMETER;
}

bool is_tree(const efi_guid_t &guid) {
  for (size_t i = 0; i < sizeof guid.b; ++i)
    if (guid.b[i] != efi_guid_fdt.b[i]) return false;
  return true;
}

bool tree_without_room_for_changes(const efi_system_table &system) {
  auto *fixup = find_protocol<efi_dt_fixup_protocol>(efi_dt_fixup_protocol_guid);
  for (size_t i = 0; fixup && i < system.nr_tables; ++i) {
    if (!is_tree(system.tables[i].guid)) continue;
    // One byte can't hold any tree. The call must also replace it with the size that is needed.
    size_t size = 1;
    return fixup->fixup(fixup, system.tables[i].table, &size, EFI_DT_APPLY_FIXUPS) == EFI_BUFFER_TOO_SMALL && size > 1;
  }
  return false;
}

// The answer to a question for the neighbour's address.
bool frame_for_a_small_buffer() {
  auto *network = find_protocol<efi_simple_network>(efi_net_guid);
  if (!network || network->start(network) || network->initialize(network, 0, 0)) return false;
  // This is a broadcast ARP request. The sender's hardware address stands at bytes 6 and 22, its
  // IP address at 28 and the wanted one at 38. The 42 bytes are padded to 60, the minimum for
  // Ethernet.
  static u8 frame[60] = {0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0, 0, 0, 0, 0, 0, 8, 6, 0, 1, 8, 0, 6, 4, 0, 1};
  for (int i = 0; i < 6; ++i) frame[6 + i] = frame[22 + i] = network->mode->current_address.mac_addr[i];
  constexpr u8 own[] = {10, 0, 2, 15}, neighbour[] = {10, 0, 2, 2};
  for (int i = 0; i < 4; ++i) frame[28 + i] = own[i], frame[38 + i] = neighbour[i];
  if (network->transmit(network, 0, sizeof frame, frame, nullptr, nullptr, nullptr)) return false;
  u8 buffer[64] = {};
  size_t size;
  efi_status_t status = EFI_NOT_READY;
  for (int i = 0; i < 1000 && status == EFI_NOT_READY; ++i) {
    boot->stall(1000);
    // `size` claims 20 bytes although the buffer has 64, and is set again for each try because the
    // call may change it. With a stall of 1 ms, 1000 tries take about a second.
    status = network->receive(network, nullptr, &(size = 20), buffer, nullptr, nullptr, nullptr);
  }
  // Bytes 20 and 21 of an ARP answer are 0 and 2, so a zero at 21 shows that nothing was written
  // past the claimed 20 bytes.
  return status == EFI_BUFFER_TOO_SMALL && size >= 42 && !buffer[20] && !buffer[21] && !network->shutdown(network) &&
         !network->stop(network);
}

// Since the key was made, there may be other memory in use.
bool end_with_an_old_key(efi_handle_t image) {
  alignas(64) static u8 map[16384];
  size_t size = sizeof map, key, descriptor_size;
  u32 version;
  void *memory;
  // The allocation comes between making the key and using it, which makes the key old. Freeing the
  // memory afterwards shows that the boot services still work after the refusal.
  return !boot->get_memory_map(&size, reinterpret_cast<efi_mem_desc *>(map), &key, &descriptor_size, &version) &&
         !boot->allocate_pool(EFI_LOADER_DATA, 1, &memory) &&
         boot->exit_boot_services(image, key) == EFI_INVALID_PARAMETER && !boot->free_pool(memory);
}

}  // namespace

extern "C" efi_status_t efi_main(efi_handle_t image, efi_system_table *system) {
  boot = system->boottime;
  if (!picture_beside_the_screen()) return EFI_ERROR_BIT | 1;
  if (!tree_without_room_for_changes(*system)) return EFI_ERROR_BIT | 2;
  if (!frame_for_a_small_buffer()) return EFI_ERROR_BIT | 3;
  return end_with_an_old_key(image) ? EFI_SUCCESS : EFI_ERROR_BIT | 4;
}
