// Restores what the transactions of an interrupted system have left in the journal.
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
  // Instead of restoring the blocks, tells where they are.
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
  u32 end_ = 0;                    // sequence number behind the last complete transaction
  u32 checksum_ = 0;               // of the transaction so far
  GrowingArray<Revoked> revoked_;  // sorted when all are known
  GrowingArray<JournaledBlock> *journaled_ = nullptr;
};

// What is to be read from the journal of an interrupted system; nothing when the journal makes no sense.
GrowingArray<JournaledBlock> list_journaled_blocks(ext_filesystem &fs);

}  // namespace tarn
