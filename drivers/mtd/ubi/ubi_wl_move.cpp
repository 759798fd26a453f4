// Moving data between physical eraseblocks: away from those that begin to fail, and from little worn ones that hold
// long-lived data to much worn ones.
#include "lib/error_codes.h"
#include "ubi_wl.h"

namespace tarn {
namespace {

struct Move {
  ubi_wl_entry *from, *to;
  bool scrubbing;
};

// Chooses the source and the target of a move. Returns false if no move is necessary or possible.
bool choose(ubi_device *ubi, Move *move) {
  move->scrubbing = !RB_EMPTY_ROOT(&ubi->scrub);
  move->from = ubi_wl_first(move->scrubbing ? &ubi->scrub : &ubi->used);
  move->to = ubi_wl_find(&ubi->free, 2 * UBI_WL_THRESHOLD);
  if (!move->from || !move->to) return false;
  return move->scrubbing || move->to->ec - move->from->ec >= UBI_WL_THRESHOLD;
}

int erase_now(ubi_device *ubi, ubi_wl_entry *e, int vol_id, int lnum, bool torture) {
  e->vol_id = vol_id;
  e->lnum = lnum;
  e->torture = torture;
  int err = ubi_erase_worker(ubi, e);
  if (err) ubi->ro_mode = true;
  return err;
}

int fail(ubi_device *ubi, const Move &move, int vol_id, int lnum, int err) {
  int from = move.from->pnum, to = move.to->pnum;
  if (vol_id != -1) ubi_err(ubi, "wear_leveling_worker", "error %d while moving PEB %d to PEB %d\n", err, from, to);
  else
    ubi_err(ubi, "wear_leveling_worker", "error %d while moving PEB %d (LEB %d:%d) to PEB %d\n", err, from, vol_id,
            lnum, to);
  ubi_wl_place(ubi, move.from, WlPlace::untracked);
  ubi_wl_place(ubi, move.to, WlPlace::untracked);
  ubi->ro_mode = true;
  return err < 0 ? err : -EIO;
}

struct Failure {
  WlPlace source;       // where the source PEB goes
  bool torture_target;  // the target PEB is probably bad
};

Failure blame(int result, bool scrubbing) {
  switch (result) {
    case MOVE_CANCEL_RACE: return {WlPlace::protection, false};
    case MOVE_RETRY: return {WlPlace::scrub, false};
    case MOVE_SOURCE_RD_ERR: return {WlPlace::erroneous, false};
    default: return {scrubbing ? WlPlace::scrub : WlPlace::used, true};
  }
}

}  // namespace

void ubi_ensure_wear_leveling(ubi_device *ubi) {
  Move move;
  if (!ubi->move_failed && choose(ubi, &move)) ubi->move_wanted = true;
}

int ubi_wear_leveling_worker(ubi_device *ubi) {
  ubi->move_wanted = false;
  Move move;
  UbiVidHeader vid_hdr{ubi};
  if (!vid_hdr) return -ENOMEM;
  if (!choose(ubi, &move)) return 0;
  ubi_wl_place(ubi, move.from, WlPlace::moving);
  ubi_wl_place(ubi, move.to, WlPlace::moving);

  int vol_id = -1, lnum = -1;
  int result = ubi_io_read_vid_hdr(ubi, move.from->pnum, vid_hdr.get(), false);
  if (!result || result == UBI_IO_BITFLIPS) {
    vol_id = int(vid_hdr->vol_id);
    lnum = int(vid_hdr->lnum);
    result = ubi_eba_copy_leb(ubi, move.from->pnum, move.to->pnum, vid_hdr.get());
  } else if (result == UBI_IO_FF) {
    result = MOVE_CANCEL_RACE;  // handed out, but not written yet
  } else if (result == UBI_IO_FF_BITFLIPS) {
    result = MOVE_RETRY;
  } else {
    ubi_err(ubi, "wear_leveling_worker", "error %d while reading VID header from PEB %d\n", result, move.from->pnum);
    return fail(ubi, move, vol_id, lnum, result);
  }

  if (!result) {
    ubi_wl_place(ubi, move.to, WlPlace::used);
    return erase_now(ubi, move.from, vol_id, lnum, false);
  }
  if (result < 0) return fail(ubi, move, vol_id, lnum, result);
  if (result == MOVE_SOURCE_RD_ERR && ubi->erroneous_peb_count > ubi->max_erroneous) {
    ubi_err(ubi, "wear_leveling_worker", "too many erroneous eraseblocks (%d)\n", ubi->erroneous_peb_count);
    return fail(ubi, move, vol_id, lnum, result);
  }
  // Don't try again in this run: the same two PEBs might be chosen, and each attempt wears the target.
  ubi->move_failed = true;
  Failure failure = blame(result, move.scrubbing);
  ubi_wl_place(ubi, move.from, failure.source);
  return erase_now(ubi, move.to, vol_id, lnum, failure.torture_target);
}

}  // namespace tarn
