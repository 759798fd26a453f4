// Restores what the transactions of an interrupted system have left in the journal.
#pragma once

#include "common/heap/growing_array.h"
#include "ext4_journal.h"

namespace tarn {

class JournalReplay {
 public:
  explicit JournalReplay(Journal &journal) : journal_{journal} {}

  // Finds the complete transactions and checks them; nothing is written yet.
  bool scan();
  bool run();
  // Instead of restoring the blocks, tells where they are.
  bool list(GrowingArray<JournaledBlock> *journaled);
  u32 next_sequence() const { return end_; }

 private:
  enum Pass { SCAN, COLLECT_REVOKED, RESTORE, LIST };

  // A block that transactions up to `sequence` must not restore: it had another use afterwards.
  struct Revoked {
    u64 block;
    u32 sequence;
  };

  bool walk(Pass pass);
  bool take_tag(Pass pass, u64 target, u16 flags, u32 index, u32 sequence);
  bool is_complete(const u8 *commit) const;
  bool collect_revoked(u32 sequence);
  bool is_revoked(u64 block, u32 sequence) const;

  Journal &journal_;
  BlockBuffer control_{get_fs()->blksz}, content_{get_fs()->blksz};
  u32 end_ = 0;                    // sequence number behind the last complete transaction
  u32 checksum_ = 0;               // of the transaction so far
  GrowingArray<Revoked> revoked_;  // sorted when all are known
  GrowingArray<JournaledBlock> *journaled_ = nullptr;
};

// What is to be read from the journal of an interrupted system; nothing when the journal makes no sense.
GrowingArray<JournaledBlock> list_journaled_blocks();

}  // namespace tarn
