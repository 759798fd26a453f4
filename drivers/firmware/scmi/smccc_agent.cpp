// SCMI transport through a secure monitor call, which returns when the response is in the shared memory.
#include "arch/arm/cpu/armv8/smccc.h"
#include "common/console/log.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "lib/error_codes.h"
#include "smt.h"

namespace tarn {
namespace {

// Exchanges an SCMI message by a secure monitor call on shared memory. of_to_plat reads the
// function number and finds the memory; get_channel hands out the record that holds both.
// process_msg writes the request, makes the call and reads the response without polling, since the
// server has finished when the call returns.
struct scmi_smccc_channel : scmi_channel {
  ulong func_id;
  scmi_smt smt;
};

int of_to_plat(udevice *dev) {
  auto *channel = plat<scmi_smccc_channel>(dev);
  u32 function;
  if (dev_read_u32(dev, "arm,smc-id", &function)) {
    dev_err(dev, "Missing property func-id\n");
    return -EINVAL;
  }
  channel->func_id = function;
  int err = scmi_dt_get_smt_buffer(dev, &channel->smt);
  if (err) dev_err(dev, "Failed to get smt resources: %d\n", err);
  return err;
}

int get_channel(udevice *dev, scmi_channel **channel) {
  *channel = plat<scmi_smccc_channel>(dev);
  return 0;
}

int process_msg(udevice *dev, scmi_channel *any_channel, scmi_msg *msg) {
  auto *channel = static_cast<scmi_smccc_channel *>(any_channel);
  int err = scmi_write_msg_to_smt(dev, &channel->smt, msg);
  if (!err) {
    arm_smccc_res answer;
    __arm_smccc_smc(channel->func_id, 0, 0, 0, 0, 0, 0, 0, &answer, nullptr);
    // Only the lower 32 bits are compared, so 0xffffffff counts as -1 whatever the upper half
    // holds. The shared memory then has no response to read.
    bool unknown_function = s32(answer.a0) == -1;
    err = unknown_function ? -ENXIO : scmi_read_resp_from_smt(dev, &channel->smt, msg);
  }
  // Reached on errors too, so that a stale error bit can't fail the next exchange.
  scmi_clear_smt_channel(&channel->smt);
  return err;
}

constexpr scmi_agent_ops smccc_ops = {.of_get_channel = get_channel, .process_msg = process_msg};
constexpr udevice_id smccc_ids[] = {{"arm,scmi-smc"}, {}};

}  // namespace

DRIVER(scmi_over_smccc) = {
    .name = "scmi-over-smccc",
    .id = UCLASS_SCMI_AGENT,
    .of_match = smccc_ids,
    .of_to_plat = of_to_plat,
    .plat_auto = sizeof(scmi_smccc_channel),
    .ops = &smccc_ops,
};

}  // namespace tarn
