// See secure_os.h.
#include "simboard/firmware/secure_os.h"

#include <algorithm>
#include <stdexcept>
#include <utility>

namespace tarn::simboard {

namespace {

// Simulates a secure OS that handles one call at a time and can interrupt it to ask the normal
// world for something. `call` checks the caller's message and starts the coroutine `serve`;
// `resume` runs it until it ends or `ask` leaves a request, which goes out in the registers. The
// caller comes back with `kReturnFromRequest`, and its registers become the result of the
// `co_await`. After its own requests, `serve` lets `execute` carry out the caller's command on the
// sessions and shared buffers in `state`, with `take_parameters` and `give_back` around each use
// of an application.
enum Function : uint32_t {
  kInterfaceId = 0xbf00ff01,
  kInterfaceRevision = 0xbf00ff03,
  kOsRevision = 0xb2000001,
  kExchangeCapabilities = 0xb2000009,
  kCallWithArgument = 0x32000004,
  kReturnFromRequest = 0x32000003,
};

enum Request : uint16_t { kAllocate = 0, kFree = 2, kForeignInterrupt = 4, kSupplicant = 5 };

// The result in a0 when a call ends.
enum Return : uint64_t { kDone = 0, kBusy = 2, kNothingToResume = 3, kBadAddress = 4 };

constexpr uint64_t kThread = 0x5e;  // sent with each request; the caller must return it

enum MessageCommand : uint32_t { kOpenSession, kInvoke, kCloseSession, kCancel, kShareMemory, kUnshareMemory };
enum SupplicantCommand : uint32_t { kAllocateShared = 6, kFreeShared = 7 };

// `kMeta` and `kPageList` are flags that are added to the kind of a parameter: a temporary output
// buffer described by a page list has the attribute 0x20a.
constexpr uint64_t kMeta = 0x100, kPageList = 0x200, kTemporaryMemoryOut = 0xa;
constexpr uint32_t kMostParameters = 6;
constexpr uint32_t kFromSecureOs = 3, kFromApplication = 4;
constexpr uint64_t kKernelLogin = 0x80000000;

// Addresses and handles travel as two 32-bit halves. The low half is masked so that stray upper
// bits of its register cannot alter the high half.
uint64_t joined(uint64_t high, uint64_t low) { return high << 32 | (low & 0xffffffff); }

}  // namespace

// The record in shared memory that describes a call, in either direction.
struct SecureOs::Message {
  // Holds only a reference and an address, so copies of a `Message` work on the same record.
  NormalMemory &memory;
  uint64_t address;

  static constexpr uint64_t kHeader = 32, kParameter = 32;
  enum Field : uint64_t { kCommand = 0, kFunction = 4, kSession = 8, kResult = 20, kOrigin = 24, kCount = 28 };

  uint32_t get(Field field) const { return memory.load<uint32_t>(address + field); }
  void set(Field field, uint32_t value) { memory.store<uint32_t>(address + field, value); }

  // Word 0 is the parameter's attribute, followed by three values.
  uint64_t parameter(uint32_t index, unsigned word) const {
    // The parameters follow the header of 32 bytes, each with four words of 8 bytes. Word 2 of
    // parameter 1 is thus at offset 32 + 32 + 16 = 80.
    return memory.load<uint64_t>(address + kHeader + index * kParameter + word * 8);
  }
  void set_parameter(uint32_t index, unsigned word, uint64_t value) {
    memory.store<uint64_t>(address + kHeader + index * kParameter + word * 8, value);
  }

  bool plausible() const {
    // The order matters: the count may be read only once the header is known to be in memory, and
    // it must be limited before it determines the size. With 6 parameters, the record has 224
    // bytes.
    return address % 8 == 0 && memory.contains(address, kHeader) && get(kCount) <= kMostParameters &&
           memory.contains(address, kHeader + get(kCount) * kParameter);
  }

