// Loads images from a FIT image for a boot: selects them by configuration, verifies them, copies them to their load
// addresses, and applies the configuration's overlays to the device tree.
#include <algorithm>
#include <cstring>

#include <libfdt.h>

#include "boot/bootm.h"
#include "boot/fit/fit.h"
#include "boot/fit/image_signature.h"
#include "boot/fit/only_signed.h"
#include "boot/os_place.h"
#include "common/console/console.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "common/time/bootstage.h"
#include "devicetree/fdt_support.h"
#include "lib/error_codes.h"
#include "memory_map/ram.h"

namespace tarn {
namespace {

constexpr ulong kLargestExpansion = 20;  // times the compressed size; kernels and ramdisks are unpacked elsewhere
constexpr int kOverlayRoom = 4096;
constexpr char kPrintPrefix[] = "   ";

// What is asked for, and where to report progress.
struct Request {
  bootm_headers *images;
  const void *fit;
  int type, phase, arch;
  int stage;
  fit_load_op load_op;
  const char *role;  // the property of a configuration that names such an image
  bool is_listed;    // by a configuration that has been checked

  void reached(int step) const { bootstage_mark_name(stage + step, "fit_image_load"); }
  int fail(int step, int error) const {
    bootstage_error_name(stage + step, "fit_image_load");
    return error;
  }
};

struct Loaded {
  int node = -1;
  ulong data = 0, length = 0;
  HeapPtr<std::byte> buffer;  // owns the data if it was moved to the heap
  bool at_load_address = false;
};

const char *role_of(int type) {
  switch (type) {
    case IH_TYPE_STANDALONE: return "standalone";
    case IH_TYPE_KERNEL: return "kernel";
    case IH_TYPE_RAMDISK: return "ramdisk";
    case IH_TYPE_FIRMWARE: return "firmware";
    case IH_TYPE_FLATDT: return "fdt";
    case IH_TYPE_X86_SETUP: return "setup";
    case IH_TYPE_LOADABLE: return "loadables";
    case IH_TYPE_FPGA: return "fpga";
  }
  return "unknown";
}

// How many bytes can be written at an address before reaching something that the boot still needs: the running loader,
// the FIT image, or parts that were found and checked earlier.
ulong room_at(const Request &request, ulong address) {
  const ulong fit = ulong(request.fit), fit_size = request.type == IH_TYPE_KERNEL ? 0 : fit_get_end(request.fit) - fit;
  struct lmb loader;
  lmb_init(&loader);
  arch_lmb_reserve(&loader);
  return std::min({lmb_room_before_reserved(&loader, address), room_before(address, fit, fit_size),
                   bootm_room_before_parts(request.images, address)});
}

// Prints the result of a check on the line that announced it.
int verified(const Request &request, bool good) {
  puts(good ? "OK\n" : "Bad Data Hash\n");
  return good ? 0 : request.fail(5, -EACCES);
}

int check_container(const Request &request) {
  int error = fit_check_format(request.fit, ~0ul);
  if (!error) return 0;
  printf("Bad FIT %s image format! (err=%d)\n", request.role, error);
  if (error == -EADDRNOTAVAIL) puts("Signature checking prevents use of unit addresses (@) in nodes\n");
  return request.fail(0, error);
}

// Finds a configuration and checks its signatures. `name` becomes the node's name when it is null.
int choose_configuration(const Request &request, const char *&name, int &config) {
  request.reached(2);
  config = fit_conf_get_node(request.fit, name);
  if (config < 0) {
    puts("Could not find configuration node\n");
    return request.fail(2, -ENOENT);
  }
  const char *node_name = fdt_get_name(request.fit, config, nullptr);
  if (!name) name = node_name;
  printf("   Using '%s' configuration\n", node_name);
  if (request.type == IH_TYPE_KERNEL) request.images->fit_uname_cfg = node_name;
  if (request.images->verify) {
    puts("   Verifying Hash Integrity ... ");
    if (int ret = verified(request, !fit_config_verify(request.fit, config))) return ret;
  }
  bootstage_mark_name(BOOTSTAGE_ID_FIT_CONFIG, "fit_image_load");
  return 0;
}

// Firmware and secure-world images may take any role.
bool suits(const Request &request, int node) {
  if (request.type == IH_TYPE_LOADABLE) return true;
  u8 type, os;
  (void)fit_image_get_type(request.fit, node, &type);  // if missing, it counts as unknown
  (void)fit_image_get_os(request.fit, node, &os);
  bool right_type = type == request.type || type == IH_TYPE_FIRMWARE || type == IH_TYPE_TEE ||
                    (request.type == IH_TYPE_KERNEL && type == IH_TYPE_KERNEL_NOLOAD);
  if (!right_type) return false;
  if (request.type == IH_TYPE_FLATDT || request.type == IH_TYPE_FPGA) return true;
  constexpr int systems[] = {IH_OS_LINUX, IH_OS_QTARN, IH_OS_TEE, IH_OS_OPENRTOS, IH_OS_EFI, IH_OS_VXWORKS};
  return std::ranges::find(systems, int(os)) != std::end(systems);
}

int check_image(const Request &request, int node) {
  printf("   Trying '%s' %s subimage\n", fdt_get_name(request.fit, node, nullptr), request.role);
  fit_image_print(request.fit, node, kPrintPrefix);
  if (request.images->verify) {
    puts("   Verifying Hash Integrity ... ");
    if (int ret = verified(request, fit_image_verify(request.fit, node))) return ret;
  }
  request.reached(5);

  // Only the kernel's architecture decides in which state the processor enters the OS; the default is AArch64.
  if (request.type == IH_TYPE_KERNEL) (void)fit_image_get_arch(request.fit, node, &request.images->os.arch);
  request.reached(6);
  if (suits(request, node)) return 0;
  u8 os;
  (void)fit_image_get_os(request.fit, node, &os);  // if missing, it is printed as unknown
  printf("No %s %s %s Image\n", genimg_get_os_name(os), genimg_get_arch_name(request.arch),
         genimg_get_type_name(request.type));
  return request.fail(6, -EIO);
}

int choose_destination(const Request &request, Loaded &image) {
  if (request.load_op == FIT_LOAD_IGNORED) return 0;
  ulong load;
  if (fit_image_get_load(request.fit, image.node, &load)) {
    if (request.load_op != FIT_LOAD_REQUIRED) return 0;
    printf("Can't get %s subimage load address!\n", request.role);
    return request.fail(9, -EBADF);
  }
  if (!load && request.load_op == FIT_LOAD_OPTIONAL_NON_ZERO) return 0;
  if (load < gd->ram_base || image.length > std::min(room_at(request, load), memory_at(load))) {
    printf("Error: %s overwritten\n", request.role);
    return -EXDEV;
  }
  printf("   Loading %s from 0x%08lx to 0x%08lx\n", request.role, image.data, load);
  image.at_load_address = load != image.data || request.type != IH_TYPE_FLATDT;  // a tree can't grow inside the FIT
  image.data = load;
  return 0;
}

int unpack(const Request &request, int comp, const void *payload, Loaded &image) {
  ulong room = std::min<ulong>(image.length * kLargestExpansion, ~0u);
  HeapPtr<std::byte> copy;
  if (!image.at_load_address) {
    image.buffer.reset(static_cast<std::byte *>(malloc(room)));
    if (!image.buffer) {
      printf("Error decompressing %s\n", request.role);
      return -ENOMEM;
    }
    image.data = ulong(image.buffer.get());
  } else {
    room = std::min(room, room_at(request, image.data));
    copy = copy_out_of_the_way(payload, image.length, image.data, room);
  }
  ulong end;
  if (image_decomp(comp, image.data, ulong(payload), request.type, reinterpret_cast<void *>(image.data),
                   const_cast<void *>(payload), image.length, room, &end)) {
    printf("Error decompressing %s\n", request.role);
    return -ENOEXEC;
  }
  image.length = end - image.data;
  return 0;
}

int bring_in(const Request &request, const void *payload, Loaded &image) {
  u8 comp = IH_COMP_NONE;
  (void)fit_image_get_comp(request.fit, image.node, &comp);  // often missing if nothing is compressed
  bool unpacked_later =
      request.type == IH_TYPE_KERNEL || request.type == IH_TYPE_KERNEL_NOLOAD || request.type == IH_TYPE_RAMDISK;
  if (comp != IH_COMP_NONE && !unpacked_later) return unpack(request, comp, payload, image);
  if (image.at_load_address) memmove_wd(reinterpret_cast<void *>(image.data), payload, image.length);
  if (comp != IH_COMP_NONE && request.type == IH_TYPE_RAMDISK)
    puts("WARNING: 'compression' nodes for ramdisks are deprecated, please fix your .its file!\n");
  return 0;
}

bool holds_tree(const Loaded &image) {
  const void *tree = reinterpret_cast<const void *>(image.data);
  return image.length >= sizeof(fdt_header) && !fdt_check_header(tree) && fdt_totalsize(tree) <= image.length;
}

// `uname` and `config` select the image if they are set, and receive the names that were used.
int load_image(const Request &request, const char *&uname, const char *&config, Loaded &image) {
  printf("## Loading %s from FIT Image at %08lx ...\n", request.role, ulong(request.fit));
  request.reached(0);
  if (int ret = check_container(request)) return ret;
  request.reached(1);
  if (uname) {
    request.reached(3);
    if (!request.is_listed && !fit_image_may_stand_alone()) {
      printf("Can't use '%s' by itself: this board requires a signed configuration\n", uname);
      return request.fail(3, -EACCES);
    }
    image.node = fit_image_get_node(request.fit, uname);
  } else {
    int chosen;
    if (int ret = choose_configuration(request, config, chosen)) return ret;
    image.node = fit_conf_get_prop_node(request.fit, chosen, request.role, request.phase);
  }
  if (image.node < 0) {
    printf("Could not find subimage node type '%s'\n", request.role);
    return request.fail(4, -ENOENT);
  }
  if (int ret = check_image(request, image.node)) return ret;

  request.reached(7);
  const void *payload;
  if (fit_image_get_data_and_size(request.fit, image.node, &payload, &image.length)) {
    printf("Could not find %s subimage data!\n", request.role);
    return request.fail(7, -ENOENT);
  }
  request.reached(8);
  image.data = ulong(payload);
  if (int ret = choose_destination(request, image)) return ret;
  if (int ret = bring_in(request, payload, image)) return ret;
  if (request.type == IH_TYPE_FLATDT && !holds_tree(image)) {
    puts("Subimage data is not a FDT");
    return -ENOEXEC;
  }
  request.reached(9);
  uname = fdt_get_name(request.fit, image.node, nullptr);
  return 0;
}

// Copies a tree to `room` and lets it grow to `size` bytes. Trees from files are fully checked before they are changed.
int open_tree(const void *tree, void *room, size_t size) {
  size_t length = fdt_totalsize(tree);
  if (length > size) return -FDT_ERR_NOSPACE;
  memmove(room, tree, length);
  int error = fdt_check_full(room, length);
  return error ? error : fdt_open_into(room, room, int(size));
}

// Applies overlays to a device tree. A tree at its load address grows in place; any other is followed by other data, so
// every overlay moves it to a larger buffer.
class GrowingTree {
 public:
  GrowingTree(const Request &request, Loaded &tree) : request_{request}, tree_{tree} {}

