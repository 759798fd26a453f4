// Scripts inside images.
#include <libfdt.h>

#include "boot/fit/fit.h"
#include "boot/fit/image_signature.h"
#include "boot/fit/only_signed.h"
#include "boot/image.h"
#include "common/console/console.h"
#include "common/text/format.h"
#include "lib/text/byte_order_mark.h"
#include "shell/cli.h"

namespace tarn {
namespace {

// Finds the script in a legacy or FIT image in memory and runs it. image_locate_script() chooses
// by format between legacy_script() and fit_script(), which check the image and point a Script
// into it. The text is not copied, so it lasts only as long as the image stays in place. In a FIT
// image, the script is the named subimage, or the one of the configuration, or the default image.
// cmd_source_script() adds the board's rule about signed images before the search and runs the
// result.
struct Script {
  char *text = nullptr;
  size_t length = 0;
};

int refuse(const char *message) {
  puts(message);
  return 1;
}

int legacy_script(const legacy_img_hdr *hdr, bool verify, Script &script) {
  if (!image_check_magic(hdr)) return refuse("Bad magic number\n");
  // The type and the sizes are used only after this check, so a damaged header is refused before
  // anything relies on it.
  if (!image_check_hcrc(hdr)) return refuse("Bad header crc\n");
  if (verify && !image_check_dcrc(hdr)) return refuse("Bad data crc\n");
  if (hdr->ih_type != IH_TYPE_SCRIPT) return refuse("Bad image type\n");
  ulong data, length;
  image_multi_getimg(hdr, 0, &data, &length);
  if (!length) return refuse("Empty Script\n");
  // Only the first part is run; any others are ignored.
  script = {reinterpret_cast<char *>(data), length};
  return 0;
}

// The image that "/images" names as its default.
int default_subimage(const void *fit, const char **name) {
  // A missing node needs no check: libfdt finds no property at a negative offset, so the name
  // becomes null.
  int images = fdt_path_offset(fit, "/images");
  *name = fdt_stringlist_get(fit, images, "default", 0, nullptr);
  return *name ? 0 : refuse("No FIT subimage unit name\n");
}

// Returns 0 with the node still -1 if the default image should be used. That can happen only when
// the user named no configuration.
int configured_script(const void *fit, const char *confname, bool verify, int *node) {
  bool named = confname && *confname;
  *node = -1;
  int config = fit_conf_get_node(fit, named ? confname : nullptr);
  if (config < 0 && named) {
    printf("Could not find config %s\n", confname);
    return 1;
  }
  // This comes before the "script" property is read, so that the property is taken from a
  // configuration that has passed.
  if (verify && fit_config_verify(fit, config)) return 1;
  *node = fit_conf_get_prop_node(fit, config, "script", 0);
  if (*node >= 0) return 0;
  if (named) {
    printf("Could not find script in %s\n", confname);
    return 1;
  }
  // The default image is used instead, unless a signature is required: no configuration's signature covers it.
  return verify && fit_config_verify(fit, -FDT_ERR_NOTFOUND);
}

int fit_script(const void *fit, const char *fit_uname, const char *confname, bool verify, Script &script) {
  if (fit_check_format(fit, ~0ul)) return refuse("Bad FIT image format\n");
  int node = -1;
  // Naming a subimage bypasses the configuration and with it the configuration's signature.
  if (fit_uname && !fit_image_may_stand_alone())
    return refuse("Can't run a script by itself: this board requires a signed configuration\n");
  if (!fit_uname && configured_script(fit, confname, verify, &node)) return 1;
  if (node < 0) {
    // An empty name has skipped the configuration above, and here it selects the default image.
    if ((!fit_uname || !*fit_uname) && default_subimage(fit, &fit_uname)) return 1;
    node = fit_image_get_node(fit, fit_uname);
    if (node < 0) {
      printf("Can't find '%s' FIT subimage\n", fit_uname);
      return 1;
    }
  }
  if (!fit_image_check_type(fit, node, IH_TYPE_SCRIPT)) return refuse("Not a image image\n");
  if (verify && !fit_image_verify(fit, node)) return refuse("Bad Data Hash\n");
  const void *data;
  if (fit_image_get_data_and_size(fit, node, &data, &script.length))
    return refuse("Could not find script subimage data\n");
  script.text = static_cast<char *>(const_cast<void *>(data));
  return 0;
}

}  // namespace

// An unknown format leaves the outputs unset, so callers must look at the result first.
int image_locate_script(void *buf, int, const char *fit_uname, const char *confname, char **datap, uint *lenp) {
  bool verify = images_are_verified();
  Script script;
  int ret;
  switch (genimg_get_format(buf)) {
    case IMAGE_FORMAT_LEGACY: ret = legacy_script(static_cast<legacy_img_hdr *>(buf), verify, script); break;
    case IMAGE_FORMAT_FIT: ret = fit_script(buf, fit_uname, confname, verify, script); break;
    default: puts("Wrong image format for \"source\" command\n"); return -1;
  }
  *datap = script.text;
  *lenp = script.length;
  return ret;
}

int cmd_source_script(ulong addr, const char *fit_uname, const char *confname) {
  void *image = reinterpret_cast<void *>(addr);
  if (only_signed_images() && genimg_get_format(image) != IMAGE_FORMAT_FIT)
    return refuse("This board runs only scripts from signed FIT images\n");
  char *data;
  uint len;
  if (image_locate_script(image, 0, fit_uname, confname, &data, &len)) return 1;
  // Otherwise the mark would become part of the first command's name.
  std::string_view script = without_byte_order_mark({data, len});
  return run_command_list(script.data(), int(script.size()), 0);
}

}  // namespace tarn
