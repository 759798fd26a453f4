// The supplicant, which serves requests of the secure OS for resources of the normal world: memory, and transfers on
// I2C buses. File storage is not provided.
#include <iterator>

#include "drivers/i2c/i2c.h"
#include "lib/error_codes.h"
#include "optee_private.h"

namespace tarn {
namespace {

enum SupplicantCommand : u32 {
  kFileSystem = 2,
  kAllocateMemory = 6,
  kFreeMemory = 7,
  kI2cTransfer = 21,
};

u64 type_of(const optee_msg_param &param) { return param.attr & OPTEE_MSG_ATTR_TYPE_MASK; }

bool is_one_value(const optee_msg_arg *arg) {
  return arg->num_params == 1 && type_of(arg->params[0]) == PARAM_VALUE_IN;
}

u32 allocate_memory(udevice *dev, optee_msg_arg *arg, PageList *pages) {
  if (!is_one_value(arg)) return TEE_ERROR_BAD_PARAMETERS;
  tee_shm *shm;
  if (int error = __tee_shm_add(dev, 0, nullptr, arg->params[0].value.b, SHM_OWNED | SHM_LISTED, &shm))
    return error == -ENOMEM ? TEE_ERROR_OUT_OF_MEMORY : TEE_ERROR_GENERIC;
  *pages = make_page_list(shm);
  if (!*pages) {
    tee_shm_free(shm);
    return TEE_ERROR_OUT_OF_MEMORY;
  }
  refer_to_pages(&arg->params[0], shm, *pages);
  return TEE_SUCCESS;
}

u32 free_memory(optee_msg_arg *arg) {
  if (!is_one_value(arg)) return TEE_ERROR_BAD_PARAMETERS;
  tee_shm_free(shm_from_handle(arg->params[0].value.b));
  return TEE_SUCCESS;
}

// Returns the part of a shared buffer that a parameter refers to, or null if the reference is invalid.
u8 *referenced_memory(const optee_msg_param &param) {
  const tee_shm *shm = shm_from_handle(param.rmem.shm_ref);
  if (!shm || !shm->addr || param.rmem.offs > shm->size || param.rmem.size > shm->size - param.rmem.offs)
    return nullptr;
  return static_cast<u8 *>(shm->addr) + param.rmem.offs;
}

// The secure OS supplies all bytes of a transfer itself, so the chip's usual register offset must not be sent before
// them.
int transfer_plain(udevice *chip, bool write, u8 *buffer, ulong size) {
  int offset_len = i2c_get_chip_offset_len(chip);
  (void)i2c_set_chip_offset_len(chip, 0);  // can't fail: valid for every chip
  int error = write ? dm_i2c_write(chip, 0, buffer, size) : dm_i2c_read(chip, 0, buffer, size);
  (void)i2c_set_chip_offset_len(chip, offset_len);  // can't fail: restores the old value
  return error;
}

u32 transfer_i2c(optee_msg_arg *arg) {
  constexpr u64 kTypes[] = {PARAM_VALUE_IN, PARAM_VALUE_IN, PARAM_MEMREF_INOUT, PARAM_VALUE_OUT};
  if (arg->num_params != std::size(kTypes)) return TEE_ERROR_BAD_PARAMETERS;
  for (uint i = 0; i < std::size(kTypes); i++)
    if (type_of(arg->params[i]) != kTypes[i]) return TEE_ERROR_BAD_PARAMETERS;

  enum : u64 { kRead = 0, kWrite = 1 };
  auto [mode, bus, address] = arg->params[0].value;
  bool ten_bit = arg->params[1].value.a & 1;
  u64 size = arg->params[2].rmem.size;
  u8 *buffer = referenced_memory(arg->params[2]);
  udevice *chip;
  uint flags;
  if (!buffer || mode > kWrite || i2c_get_chip_for_busnum(bus, address, 0, &chip) || i2c_get_chip_flags(chip, &flags) ||
      bool(flags & DM_I2C_CHIP_10BIT) != ten_bit)
    return TEE_ERROR_BAD_PARAMETERS;
  if (transfer_plain(chip, mode == kWrite, buffer, size)) return TEE_ERROR_COMMUNICATION;
  arg->params[3].value.a = size;
  return TEE_SUCCESS;
}

u32 run(udevice *dev, optee_msg_arg *arg, PageList *pages) {
  switch (arg->cmd) {
    case kFileSystem: return TEE_ERROR_STORAGE_NOT_AVAILABLE;
    case kAllocateMemory: return allocate_memory(dev, arg, pages);
    case kFreeMemory: return free_memory(arg);
    case kI2cTransfer: return transfer_i2c(arg);
    default: return TEE_ERROR_NOT_IMPLEMENTED;
  }
}

}  // namespace

void optee_suppl_cmd(udevice *dev, tee_shm *shm, PageList *pages) {
  auto arg = static_cast<optee_msg_arg *>(shm->addr);
  arg->ret = run(dev, arg, pages);
  arg->ret_origin = TEE_ORIGIN_COMMS;
}

}  // namespace tarn
