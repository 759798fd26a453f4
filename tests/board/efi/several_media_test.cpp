// Boards with an EFI system partition on the eMMC and another one on a card in the slot: which variables are used.
#include "simboard/media/cards/emmc.h"
#include "simboard/soc/system/tamp.h"
#include "tests/board/efi/system_partition.h"

namespace tarn {
namespace {

using simboard::Emmc;
using simboard::Image;
using simboard::SdCard;

constexpr uint32_t kFromSdCard = 0x1100, kFromNor = 0x4100;

class SeveralMedia : public testing::Test {
 protected:
  // A board whose eMMC has a variable "Owner". Its value shows which medium's variables are in use.
  struct Started : Session {
    explicit Started(uint32_t context, std::shared_ptr<Emmc> emmc)
        : Session({.presets = {{simboard::Tamp::kBase + simboard::Tamp::kBootContext, context}}},
                  [&](Board &board) { board.emmc_slot().insert(emmc); }) {
      boot_to_prompt();
      set("Owner", "emmc");
    }
    void set(const std::string &name, const std::string &value) {
      run_ok("env set -e -nv -bs -rt " + name + " " + value);
    }
    void restart_with(std::shared_ptr<SdCard> card) {
      board().sd_slot().insert(std::move(card));
      cycle_power();
      boot_to_prompt();
    }
    std::string owner() {
      const std::string text = run_command("env print -e Owner");
      for (const char *name : {"emmc", "card"})
        if (text.find(name) != text.npos) return name;
      return text.find("not defined") != text.npos ? "nobody" : text;
    }
    bool knows(const std::string &name) {
      return run_command("env print -e " + name).find("not defined") == std::string::npos;
    }
  };
  template <class Card>
  static std::shared_ptr<Card> insertable(const SystemPartition &medium) {
    return std::make_shared<Card>(Image(medium.folder + "/card", Image::Changes::kKeptInMemory));
  }

