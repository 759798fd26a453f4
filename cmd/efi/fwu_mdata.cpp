// "fwu_mdata_read" shows which bank of firmware is used, and whether it is accepted.
#include "common/text/format.h"
#include "efi/fwu/metadata.h"
#include "shell/command.h"

namespace tarn {
namespace {

int do_fwu_mdata_read(const cmd_tbl *, int, int, char *const[]) {
  const fwu_data &data = *fwu_get_data();
  printf("\tFWU Metadata\n");
  printf("crc32: %#x\n", data.crc32);
  printf("version: %#x\n", data.version);
  printf("active_index: %#x\n", data.active_index);
  printf("previous_active_index: %#x\n", data.previous_active_index);
  if (data.version == 2)
    for (int i = 0; i < int(std::size(data.bank_state)); i++) printf("bank_state[%d]: %#x\n", i, data.bank_state[i]);
  printf("\tImage Info\n");
  for (const fwu_image_entry &image : data.fwu_images) {
    printf("\nImage Type Guid: %pUL\n", &image.image_type_guid);
    printf("Location Guid: %pUL\n", &image.location_guid);
    for (const fwu_image_bank_info &bank : image.img_bank_info) {
      printf("Image Guid:  %pUL\n", &bank.image_guid);
      printf("Image Acceptance: %s\n", bank.accepted == 1 ? "yes" : "no");
    }
  }
  return CMD_RET_SUCCESS;
}

}  // namespace

COMMAND(fwu_mdata_read) = {
    .name = "fwu_mdata_read",
    .maxargs = 1,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_fwu_mdata_read,
    .usage = "Read and print FWU metadata",
};

}  // namespace tarn
