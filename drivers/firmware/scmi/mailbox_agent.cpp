// SCMI transport through a mailbox: rings the doorbell, then polls the shared memory for the response.
#include "common/console/log.h"
#include "devicetree/ofnode.h"
#include "drivers/core/device.h"
#include "drivers/mailbox/mailbox.h"
#include "lib/error_codes.h"
#include "smt.h"

namespace tarn {
namespace {

// Carries an SCMI message through shared memory and a mailbox. of_to_plat fills the device's plat
// record with the mailbox, the buffer and the timeout; get_channel hands out that same record, and
// process_msg casts it back. An exchange writes the request, signals through the mailbox and polls
// until the channel is free again.
struct scmi_mbox_channel : scmi_channel {
  scmi_smt smt;
  mbox_chan mbox;
  ulong timeout_us;
};

int of_to_plat(udevice *dev) {
  auto *channel = plat<scmi_mbox_channel>(dev);
  if (int err = mbox_get_by_index(dev, 0, &channel->mbox)) {
    dev_err(dev, "Failed to find mailbox: %d\n", err);
    return err;
  }
  // 4,000,000 microseconds are 4 seconds. It must not be 0, which makes scmi_wait_resp_from_smt
  // wait without limit.
  channel->timeout_us = 4'000'000;
  int err = scmi_dt_get_smt_buffer(dev, &channel->smt);
  if (err) dev_err(dev, "Failed to get shm resources: %d\n", err);
  return err;
}

int get_channel(udevice *dev, scmi_channel **channel) {
  *channel = plat<scmi_mbox_channel>(dev);
  return 0;
}

int exchange(udevice *dev, scmi_mbox_channel *channel, scmi_msg *msg) {
  if (int err = scmi_write_msg_to_smt(dev, &channel->smt, msg)) return err;
  if (int err = mbox_send(&channel->mbox, channel->smt.buf)) {
    dev_err(dev, "Message send failed: %d\n", err);
    return err;
  }
  int err = scmi_wait_resp_from_smt(dev, &channel->smt, msg, channel->timeout_us);
  // A busy or failed channel is already logged by scmi_read_resp_from_smt.
  if (err == -ETIMEDOUT) dev_err(dev, "Response failed: %d, abort\n", err);
  return err;
}

int process_msg(udevice *dev, scmi_channel *any_channel, scmi_msg *msg) {
  auto *channel = static_cast<scmi_mbox_channel *>(any_channel);
  int err = exchange(dev, channel, msg);
  // Also runs after a failure: an error bit left set would make the next response read as -ECOMM.
  scmi_clear_smt_channel(&channel->smt);
  return err;
}

constexpr scmi_agent_ops mailbox_ops = {.of_get_channel = get_channel, .process_msg = process_msg};
constexpr udevice_id mailbox_ids[] = {{"arm,scmi"}, {}};

}  // namespace

DRIVER(scmi_over_mailbox) = {
    .name = "scmi-over-mailbox",
    .id = UCLASS_SCMI_AGENT,
    .of_match = mailbox_ids,
    .of_to_plat = of_to_plat,
    .plat_auto = sizeof(scmi_mbox_channel),
    .ops = &mailbox_ops,
};

}  // namespace tarn
