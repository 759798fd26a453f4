// A standalone program: load it anywhere in memory and start it with "go ADDRESS [ARGUMENT]...". It calls the loader in
// both ways: through the jump table, and through numbered calls.
//
// Such programs are position-independent and have no relocations, so they can't contain tables of pointers. They must
// not change x18, which holds the address of the global data.
#include "api/application_interface.h"
#include "arch/global_data.h"

using namespace tarn;

namespace {

u32 crc32(const u8 *data, size_t length) {
  u32 crc = ~0u;
  while (length--) {
    crc ^= *data++;
    for (int bit = 0; bit < 8; bit++) crc = crc >> 1 ^ (crc & 1 ? 0xedb88320 : 0);
  }
  return ~crc;
}

const api_signature *find_signature(const jt_funcs *jt) {
  const char *address = jt->env_get("api_address");
  if (!address) return nullptr;
  auto *found = reinterpret_cast<const api_signature *>(jt->simple_strtoul(address, nullptr, 16));
  api_signature copy = *found;
  copy.checksum = 0;
  bool valid = crc32(reinterpret_cast<const u8 *>(&copy), sizeof(copy)) == found->checksum;
  return valid && found->version == API_SIG_VERSION ? found : nullptr;
}

}  // namespace

extern "C" [[gnu::section(".text.entry")]] ulong start(int argc, char *const argv[]) {
  const jt_funcs *jt = gd->jt;
  jt->printf("Hello from a program for version %ld, running on version %ld\n", XF_VERSION, jt->get_version());
  for (int i = 1; i < argc; i++) jt->printf("argument %d: %s\n", i, argv[i]);

  const api_signature *signature = find_signature(jt);
  if (!signature) {
    jt->puts("No valid signature\n");
    return 1;
  }
  int result = -1;
  signature->syscall(API_PUTS, &result, "Hello through a numbered call\n");

  mem_region region{};
  sys_info info{.mr = &region, .mr_no = 1};
  signature->syscall(API_GET_SYS_INFO, &result, &info);
  jt->printf("%ld MiB of memory at 0x%lx\n", region.size / MiB, region.start);

  signature->syscall(API_ENV_SET, &result, "hello", "done");
  return result;
}
