// An application inside the secure OS, called by the normal world.
#pragma once

#include <any>
#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace tarn::simboard {

using TeeUuid = std::array<uint8_t, 16>;

enum TeeResult : uint32_t {
  kTeeSuccess = 0,
  kTeeAccessDenied = 0xffff0001,
  kTeeBadParameters = 0xffff0006,
  kTeeNotImplemented = 0xffff0009,
  kTeeItemNotFound = 0xffff0008,
  kTeeNotSupported = 0xffff000a,
  kTeeShortBuffer = 0xffff0010,
};

struct TeeParameter {
  enum Kind : uint32_t {
    kNone = 0,
    kValueIn = 1,
    kValueOut = 2,
    kValueInOut = 3,
    kMemoryIn = 5,
    kMemoryOut = 6,
    kMemoryInOut = 7,
  };
  Kind kind = kNone;
  uint64_t a = 0, b = 0, c = 0;
  // The contents of the caller's memory. What the application leaves here is copied back if it fits into `capacity`;
  // its size is reported in any case.
  std::vector<std::byte> bytes;
  uint64_t capacity = 0;
};
using TeeParameters = std::vector<TeeParameter>;

class TrustedApplication {
 public:
  enum class Login { kAnybody, kKernel };
  TrustedApplication(TeeUuid uuid, Login login) : uuid(uuid), login(login) {}
  virtual ~TrustedApplication() = default;

  const TeeUuid uuid;
  const Login login;

  virtual uint32_t open(TeeParameters &) { return kTeeSuccess; }
  virtual uint32_t invoke(uint32_t command, TeeParameters &parameters) = 0;
  virtual void reset() {}
  virtual std::any save() const { return {}; }
  virtual void restore(const std::any &) {}

 protected:
  // Whether the parameters are of exactly these kinds, and further ones unused.
  static bool are(const TeeParameters &parameters, std::initializer_list<TeeParameter::Kind> kinds) {
    for (size_t i = 0; i < parameters.size() || i < kinds.size(); i++) {
      auto present = i < parameters.size() ? parameters[i].kind : TeeParameter::kNone;
      if (present != (i < kinds.size() ? kinds.begin()[i] : TeeParameter::kNone)) return false;
    }
    return true;
  }
};

}  // namespace tarn::simboard