  int apply(const Loaded &overlay) {
    const void *source = reinterpret_cast<const void *>(overlay.data);
    size_t size = align_up(size_t{fdt_totalsize(source)}, 4096);
    HeapPtr<std::byte> copy{static_cast<std::byte *>(malloc(size))};
    if (!copy) {
      puts("failed to duplicate DTO before application\n");
      return -ENOMEM;
    }
    if (int error = open_tree(source, copy.get(), size); error < 0) {
      puts("failed on fdt_open_into for DTO\n");
      return error;
    }
    if (int error = make_room(overlay.length + kOverlayRoom); error < 0) {
      puts("failed on fdt_open_into\n");
      return error;
    }
    void *tree = reinterpret_cast<void *>(tree_.data);
    if (int error = fdt_overlay_apply_verbose(tree, copy.get()); error < 0) return error;
    fdt_pack(tree);
    tree_.length = fdt_totalsize(tree);
    return 0;
  }

 private:
  int make_room(ulong more) {
    void *old = reinterpret_cast<void *>(tree_.data);
    ulong size = fdt_totalsize(old) + more;
    if (tree_.at_load_address) {
      if (size > room_at(request_, tree_.data)) return -FDT_ERR_NOSPACE;
      return open_tree(old, old, size);
    }
    HeapPtr<std::byte> larger{static_cast<std::byte *>(malloc(size))};
    if (!larger) return -ENOMEM;
    if (int error = open_tree(old, larger.get(), size); error < 0) return error;
    tree_.data = ulong(larger.get());
    tree_.buffer = std::move(larger);
    return 0;
  }

