// Fetches a file from a server, or what DHCP knows about the board, and tells the environment what was learnt.
#pragma once

#include <expected>

#include "net/net.h"

namespace tarn {

struct FetchRequest {
  NetRequest network = {TFTPGET};
  ulong address;               // where the file goes; it becomes the load address
  const char *file = nullptr;  // null: the one that "bootfile" or the DHCP server names
};

// The size of the file, 0 when DHCP fetched none, or net_loop()'s error, which is
// -ENOENT when the server refuses the file. Scripts find it in "filesize" and "fileaddr".
[[nodiscard]] std::expected<u32, int> net_fetch(const FetchRequest &request);

// For standard boot: asks for the board's addresses and, with `autoload`, fetches the boot file. 0 or -ENOENT.
[[nodiscard]] int dhcp_run(ulong addr, const char *fname, bool autoload);

}  // namespace tarn
