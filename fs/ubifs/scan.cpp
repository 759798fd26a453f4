// Finds the nodes of an eraseblock, and where the erased or damaged part begins.
#include "scan.h"

#include <algorithm>
#include <memory>

#include "common/text/format.h"
#include "common/time/cyclic.h"
#include "lib/error_codes.h"
#include "node_io.h"

namespace tarn {
namespace {

// Walks an eraseblock's image in memory from node to node and decides whether everything after the
// last node is erased flash. ubifs_scan() reads the eraseblock into the caller's buffer, lets
// ubifs_scan_nodes() collect the nodes, and then checks the rest with ubifs_end_of_erased(). These
// steps share one offset, which moves past each node or stretch of padding. The collected entries
// point into the buffer, so it must outlive the ubifs_scan_leb and stay unchanged.
constexpr u32 kErasedWord = 0xffffffff;

// Counts leading padding bytes, but at most 28, the size of a padding node. Runs of 8, 16 or 24
// bytes are skipped. A run of 12 is garbage, and so is one of 28 or more, because 28 % 8 is 4. A
// count of 0 is returned as it is and equals SCANNED_GARBAGE.
int scan_padding(const u8 *buf, int len) {
  int longest = std::min(len, int(sizeof(ubifs_pad_node)));
  int count = int(std::find_if(buf, buf + longest, [](u8 byte) { return byte != UBIFS_PADDING_BYTE; }) - buf);
  return count % 8 ? SCANNED_GARBAGE : count;
}

int scan_padding_node(const ubifs_info *c, const u8 *buf, int lnum, int offs, bool quiet) {
  auto *pad = reinterpret_cast<const ubifs_pad_node *>(buf);
  // The sum has 64 bits, so a huge `pad_len` can't wrap around and pass the check against the
  // eraseblock's end.
  s64 skipped = s64{pad->ch.len} + pad->pad_len;
  if (offs + skipped > c->leb_size) {
    if (!quiet) ubifs_err(c, "ubifs_scan_a_node", "bad pad node at LEB %d:%d", lnum, offs);
    return SCANNED_A_BAD_PAD_NODE;
  }
  if (skipped % 8) {
    if (!quiet) ubifs_err(c, "ubifs_scan_a_node", "bad padding length %d - %d", offs, int(offs + skipped));
    return SCANNED_A_BAD_PAD_NODE;
  }
  return int(skipped);
}

}  // namespace

int ubifs_scan_leb::add(const u8 *node, int offs) {
  auto *head = reinterpret_cast<const ubifs_keyed_node *>(node);
  // The types up to UBIFS_XENT_NODE begin like a ubifs_keyed_node. In others, different fields lie
  // at that place, so they get an empty key.
  bool has_key = head->ch.node_type <= UBIFS_XENT_NODE;
  bool added = nodes_.add({
      .key = has_key ? head->key.value() : ubifs_key{},
      .sqnum = head->ch.sqnum,
      .type = head->ch.node_type,
      .offs = offs,
      .len = int(head->ch.len),
      .node = node,
  });
  return added ? 0 : -ENOMEM;
}

int ubifs_scan_a_node(const ubifs_info *c, const u8 *buf, int len, int lnum, int offs, bool quiet) {
  auto *ch = reinterpret_cast<const ubifs_ch *>(buf);
  if (ch->magic == kErasedWord) return SCANNED_EMPTY_SPACE;
  if (ch->magic != UBIFS_NODE_MAGIC) return scan_padding(buf, len);
  // Padding is handled before this check because it may fill a tail that is shorter than the 24
  // bytes of a header. The magic number is read even earlier, so callers must provide at least 4
  // bytes.
  if (len < int(sizeof(ubifs_ch))) return SCANNED_GARBAGE;
  if (ubifs_check_node(c, buf, len, lnum, offs, quiet, true)) return SCANNED_A_CORRUPT_NODE;
  return ch->node_type == UBIFS_PAD_NODE ? scan_padding_node(c, buf, lnum, offs, quiet) : SCANNED_A_NODE;
}

int ubifs_start_scan(const ubifs_info *c, int lnum, int offs, u8 *sbuf) {
  schedule();
  int err = ubifs_leb_read(c, lnum, sbuf + offs, offs, c->leb_size - offs, false);
  // After -EBADMSG the scan goes on with what was read: the checks of nodes and empty space then
  // decide whether the content is usable.
  if (!err || err == -EBADMSG) return 0;
  ubifs_err(c, "ubifs_start_scan", "cannot read %d bytes from LEB %d:%d, error %d", c->leb_size - offs, lnum, offs,
            err);
  return err;
}

ubifs_scan_end ubifs_scan_nodes(const ubifs_info *c, ubifs_scan_leb *sleb, const u8 *sbuf, int *offs, bool quiet) {
  while (c->leb_size - *offs >= 8) {
    int code = ubifs_scan_a_node(c, sbuf + *offs, c->leb_size - *offs, sleb->lnum, *offs, quiet);
    // Positive codes are byte counts. SCANNED_GARBAGE is 0 and has to end the loop, which would
    // otherwise stay at the same offset.
    if (code > 0) {
      *offs += code;
    } else if (code == SCANNED_A_NODE) {
      if (int err = sleb->add(sbuf + *offs, *offs)) return {code, err};
      *offs += align_up(sleb->last().len, 8);
    } else {
      return {code, 0};
    }
  }
  return {SCANNED_EMPTY_SPACE, 0};
}

int ubifs_end_of_erased(const u8 *buf, int from, int size) {
  u64 words[4];
  while (from < size && buf[from] == 0xff) {
    // Check four words at a time: most of an eraseblock may be empty.
    bool is_aligned = reinterpret_cast<uintptr_t>(buf + from) % sizeof(u64) == 0;
    // The block read below needs an aligned address and 32 remaining bytes; until then, single
    // bytes are checked.
    if (!is_aligned || size - from < int(sizeof words)) {
      ++from;
      continue;
    }
    memcpy(words, std::assume_aligned<sizeof(u64)>(buf + from), sizeof words);
    // If one of the 32 bytes isn't erased, this steps over just the byte that the loop condition
    // has checked. The loop then finds the exact position bytewise.
    from += ~(words[0] & words[1] & words[2] & words[3]) ? 1 : int(sizeof words);
  }
  return from;
}

void ubifs_scanned_corruption(const ubifs_info *c, int lnum, int offs, const u8 *buf) {
  constexpr int kShown = 8192;
  ubifs_err(c, "ubifs_scanned_corruption", "corruption at LEB %d:%d", lnum, offs);
  int len = std::min(c->leb_size - offs, kShown);
  ubifs_err(c, "ubifs_scanned_corruption", "first %d bytes from LEB %d:%d", len, lnum, offs);
  print_hex_dump("", DUMP_PREFIX_OFFSET, 32, 4, buf, size_t(len), true);
}

ubifs_scan_result ubifs_scan(const ubifs_info *c, int lnum, int offs, u8 *sbuf, bool quiet) {
  if (int err = ubifs_start_scan(c, lnum, offs, sbuf)) return std::unexpected(err);
  ubifs_scan_leb sleb;
  sleb.lnum = lnum;
  auto corrupted = [&](int at) {
    if (!quiet) {
      ubifs_scanned_corruption(c, lnum, at, sbuf + at);
      ubifs_err(c, "ubifs_scan", "LEB %d scanning failed", lnum);
    }
    return std::unexpected(-EUCLEAN);
  };

  ubifs_scan_end end = ubifs_scan_nodes(c, &sleb, sbuf, &offs, quiet);
  // This must come before the check of `code`, which is SCANNED_A_NODE after a failed add() and
  // would be reported as a bad node.
  if (end.error) {
    ubifs_err(c, "ubifs_scan", "LEB %d scanning failed, error %d", lnum, end.error);
    return std::unexpected(end.error);
  }
  if (end.code != SCANNED_EMPTY_SPACE) {
    ubifs_err(c, "ubifs_scan", "%s", end.code == SCANNED_GARBAGE ? "garbage" : "bad node");
    return corrupted(offs);
  }
  // Writes fill whole I/O units, so erased space can begin only at a multiple of the unit: with
  // 2048 bytes, 4096 is valid and 4104 is not.
  if (offs % c->min_io_size) {
    if (!quiet) ubifs_err(c, "ubifs_scan", "empty space starts at non-aligned offset %d", offs);
    return corrupted(offs);
  }
  sleb.endpt = offs;
  // The scan took four 0xff bytes as the start of empty space. Here the whole remainder must prove
  // to be erased.
  if (int first = ubifs_end_of_erased(sbuf, offs, c->leb_size); first < c->leb_size) {
    if (!quiet) ubifs_err(c, "ubifs_scan", "corrupt empty space at LEB %d:%d", lnum, first);
    return corrupted(first);
  }
  return sleb;
}

}  // namespace tarn
