// Starting what has been loaded. These come back only when it can't be started, after a message, or when it was a
// program that has ended.
#pragma once

namespace tarn {

// Places in memory as texts, in hexadecimal: "90000000", a part of a FIT image as in "90000000#configuration" or
// "90000000:image", a plain ramdisk with its size, "88000000:3f0000". What is null is not there, or comes with the
// image.
struct ImageRequest {
  const char *image = nullptr;  // null: at the load address
  const char *ramdisk = nullptr;
  const char *device_tree = nullptr;
};

[[nodiscard]] int start_image(const ImageRequest &request);         // a legacy, FIT or Android image
[[nodiscard]] int start_arm64_kernel(const ImageRequest &request);  // "Image", packed or not
[[nodiscard]] int start_arm_kernel(const ImageRequest &request);    // "zImage"

}  // namespace tarn
