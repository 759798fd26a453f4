// Splitting and combining device paths.
#include "efi/device_path/device_path.h"

#include "common/heap/owner.h"
#include "efi/boot_manager/boot_manager.h"
#include "efi/device_path/path_writer.h"
#include "efi/memory/pool_owner.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr size_t kEndSize = sizeof(efi_device_path);

const efi_device_path *behind(const efi_device_path *node) {
  return reinterpret_cast<const efi_device_path *>(reinterpret_cast<const u8 *>(node) + node->length);
}
efi_device_path *join(const efi_device_path *dp1, const efi_device_path *dp2, const efi_device_path *separator) {
  if (!dp1 && !dp2) return efi_dp_dup(&kEndNode);
  if (!dp1 || !dp2) return efi_dp_dup(dp1 ? dp1 : dp2);
  return make_path([&](PathWriter &path) {
    path.bytes(dp1, efi_dp_size(dp1));
    if (separator) path.bytes(separator, kEndSize);
    path.bytes(dp2, efi_dp_size(dp2));
    path.end();
  });
}

}  // namespace

const efi_device_path *efi_dp_next(const efi_device_path *dp) {
  if (!dp || efi_dp_is_end(dp)) return nullptr;
  const efi_device_path *next = behind(dp);
  return efi_dp_is_end(next) ? nullptr : next;
}

const efi_device_path *efi_dp_last_node(const efi_device_path *dp) {
  if (!dp || efi_dp_is_end(dp)) return nullptr;
  while (const efi_device_path *next = efi_dp_next(dp)) dp = next;
  return dp;
}

size_t efi_dp_instance_size(const efi_device_path *dp) {
  size_t size = 0;
  for (; dp && !efi_dp_is_end(dp); dp = behind(dp)) size += dp->length;
  return size;
}

size_t efi_dp_size(const efi_device_path *dp) {
  size_t size = 0;
  for (; dp && !efi_dp_is_last(dp); dp = behind(dp)) size += dp->length;
  return size;
}

ptrdiff_t efi_dp_check_length(const efi_device_path *dp, ptrdiff_t maxlen) {
  if (maxlen < 0) return -EINVAL;
  for (size_t size = 0;; dp = behind(dp)) {
    size_t left = size_t(maxlen) - size;
    if (left < kEndSize || dp->length < kEndSize || dp->length > left) return -1;
    size += dp->length;
    if (efi_dp_is_last(dp)) return ptrdiff_t(size);
  }
}

bool efi_dp_is_multi_instance(const efi_device_path *dp) {
  if (!dp) return false;
  while (!efi_dp_is_end(dp)) dp = behind(dp);
  return !efi_dp_is_last(dp);
}

efi_device_path *efi_dp_dup(const efi_device_path *dp) {
  if (!dp) return nullptr;
  return make_path([&](PathWriter &path) {
    path.bytes(dp, efi_dp_size(dp));
    path.end();
  });
}

efi_device_path *efi_dp_append(const efi_device_path *dp1, const efi_device_path *dp2) {
  return join(dp1, dp2, nullptr);
}

efi_device_path *efi_dp_concat(const efi_device_path *dp1, const efi_device_path *dp2) {
  return join(dp1, dp2, &kEndNode);
}

efi_device_path *efi_dp_append_node(const efi_device_path *dp, const efi_device_path *node) {
  if (!node) return efi_dp_dup(dp ? dp : &kEndNode);
  if (node->length < kEndSize) return nullptr;
  return make_path([&](PathWriter &path) {
    path.bytes(dp, efi_dp_size(dp));
    path.bytes(node, node->length);
    path.end();
  });
}

efi_device_path *efi_dp_append_instance(const efi_device_path *dp, const efi_device_path *instance) {
  if (!instance) return nullptr;
  if (!dp) return efi_dp_dup(instance);
  return make_path([&](PathWriter &path) {
    path.bytes(dp, efi_dp_size(dp));
    path.bytes(&kInstanceEndNode, kEndSize);
    path.bytes(instance, efi_dp_instance_size(instance));
    path.end();
  });
}

