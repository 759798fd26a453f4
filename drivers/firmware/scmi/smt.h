// How requests and responses lie in the memory that agent and server share: in a channel with a status word that is
// handed to and fro, or in a plain buffer that is given along with a call.
#pragma once

#include "drivers/firmware/scmi/scmi.h"

namespace tarn {

struct scmi_smt {
  u8 *buf;
  size_t size;
};

// The area that "shmem" of the device's node names.
[[nodiscard]] int scmi_dt_get_smt_buffer(udevice *dev, scmi_smt *smt);

[[nodiscard]] int scmi_write_msg_to_smt(udevice *dev, scmi_smt *smt, scmi_msg *msg);
[[nodiscard]] int scmi_read_resp_from_smt(udevice *dev, scmi_smt *smt, scmi_msg *msg);
[[nodiscard]] int scmi_wait_resp_from_smt(udevice *dev, scmi_smt *smt, scmi_msg *msg, ulong timeout_us);
void scmi_clear_smt_channel(scmi_smt *smt);

// `buf_size` is what the server is told, and what it tells.
[[nodiscard]] int scmi_msg_to_smt_msg(udevice *dev, scmi_smt *smt, scmi_msg *msg, size_t *buf_size);
[[nodiscard]] int scmi_msg_from_smt_msg(udevice *dev, scmi_smt *smt, scmi_msg *msg, size_t buf_size);

}  // namespace tarn
