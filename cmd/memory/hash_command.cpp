// Prints the digest of memory, and stores it where the user asks.
#include "cmd/memory/hash_command.h"

#include <cstring>

#include "common/console/console.h"
#include "common/hash/hash.h"
#include "common/text/format.h"
#include "env/env.h"
#include "lib/error_codes.h"
#include "shell/numbers.h"

namespace tarn {

// Stores the digest in memory, or as a string in a variable.
static int store_digest(const char *destination, int flags, const u8 *digest, int size) {
  // With HASHF_ENV, the destination names a variable unless it starts with '*': "*1000" means
  // memory at 0x1000. Without the flag, it is an address in any case.
  if (flags & HASHF_ENV) {
    if (*destination != '*') {
      char text[2 * HASH_MAX_DIGEST_SIZE + 1];
      // Each call writes two digits and a zero byte, which the next call overwrites. Four bytes
      // give eight digits, with the final zero in text[8].
      for (int i = 0; i < size; i++) snprintf(text + 2 * i, 3, "%02x", digest[i]);
      return env_set(destination, text);
    }
    destination++;
  }
  memcpy(reinterpret_cast<void *>(leading_hex(destination)), digest, size);
  return 0;
}

// Expects argv to start at the address, without the command's name, so callers must shift it.
int hash_command(const char *algo_name, int flags, const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc < 2 || (flags & HASHF_VERIFY && argc == 2)) return CMD_RET_USAGE;
  ulong address = leading_hex(argv[0]), length = leading_hex(argv[1]);

  const hash_algo *algo;
  if (hash_lookup_algo(algo_name, &algo)) {
    printf("Unknown hash algorithm '%s'\n", algo_name);
    return CMD_RET_USAGE;
  }
  u8 digest[HASH_MAX_DIGEST_SIZE];
  // Must come before hashing, which writes digest_size bytes into the fixed buffer.
  if (algo->digest_size > int(sizeof digest)) {
    puts("HASH_MAX_DIGEST_SIZE exceeded\n");
    return 1;
  }
  algo->hash_func_ws(reinterpret_cast<const u8 *>(address), length, digest, algo->chunk_size);

  printf("%s for %08lx ... %08lx ==> ", algo_name, address, address + length - 1);
  for (int i = 0; i < algo->digest_size; i++) printf("%02x", digest[i]);
  puts("\n");
  // The digest is stored only if a third argument exists.
  return argc > 2 && store_digest(argv[2], flags, digest, algo->digest_size) ? CMD_RET_FAILURE : CMD_RET_SUCCESS;
}

}  // namespace tarn
