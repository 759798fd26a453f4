/*
 * Provides the boot tests with an empty variable table and with weak definitions of what the boot
 * code calls in other subsystems. The constructor of EmptyEnvironment replaces the global table
 * and the destructor removes it, so two of them must not overlap. The weak functions mostly report
 * failure or absence, which leads callers into their error paths.
 */
#include "neighbours.h"

#include <cstring>

#include "arch/global_data.h"
#include "drivers/video/video.h"
#include "env/env.h"
#include "env/env_table.h"
#include "fs/fs.h"
#include "lib/error_codes.h"
#include "net/fetch.h"

namespace tarn {

EmptyEnvironment::EmptyEnvironment() {
  hdestroy_r(&env_htab);
  // Importing no text still creates the table, which variables need before they can be set.
  himport_r(&env_htab, "", 0, '\0', 0, 0, 0, nullptr);
  gd->flags |= GD_FLG_ENV_READY;
}

EmptyEnvironment::~EmptyEnvironment() {
  hdestroy_r(&env_htab);
  gd->flags &= ~GD_FLG_ENV_READY;
}

// There are no files, no display and no network here; where the real ones are part of the tests, they take the place
// of these.
[[gnu::weak]] int fs_set_blk_dev_with_part(blk_desc *, int) { return -1; }
[[gnu::weak]] void fs_close() {}
[[gnu::weak]] const fstype_info &fs_selected() {
  // Static, because the caller receives a reference that outlives the call.
  static constexpr fstype_info none{};
  return none;
}
[[gnu::weak]] int fs_size(const char *, loff_t *) { return -ENOENT; }
[[gnu::weak]] int fs_read_alloc(const char *, ulong, uint, void **) { return -ENOENT; }

[[gnu::weak]] int video_clear(udevice *) { return 0; }
[[gnu::weak]] int bmp_display(ulong, int, int) { return 1; }

[[gnu::weak]] in_addr net_ip;
[[gnu::weak]] char net_boot_file_name[1024];
[[gnu::weak]] int net_loop(const NetRequest &) { return -1; }
[[gnu::weak]] void copy_filename(char *to, const char *from, int size) { strncpy(to, from, size_t(size)); }
[[gnu::weak]] int dhcp_run(ulong, const char *, bool) { return -ENOENT; }
[[gnu::weak]] std::expected<u32, int> net_fetch(const FetchRequest &) { return std::unexpected{-ENOENT}; }
[[gnu::weak]] int eth_get_dev_index() { return -1; }
[[gnu::weak]] int eth_env_get_enetaddr_by_index(const char *, int, u8 *) { return 0; }

}  // namespace tarn
