// Access to the out-of-band area of a page, by the sections of its layout.
#include <algorithm>
#include <cstring>

#include "drivers/mtd/mtd.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Calls `visit` for each contiguous run of the requested bytes, with its offset in the out-of-band area, its offset in
// the caller's buffer, and its length.
template <class Visit>
int visit_bytes(mtd_info *mtd, int start, int nbytes, mtd_oob_iterator iterate, Visit visit) {
  mtd_oob_region region;
  int section;
  int error = mtd_ooblayout_find_region(mtd, start, &section, &region, iterate);
  for (int done = 0; !error;) {
    int count = std::min(nbytes - done, int(region.length));
    visit(region.offset, done, count);
    done += count;
    if (done >= nbytes) break;
    error = iterate(mtd, ++section, &region);
  }
  return error;
}

}  // namespace

int mtd_ooblayout_free(mtd_info *mtd, int section, mtd_oob_region *region) {
  *region = {};
  if (!mtd || section < 0) return -EINVAL;
  return mtd->ooblayout && mtd->ooblayout->rfree ? mtd->ooblayout->rfree(mtd, section, region) : -ENOTSUPP;
}

int mtd_ooblayout_count_bytes(mtd_info *mtd, mtd_oob_iterator iterate) {
  int bytes = 0;
  for (int section = 0;; section++) {
    mtd_oob_region region;
    int error = iterate(mtd, section, &region);
    if (error) return error == -ERANGE ? bytes : error;
    bytes += region.length;
  }
}

int mtd_ooblayout_find_region(mtd_info *mtd, int byte, int *section, mtd_oob_region *region, mtd_oob_iterator iterate) {
  *region = {};
  int before = 0;
  for (*section = 0;; ++*section) {
    if (int error = iterate(mtd, *section, region)) return error;
    if (before + int(region->length) > byte) break;
    before += region->length;
  }
  region->offset += byte - before;
  region->length -= byte - before;
  return 0;
}

int mtd_ooblayout_get_bytes(mtd_info *mtd, u8 *buf, const u8 *oobbuf, int start, int nbytes, mtd_oob_iterator iterate) {
  return visit_bytes(mtd, start, nbytes, iterate,
                     [&](u32 place, int done, int count) { memcpy(buf + done, oobbuf + place, count); });
}

int mtd_ooblayout_set_bytes(mtd_info *mtd, const u8 *buf, u8 *oobbuf, int start, int nbytes, mtd_oob_iterator iterate) {
  return visit_bytes(mtd, start, nbytes, iterate,
                     [&](u32 place, int done, int count) { memcpy(oobbuf + place, buf + done, count); });
}

int mtd_ooblayout_count_freebytes(mtd_info *mtd) { return mtd_ooblayout_count_bytes(mtd, mtd_ooblayout_free); }

int mtd_ooblayout_get_databytes(mtd_info *mtd, u8 *buf, const u8 *oobbuf, int start, int nbytes) {
  return mtd_ooblayout_get_bytes(mtd, buf, oobbuf, start, nbytes, mtd_ooblayout_free);
}

int mtd_ooblayout_set_databytes(mtd_info *mtd, const u8 *buf, u8 *oobbuf, int start, int nbytes) {
  return mtd_ooblayout_set_bytes(mtd, buf, oobbuf, start, nbytes, mtd_ooblayout_free);
}

}  // namespace tarn
