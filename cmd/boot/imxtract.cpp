// "imxtract": extracts one part of an image that has several.
#include "arch/arm/cpu/armv8/cpu.h"
#include "boot/fit/fit.h"
#include "boot/image.h"
#include "cmd/memory_operand.h"
#include "common/console/console.h"
#include "common/decompress/decompress.h"
#include "common/text/format.h"
#include "env/env.h"
#include "memory_map/ram.h"
#include "shell/command.h"
#include "shell/numbers.h"

namespace tarn {
namespace {

constexpr ulong kLargestPart = 0x800000;

struct Part {
  ulong data = 0, length = 0;
  u8 comp = IH_COMP_NONE;
};

int refuse(const char *message) {
  puts(message);
  return 1;
}

int needs_destination(const cmd_tbl *cmdtp) {
  printf("Must specify load address for %s command with compressed image\n", cmdtp->name);
  return 1;
}

int find_legacy_part(const cmd_tbl *cmdtp, const legacy_img_hdr *hdr, ulong number, bool verify, bool has_destination,
                     Part &part) {
  printf("## Copying part %d from legacy image at %08lx ...\n", int(number), ulong(hdr));
  if (!image_check_magic(hdr)) return refuse("Bad Magic Number\n");
  if (!image_check_hcrc(hdr)) return refuse("Bad Header Checksum\n");
  if (hdr->ih_type != IH_TYPE_MULTI && hdr->ih_type != IH_TYPE_SCRIPT) {
    printf("Wrong Image Type for %s command\n", cmdtp->name);
    return 1;
  }
  part.comp = hdr->ih_comp;
  if (part.comp != IH_COMP_NONE && !has_destination) return needs_destination(cmdtp);
  if (verify) {
    puts("   Verifying Checksum ... ");
    if (!image_check_dcrc(hdr)) return refuse("Bad Data CRC\n");
    puts("OK\n");
  }
  if (number >= image_multi_count(hdr)) return refuse("Bad Image Part\n");
  image_multi_getimg(hdr, number, &part.data, &part.length);
  return 0;
}

int find_fit_part(const cmd_tbl *cmdtp, const void *fit, const char *name, bool verify, bool has_destination,
                  Part &part) {
  if (!name) return refuse("No FIT subimage unit name\n");
  printf("## Copying '%s' subimage from FIT image at %08lx ...\n", name, ulong(fit));
  if (fit_check_format(fit, ~0ul)) return refuse("Bad FIT image format\n");
  int node = fit_image_get_node(fit, name);
  if (node < 0) {
    printf("Can't find '%s' FIT subimage\n", name);
    return 1;
  }
  if (fit_image_get_comp(fit, node, &part.comp)) part.comp = IH_COMP_NONE;
  if (part.comp != IH_COMP_NONE && !has_destination) return needs_destination(cmdtp);
  if (verify && !fit_image_verify(fit, node)) return refuse("Bad Data Hash\n");
  const void *data;
  if (fit_image_get_data_and_size(fit, node, &data, &part.length))
    return refuse("Could not find script subimage data\n");
  part.data = ulong(data);
  return 0;
}

int copy_part(ulong number, Part &part, ulong destination) {
  void *to = reinterpret_cast<void *>(destination);
  if (!check_target(destination, part.length)) return 1;
  ulong room = std::min(kLargestPart, writable_memory_at(destination));
  switch (part.comp) {
    case IH_COMP_NONE:
      printf("   Loading part %d ... ", int(number));
      memmove_wd(to, reinterpret_cast<void *>(part.data), part.length);
      break;
    case IH_COMP_GZIP: {
      printf("   Uncompressing part %d ... ", int(number));
      const void *packed = reinterpret_cast<void *>(part.data);
      const HeapPtr<std::byte> copy = copy_out_of_the_way(packed, part.length, destination, room);
      if (gunzip(to, room, static_cast<const u8 *>(packed), &part.length))
        return refuse("GUNZIP ERROR - image not loaded\n");
      break;
    }
    default: printf("Unimplemented compression type %d\n", part.comp); return 1;
  }
  puts("OK\n");
  flush_cache(destination, align_up(part.length, kCacheLine));
  return 0;
}

int do_imgextract(const cmd_tbl *cmdtp, int, int argc, char *const argv[]) {
  Numbers numbers{argc, argv};
  ulong address = numbers.hex(1, image_load_addr), destination = numbers.hex(3);
  if (numbers.refused()) return CMD_RET_FAILURE;
  const char *selection = argc > 2 ? argv[2] : nullptr;
  ulong number = selection ? leading_hex(selection) : 0;  // for a FIT image, `selection` is a name
  bool has_destination = argc > 3, verify = env_get_yesno("verify") != 0;

  void *image = reinterpret_cast<void *>(address);
  Part part;
  int ret;
  switch (genimg_get_format(image)) {
    case IMAGE_FORMAT_LEGACY:
      ret = find_legacy_part(cmdtp, static_cast<legacy_img_hdr *>(image), number, verify, has_destination, part);
      break;
    case IMAGE_FORMAT_FIT: ret = find_fit_part(cmdtp, image, selection, verify, has_destination, part); break;
    default: return refuse("Invalid image type for imxtract\n");
  }
  if (!ret && has_destination) ret = copy_part(number, part, destination);
  if (ret) return ret;
  env_set_hex("fileaddr", part.data);
  env_set_hex("filesize", part.length);
  return 0;
}

}  // namespace

COMMAND(imxtract) = {.name = "imxtract",
                     .maxargs = 4,
                     .cmd_rep = cmd_always_repeatable,
                     .cmd = do_imgextract,
                     .usage = "extract a part of a multi-image",
                     .help =
                         "addr part [dest]\n"
                         "    - extract <part> from legacy image at <addr> and copy to <dest>\n"
                         "addr uname [dest]\n"
                         "    - extract <uname> subimage from FIT image at <addr> and copy to <dest>"};

}  // namespace tarn
