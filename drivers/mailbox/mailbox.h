// Mailboxes: doorbells between processors. The messages themselves are in shared memory.
#pragma once

#include "lib/types.h"

namespace tarn {

struct ofnode_phandle_args;
struct udevice;

struct mbox_chan {
  udevice *dev;
  ulong id;
  void *con_priv;
};

// Without of_xlate, a reference in the device tree has one cell, the channel's number.
struct mbox_ops {
  int (*of_xlate)(mbox_chan *chan, ofnode_phandle_args *args);
  int (*request)(mbox_chan *chan);
  int (*rfree)(mbox_chan *chan);
  int (*send)(mbox_chan *chan, const void *data);
  int (*recv)(mbox_chan *chan, void *data);  // -ENODATA if there is no message
};

[[nodiscard]] int mbox_get_by_index(udevice *dev, int index, mbox_chan *chan);
[[nodiscard]] int mbox_send(mbox_chan *chan, const void *data);

}  // namespace tarn
