// Describes a buffer to the secure OS as a page list: a chain of pages that contain the addresses of the buffer's
// pages.
#pragma once

#include "common/heap/owner.h"
#include "drivers/tee/optee/optee_message.h"

namespace tarn {

using PageList = HeapPtr<u64>;

// Returns null if out of memory.
PageList make_page_list(const tee_shm *shm);
// Makes `param` refer to the buffer through its list, which must live until the secure OS has read it.
void refer_to_pages(optee_msg_param *param, const tee_shm *shm, const PageList &list);

}  // namespace tarn
