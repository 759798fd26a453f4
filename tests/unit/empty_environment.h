// As long as this object exists, there is an empty environment in which tests can set variables.
#pragma once

namespace tarn {

struct EmptyEnvironment {
  EmptyEnvironment();
  ~EmptyEnvironment();
  EmptyEnvironment(const EmptyEnvironment &) = delete;
};

}  // namespace tarn
