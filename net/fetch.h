// Fetches a file from a server, or only the board's settings by DHCP, and stores the settings in the environment.
#pragma once

#include <expected>

#include "net/net.h"

namespace tarn {

struct FetchRequest {
  NetRequest network = {TFTPGET};
  ulong address;               // for the file; becomes the default load address
  const char *file = nullptr;  // null: the file that "bootfile" or the DHCP server names
};

// Returns the size of the file, 0 if DHCP fetched none, or net_loop()'s error, which is -ENOENT if the server rejects
// the request for the file. For scripts, "filesize" and "fileaddr" are set.
[[nodiscard]] std::expected<u32, int> net_fetch(const FetchRequest &request);

// For standard boot: gets the board's addresses by DHCP and, with `autoload`, fetches the boot file. Returns 0 or
// -ENOENT.
[[nodiscard]] int dhcp_run(ulong addr, const char *fname, bool autoload);

}  // namespace tarn
