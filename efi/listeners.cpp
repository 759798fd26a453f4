// Event listeners that inform UEFI about other layers, which don't call it: see common/events/event.h. Listeners that
// belong to a part of UEFI are in the files of that part.
#include "common/events/event.h"
#include "common/text/format.h"
#include "efi/efi_loader.h"

namespace tarn {
namespace {

// Remembers where a program came from, in case it is started from memory.
int remember_boot_device(void *, event *event) {
  const event_file_loaded &file = event->data.file_loaded;
  efi_set_bootdev(file.device, file.unit, file.path, file.buffer, file.size);
  return 0;
}
EVENT_LISTENER(EVT_FILE_LOADED, remember_boot_device);

int keep_dhcp_reply(void *, event *event) {
  efi_net_set_dhcp_ack(event->data.dhcp_reply.message, event->data.dhcp_reply.length);
  return 0;
}
EVENT_LISTENER(EVT_DHCP_REPLY, keep_dhcp_reply);

char16_t *device_path_text(void *path) { return efi_dp_str(static_cast<const efi_device_path *>(path)); }
void release_text(char16_t *text) { efi_free_pool(text); }

}  // namespace

POINTER_FORMAT(device_path) = {'D', device_path_text, release_text};

}  // namespace tarn