  void compose(uint32_t command, std::initializer_list<std::array<uint64_t, 4>> parameters) {
    // Clears what the previous message left in the header. The result then starts as an error, so
    // a message that the normal world does not answer is not taken for a success.
    for (uint64_t offset = 0; offset < kHeader; offset += 4) memory.store<uint32_t>(address + offset, 0);
    set(kCommand, command);
    set(kResult, kTeeNotSupported);
    set(kCount, uint32_t(parameters.size()));
    uint32_t index = 0;
    for (auto &words : parameters) {
      for (unsigned word = 0; word < 4; word++) set_parameter(index, word, words[word]);
      index++;
    }
  }
};

SecureOs::Ask SecureOs::ask(uint16_t request, uint64_t a1, uint64_t a2) {
  // The caller finds these four values in x0 to x3; a supplicant request, for example, has
  // 0xffff0005 in x0.
  request_ = {0xffff0000u | request, a1, a2, kThread};
  return {*this};
}

SecureOs::Ask SecureOs::ask_supplicant(uint64_t handle) { return ask(kSupplicant, handle >> 32, handle & 0xffffffff); }

Outcome SecureOs::call(CallRegisters &x) {
  if (!present) return Outcome::kNotMine;
  switch (uint32_t(x[0])) {
    case kInterfaceId: std::ranges::copy(interface_id, x.begin()); return Outcome::kReturn;
    case kInterfaceRevision:
      x[0] = interface_major;
      x[1] = interface_minor;
      return Outcome::kReturn;
    case kOsRevision:
      x[0] = 3;
      x[1] = 19;
      x[2] = 0xafacf356;
      return Outcome::kReturn;
    case kExchangeCapabilities:
      x[0] = 0;
      x[1] = shares_memory_dynamically ? 1 << 2 : 0;
      return Outcome::kReturn;
    case kCallWithArgument: {
      uint64_t address = joined(x[1], x[2]);
      // A suspended call blocks new ones until it has ended. This is tested first, so the new
      // message is not even looked at.
      if (running_.handle) {
        x[0] = kBusy;
      } else if (!Message{memory_, address}.plausible()) {
        x[0] = kBadAddress;
      } else {
        running_ = serve(address);
        resume(x);
      }
      return Outcome::kReturn;
    }
    case kReturnFromRequest:
      // With a wrong thread value, the suspended call stays as it is and can still be resumed
      // properly.
      if (!running_.handle || x[3] != kThread) x[0] = kNothingToResume;
      else resume(x);
      return Outcome::kReturn;
    default: return Outcome::kNotMine;
  }
}

void SecureOs::resume(CallRegisters &x) {
  // Must come before resuming, because the coroutine takes the caller's reply from `answer_`.
  answer_ = x;
  try {
    running_.handle.resume();
  } catch (const std::out_of_range &) {  // the caller has passed an address outside the RAM
    // Gives up the call, so that the next one is not refused as busy. Changes already made to
    // memory and `state` remain.
    running_ = {};
    x[0] = kBadAddress;
    return;
  }
  if (running_.handle.done()) {
    running_ = {};
    x[0] = kDone;
  } else {
    // The coroutine has stopped at an `ask`, which has just filled `request_`.
    std::copy_n(request_.begin(), 4, x.begin());
  }
}

SecureOs::Call SecureOs::serve(uint64_t message) {
  // Every fourth call is first interrupted once, so callers must cope with a request that has
  // nothing to do with their command.
  if (++state.calls % 4 == 0) co_await ask(kForeignInterrupt);
  // During the first call, the secure OS looks for its settings in the normal world's storage.
  bool first_call = !std::exchange(state.storage_tried, true);
  // Put in front, so that it is sent before the requests that were already waiting. It is removed
  // again below.
  if (first_call) requests.insert(requests.begin(), SupplicantRequest{});

  if (std::ranges::any_of(requests, [](auto &request) { return !request.done; })) {
    // Messages to the normal world are in memory that it allocates on request.
    CallRegisters allocated = co_await ask(kAllocate, NormalMemory::kPage);
    // The handle is in x4 and x5, because x3 carries the thread value.
    uint64_t address = joined(allocated[1], allocated[2]), handle = joined(allocated[4], allocated[5]);
    Message letter{memory_, address};
    bool has_letter = handle && memory_.contains(address, NormalMemory::kPage);
    // The loop keeps references into `requests` while the call is suspended, so no elements may be
    // added or removed in that time. Without a usable letter the loop is empty, and the requests
    // stay open for a later call.
    for (SupplicantRequest &request : has_letter ? std::span(requests) : std::span<SupplicantRequest>()) {
      if (std::exchange(request.done, true)) continue;
      if (request.command != SupplicantRequest::kI2cTransfer) {
        letter.compose(request.command, {});
        co_await ask_supplicant(handle);
        request.result = letter.get(Message::kResult);
        request.origin = letter.get(Message::kOrigin);
        continue;
      }

      // A transfer takes three messages: one borrows a buffer, one transfers the data through it
      // and one gives it back.
      letter.compose(kAllocateShared, {{TeeParameter::kValueIn, 0, request.bytes.size(), 8}});
      co_await ask_supplicant(handle);
      request.result = letter.get(Message::kResult);
      // Size and handle must be read now, since the next `compose` overwrites the same letter.
      uint64_t size = letter.parameter(0, 2), lent = letter.parameter(0, 3);
      bool is_list = letter.parameter(0, 0) == (kTemporaryMemoryOut | kPageList);
      if (request.result || !is_list || size < request.bytes.size()) continue;
      auto buffer = memory_.follow_page_list(letter.parameter(0, 1), size);
      if (!buffer) continue;

      // Data to be written must be in the buffer before the message goes out; data that was read
      // is fetched only after the reply.
      if (request.write) memory_.write(*buffer, 0, request.bytes);
      letter.compose(request.command, {{TeeParameter::kValueIn, request.write, request.bus, request.chip},
                                       {TeeParameter::kValueIn, request.ten_bit, 0, 0},
                                       {TeeParameter::kMemoryInOut, 0, request.bytes.size(), lent},
                                       {TeeParameter::kValueOut, 0, 0, 0}});
      co_await ask_supplicant(handle);
      request.result = letter.get(Message::kResult);
      request.origin = letter.get(Message::kOrigin);
      request.transferred = letter.parameter(3, 1);
      if (!request.write) request.bytes = memory_.read(*buffer, 0, request.bytes.size());

      letter.compose(kFreeShared, {{TeeParameter::kValueIn, 0, lent, 0}});
      co_await ask_supplicant(handle);
    }
    // The letter is freed only after the last message, as all of them use the same page.
    if (has_letter) co_await ask(kFree, handle >> 32, handle & 0xffffffff);
    if (first_call) requests.erase(requests.begin());
  }
  Message caller{memory_, message};
  // The result is stored last, when the command has been carried out and its outputs are in the
  // message.
  caller.set(Message::kResult, execute(caller));
}

uint32_t SecureOs::execute(Message message) {
  // Errors are attributed to the secure OS by default. `open_session` and `invoke` change this
  // just before they enter an application.
  message.set(Message::kOrigin, kFromSecureOs);
  switch (message.get(Message::kCommand)) {
    case kOpenSession: return open_session(message);
    case kInvoke: return invoke(message);
    case kCloseSession: return state.sessions.erase(message.get(Message::kSession)) ? kTeeSuccess : kTeeItemNotFound;
    case kShareMemory: return share(message);
    case kUnshareMemory: return unshare(message);
    default: return kTeeBadParameters;
  }
}

uint32_t SecureOs::open_session(Message message) {
  if (message.get(Message::kCount) < 2) return kTeeBadParameters;
  // The first two parameters are for the secure OS: the UUID of the application and the identity
  // of the caller. The application's own parameters start at index 2.
  for (uint32_t i = 0; i < 2; i++)
    if (message.parameter(i, 0) != (kMeta | TeeParameter::kValueIn)) return kTeeBadParameters;
  TeeUuid uuid;
  // The UUID is packed into words 1 and 2, lowest byte first: byte 9 is in bits 8 to 15 of word 2.
  for (unsigned i = 0; i < uuid.size(); i++) uuid[i] = uint8_t(message.parameter(0, 1 + i / 8) >> (i % 8 * 8));
  auto found = std::ranges::find_if(applications_, [&](auto &each) { return each->uuid == uuid; });
  if (found == applications_.end()) return kTeeItemNotFound;
  TrustedApplication &application = **found;
  bool from_kernel = message.parameter(1, 3) == kKernelLogin;
  if (application.login == TrustedApplication::Login::kKernel && !from_kernel) return kTeeAccessDenied;

  auto parameters = take_parameters(message, 2);
  if (!parameters) return kTeeBadParameters;
  message.set(Message::kOrigin, kFromApplication);
  uint32_t result = application.open(*parameters);
  give_back(message, 2, *parameters, &result);
  // Checked after `give_back`, which can turn a success into `kTeeShortBuffer`. A session is
  // created only if both went well.
  if (result) return result;
  uint32_t session = ++state.last_session;
  // The session refers to its application by index, so a saved state does not depend on addresses
  // but on the order of the applications.
  state.sessions[session] = {size_t(found - applications_.begin())};
  message.set(Message::kSession, session);
  return kTeeSuccess;
}

uint32_t SecureOs::invoke(Message message) {
  auto session = state.sessions.find(message.get(Message::kSession));
  if (session == state.sessions.end()) return kTeeBadParameters;
  auto parameters = take_parameters(message, 0);
  if (!parameters) return kTeeBadParameters;
  message.set(Message::kOrigin, kFromApplication);
  uint32_t result = applications_[session->second.application]->invoke(message.get(Message::kFunction), *parameters);
  give_back(message, 0, *parameters, &result);
  return result;
}

uint32_t SecureOs::share(Message message) {
  if (message.get(Message::kCount) != 1 || message.parameter(0, 0) != (kTemporaryMemoryOut | kPageList))
    return kTeeBadParameters;
  auto buffer = memory_.follow_page_list(message.parameter(0, 1), message.parameter(0, 2));
  uint64_t handle = message.parameter(0, 3);
  // Handle 0 is refused because `take_parameters` uses it for no memory. A handle in use is
  // refused too, so that its buffer is not replaced.
  if (!buffer || !handle || state.shared.contains(handle)) return kTeeBadParameters;
  state.shared[handle] = *buffer;
  return kTeeSuccess;
}

uint32_t SecureOs::unshare(Message message) {
  if (message.get(Message::kCount) != 1 || message.parameter(0, 0) != TeeParameter::kMemoryIn) return kTeeBadParameters;
  return state.shared.erase(message.parameter(0, 3)) ? kTeeSuccess : kTeeItemNotFound;
}

std::optional<TeeParameters> SecureOs::take_parameters(Message message, uint32_t first) const {
  TeeParameters parameters;
  for (uint32_t i = first; i < message.get(Message::kCount); i++) {
    uint64_t kind = message.parameter(i, 0), a = message.parameter(i, 1), b = message.parameter(i, 2),
             c = message.parameter(i, 3);
    TeeParameter parameter;
    parameter.kind = TeeParameter::Kind(kind);
    // Attributes with a flag such as `kMeta` are larger than the last kind and therefore refused
    // here.
    if (kind > TeeParameter::kMemoryInOut || kind == 4) return {};
    if (kind < TeeParameter::kMemoryIn) {
      parameter.a = a;
      parameter.b = b;
      parameter.c = c;
    } else if (c || b) {  // offset, size and handle of shared memory; all 0 is no memory
      auto shared = state.shared.find(c);
      if (shared == state.shared.end()) return {};
      uint64_t size = shared->second.size;
      // Subtracting avoids an overflow of `a + b`. With a buffer of 0x1000 bytes and an offset of
      // 0xff0, a size of 0x20 exceeds the remaining 0x10 and is refused.
      if (a > size || b > size - a) return {};
      parameter.capacity = b;
      // For pure output, the application gets only the capacity; the old contents are not passed
      // to it.
      if (kind != TeeParameter::kMemoryOut) parameter.bytes = memory_.read(shared->second, a, b);
    }
    parameters.push_back(std::move(parameter));
  }
  return parameters;
}

// Copies outputs back even if the application failed. `first` must be the same as for
// `take_parameters`, so that each output reaches the parameter it came from.
void SecureOs::give_back(Message message, uint32_t first, TeeParameters &parameters, uint32_t *result) {
  for (uint32_t i = 0; i < parameters.size(); i++) {
    TeeParameter &parameter = parameters[i];
    uint32_t index = first + i;
    if (parameter.kind == TeeParameter::kValueOut || parameter.kind == TeeParameter::kValueInOut) {
      message.set_parameter(index, 1, parameter.a);
      message.set_parameter(index, 2, parameter.b);
      message.set_parameter(index, 3, parameter.c);
    }
    if (parameter.kind != TeeParameter::kMemoryOut && parameter.kind != TeeParameter::kMemoryInOut) continue;
    // Output that does not fit is not written at all. With a capacity of 16 and an output of 40
    // bytes, the result becomes `kTeeShortBuffer`, unless the application has already returned an
    // error.
    if (parameter.bytes.size() <= parameter.capacity) {
      auto shared = state.shared.find(message.parameter(index, 3));
      if (shared != state.shared.end()) memory_.write(shared->second, message.parameter(index, 1), parameter.bytes);
    } else if (!*result) {
      *result = kTeeShortBuffer;
    }
    // Set in both cases, so a caller whose buffer was too short learns the size it needs.
    message.set_parameter(index, 2, parameter.bytes.size());
  }
}

void SecureOs::reset() {
  state = {};
  // Drops a suspended call; the caller can no longer resume it.
  running_ = {};
  for (auto &application : applications_) application->reset();
}

std::any SecureOs::save() const {
  // The progress of a suspended coroutine is not part of `state` and cannot be copied, so saving
  // is possible only between calls.
  if (running_.handle) throw std::logic_error("the secure OS cannot be saved within a call");
  std::vector<std::any> applications;
  for (auto &application : applications_) applications.push_back(application->save());
  return std::pair{state, applications};
}

void SecureOs::restore(const std::any &saved) {
  // The type must be exactly the pair that `save` builds; otherwise the cast throws before
  // anything has changed.
  auto &[own, applications] = std::any_cast<const std::pair<SecureOsState, std::vector<std::any>> &>(saved);
  state = own;
  running_ = {};
  // Requests are not in the saved state, so those of the abandoned run are dropped.
  requests.clear();
  for (size_t i = 0; i < applications_.size(); i++) applications_[i]->restore(applications.at(i));
}

}  // namespace tarn::simboard
