// The trusted applications of the secure OS that this loader calls, with their commands. "Value in", "memory out" and
// so on are the types of a command's parameters (tee_param_attr).
#pragma once

#include "drivers/tee/tee.h"

namespace tarn {

// Lists the services that the secure OS offers. Parameter: memory out, for the UUIDs of the services.
constexpr tee_optee_ta_uuid PTA_DEVICE_ENUM_UUID = {
    0x7011a688, 0xddde, 0x4053, {0xa5, 0xa9, 0x7b, 0x3c, 0x4d, 0xdf, 0x13, 0xb8}};
enum pta_device_enum_cmd : u32 {
  PTA_CMD_GET_DEVICES = 0,       // those that work without the supplicant (supplicant.cpp)
  PTA_CMD_GET_DEVICES_SUPP = 1,  // those that need the supplicant
};

// The SCMI server for clocks, resets and voltage domains.
constexpr tee_optee_ta_uuid PTA_SCMI_UUID = {
    0xa8cfe406, 0xd4f5, 0x4a2e, {0x9f, 0x8d, 0xa2, 0x5d, 0xc7, 0x54, 0xc0, 0x99}};
enum pta_scmi_cmd : u32 {
  PTA_SCMI_CMD_PROCESS_SMT_CHANNEL = 1,  // value in: a = channel handle
  PTA_SCMI_CMD_GET_CHANNEL = 3,          // value in/out: a = channel id, b = kind; out a = channel handle
  PTA_SCMI_CMD_PROCESS_MSG_CHANNEL = 4,  // value in: a = channel handle; memory in: request; memory out: response
};
enum pta_scmi_channel_kind : u32 {
  PTA_SCMI_SHARED_MEMORY = 1,
  PTA_SCMI_MESSAGE_BUFFER = 2,
};

// The hardware random-number generator.
constexpr tee_optee_ta_uuid TA_HWRNG_UUID = {
    0xab7a617c, 0xb8e7, 0x4d8f, {0x83, 0x01, 0xd0, 0x9b, 0x61, 0x03, 0x6b, 0x64}};
enum ta_hwrng_cmd : u32 {
  TA_CMD_GET_ENTROPY = 0,  // memory in/out of at most 4096 bytes; the size returned is what was delivered
};

// Loads and runs authenticated firmware on the auxiliary processors. The first parameter of every command, and of
// opening the session, is a value in: a = processor number.
constexpr tee_optee_ta_uuid TA_REMOTEPROC_UUID = {
    0x80a4c275, 0x0a47, 0x4905, {0x82, 0x85, 0x14, 0x86, 0xa9, 0x77, 0x1a, 0x08}};
enum ta_rproc_cmd : u32 {
  TA_RPROC_FW_CMD_LOAD_FW = 1,  // memory in: the image
  TA_RPROC_FW_CMD_START_FW = 2,
  TA_RPROC_FW_CMD_STOP_FW = 3,
  TA_RPROC_FW_CMD_GET_RSC_TABLE = 4,  // two values out, address and size: a = low, b = high word
};

// The one-time-programmable words.
constexpr tee_optee_ta_uuid PTA_BSEC_UUID = {
    0x94cf71ad, 0x80e6, 0x40b5, {0xa7, 0xc6, 0x3d, 0xc5, 0x01, 0xeb, 0x28, 0x03}};
enum pta_bsec_cmd : u32 {
  PTA_BSEC_CMD_READ_OTP = 0,   // value in: a = byte offset, b = area; memory out
  PTA_BSEC_CMD_WRITE_OTP = 1,  // the same with memory in
};
enum pta_bsec_area : u32 {
  PTA_BSEC_SHADOW = 0,
  PTA_BSEC_FUSE = 1,
  PTA_BSEC_LOCK = 2,
};

// All one-time-programmable words as one image, for the programming of new boards. Parameters: value in: a = b = c = 0;
// memory out (read) or in (write): the image.
constexpr tee_optee_ta_uuid TA_NVMEM_UUID = {
    0x5f0d2c1e, 0x8a37, 0x4b69, {0x91, 0x4c, 0x3e, 0xd6, 0x07, 0xb2, 0xa8, 0x55}};
enum ta_nvmem_cmd : u32 { TA_NVMEM_READ = 0, TA_NVMEM_WRITE = 1 };

}  // namespace tarn