  const Request &request_;
  Loaded &tree_;
};

// Applies the overlays that a verified configuration lists, starting at index `first`. Those that can't be loaded are
// skipped, except on boards that start only signed systems: an attacker could remove an overlay by damaging it.
int apply_overlays(Request request, GrowingTree &tree, int config, int first) {
  request.load_op = FIT_LOAD_IGNORED;
  request.is_listed = true;
  for (int i = first; const char *name = fdt_stringlist_get(request.fit, config, "fdt", i, nullptr); i++) {
    const char *found = name, *no_config = nullptr;
    Loaded overlay;
    if (int error = load_image(request, found, no_config, overlay); error < 0) {
      printf("load of %s failed\n", name);
      if (only_signed_images()) return error;
      continue;
    }
    if (int error = tree.apply(overlay); error < 0) return error;
  }
  return 0;
}

Request request_for(bootm_headers *images, ulong addr, int arch, int ph_type, int stage, fit_load_op load_op) {
  int type = ph_type & ((1 << FIT_LOADABLE_PHASE_SHIFT) - 1);
  return {.images = images,
          .fit = reinterpret_cast<const void *>(addr),
          .type = type,
          .phase = ph_type >> FIT_LOADABLE_PHASE_SHIFT,
          .arch = arch,
          .stage = stage,
          .load_op = load_op,
          .role = role_of(type),
          .is_listed = type == IH_TYPE_LOADABLE};
}

}  // namespace

int fit_image_load(bootm_headers *images, ulong addr, const char **fit_unamep, const char **fit_uname_configp, int arch,
                   int ph_type, int bootstage_id, fit_load_op load_op, ulong *datap, ulong *lenp) {
  const char *uname = fit_unamep ? *fit_unamep : nullptr, *config = fit_uname_configp ? *fit_uname_configp : nullptr;
  Loaded image;
  int ret = load_image(request_for(images, addr, arch, ph_type, bootstage_id, load_op), uname, config, image);
  if (ret < 0) return ret;
  image.buffer.release();  // the caller's from now on
  *datap = image.data;
  *lenp = image.length;
  if (fit_unamep) *fit_unamep = uname;
  if (fit_uname_configp) *fit_uname_configp = config;
  return image.node;
}

int boot_get_fdt_fit(bootm_headers *images, ulong addr, const char **fit_unamep, const char **fit_uname_configp,
                     int arch, ulong *datap, ulong *lenp) {
  // "configuration#overlays#overlays..."
  const char *wanted = fit_uname_configp ? *fit_uname_configp : nullptr;
  HeapPtr<char> names{wanted ? strdup(wanted) : nullptr};
  if (wanted && !names) return -ENOMEM;
  char *further = names.get();
  if (further) strsep(&further, "#");

  const char *uname = fit_unamep ? *fit_unamep : nullptr, *config_name = names && names[0] ? names.get() : nullptr;
  Request request = request_for(images, addr, arch, IH_TYPE_FLATDT, BOOTSTAGE_ID_FIT_FDT_START, FIT_LOAD_OPTIONAL);
  Loaded image;
  if (int ret = load_image(request, uname, config_name, image); ret < 0) return ret;

  // A tree chosen by its own name may come without a configuration, and so without overlays.
  int config = config_name ? fit_conf_get_node(request.fit, config_name) : -FDT_ERR_NOTFOUND;
  if (fdt_stringlist_count(request.fit, config, "fdt") > 1 || further) {
    if (image.data >= addr && image.data < fit_get_end(request.fit)) {
      puts("Overlayed FDT requires relocation\n");
      return -EBADF;
    }
    GrowingTree tree{request, image};
    if (int error = apply_overlays(request, tree, config, 1); error < 0) return error;
    while (const char *name = strsep(&further, "#")) {
      if (!*name) continue;
      int node;
      if (int error = choose_configuration(request, name, node)) {
        printf("load of %s failed\n", name);
        if (only_signed_images()) return error;
      } else if (int error = apply_overlays(request, tree, node, 0); error < 0) {
        return error;
      }
    }
  }

  image.buffer.release();
  *datap = image.data;
  *lenp = image.length;
  if (fit_unamep) *fit_unamep = uname;
  if (fit_uname_configp) *fit_uname_configp = config < 0 ? nullptr : fdt_get_name(request.fit, config, nullptr);
  return image.node;
}

int boot_get_setup_fit(bootm_headers *images, u8 arch, ulong *setup_start, ulong *setup_len) {
  return fit_image_load(images, ulong(images->fit_hdr_os), &images->fit_uname_setup, &images->fit_uname_cfg, arch,
                        IH_TYPE_X86_SETUP, BOOTSTAGE_ID_FIT_SETUP_START, FIT_LOAD_REQUIRED, setup_start, setup_len);
}

}  // namespace tarn
