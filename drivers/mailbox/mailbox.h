// Mailboxes: doorbells between processors. A message itself lies in memory that both sides know.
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

// Without of_xlate the reference's only cell is the channel's number.
struct mbox_ops {
  int (*of_xlate)(mbox_chan *chan, ofnode_phandle_args *args);
  int (*request)(mbox_chan *chan);
  int (*rfree)(mbox_chan *chan);
  int (*send)(mbox_chan *chan, const void *data);
  int (*recv)(mbox_chan *chan, void *data);  // -ENODATA when nothing has come
};

[[nodiscard]] int mbox_get_by_index(udevice *dev, int index, mbox_chan *chan);
[[nodiscard]] int mbox_send(mbox_chan *chan, const void *data);

}  // namespace tarn
