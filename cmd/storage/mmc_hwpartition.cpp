// "mmc hwpartition": reads a layout of hardware partitions from the command line and lets the card check or apply it.
#include <cstring>

#include "common/text/format.h"
#include "drivers/mmc/ext_csd.h"
#include "mmc_command.h"
#include "shell/command.h"
#include "shell/numbers.h"

namespace tarn {
namespace {

using Words = std::span<char *const>;

bool take(Words &words, const char *word) {
  if (words.empty() || strcmp(words[0], word)) return false;
  words = words.subspan(1);
  return true;
}

// Parses the word after "wrrel": "on" or "off".
template <class Part>
bool parse_reliability(Words &words, Part &part) {
  part.wr_rel_change = 1;
  part.wr_rel_set = take(words, "on");
  return part.wr_rel_set || take(words, "off");
}

// Returns how much space is left for enhanced areas, in blocks.
uint remaining_space(mmc *card, const mmc_hwpart_conf &conf) {
  ExtCsd ext;
  if (mmc_send_ext_csd(card, ext.byte)) return 0;
  u32 size = ext.little_endian(EXT_CSD_MAX_ENH_SIZE_MULT, 3) * ext.write_protect_group() - conf.user.enh_start;
  for (int i = 0; i < 4; i++) size -= card->capacity_gp[i] ? u32(card->capacity_gp[i] / 512) : conf.gp_part[i].size;
  return size;
}

bool parse_user(mmc *card, Words &words, mmc_hwpart_conf &conf) {
  conf.user = {};
  for (;;) {
    if (take(words, "enh")) {
      if (words.size() < 2) return false;
      if (!parse_u32(words[0], 10, &conf.user.enh_start)) return false;
      if (!strcmp(words[1], "-")) conf.user.enh_size = remaining_space(card, conf);
      else if (!parse_u32(words[1], 10, &conf.user.enh_size)) return false;
      words = words.subspan(2);
    } else if (take(words, "wrrel")) {
      if (!parse_reliability(words, conf.user)) return false;
    } else {
      return true;
    }
  }
}

bool parse_gp(Words &words, mmc_hwpart_conf &conf, int index) {
  auto &part = conf.gp_part[index];
  part = {};
  if (words.size() < 2 || !parse_u32(words[0], 10, &part.size)) return false;
  words = words.subspan(1);
  for (;;) {
    if (take(words, "enh")) part.enhanced = 1;
    else if (!take(words, "wrrel")) return true;
    else if (!parse_reliability(words, part)) return false;
  }
}

// The index of "gp1" to "gp4", or -1.
int gp_index(const char *word) {
  return !strncmp(word, "gp", 2) && word[2] >= '1' && word[2] <= '4' && !word[3] ? word[2] - '1' : -1;
}

bool parse_layout(mmc *card, Words words, mmc_hwpart_conf &conf, mmc_hwpart_conf_mode &mode) {
  while (!words.empty()) {
    int gp = gp_index(words[0]);
    if (gp >= 0) {
      words = words.subspan(1);
      if (!parse_gp(words, conf, gp)) return false;
    } else if (take(words, "user")) {
      if (!parse_user(card, words, conf)) return false;
    } else if (take(words, "check")) {
      mode = MMC_HWPART_CONF_CHECK;
    } else if (take(words, "set")) {
      mode = MMC_HWPART_CONF_SET;
    } else if (take(words, "complete")) {
      mode = MMC_HWPART_CONF_COMPLETE;
    } else {
      return false;
    }
  }
  return true;
}

const char *on_off(bool on) { return on ? "on" : "off"; }

void print_layout(const mmc_hwpart_conf &conf) {
  printf("Partition configuration:\n");
  if (conf.user.enh_size) {
    printf("\tUser Enhanced Start: ");
    print_size(u64{conf.user.enh_start} * 512, "\n");
    printf("\tUser Enhanced Size: ");
    print_size(u64{conf.user.enh_size} * 512, "\n");
  } else {
    printf("\tNo enhanced user data area\n");
  }
  if (conf.user.wr_rel_change) printf("\tUser partition write reliability: %s\n", on_off(conf.user.wr_rel_set));
  for (int i = 0; i < 4; i++) {
    const auto &part = conf.gp_part[i];
    if (part.size) {
      printf("\tGP%i Capacity: ", i + 1);
      print_size(u64{part.size} * 512, part.enhanced ? " ENH\n" : "\n");
    } else {
      printf("\tNo GP%i partition\n", i + 1);
    }
    if (part.wr_rel_change) printf("\tGP%i write reliability: %s\n", i + 1, on_off(part.wr_rel_set));
  }
}

}  // namespace

int do_mmc_hwpartition(mmc *card, Words arguments) {
  if (is_sd(card)) {
    printf("SD doesn't support partitioning\n");
    return CMD_RET_FAILURE;
  }
  mmc_hwpart_conf conf{};
  mmc_hwpart_conf_mode mode = MMC_HWPART_CONF_CHECK;
  if (!parse_layout(card, arguments, conf, mode)) return CMD_RET_USAGE;
  print_layout(conf);
  if (mmc_hwpart_config(card, &conf, mode)) {
    printf("Failed!\n");
    return CMD_RET_FAILURE;
  }
  if (mode == MMC_HWPART_CONF_COMPLETE) printf("Partitioning successful, power-cycle to make effective\n");
  return CMD_RET_SUCCESS;
}

}  // namespace tarn