  SystemPartition soldered_, medium_;
  std::shared_ptr<Emmc> emmc_ = insertable<Emmc>(soldered_);
};

TEST_F(SeveralMedia, ACardWithoutVariablesDoesNotHideThoseOfTheEmmc) {
  struct {
    const char *made_by, *owner;  // commands for a board with only the card
  } cases[] = {
      {"true", "emmc"},
      {"env set -e -nv -bs -rt Gone x; env set -e Gone", "emmc"},  // only the language variable is left
      {"env set -e -nv -bs -rt Gone x; mw.b 90000000 0 100; fatwrite mmc 0:1 90000000 qtarnefi.var 100", "emmc"},
      {"mw.b 90000000 0 100000; mmc dev 0; mmc write 90000000 800 800", "emmc"},  // no file system
      {"env set -e -nv -bs -rt Owner card", "card"},
  };
  Started session{kFromNor, emmc_};
  for (const auto &row : cases) {
    SCOPED_TRACE(row.made_by);
    auto card = insertable<SdCard>(medium_);
    session.board().emmc_slot().insert(nullptr);
    session.restart_with(card);
    session.run_ok(row.made_by);
    session.board().emmc_slot().insert(emmc_);
    session.restart_with(card);
    EXPECT_EQ(session.owner(), row.owner);
    // Changes are saved on the medium whose variables are in use, even after a card was selected again. Other media
    // keep their own.
    session.run_ok("mmc dev 0");
    session.set("Changed", "x");
    session.restart_with(card);
    EXPECT_EQ(session.owner(), row.owner);
    EXPECT_TRUE(session.knows("Changed"));
    session.restart_with(nullptr);
    EXPECT_EQ(session.owner(), "emmc");
    EXPECT_EQ(session.knows("Changed"), row.owner == std::string("emmc"));
    if (session.knows("Changed")) session.run_ok("env set -e Changed");
  }
}

// Boot entries identify partitions by GUIDs, which are the same on all cards made from one image.
TEST_F(SeveralMedia, ABootOptionRefersToTheMediumThatStoresIt) {
  soldered_.run("mcopy -i card@@1M " GUEST_PROGRAMS "/program.bin ::/own.efi");
  Started session{kFromNor, insertable<Emmc>(soldered_)};
  session.run_ok("efidebug boot add -b 1 Own mmc 1:1 /own.efi; efidebug boot order 1");
  session.restart_with(insertable<SdCard>(soldered_));
  session.run_ok("fatrm mmc 0:1 /own.efi");
  const std::string output = session.run_command("bootefi bootmgr");
  EXPECT_NE(output.find("Booting: Own\n## Application"), output.npos) << output;
}

TEST_F(SeveralMedia, NewVariablesAreSavedOnTheCardIfNoMediumHasAny) {
  Started session{kFromNor, emmc_};
  session.run_ok("env set -e Owner");
  auto card = insertable<SdCard>(medium_);
  session.restart_with(card);
  session.set("Owner", "card");
  session.restart_with(nullptr);
  EXPECT_EQ(session.owner(), "nobody");
  session.restart_with(card);
  EXPECT_EQ(session.owner(), "card");
}

// Selecting a card creates the devices for its partitions again.
TEST_F(SeveralMedia, SelectingACardDoesNotChangeTheVariablesInUse) {
  Started session{kFromNor, emmc_};
  auto card = insertable<SdCard>(medium_);
  session.board().emmc_slot().insert(nullptr);
  session.restart_with(card);
  session.set("Owner", "card");
  session.board().emmc_slot().insert(emmc_);
  session.restart_with(card);
  for (const char *look : {"mmc dev 0", "mmc dev 1", "mmc dev 0"}) {
    session.run_ok(look);
    EXPECT_EQ(session.owner(), "card") << look;
  }
  session.run_ok("efidebug boot add -b 1 Added mmc 0:1 /added.efi");
  session.restart_with(card);
  EXPECT_TRUE(session.knows("Boot0001"));
}

// Users who start the board from a card want the card's system, not one that the eMMC's variables name.
TEST_F(SeveralMedia, ABoardStartedFromTheCardUsesTheCardsVariables) {
  Started session{kFromSdCard, emmc_};
  auto card = insertable<SdCard>(medium_);
  session.restart_with(card);
  EXPECT_EQ(session.owner(), "nobody");
  session.set("Owner", "card");
  session.restart_with(nullptr);
  EXPECT_EQ(session.owner(), "emmc");
}

// If the eMMC's file can't be read, variables must not be saved on the card: they would hide those of the eMMC
// permanently.
TEST_F(SeveralMedia, AnUnreadableVariableFileIsNotTreatedAsMissing) {
  Started session{kFromNor, emmc_};
  const Image whole = emmc_->image();
  auto card = insertable<SdCard>(medium_);
  emmc_->image().damage(1 << 20, 40 << 20);  // the partition's contents
  session.restart_with(card);
  EXPECT_EQ(session.owner(), "nobody");
  EXPECT_NE(session.run_command("env set -e -nv -bs -rt Owner card")
                .find("Cannot read EFI system partition\nFailed to persist EFI variables\n"),
            std::string::npos);
  emmc_->image() = whole;
  session.restart_with(card);
  EXPECT_EQ(session.owner(), "emmc");
}

// While the board is running, it only changes to another medium's variables if the current medium is removed.
TEST_F(SeveralMedia, ExchangingTheCardSwitchesToTheEmmcsVariables) {
  Started session{kFromNor, emmc_};
  auto with_variables = insertable<SdCard>(medium_), without = insertable<SdCard>(medium_);
  session.board().emmc_slot().insert(nullptr);
  session.restart_with(with_variables);
  session.set("Owner", "card");
  session.board().emmc_slot().insert(emmc_);
  session.restart_with(with_variables);
  EXPECT_EQ(session.owner(), "card");
  for (auto [card, owner] : {std::pair{without, "emmc"}, {with_variables, "emmc"}}) {
    session.board().sd_slot().insert(card);
    session.run_ok("mmc dev 0; mmc rescan");
    EXPECT_EQ(session.owner(), owner);
  }
  session.set("Changed", "x");
  session.restart_with(with_variables);
  EXPECT_EQ(session.owner(), "card");
  EXPECT_FALSE(session.knows("Changed"));
}

}  // namespace
}  // namespace tarn
