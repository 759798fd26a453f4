// Restores blocks from the transactions that an interrupted system has left in the journal.
#pragma once

#include "common/heap/growing_array.h"
#include "ext4_journal.h"

namespace tarn {

class JournalReplay {
 public:
  explicit JournalReplay(Journal &journal) : fs_{journal.fs_}, journal_{journal} {}

  // Finds the complete transactions and checks them; nothing is written yet.
  [[nodiscard]] bool scan();
  [[nodiscard]] bool run();
  // Lists the blocks and where their copies are, instead of restoring them.
  [[nodiscard]] bool list(GrowingArray<JournaledBlock> *journaled);
  u32 next_sequence() const { return end_; }

 private:
  enum Pass { SCAN, COLLECT_REVOKED, RESTORE, LIST };

  // A block that transactions up to `sequence` must not restore: it had another use afterwards.
  struct Revoked {
    u64 block;
    u32 sequence;
  };

  [[nodiscard]] bool walk(Pass pass);
  [[nodiscard]] bool take_tag(Pass pass, u64 target, u16 flags, u32 index, u32 sequence);
  bool is_complete(const u8 *commit) const;
  [[nodiscard]] bool collect_revoked(u32 sequence);
  bool is_revoked(u64 block, u32 sequence) const;

  const ext_filesystem &fs_;
  Journal &journal_;
  BlockBuffer control_{fs_.blksz}, content_{fs_.blksz};
  u32 end_ = 0;                    // sequence number after that of the last complete transaction
  u32 checksum_ = 0;               // of the transaction so far
  GrowingArray<Revoked> revoked_;  // sorted when all are known
  GrowingArray<JournaledBlock> *journaled_ = nullptr;
};

// Lists the blocks that must be read from the journal because a system was interrupted. The list is empty if the
// journal is invalid.
GrowingArray<JournaledBlock> list_journaled_blocks(ext_filesystem &fs);

}  // namespace tarn
