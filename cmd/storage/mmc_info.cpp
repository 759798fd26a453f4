// The card report of "mmc info" and "mmcinfo".
#include "common/text/format.h"
#include "drivers/block/blk.h"
#include "drivers/mmc/ext_csd.h"
#include "mmc_command.h"

namespace tarn {
namespace {

void print_identity(const mmc *card) {
  const uint *cid = card->cid;
  printf("Device: %s\n", card->cfg->name);
  printf("Manufacturer ID: %x\n", cid[0] >> 24);
  printf("OEM: %x\n", is_sd(card) ? cid[0] >> 8 & 0xffff : cid[0] >> 8 & 0xff);
  printf("Name: %c%c%c%c%c", cid[0] & 0xff, cid[1] >> 24, cid[1] >> 16 & 0xff, cid[1] >> 8 & 0xff, cid[1] & 0xff);
  if (!is_sd(card)) printf("%c", cid[2] >> 24);
  printf(" \n");
}

void print_version(const mmc *card) {
  uint change = card->version & 0xff;
  printf("%s version %d.%d", is_sd(card) ? "SD" : "MMC", card->version >> 16 & 0xff, card->version >> 8 & 0xff);
  if (change) printf(".%d", change);
  printf("\n");
}

void print_sized(const char *title, u64 size, const char *suffix = "\n") {
  printf("%s: ", title);
  print_size(size, suffix);
}

void print_boot_protection(mmc *card) {
  constexpr const char *states[] = {"not write protected", "power on protected", "permanently protected",
                                    "in reserved protection state"};
  ExtCsd ext;
  if (mmc_send_ext_csd(card, ext.byte)) return;
  for (int area = 0; area < 2; area++)
    printf("Boot area %d is %s\n", area, states[ext.byte[EXT_CSD_BOOT_WP_STATUS] >> (2 * area) & 3]);
}

void print_partitions(mmc *card) {
  bool enhanced = card->part_support & kEnhancedAttributeSupported;
  auto attribute = [&](int bit) { return enhanced && (card->part_attr >> bit & 1) ? " ENH" : ""; };
  auto reliability = [&](int bit) { return card->wr_rel_set >> bit & 1 ? " WRREL\n" : "\n"; };

  print_sized("HC WP Group Size", u64{card->hc_wp_grp_size} * 512);
  print_sized("User Capacity", card->capacity_user, attribute(0));
  printf("%s", reliability(0));
  if (*attribute(0)) {
    print_sized("User Enhanced Start", card->enh_user_start);
    print_sized("User Enhanced Size", card->enh_user_size);
  }
  print_sized("Boot Capacity", card->capacity_boot, enhanced ? " ENH\n" : "\n");
  print_sized("RPMB Capacity", card->capacity_rpmb, enhanced ? " ENH\n" : "\n");
  for (int i = 0; i < 4; i++) {
    if (!card->capacity_gp[i]) continue;
    printf("GP%i Capacity: ", i + 1);
    print_size(card->capacity_gp[i], attribute(i + 1));
    printf("%s", reliability(i + 1));
  }
  print_boot_protection(card);
}

}  // namespace

void print_mmcinfo(mmc *card) {
  print_identity(card);
  printf("Bus Speed: %d\n", card->clock);
  printf("Mode: %s\n", mmc_mode_name(card->selected_mode));
  printf("Rd Block Len: %d\n", card->read_bl_len);
  print_version(card);
  printf("High Capacity: %s\n", card->high_capacity ? "Yes" : "No");
  print_sized("Capacity", mmc_capacity(card, mmc_get_blk_desc(card)->selected_hwpart));
  printf("Bus Width: %d-bit%s\n", card->bus_width, card->ddr_mode ? " DDR" : "");
  print_sized("Erase Group Size", u64{card->erase_grp_size} * 512);
  if (!is_sd(card) && card->version >= MMC_VERSION_4_41) print_partitions(card);
}

}  // namespace tarn
