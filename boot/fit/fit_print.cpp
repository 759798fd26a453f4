// Describes a FIT image to the user.
#include <libfdt.h>

#include "boot/fit/fit.h"
#include "common/console/console.h"
#include "common/text/format.h"
#include "fit_private.h"

namespace tarn {
namespace {

constexpr char kUnavailable[] = "unavailable\n";

// fit_get_desc returns nonzero on failure, so the error branch comes first and `description` is
// read only after a success.
void print_description(const void *fit, int noffset) {
  const char *description;
  if (fit_get_desc(fit, noffset, &description)) puts(kUnavailable);
  else printf("%s\n", description);
}

void print_time(const void *fit, int noffset) {
  u64 timestamp;
  if (fit_get_timestamp(fit, noffset, &timestamp)) puts(kUnavailable);
  else genimg_print_time(timestamp);
}

// `missing` is the result of the getter that filled `address`; when it is true, the address is not
// looked at.
void print_address(const char *label, const char *p, bool missing, ulong address) {
  printf("%s  %s", p, label);
  if (missing) puts(kUnavailable);
  else printf("0x%08lx\n", address);
}

// Writes one entry for a hash or signature node. With a prefix of three spaces, a required
// signature made with key "dev" starts as "     Sign algo:    sha256,rsa2048:dev (required)".
void print_hash_or_signature(const void *fit, int noffset, const char *p, const char *kind) {
  printf("%s  %s algo:    ", p, kind);
  const char *algo;
  // Without an algorithm the entry ends here, after completing the line already begun; value and
  // timestamp are left out.
  if (fit_image_hash_get_algo(fit, noffset, &algo)) {
    puts("invalid/unsupported\n");
    return;
  }
  printf("%s", algo);
  const char *key = fit_text(fit, noffset, "key-name-hint");
  if (key) printf(":%s", key);
  if (fdt_getprop(fit, noffset, "required", nullptr)) puts(" (required)");
  puts("\n");
  // The line appears only if the property exists. The default that setup_verify uses in its
  // absence, "pkcs-1.5", is not shown.
  if (const char *padding = fit_text(fit, noffset, "padding")) printf("%s  %s padding: %s\n", p, kind, padding);

  printf("%s  %s value:   ", p, kind);
  u8 *value;
  int length;
  if (fit_image_hash_get_value(fit, noffset, &value, &length)) {
    puts(kUnavailable);
  } else {
    for (int i = 0; i < length; i++) printf("%02x", value[i]);
    puts("\n");
  }
  // The key name hint decides whether a timestamp line follows, so a hash node without a hint ends
  // with its value.
  if (key) {
    printf("%s  Timestamp:    ", p);
    print_time(fit, noffset);
  }
}

// Configurations pass false for `hashes`: their hash nodes then fall through to the signature
// test, which they do not match, and are skipped like any other subnode.
void print_hashes_and_signatures(const void *fit, int parent, const char *p, bool hashes) {
  int noffset;
  fdt_for_each_subnode(noffset, fit, parent) {
    const char *name = fit_node_name(fit, noffset);
    if (hashes && fit_is_hash_node(name)) print_hash_or_signature(fit, noffset, p, "Hash");
    else if (fit_is_signature_node(name)) print_hash_or_signature(fit, noffset, p, "Sign");
  }
}

// Further entries are aligned below the first one.
void print_list(const void *fit, int noffset, const char *property, const char *label, const char *p) {
  // The count is a negative libfdt error if the property is missing. The loop then does not run,
  // and even the label is left out.
  int count = fdt_stringlist_count(fit, noffset, property);
  for (int i = 0; i < count; i++) {
    // Sixteen spaces stand for the two before the label and the 14 characters of the label itself.
    if (i) printf("%s                ", p);
    else printf("%s  %s", p, label);
    printf("%s\n", fdt_stringlist_get(fit, noffset, property, i, nullptr));
  }
}

// Description and kernel get a line even when they are missing; the other components are listed
// only if the configuration names them.
void print_configuration(const void *fit, int noffset, const char *p) {
  printf("%s  Description:  ", p);
  print_description(fit, noffset);
  const char *kernel = fit_text(fit, noffset, "kernel");
  printf("%s  Kernel:       ", p);
  if (kernel) printf("%s\n", kernel);
  else puts(kUnavailable);
  if (const char *name = fit_text(fit, noffset, "ramdisk")) printf("%s  Init Ramdisk: %s\n", p, name);
  if (const char *name = fit_text(fit, noffset, "firmware")) printf("%s  Firmware:     %s\n", p, name);
  print_list(fit, noffset, "fdt", "FDT:          ", p);
  if (const char *name = fit_text(fit, noffset, "fpga")) printf("%s  FPGA:         %s\n", p, name);
  print_list(fit, noffset, "loadables", "Loadables:    ", p);
  print_hashes_and_signatures(fit, noffset, p, false);
}

}  // namespace

void fit_image_print(const void *fit, int noffset, const char *p) {
  printf("%s  Description:  ", p);
  print_description(fit, noffset);
  u64 timestamp;
  // Unlike print_time, this leaves the whole line out when there is no timestamp.
  if (!fit_get_timestamp(fit, noffset, &timestamp)) {
    printf("%s  Created:      ", p);
    genimg_print_time(timestamp);
  }
  // Missing properties are printed as unknown or uncompressed.
  u8 type, comp = IH_COMP_NONE, arch, os;
  (void)fit_image_get_type(fit, noffset, &type);
  (void)fit_image_get_comp(fit, noffset, &comp);
  printf("%s  Type:         %s\n", p, genimg_get_type_name(type));
  printf("%s  Compression:  %s\n", p, genimg_get_comp_name(comp));

  const void *data = nullptr;
  size_t size;
  // One result serves both lines below: address and size are either both printed or both reported
  // as unavailable.
  bool missing = fit_image_get_data_and_size(fit, noffset, &data, &size);
  print_address("Data Start:   ", p, missing, ulong(data));
  printf("%s  Data Size:    ", p);
  if (missing) puts(kUnavailable);
  else genimg_print_size(size);

  // The type selects the remaining lines. A kernel or ramdisk gets architecture, OS, load address
  // and entry point; a standalone program gets the same without the OS; firmware gets no entry
  // point; a flat device tree gets only the architecture, plus a load address if it has one.
  bool kernel_or_ramdisk = type == IH_TYPE_KERNEL || type == IH_TYPE_RAMDISK;
  bool runs = kernel_or_ramdisk || type == IH_TYPE_STANDALONE;
  if (runs || type == IH_TYPE_FIRMWARE || type == IH_TYPE_FLATDT) {
    (void)fit_image_get_arch(fit, noffset, &arch);
    printf("%s  Architecture: %s\n", p, genimg_get_arch_name(arch));
  }
  if (kernel_or_ramdisk || type == IH_TYPE_FIRMWARE) {
    (void)fit_image_get_os(fit, noffset, &os);
    printf("%s  OS:           %s\n", p, genimg_get_os_name(os));
  }
  ulong address = 0;
  // A load address that exists is printed for every type. A missing one is reported only for the
  // types listed in the condition.
  missing = fit_image_get_load(fit, noffset, &address);
  if (!missing || runs || type == IH_TYPE_FIRMWARE || type == IH_TYPE_FPGA)
    print_address("Load Address: ", p, missing, address);
  if (runs) {
    // `address` may still hold the load address from above, so the new value of `missing` must go
    // with it to print_address.
    missing = fit_image_get_entry(fit, noffset, &address);
    print_address("Entry Point:  ", p, missing, address);
  }
  print_hashes_and_signatures(fit, noffset, p, true);
}

// The description and timestamp of the whole image are properties of the root node, which is at
// offset 0.
void fit_print_contents(const void *fit) {
  constexpr char p[] = "   ";
  printf("%sFIT description: ", p);
  print_description(fit, 0);
  printf("%sCreated:         ", p);
  print_time(fit, 0);

  int images = fdt_path_offset(fit, "/images"), noffset;
  // Without images the listing stops here, before the configurations. The negative offset is the
  // libfdt error that fdt_strerror puts into words.
  if (images < 0) {
    printf("Can't find images parent node '%s' (%s)\n", "/images", fdt_strerror(images));
    return;
  }
  uint count = 0;
  fdt_for_each_subnode(noffset, fit, images) {
    printf("%s Image %u (%s)\n", p, count++, fit_node_name(fit, noffset));
    fit_image_print(fit, noffset, p);
  }

  int configurations = fdt_path_offset(fit, "/configurations");
  // Configurations are optional, so their absence ends the listing without a message.
  if (configurations < 0) return;
  if (const char *name = fit_text(fit, configurations, "default")) printf("%s Default Configuration: '%s'\n", p, name);
  // Configurations are numbered from 0 again, in the order of the tree.
  count = 0;
  fdt_for_each_subnode(noffset, fit, configurations) {
    printf("%s Configuration %u (%s)\n", p, count++, fit_node_name(fit, noffset));
    print_configuration(fit, noffset, p);
  }
}

}  // namespace tarn
