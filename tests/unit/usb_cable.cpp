/*
 * Simulates a USB device controller together with the host at the other end of the cable. The
 * loader's gadget code queues requests at the endpoints, and the host's functions fill or read
 * their buffers and complete them. The host runs in a thread of its own, but only one side runs at
 * a time: poll() gives the turn to the host and blocks the loader, and let_pass() gives it back.
 * That is why the queues have no lock. A test passes the host's actions to plug_in() and then runs
 * loader code that polls the controller.
 */
#include "usb_cable.h"

#include <algorithm>
#include <cstring>
#include <list>

#include <gtest/gtest.h>

#include "board/board.h"
#include "lib/error_codes.h"
#include "platform.h"

namespace tarn {

namespace {
UsbCable *cable;  // there is one controller
constexpr char kCtrlC = 3;
constexpr int kPatience = 200'000;  // polls
}  // namespace

// The usb_request must stay the first member, because free_request() casts its address back to a
// Request.
struct UsbCable::Request {
  usb_request request{};
  ~Request() { EXPECT_NE(request.status, -EINPROGRESS) << "freed while the controller uses it"; }
};

// The usb_ep must stay the first member for the cast in of(). An Endpoint must not move either,
// since ep.name points into its own string.
struct UsbCable::Endpoint {
  usb_ep ep{};
  std::string name;
  bool enabled = false, halted = false;
  std::list<usb_request *> queue;

