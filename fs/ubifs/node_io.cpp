// Reads single nodes and checks their headers and checksums.
#include "node_io.h"

#include "common/hash/checksum.h"
#include "lib/error_codes.h"

namespace tarn {

int ubifs_leb_read(const ubifs_info *c, int lnum, void *buf, int offs, int len, bool even_ebadmsg) {
  int err = ubi_leb_read(c->ubi, lnum, buf, offs, len, 0);
  if (err && (err != -EBADMSG || even_ebadmsg)) {
    ubifs_err(c, "ubifs_leb_read", "reading %d bytes from LEB %d:%d failed, error %d", len, lnum, offs, err);
  }
  return err;
}

u32 ubifs_node_crc(const void *node, size_t len) {
  constexpr size_t kCovered = offsetof(ubifs_ch, sqnum);
  return crc32_no_comp(0xffffffff, static_cast<const u8 *>(node) + kCovered, uint(len - kCovered));
}

int ubifs_check_node(const ubifs_info *c, const void *buf, s64 room, int lnum, int offs, bool quiet,
                     bool must_chk_crc) {
  auto *ch = static_cast<const ubifs_ch *>(buf);
  auto bad_node = [&](int err) {
    if (!quiet) ubifs_err(c, "ubifs_check_node", "bad node at LEB %d:%d", lnum, offs);
    return err;
  };
  if (ch->magic != UBIFS_NODE_MAGIC) {
    if (!quiet) ubifs_err(c, "ubifs_check_node", "bad magic %#08x, expected %#08x", u32(ch->magic), UBIFS_NODE_MAGIC);
    return bad_node(-EUCLEAN);
  }
  if (ch->node_type >= UBIFS_NODE_TYPES_CNT) {
    if (!quiet) ubifs_err(c, "ubifs_check_node", "bad node type %d", ch->node_type);
    return bad_node(-EINVAL);
  }
  s64 len = ch->len;
  if (len > room || len + offs > c->leb_size || !c->ranges[ch->node_type].holds(len)) {
    if (!quiet) ubifs_err(c, "ubifs_check_node", "bad node length %d", int(len));
    return bad_node(-EINVAL);
  }
  if (ch->node_type == UBIFS_DATA_NODE && !must_chk_crc && skips_data_crc(c)) return 0;
  if (u32 crc = ubifs_node_crc(buf, size_t(len)); crc != ch->crc) {
    if (!quiet) ubifs_err(c, "ubifs_check_node", "bad CRC: calculated %#08x, read %#08x", crc, u32(ch->crc));
    return bad_node(-EUCLEAN);
  }
  return 0;
}

int ubifs_read_node(const ubifs_info *c, void *buf, int type, int len, int lnum, int offs) {
  int err = ubifs_leb_read(c, lnum, buf, offs, len, false);
  return err && err != -EBADMSG ? err : ubifs_check_read_node(c, buf, type, len, lnum, offs, err != 0);
}

int ubifs_check_read_node(const ubifs_info *c, const void *buf, int type, int len, int lnum, int offs, bool damaged) {
  auto *ch = static_cast<const ubifs_ch *>(buf);
  auto bad_node = [&] {
    ubifs_err(c, "ubifs_read_node", "bad node at LEB %d:%d, LEB mapping status %d", lnum, offs,
              ubi_is_mapped(c->ubi, lnum));
    return -EINVAL;
  };
  if (ch->node_type != type) {
    ubifs_err(c, "ubifs_read_node", "bad node type (%d but expected %d)", ch->node_type, type);
    return bad_node();
  }
  // If the flash reported uncorrectable errors, the checksum must show that this node is intact.
  if (int err = ubifs_check_node(c, buf, len, lnum, offs, false, damaged)) {
    ubifs_err(c, "ubifs_read_node", "expected node type %d", type);
    return err;
  }
  if (int(ch->len) != len) {
    ubifs_err(c, "ubifs_read_node", "bad node length %d, expected %d", int(ch->len), len);
    return bad_node();
  }
  return 0;
}

int ubifs_try_read_node(const ubifs_info *c, void *buf, const ubifs_zbranch &zbr) {
  int type = int(zbr.key.type());
  int err = ubifs_leb_read(c, zbr.lnum, buf, zbr.offs, zbr.len, false);
  if (err && err != -EBADMSG) {
    ubifs_err(c, "try_read_node", "cannot read node type %d from LEB %d:%d, error %d", type, zbr.lnum, zbr.offs, err);
    return err;
  }
  auto *node = static_cast<const ubifs_keyed_node *>(buf);
  return node->ch.node_type == type && int(node->ch.len) == zbr.len &&
         !ubifs_check_node(c, buf, zbr.len, zbr.lnum, zbr.offs, true, err != 0) && node->key.value() == zbr.key;
}

}  // namespace tarn
