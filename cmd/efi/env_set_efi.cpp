// "env set -e" changes UEFI variables, with the same rights as an application.
#include <cstring>

#include "cmd/efi/env_efi.h"
#include "cmd/efi/variable_value.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "efi/boot_manager/boot_manager.h"
#include "efi/security/auth_variable.h"
#include "efi/variable/variable.h"
#include "lib/bytes.h"
#include "lib/text/uuid.h"
#include "memory_map/ram.h"
#include "shell/command.h"
#include "shell/numbers.h"

namespace tarn {
namespace {

struct AttributeOption {
  const char *option;
  u32 bit;
};
constexpr AttributeOption attribute_options[] = {
    {"-nv", EFI_VARIABLE_NON_VOLATILE},   {"-bs", EFI_VARIABLE_BOOTSERVICE_ACCESS},
    {"-rt", EFI_VARIABLE_RUNTIME_ACCESS}, {"-at", EFI_VARIABLE_TIME_BASED_AUTHENTICATED_WRITE_ACCESS},
    {"-a", EFI_VARIABLE_APPEND_WRITE},
};

struct Request {
  u32 attributes = 0;
  bool verbose = false, has_guid = false, from_memory = false;
  efi_guid_t guid;
  ByteView memory;
};

bool take_memory(const char *text, Request *request) {
  char *end;
  ulong address = hextoul(text, &end);
  if (*end != ':') return false;
  ulong size;
  if (!parse_number(end + 1, &size)) return false;
  request->from_memory = true;
  request->memory = bytes_at(reinterpret_cast<const void *>(address), size);
  return size <= memory_at(address);
}

// Parses one option, with its operand if it has one, and removes them from `words`.
bool take_option(std::span<char *const> &words, Request *request) {
  const char *option = words[0], *operand = words.size() > 1 ? words[1] : nullptr;
  words = words.subspan(1);
  for (const AttributeOption &attribute : attribute_options) {
    if (strcmp(option, attribute.option)) continue;
    request->attributes |= attribute.bit;
    return true;
  }
  if (!strcmp(option, "-v")) return request->verbose = true;
  if (!operand) return false;
  words = words.subspan(1);
  if (!strcmp(option, "-guid"))
    return request->has_guid = !uuid_str_to_bin(operand, request->guid.b, UUID_STR_FORMAT_GUID);
  return !strcmp(option, "-i") && take_memory(operand, request);
}

const efi_guid_t &default_guid(const char *name) {
  for (const char *database : {"db", "dbx", "dbt"})
    if (!strcmp(name, database)) return efi_guid_image_security_database;
  return efi_global_variable_guid;
}

const char *reason(efi_status_t status) {
  switch (status) {
    case EFI_INVALID_PARAMETER: return " (invalid parameter)";
    case EFI_WRITE_PROTECTED: return " (read only)";
    case EFI_OUT_OF_RESOURCES: return " (out of memory)";
    case EFI_NOT_FOUND: return " (not found)";
    case EFI_SECURITY_VIOLATION: return " (validation failed)";
    default: return "";
  }
}

int set_variable(const char *name, const Request &request, ByteView value) {
  if (request.verbose && !value.empty()) {
    printf("Value:\n");
    print_hex_dump("    ", DUMP_PREFIX_OFFSET, 16, 1, value.data(), value.size(), true);
  }
  HeapPtr<char16_t> name16{efi_convert_string(name)};
  if (!name16) {
    printf("## Out of memory\n");
    return CMD_RET_FAILURE;
  }
  efi_status_t status =
      efi_set_variable_int(name16.get(), &request.guid, request.attributes, value.size(), value.data(), true);
  if (status == EFI_SUCCESS) return CMD_RET_SUCCESS;
  printf("## Failed to set EFI variable%s\n", reason(status));
  return CMD_RET_FAILURE;
}

}  // namespace

int do_env_set_efi(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc < 2) return CMD_RET_USAGE;
  if (!efi_is_available()) return CMD_RET_FAILURE;
  std::span<char *const> words{argv + 1, size_t(argc - 1)};
  Request request;
  while (!words.empty() && words[0][0] == '-')
    if (!take_option(words, &request)) return CMD_RET_USAGE;
  if (words.empty()) return CMD_RET_USAGE;
  const char *name = words[0];
  if (!request.has_guid) request.guid = default_guid(name);
  if (request.verbose) {
    printf("GUID: %pUl (%pUs)\n", &request.guid, &request.guid);
    printf("Attributes: 0x%x\n", request.attributes);
  }
  if (request.from_memory) return set_variable(name, request, request.memory);
  VariableValue value;
  for (const char *part : words.subspan(1)) {
    if (value.append_value(part)) continue;
    printf("## Failed to process an argument, %s\n", part);
    return CMD_RET_FAILURE;
  }
  return set_variable(name, request, bytes_at(value.data(), value.size()));
}

}  // namespace tarn
