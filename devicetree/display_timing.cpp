// Reads the timings of a display panel, from a node handle or directly from a flat tree.
#include <libfdt.h>

#include "devicetree/fdtdec.h"
#include "devicetree/ofnode.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr struct {
  const char *name;
  timing_entry display_timing::*entry;
} kEntries[] = {
    {"hback-porch", &display_timing::hback_porch},
    {"hfront-porch", &display_timing::hfront_porch},
    {"hactive", &display_timing::hactive},
    {"hsync-len", &display_timing::hsync_len},
    {"vback-porch", &display_timing::vback_porch},
    {"vfront-porch", &display_timing::vfront_porch},
    {"vactive", &display_timing::vactive},
    {"vsync-len", &display_timing::vsync_len},
    {"clock-frequency", &display_timing::pixelclock},
};

constexpr struct {
  const char *name;
  u32 when_zero, otherwise;
} kPolarities[] = {
    {"vsync-active", DISPLAY_FLAGS_VSYNC_LOW, DISPLAY_FLAGS_VSYNC_HIGH},
    {"hsync-active", DISPLAY_FLAGS_HSYNC_LOW, DISPLAY_FLAGS_HSYNC_HIGH},
    {"de-active", DISPLAY_FLAGS_DE_LOW, DISPLAY_FLAGS_DE_HIGH},
    {"pixelclk-active", DISPLAY_FLAGS_PIXDATA_NEGEDGE, DISPLAY_FLAGS_PIXDATA_POSEDGE},
};

constexpr struct {
  const char *name;
  u32 flag;
} kFlags[] = {
    {"interlaced", DISPLAY_FLAGS_INTERLACED},
    {"doublescan", DISPLAY_FLAGS_DOUBLESCAN},
    {"doubleclk", DISPLAY_FLAGS_DOUBLECLK},
};

struct HandleReader {
  ofnode node;
  int size(const char *name) const { return ofnode_read_size(node, name); }
  int read(const char *name, u32 *cells, int count) const {
    return ofnode_read_u32_array(node, name, cells, size_t(count));
  }
  int number(const char *name) const { return ofnode_read_s32_default(node, name, -1); }
  bool present(const char *name) const { return ofnode_read_bool(node, name); }
};

struct FlatReader {
  const void *blob;
  int node;
  int size(const char *name) const {
    int length;
    fdt_getprop(blob, node, name, &length);
    return length;
  }
  int read(const char *name, u32 *cells, int count) const {
    return fdtdec_get_int_array(blob, node, name, cells, count);
  }
  int number(const char *name) const { return fdtdec_get_int(blob, node, name, -1); }
  bool present(const char *name) const { return fdtdec_get_bool(blob, node, name); }
};

int decode(const auto &reader, display_timing *timing) {
  *timing = {};
  int result = 0;
  for (const auto &[name, entry] : kEntries) {
    timing_entry &value = timing->*entry;
    u32 cells[3] = {};
    bool single = reader.size(name) == 4;
    int error = reader.read(name, cells, single ? 1 : 3);
    if (single) cells[1] = cells[2] = cells[0];
    if (!error) value = {cells[0], cells[1], cells[2]};
    result |= error;
  }
  for (const auto &[name, when_zero, otherwise] : kPolarities) {
    int active = reader.number(name);
    if (active != -1) timing->flags |= active ? otherwise : when_zero;
  }
  for (const auto &[name, flag] : kFlags) {
    if (reader.present(name)) timing->flags |= flag;
  }
  return result;
}

}  // namespace

int ofnode_decode_display_timing(ofnode parent, int index, display_timing *dt) {
  ofnode timings = ofnode_find_subnode(parent, "display-timings"), node;
  if (ofnode_valid(timings)) {
    node = ofnode_first_subnode(timings);
    for (int i = 0; i < index && ofnode_valid(node); i++) node = ofnode_next_subnode(node);
  } else {
    if (index) return -EINVAL;
    node = ofnode_find_subnode(parent, "panel-timing");
  }
  return ofnode_valid(node) ? decode(HandleReader{node}, dt) : -EINVAL;
}

int fdtdec_decode_display_timing(const void *blob, int parent, int index, display_timing *dt) {
  int timings = fdt_subnode_offset(blob, parent, "display-timings");
  if (timings < 0) return timings;
  int node = fdt_first_subnode(blob, timings);
  for (int i = 0; i < index && node >= 0; i++) node = fdt_next_subnode(blob, node);
  return node < 0 ? node : decode(FlatReader{blob, node}, dt);
}

}  // namespace tarn
