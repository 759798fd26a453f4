/*
 * Decides whether only signed images may boot: this takes the "bootsecure" setting, a required key
 * and no living HostToolDecides object, and it keeps verification on even if "verify" in the
 * environment says no.
 */
#include "boot/fit/only_signed.h"

#include "boot/fit/image_signature.h"
#include "devicetree/ofnode.h"
#include "env/env.h"

namespace tarn {
namespace {

int host_tools;  // the number of HostToolDecides objects

}  // namespace

HostToolDecides::HostToolDecides() { host_tools++; }
HostToolDecides::~HostToolDecides() { host_tools--; }

bool only_signed_images() {
  return !host_tools && ofnode_conf_read_int("bootsecure", 0) &&
         (fit_requires_signature("conf") || fit_requires_signature("image"));
}

bool images_are_verified() { return env_get_yesno("verify") != 0 || only_signed_images(); }

bool fit_image_may_stand_alone() { return !only_signed_images() || fit_requires_signature("image"); }

}  // namespace tarn
