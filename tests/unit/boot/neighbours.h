// What stands around the boot code in its tests.
#pragma once

namespace tarn {

// Variables that tests can set, while it lives.
struct EmptyEnvironment {
  EmptyEnvironment();
  ~EmptyEnvironment();
  EmptyEnvironment(const EmptyEnvironment &) = delete;
};

}  // namespace tarn
