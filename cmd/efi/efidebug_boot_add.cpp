// "efidebug boot add": creates a boot option. Media and files are named as in the loader's other commands.
#include <cstring>
#include <optional>

#include "cmd/efi/efidebug.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "efi/api/image.h"
#include "efi/boot_manager/boot_manager.h"
#include "efi/boot_manager/initrd.h"
#include "efi/device_path/device_path.h"
#include "efi/memory/pool_owner.h"
#include "efi/variable/variable.h"
#include "shell/command.h"

namespace tarn {
namespace {

using Words = std::span<char *const>;
using Path = PoolPtr<efi_device_path>;

struct Request {
  u16 id;
  HeapPtr<char16_t> label;
  Path file, initrd;
  const char *optional_data = nullptr;
};

// `short_form`: only the part of the path that stays valid if the medium is moved to another port.
Path path_of_file(const char *interface, const char *device, const char *file, bool short_form) {
  Path path;
  if (efi_dp_from_name(interface, device, file, nullptr, path.out()) != EFI_SUCCESS) return {};
  const efi_device_path *shorter = short_form && path ? efi_dp_shorten(path.get()) : nullptr;
  return shorter ? Path{efi_dp_dup(shorter)} : std::move(path);
}

int take_binary(Words words, Request *request) {
  if (words.size() < 6 || request->file || !efidebug_number(words[1], &request->id)) return CMD_RET_USAGE;
  request->label.reset(efi_convert_string(words[2]));
  if (!request->label) return CMD_RET_FAILURE;
  request->file = path_of_file(words[3], words[4], words[5], words[0][1] == 'b');
  if (request->file) return CMD_RET_SUCCESS;
  printf("Cannot create device path for \"%s %s\"\n", words[3], words[4]);
  return CMD_RET_FAILURE;
}

int take_initrd(Words words, Request *request) {
  if (words.size() < 4 || request->initrd) return CMD_RET_USAGE;
  Path file = path_of_file(words[1], words[2], words[3], words[0][1] == 'i');
  if (file) request->initrd.reset(efi_initrd_option_path(file.get()));
  if (request->initrd) return CMD_RET_SUCCESS;
  printf("Cannot create device path for \"%s %s\"\n", words[2], words[3]);
  printf("Cannot add an initrd\n");
  return CMD_RET_FAILURE;
}

int take_optional_data(Words words, Request *request) {
  if (words.size() < 2 || request->optional_data) return CMD_RET_USAGE;
  request->optional_data = words[1];
  return CMD_RET_SUCCESS;
}

struct Option {
  const char *names[2];
  size_t words;
  int (*take)(Words words, Request *request);
};
constexpr Option options[] = {
    {{"-b", "-B"}, 6, take_binary},
    {{"-i", "-I"}, 4, take_initrd},
    {{"-s", "-s"}, 2, take_optional_data},
};

int take_options(Words words, Request *request) {
  while (!words.empty()) {
    const Option *option = std::begin(options);
    while (option != std::end(options) && strcmp(words[0], option->names[0]) && strcmp(words[0], option->names[1]))
      option++;
    if (option == std::end(options)) return CMD_RET_USAGE;
    if (int result = option->take(words, request)) return result;
    words = words.subspan(option->words);
  }
  return CMD_RET_SUCCESS;
}

int store(const Request &request) {
  Path both;
  size_t length = efi_dp_size(request.file.get()) + sizeof(efi_device_path);
  if (request.initrd) {
    both.reset(efi_dp_concat(request.file.get(), request.initrd.get()));
    length += efi_dp_size(request.initrd.get()) + sizeof(efi_device_path);
    if (!both) {
      printf("Cannot create final device path\n");
      return CMD_RET_FAILURE;
    }
  }
  efi_load_option option{.attributes = LOAD_OPTION_ACTIVE,
                         .file_path_length = u16(length),
                         .label = request.label.get(),
                         .file_path = both ? both.get() : request.file.get(),
                         .optional_data = reinterpret_cast<const u8 *>(request.optional_data)};
  u8 *value = nullptr;
  size_t size = efi_serialize_load_option(&option, &value);
  HeapPtr owner{value};
  if (!size) return CMD_RET_FAILURE;
  OptionName name;
  efi_create_indexed_name(name, sizeof name, "Boot", request.id);
  if (efi_set_variable_int(name, &efi_global_variable_guid, kLastingVariable, size, value, true) == EFI_SUCCESS)
    return CMD_RET_SUCCESS;
  printf("Cannot set %ls\n", name);
  return CMD_RET_FAILURE;
}

}  // namespace

int do_efi_boot_add(const cmd_tbl *, int, int argc, char *const argv[]) {
  Request request;
  if (int result = take_options({argv + 1, size_t(argc - 1)}, &request)) return result;
  if (request.file) return store(request);
  printf("Missing binary\n");
  return CMD_RET_USAGE;
}

}  // namespace tarn
