// Boot menus in the syntax of syslinux: "extlinux.conf" on a medium, or a file that a network server keeps for the
// board. The caller decides where files come from.
#pragma once

#include "lib/types.h"

namespace tarn {

struct cmd_tbl;
struct pxe_context;

// Reads a file to an address, which is given as a hexadecimal string, and stores its size. Returns a negative error on
// failure.
using pxe_getfile_func = int(pxe_context *ctx, const char *file_path, char *file_addr, ulong *filesizep);

// The files of the label that is being started, each at the address that its variable holds.
struct LoadedFiles {
  struct {
    const char *variable;
    ulong start, end;
  } files[4];    // kernel, ramdisk, device tree, overlay
  bool damaged;  // one was written over another
};

struct pxe_context {
  const cmd_tbl *cmdtp;
  pxe_getfile_func *getfile;
  void *userdata;
  bool allow_abs_path;  // absolute paths are used as they are, without `bootdir`
  char *bootdir;        // the folder of `bootfile`; empty or ending in "/"
  ulong pxe_file_size;  // of the last file that came over the network
  bool use_ipv6;
  LoadedFiles loaded;
};

[[nodiscard]] int pxe_setup_ctx(pxe_context *ctx, const cmd_tbl *cmdtp, pxe_getfile_func *getfile, void *userdata,
                                bool allow_abs_path, const char *bootfile, bool use_ipv6);
void pxe_destroy_ctx(pxe_context *ctx);

// Shows the menu of a configuration in memory and boots. Returns 0 if nothing could be started, 1 if it is invalid.
[[nodiscard]] int pxe_process(pxe_context *ctx, ulong pxefile_addr_r, bool prompt);

// These return 1, or a negative error.
[[nodiscard]] int get_pxe_file(pxe_context *ctx, const char *file_path, ulong file_addr);
[[nodiscard]] int get_pxelinux_path(pxe_context *ctx, const char *file, ulong pxefile_addr_r);
[[nodiscard]] int format_mac_pxe(char *outbuf, size_t outbuf_len);

// Looks for the board's configuration on the network. `bootdirp` receives the boot file name from DHCP.
[[nodiscard]] int pxe_get(ulong pxefile_addr_r, char **bootdirp, ulong *sizep, bool use_ipv6);
pxe_getfile_func do_get_tftp;

}  // namespace tarn
