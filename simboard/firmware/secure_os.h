// The secure OS: sessions with trusted applications, and memory that both worlds share. In the middle of a call, it may
// return to the caller with a request of its own, and continue when the caller calls again with the answer.
#pragma once

#include <coroutine>
#include <map>
#include <memory>
#include <utility>
#include <vector>

#include "simboard/firmware/normal_memory.h"
#include "simboard/firmware/secure_firmware.h"
#include "simboard/firmware/trusted_application.h"

namespace tarn::simboard {

// A request that the secure OS makes to the normal world during its next call, and the result.
struct SupplicantRequest {
  enum Command : uint32_t { kStorage = 2, kI2cTransfer = 21 };
  uint32_t command = kStorage;
  // For I2C transfers. The normal world allocates the buffer and frees it afterwards.
  bool write = false, ten_bit = false;
  uint32_t bus = 0, chip = 0;
  std::vector<std::byte> bytes{};  // the data to write, or the buffer to read into

  bool done = false;
  uint32_t result = ~0u, origin = 0;
  uint64_t transferred = 0;
};

struct SecureOsState {
  struct Session {
    size_t application;
    bool operator==(const Session &) const = default;
  };
  std::map<uint32_t, Session> sessions;
  std::map<uint64_t, NormalMemory::Buffer> shared;  // by the normal world's handle
  uint32_t last_session = 0;
  uint32_t calls = 0;
  bool storage_tried = false;
};

class SecureOs : public SecureService {
 public:
  explicit SecureOs(Memory &memory) : memory_(memory) {}

  // Tests change these to simulate a different or older secure OS.
  bool present = true;
  std::array<uint32_t, 4> interface_id{0x384fb3e0, 0xe7f811e3, 0xaf630002, 0xa5d5c51b};
  uint32_t interface_major = 2, interface_minor = 0;
  bool shares_memory_dynamically = true;

  // Made during the next call; their results can be read here afterwards.
  std::vector<SupplicantRequest> requests;

  template <class Application>
  Application &install(std::unique_ptr<Application> application) {
    Application &installed = *application;
    applications_.push_back(std::move(application));
    return installed;
  }

  size_t open_sessions() const { return state.sessions.size(); }
  size_t shared_buffers() const { return state.shared.size(); }

  Outcome call(CallRegisters &x) override;
  void reset() override;
  std::any save() const override;
  void restore(const std::any &saved) override;

  SecureOsState state;

 private:
  // A call in progress: a coroutine that is suspended at each request to the normal world.
  struct Call {
    struct promise_type {
      Call get_return_object() { return Call{std::coroutine_handle<promise_type>::from_promise(*this)}; }
      std::suspend_always initial_suspend() noexcept { return {}; }
      std::suspend_always final_suspend() noexcept { return {}; }
      void return_void() {}
      void unhandled_exception() { throw; }
    };
    Call() = default;
    explicit Call(std::coroutine_handle<promise_type> handle) : handle(handle) {}
    Call(Call &&other) : handle(std::exchange(other.handle, {})) {}
    Call &operator=(Call &&other) {
      std::swap(handle, other.handle);
      return *this;
    }
    ~Call() {
      if (handle) handle.destroy();
    }
    std::coroutine_handle<promise_type> handle;
  };
  struct Ask {
    SecureOs &os;
    bool await_ready() const { return false; }
    void await_suspend(std::coroutine_handle<>) const {}
    CallRegisters await_resume() const { return os.answer_; }
  };
  Ask ask(uint16_t request, uint64_t a1 = 0, uint64_t a2 = 0);
  Ask ask_supplicant(uint64_t handle);

  void resume(CallRegisters &x);
  Call serve(uint64_t message);

  struct Message;
  uint32_t execute(Message message);
  uint32_t open_session(Message message);
  uint32_t invoke(Message message);
  uint32_t share(Message message);
  uint32_t unshare(Message message);
  std::optional<TeeParameters> take_parameters(Message message, uint32_t first) const;
  void give_back(Message message, uint32_t first, TeeParameters &parameters, uint32_t *result);

  NormalMemory memory_;
  std::vector<std::unique_ptr<TrustedApplication>> applications_;
  Call running_;
  CallRegisters request_{}, answer_{};
};

}  // namespace tarn::simboard
