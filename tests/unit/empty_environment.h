// Variables that tests can set, while it lives.
#pragma once

namespace tarn {

struct EmptyEnvironment {
  EmptyEnvironment();
  ~EmptyEnvironment();
  EmptyEnvironment(const EmptyEnvironment &) = delete;
};

}  // namespace tarn