efi_device_path *efi_dp_get_next_instance(efi_device_path **dp, size_t *size) {
  if (size) *size = 0;
  if (!dp || !*dp) return nullptr;
  const size_t nodes = efi_dp_instance_size(*dp);
  auto *end = reinterpret_cast<efi_device_path *>(reinterpret_cast<u8 *>(*dp) + nodes);
  const bool last = efi_dp_is_last(end);
  // The original end node may be longer than necessary, so the copy gets a standard one.
  efi_device_path *instance = make_path([&](PathWriter &path) {
    path.bytes(*dp, nodes);
    path.bytes(last ? &kEndNode : &kInstanceEndNode, kEndSize);
  });
  if (!instance) return nullptr;
  if (size) *size = nodes + kEndSize;
  *dp = last ? nullptr : const_cast<efi_device_path *>(behind(end));
  return instance;
}

efi_device_path *efi_dp_create_device_node(u8 type, u8 sub_type, u16 length) {
  if (length < sizeof(efi_device_path)) return nullptr;
  auto *node = static_cast<efi_device_path *>(efi_alloc(length));
  if (node) *node = {type, sub_type, length};
  return node;
}

efi_status_t efi_dp_split_file_path(const efi_device_path *full, efi_device_path **device, efi_device_path **file) {
  *device = *file = nullptr;
  PoolPtr<efi_device_path> device_part{efi_dp_dup(full)};
  if (!device_part) return EFI_OUT_OF_RESOURCES;
  efi_device_path *node = device_part.get();
  while (!efi_dp_is_last(node) && !efi_dp_is(node, DEVICE_PATH_TYPE_MEDIA_DEVICE, DEVICE_PATH_SUB_TYPE_FILE_PATH))
    node = const_cast<efi_device_path *>(behind(node));
  if (!efi_dp_is_last(node)) {
    *file = efi_dp_dup(node);
    if (!*file) return EFI_OUT_OF_RESOURCES;
    *node = kEndNode;
  }
  *device = device_part.release();
  return EFI_SUCCESS;
}

const efi_device_path *efi_dp_shorten(const efi_device_path *dp) {
  for (; dp; dp = efi_dp_next(dp)) {
    if (efi_dp_is(dp, DEVICE_PATH_TYPE_MESSAGING_DEVICE, DEVICE_PATH_SUB_TYPE_MSG_USB_WWI) ||
        efi_dp_is(dp, DEVICE_PATH_TYPE_MEDIA_DEVICE, DEVICE_PATH_SUB_TYPE_HARD_DRIVE_PATH) ||
        efi_dp_is(dp, DEVICE_PATH_TYPE_MEDIA_DEVICE, DEVICE_PATH_SUB_TYPE_FILE_PATH))
      return dp;
  }
  return nullptr;
}

efi_device_path *efi_dp_from_lo(const efi_load_option *lo, const efi_guid_t *guid) {
  // A boot option may contain several paths, each with its own end node.
  const efi_device_path *node = lo->file_path;
  for (size_t left = lo->file_path_length; left >= kEndSize && node->length >= kEndSize && node->length <= left;) {
    left -= node->length;
    const efi_device_path *next = behind(node);
    if (efi_dp_is(node, DEVICE_PATH_TYPE_MEDIA_DEVICE, DEVICE_PATH_SUB_TYPE_VENDOR_PATH) &&
        node->length >= sizeof(efi_device_path_vendor) &&
        reinterpret_cast<const efi_device_path_vendor *>(node)->guid == *guid)
      return efi_dp_check_length(next, ptrdiff_t(left)) < 0 || efi_dp_is_end(next) ? nullptr : efi_dp_dup(next);
    node = next;
  }
  return nullptr;
}

}  // namespace tarn
