// Boards whose images and scripts must be signed FIT images: they run nothing but their secure boot command
// ("bootsecure" in "/config"), and a key in their device tree is required. Raw kernels, which nobody can sign, start
// there as ever when the board's own settings name them.
#pragma once

namespace tarn {

bool only_signed_images();

// Whoever stands at the board with a host tool decides what it runs, as long as this lives.
class HostToolDecides {
 public:
  HostToolDecides();
  HostToolDecides(const HostToolDecides &) = delete;
  ~HostToolDecides();
};

// Whether hashes and signatures are checked. Only other boards may be told not to, by the variable "verify".
bool images_are_verified();
// Whether an image that is chosen by its own name may be used: it belongs to no configuration whose signature counts.
bool fit_image_may_stand_alone();

}  // namespace tarn