  static Endpoint &of(usb_ep *ep) { return *reinterpret_cast<Endpoint *>(ep); }
  bool is_in() const { return name.ends_with("in"); }
  // There is no descriptor before the endpoint is enabled, and ep0 never gets one here.
  u16 packet() const { return ep.desc ? u16(ep.desc->wMaxPacketSize) : ep.maxpacket; }
};

int UsbCable::queue(usb_ep *ep, usb_request *request) {
  Endpoint &endpoint = Endpoint::of(ep);
  if (!endpoint.enabled) return -ESHUTDOWN;
  // The control endpoint takes one request at a time.
  if (endpoint.name == "ep0" && !endpoint.queue.empty()) return -EBUSY;
  EXPECT_EQ(ulong(request->buf) % 64, 0u) << "the buffer shares cache lines with other data";
  if (!endpoint.is_in() && endpoint.name != "ep0") {
    EXPECT_EQ(request->length % endpoint.packet(), 0u) << "the controller only accepts whole packets";
  }
  request->status = -EINPROGRESS;
  request->actual = 0;
  endpoint.queue.push_back(request);
  return 0;
}

int UsbCable::dequeue(usb_ep *ep, usb_request *request) {
  Endpoint &endpoint = Endpoint::of(ep);
  auto found = std::ranges::find(endpoint.queue, request);
  if (found == endpoint.queue.end()) return -EINVAL;
  endpoint.queue.erase(found);
  request->status = -ECONNRESET;
  request->complete(ep, request);
  return 0;
}

// Needs a non-empty queue. The request is removed before its callback runs, because the callback
// may queue the next one, which ep0 would otherwise refuse as busy.
void UsbCable::finish(Endpoint &endpoint, int status) {
  usb_request *request = endpoint.queue.front();
  endpoint.queue.pop_front();
  request->status = status;
  request->complete(&endpoint.ep, request);
}

void UsbCable::create_endpoints() {
  static const usb_ep_ops operations = {
      .enable =
          [](usb_ep *ep, const usb_endpoint_descriptor *desc) {
            Endpoint::of(ep).enabled = true;
            ep->desc = desc;
            return 0;
          },
      .disable =
          [](usb_ep *ep) {
            Endpoint &endpoint = Endpoint::of(ep);
            // Clearing `enabled` first makes queue() refuse requests from the callbacks below, so
            // the loop ends.
            endpoint.enabled = endpoint.halted = false;
            while (!endpoint.queue.empty()) cable->finish(endpoint, -ESHUTDOWN);
            return 0;
          },
      .alloc_request =
          [](usb_ep *) {
            cable->requests_in_use++;
            return &(new Request)->request;
          },
      .free_request =
          [](usb_ep *, usb_request *request) {
            cable->requests_in_use--;
            delete reinterpret_cast<Request *>(request);
          },
      .queue = queue,
      .dequeue = dequeue,
      .set_halt =
          [](usb_ep *ep, int value) {
            Endpoint::of(ep).halted = value;
            return 0;
          },
  };
  for (const char *name : {"ep0", "ep2out", "ep1in", "ep3in"}) {
    auto &endpoint = *endpoints_.emplace_back(std::make_unique<Endpoint>());
    endpoint.name = name;
    endpoint.ep.name = endpoint.name.c_str();
    endpoint.ep.ops = &operations;
    endpoint.ep.maxpacket = endpoint.name == "ep0" ? 64 : 512;
    // The control endpoint is reached through gadget_.ep0 and stays out of the list of the others.
    if (endpoint.name != "ep0") list_add_tail(&endpoint.ep.ep_list, &gadget_.ep_list);
  }
  endpoints_[0]->enabled = true;
  gadget_.ep0 = &endpoints_[0]->ep;
}

UsbCable::UsbCable(usb_device_speed speed) : speed_{speed} {
  static const usb_gadget_ops operations = {
      .pullup =
          [](usb_gadget *, int on) {
            cable->connected_ = on;
            return 0;
          },
      .udc_start =
          [](usb_gadget *, usb_gadget_driver *driver) {
            cable->driver_ = driver;
            return 0;
          },
      .udc_stop =
          [](usb_gadget *) {
            cable->driver_ = nullptr;
            return 0;
          },
  };
  // The callbacks find the object through this pointer, so it must be set before the gadget is
  // registered.
  cable = this;
  gadget_.ops = &operations;
  gadget_.name = "test-gadget";
  gadget_.max_speed = USB_SPEED_SUPER;
  INIT_LIST_HEAD(&gadget_.ep_list);
  create_endpoints();
  EXPECT_EQ(usb_add_gadget_udc(nullptr, &gadget_), 0);
}

UsbCable::~UsbCable() {
  EXPECT_TRUE(host_is_done_) << "the loader stopped before the host had finished";
  // A host that isn't done still waits for turns, so joining it without polling would block
  // forever.
  if (host_.joinable()) {
    while (!host_is_done_) poll();
    host_.join();
  }
  usb_del_gadget_udc(&gadget_);
  EXPECT_EQ(requests_in_use, 0);
  cable = nullptr;
}

// --- Turns ---

void UsbCable::plug_in(std::function<void()> host) {
  // An earlier host must be done by now, because nobody gives it turns during the join.
  if (host_.joinable()) host_.join();
  host_is_done_ = false;
  host_ = std::thread{[this, host] {
    {
      std::unique_lock lock{mutex_};
      turn_.wait(lock, [this] { return hosts_turn_; });
    }
    host();
    std::lock_guard lock{mutex_};
    host_is_done_ = true;
    hosts_turn_ = false;
    // The loader is blocked in poll() now and finds the Ctrl-C on its console when it continues,
    // so a command that waits for the host can end.
    console_input += kCtrlC;
    turn_.notify_all();
  }};
}

void UsbCable::poll() {
  std::unique_lock lock{mutex_};
  if (host_is_done_) return;
  hosts_turn_ = true;
  turn_.notify_all();
  turn_.wait(lock, [this] { return !hosts_turn_; });
}

// Called by the host's thread. Each round lets the loader run until its next poll.
void UsbCable::let_pass(int polls) {
  while (polls--) {
    std::unique_lock lock{mutex_};
    hosts_turn_ = false;
    turn_.notify_all();
    turn_.wait(lock, [this] { return hosts_turn_; });
  }
}

// --- The host ---

usb_request *UsbCable::await_request(Endpoint &endpoint) {
  // Gives up when the endpoint is halted, the device disconnects or the loader has polled 200,000
  // times. A request that is found stays in the queue until finish().
  for (int polls = 0; polls < kPatience && !endpoint.halted && connected_; polls++) {
    if (!endpoint.queue.empty()) return endpoint.queue.front();
    let_pass();
  }
  return nullptr;
}

std::optional<std::string> UsbCable::data_stage(u16 length, bool in, const std::string &data) {
  Endpoint &ep0 = *endpoints_[0];
  usb_request *request = await_request(ep0);
  if (!request) {
    ADD_FAILURE() << "a control transfer hangs";
    return {};
  }
  EXPECT_LE(request->length, length);
  std::string answer;
  if (in) {
    // The answer must be copied before finish(), because the callback may reuse the buffer.
    answer.assign(static_cast<char *>(request->buf), request->length);
    request->actual = request->length;
  } else {
    request->actual = u32(data.copy(static_cast<char *>(request->buf), request->length));
  }
  finish(ep0, 0);
  return answer;
}

std::optional<std::string> UsbCable::control(u8 type, u8 request, u16 value, u16 index, u16 length,
                                             const std::string &data) {
  if (!driver_) return {};
  Endpoint &ep0 = *endpoints_[0];
  // A new setup packet ends a control transfer that is still open, such as one left by
  // abandon_control().
  if (!ep0.queue.empty()) finish(ep0, -ECONNRESET);
  devrequest setup = {type, request, value, index, length};
  // A negative result means a stall, which callers see as an empty optional. A success without
  // data gives an empty string instead.
  if (driver_->setup(&gadget_, &setup) < 0) {
    if (!ep0.queue.empty()) finish(ep0, -ECONNRESET);
    return {};
  }
  if (length) return data_stage(length, type & USB_DIR_IN, data);
  if (!ep0.queue.empty()) finish(ep0, 0);
  return "";
}

void UsbCable::abandon_control(u8 type, u8 request, u16 value, u16 index, u16 length) {
  devrequest setup = {type, request, value, index, length};
  EXPECT_GE(driver_->setup(&gadget_, &setup), 0);
}

std::optional<std::string> UsbCable::descriptor(u8 type, u8 index, u16 length, u16 language) {
  // The type is in the high byte: type 3 with index 1 gives 0x0301.
  return control(USB_DIR_IN, USB_REQ_GET_DESCRIPTOR, u16(type << 8 | index), language, length);
}

void UsbCable::reset() {
  // The device has to switch on its pull-up before the host can see it.
  for (int i = 0; i < kPatience && !connected_; i++) let_pass();
  ASSERT_TRUE(connected_);
  for (auto &endpoint : endpoints_)
    while (!endpoint->queue.empty()) finish(*endpoint, -ESHUTDOWN);
  usb_gadget_udc_reset(&gadget_, driver_);
  gadget_.speed = std::min(speed_, gadget_.max_speed);
}

void UsbCable::enumerate() {
  reset();
  ASSERT_TRUE(control(0, USB_REQ_SET_CONFIGURATION, 1, 0, 0));
}

bool UsbCable::send(int number, const std::string &data) {
  // The number must belong to an existing endpoint, since the result of the search is dereferenced
  // unchecked.
  Endpoint &endpoint = **std::ranges::find(endpoints_, "ep" + std::to_string(number) + "out", &Endpoint::name);
  size_t sent = 0;
  // The body runs at least once, so empty data still completes one request.
  do {
    usb_request *request = await_request(endpoint);
    if (!request) return false;
    size_t size =
        data.copy(static_cast<char *>(request->buf) + request->actual, request->length - request->actual, sent);
    sent += size;
    request->actual += size;
    // With packets of 512 bytes and a request of 4096, 1000 bytes end in a short packet of 488 and
    // complete it here. 1024 bytes are whole packets and complete it in the next branch.
    if (request->actual == request->length || size % endpoint.packet() || !size) finish(endpoint, 0);
    else if (sent == data.size()) finish(endpoint, 0);  // the host ends with a short or empty packet
  } while (sent < data.size());
  return true;
}

// Reads at most `length` bytes. A request that is only partly read stays queued with its position
// in `actual`, so after 512 of 1024 bytes the next call continues in the middle.
std::string UsbCable::receive(int number, size_t length) {
  Endpoint &endpoint = **std::ranges::find(endpoints_, "ep" + std::to_string(number) + "in", &Endpoint::name);
  std::string received;
  while (received.size() < length) {
    usb_request *request = await_request(endpoint);
    if (!request) return received;
    size_t room = std::min<size_t>(request->length - request->actual, length - received.size());
    received.append(static_cast<char *>(request->buf) + request->actual, room);
    request->actual += room;
    // A length that isn't a multiple of the packet size ends the transfer. This is worked out
    // before finish(), whose callback may change or free the request.
    bool is_short = request->length % endpoint.packet() || !request->length;
    if (request->actual == request->length) {
      finish(endpoint, 0);
      if (is_short) break;
    }
  }
  return received;
}

// --- Replacements for functions of the board and of the class of USB device controllers ---

int g_dnl_bind_fixup(usb_device_descriptor *, const char *) { return 0; }

int usb_gadget_initialize(int index) { return index || !cable ? -ENODEV : 0; }
int usb_gadget_release(int) { return 0; }
// The loader calls this while it waits for USB events, and so gives the host its turns.
int usb_gadget_handle_interrupts(int) {
  if (cable) cable->poll();
  return 0;
}

}  // namespace tarn
