// A fault of the medium while settings are saved must not lose them. Each test runs "saveenv" with faults in different
// operations of the medium, and then restarts the board without faults. If "saveenv" reported success, the board must
// find the new settings, otherwise either the old or the new ones.
#include "simboard/media/cards/emmc.h"
#include "simboard/media/cards/sd_card.h"
#include "simboard/media/flash/spi_nor.h"
#include "simboard/soc/system/tamp.h"
#include "tests/board/session.h"

namespace tarn {
namespace {

using simboard::CardFaults;
using simboard::FlashFaults;
using simboard::Image;
using simboard::SpiNorFaults;

// `boot_context` selects the medium that the board is started from, which also stores the settings. `medium` returns
// it, and first inserts or connects it if necessary. Each fault in `kinds` is tried in each of the `operations`, which
// are counted from 1. Faults that start in an odd operation are permanent, the others affect a single operation.
template <class Faults>
void save_with_faults(uint32_t boot_context, BoardOptions options, auto medium, const std::vector<Faults> &kinds,
                      std::initializer_list<unsigned> operations) {
  options.presets = {{simboard::Tamp::kBase + simboard::Tamp::kBootContext, boot_context}};
  Session session{options, [&](Board &board) { medium(board); }};
  session.boot_to_prompt();
  if (options.nand || options.spi_nand) session.run_ok("ubi create qtarn_config 2000; ubi create qtarn_config_r 2000");
  session.run_ok("setenv version older; saveenv; setenv version old; saveenv; setenv version new");
  const auto before = session.board().save();
  auto &failing = medium(session.board());
  bool reached = false;
  for (const Faults &kind : kinds)
    for (unsigned at : operations) {
      const bool lasting = at % 2;
      SCOPED_TRACE(testing::Message() << "fault " << &kind - kinds.data() << (lasting ? " from" : " at")
                                      << " operation " << at);
      session.board().restore(*before);
      failing.planned_faults() = {.at = at, .faults = kind, .lasting = lasting};
      const std::string output = session.run_command("saveenv; echo $?", 200 * kSecond);
      reached |= !failing.planned_faults().at;
      failing.planned_faults() = {};
      failing.faults() = {};
      medium(session.board());  // reinserts a card that was withdrawn
      session.cycle_power();
      session.boot_to_prompt();
      const std::string version = session.run_command("echo $version");
      EXPECT_TRUE(version == "new\n" || (!output.ends_with("\n0\n") && version == "old\n")) << version << output;
    }
  EXPECT_TRUE(reached);
}

TEST(SettingsOnFailingMedia, SdCard) {
  auto card = std::make_shared<simboard::SdCard>(Image(16 << 20));
  auto medium = [&](Board & board) -> auto & {
    if (!board.sd_slot().card()) board.sd_slot().insert(card);
    return *card;
  };
  save_with_faults<CardFaults>(0x1100, {}, medium,
                               {{.silent = true}, {.stays_busy = true}, {.reports_errors = true}, {.withdrawn = true}},
                               {1, 2, 3, 4, 5, 6});
}

TEST(SettingsOnFailingMedia, Emmc) {
  auto card = std::make_shared<simboard::Emmc>(Image(16 << 20));
  auto medium = [&](Board & board) -> auto & {
    if (!board.emmc_slot().card()) board.emmc_slot().insert(card);
    return *card;
  };
  save_with_faults<CardFaults>(0x2200, {}, medium, {{.damaged_transfers = 1}, {.reports_errors = true}},
                               {1, 2, 3, 4, 5, 6});
}

TEST(SettingsOnFailingMedia, SpiNor) {
  auto chip = std::make_shared<simboard::SpiNor>(Image(16 << 20, std::byte(0xff)));
  bool connected = false;
  auto medium = [&](Board & board) -> auto & {
    if (!std::exchange(connected, true)) board.spi.connect(0, chip);
    return *chip;
  };
  save_with_faults<SpiNorFaults>(0x4100, {.spi_nor = true}, medium, {{.keeps_data = true}}, {1, 2, 20});
}

TEST(SettingsOnFailingMedia, HyperFlash) {
  std::shared_ptr<simboard::HyperFlash> chip;
  auto medium = [&](Board & board) -> auto & {
    if (!chip)
      board.connect(chip = std::make_shared<simboard::HyperFlash>(simboard::HyperFlash::kS26hl512t, board.clock));
    return *chip;
  };
  save_with_faults<FlashFaults>(0x8100, {.hyperflash = true}, medium,
                                {{.erase_fails = true, .program_fails = true}, {.stays_busy = true}},
                                {1, 2, 3, 20, 34});
}

constexpr FlashFaults kFailsAltogether = {.erase_fails = true, .program_fails = true, .unreadable = true};

TEST(SettingsOnFailingMedia, SpiNand) {
  std::shared_ptr<simboard::SpiNand> chip;
  auto medium = [&](Board & board) -> auto & {
    if (!chip) board.connect(chip = std::make_shared<simboard::SpiNand>(simboard::spi_nand_shape("W25N01GV")));
    return *chip;
  };
  save_with_faults<FlashFaults>(0x7100, {.spi_nand = true}, medium, {kFailsAltogether}, {1, 2, 5, 10, 17, 18, 40, 71});
}

TEST(SettingsOnFailingMedia, RawNand) {
  auto medium = [](Board & board) -> auto & { return *board.fmc.chip(0); };
  save_with_faults<FlashFaults>(0x3100, {.nand = true}, medium, {kFailsAltogether}, {1, 2, 5, 10, 17, 18, 40, 71});
}

}  // namespace
}  // namespace tarn
