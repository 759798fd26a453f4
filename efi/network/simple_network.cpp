// The network device for applications: raw Ethernet frames, received by polling. The same handle also provides the last
// reply to the loader's DHCP client.
#include <algorithm>
#include <cstring>

#include "common/dma/dma.h"
#include "common/text/format.h"
#include "drivers/net/eth.h"
#include "efi/api/device_path.h"
#include "efi/core/bracket.h"
#include "efi/core/event.h"
#include "efi/core/object.h"
#include "efi/device_path/device_path.h"
#include "efi/network/network.h"
#include "lib/bytes.h"
#include "net/eth_current.h"
#include "net/net.h"

namespace tarn {
namespace {

// A tagged header is longer by the 4 bytes of the VLAN tag.
constexpr size_t kLongestFrame = 1536, kEthernetHeader = 14, kTaggedHeader = 18;
constexpr u16 kVlanTag = 0x8100;

struct EthernetHeader {
  u8 destination[ARP_HLEN], source[ARP_HLEN];
  be16 protocol;
};
// The structure is copied to and from frames as raw bytes, so it must not contain padding.
static_assert(sizeof(EthernetHeader) == kEthernetHeader);

// Received frames, oldest first.
class ReceiveRing {
 public:
  static constexpr int kSlots = 32;
  bool allocate() { return bool(frames_ = HeapPtr<Frame>::zeroed(kSlots)); }
  bool empty() const { return !count_; }
  // `first_` can stay where it is, because slots are counted from it.
  void clear() { count_ = 0; }
  void push(const void *data, size_t length) {
    // When the ring is full, the new frame is dropped and the older ones are kept. The lower limit
    // guarantees read_header() a complete Ethernet header, and the upper one keeps the copy within
    // the slot.
    if (length < kEthernetHeader || length > kLongestFrame || count_ == kSlots) return;
    // The free slot follows the occupied ones and wraps around: with first_ 30 and count_ 4, slots
    // 30, 31, 0 and 1 are taken, and (30 + 4) % 32 gives 2.
    Frame &frame = frames_[size_t((first_ + count_++) % kSlots)];
    frame.length = length;
    memcpy(frame.data, data, length);
  }
  // The ring must not be empty. The view points into the slot, so its bytes have to be copied
  // before the frame is popped and the slot can be reused.
  ByteView oldest() const {
    const Frame &frame = frames_[size_t(first_)];
    return bytes_at(static_cast<const void *>(frame.data), frame.length);
  }
  // The ring must not be empty, or the count would become negative.
  void pop() {
    first_ = (first_ + 1) % kSlots;
    count_--;
  }

 private:
  struct Frame {
    size_t length;
    u8 data[kLongestFrame];
  };
  HeapPtr<Frame> frames_;
  int first_ = 0, count_ = 0;
};

// Holds the handle together with the protocol structures installed on it, so that they exist as
// long as the handle does.
struct efi_net_obj {
  efi_object header;
  efi_simple_network net;
  efi_simple_network_mode net_mode;
  efi_pxe_base_code_protocol pxe;
  efi_pxe_mode pxe_mode;

  ReceiveRing received;
  HeapPtr<u8> transmit_buffer;
  void *new_tx_packet;  // the application's buffer of the last sent frame, until GetStatus returns it
};
// Null until a network device has been registered. The services use it without a check, because
// applications reach them through its `net`.
efi_net_obj *netobj;
efi_pxe_packet *dhcp_ack;  // the last reply to the DHCP client, possibly from before `netobj` exists

// --- States ---

efi_status_t check_initialized(const efi_simple_network *self) {
  if (!self) return EFI_INVALID_PARAMETER;
  // The order gives each state its own result: stopped is EFI_NOT_STARTED, started but not
  // initialized is EFI_DEVICE_ERROR, and what remains is success.
  if (self->mode->state == EFI_NETWORK_STOPPED) return EFI_NOT_STARTED;
  return self->mode->state == EFI_NETWORK_STARTED ? EFI_DEVICE_ERROR : EFI_SUCCESS;
}

void enter(efi_simple_network *self, efi_simple_network_state state) {
  // Interrupts and packet signals from before the change must not be reported in the new state.
  self->int_status = 0;
  self->wait_for_packet->is_signaled = false;
  self->mode->state = state;
}

efi_status_t efi_net_start(efi_simple_network *self) {
  if (!self) return EFI_INVALID_PARAMETER;
  if (self->mode->state != EFI_NETWORK_STOPPED) return EFI_ALREADY_STARTED;
  enter(self, EFI_NETWORK_STARTED);
  return EFI_SUCCESS;
}

efi_status_t efi_net_stop(efi_simple_network *self) {
  if (!self) return EFI_INVALID_PARAMETER;
  if (self->mode->state == EFI_NETWORK_STOPPED) return EFI_NOT_STARTED;
  eth_halt();
  netobj->received.clear();
  // Pending interrupts are left as they are, since the next start clears them through enter().
  self->mode->state = EFI_NETWORK_STOPPED;
  return EFI_SUCCESS;
}

efi_status_t efi_net_initialize(efi_simple_network *self, size_t, size_t) {
  if (!self) return EFI_INVALID_PARAMETER;
  if (self->mode->state == EFI_NETWORK_STOPPED) return EFI_NOT_STARTED;
  net_init();
  // The service may be called again while the device is running, so the device is halted and old
  // frames are dropped before it is brought up.
  eth_halt();
  netobj->received.clear();
  eth_set_current();
  if (eth_init() < 0) {
    eth_halt();
    // After a failure the application has to call Start again, not just Initialize.
    self->mode->state = EFI_NETWORK_STOPPED;
    return EFI_DEVICE_ERROR;
  }
  enter(self, EFI_NETWORK_INITIALIZED);
  return EFI_SUCCESS;
}

efi_status_t efi_net_reset(efi_simple_network *self, int) {
  if (efi_status_t status = check_initialized(self)) return status;
  // A reset is a complete initialization: it drops the received frames and ends in the initialized
  // state, or in the stopped one if the device fails.
  self->mode->state = EFI_NETWORK_STARTED;
  return efi_net_initialize(self, 0, 0);
}

efi_status_t efi_net_shutdown(efi_simple_network *self) {
  if (efi_status_t status = check_initialized(self)) return status;
  eth_halt();
  // Frames still in the ring can't be fetched in this state, and the next Initialize clears them.
  enter(self, EFI_NETWORK_STARTED);
  return EFI_SUCCESS;
}

// --- Frames ---

void efi_net_push(void *packet, int length) { netobj->received.push(packet, size_t(length)); }

// Receives frames, but only if the application has fetched all previous ones. Only the timer's event has a context: for
// `wait_for_packet`, this does nothing.
void efi_network_timer_notify(efi_event *, void *context) {
  auto *net = static_cast<efi_simple_network *>(context);
  if (!net || net->mode->state != EFI_NETWORK_INITIALIZED || !netobj->received.empty()) return;
  // The hook is set only while polling here, so frames that arrive through other uses of the
  // network code don't end up in the ring. eth_rx() passes frames to it.
  push_packet = efi_net_push;
  (void)eth_rx();  // an error is treated as if no frame had arrived
  push_packet = nullptr;
  if (netobj->received.empty()) return;
  net->int_status |= EFI_SIMPLE_NETWORK_RECEIVE_INTERRUPT;
  net->wait_for_packet->is_signaled = true;
}

efi_status_t efi_net_get_status(efi_simple_network *self, u32 *int_status, void **tx_buffer) {
  // Makes the network timer expire, so this call itself polls for frames and the status below
  // already includes them.
  efi_timer_check();
  if (!self) return EFI_INVALID_PARAMETER;
  if (efi_status_t status = check_initialized(self)) return status;
  // Reading the interrupts clears them. A caller that passes null leaves them pending.
  if (int_status) *int_status = std::exchange(self->int_status, 0);
  // Each buffer is handed back once. It is forgotten even if the caller passes no place for it.
  void *sent = std::exchange(netobj->new_tx_packet, nullptr);
  if (tx_buffer) *tx_buffer = sent;
  return EFI_SUCCESS;
}

efi_status_t add_header(const efi_simple_network *self, size_t header_size, void *buffer, const efi_mac_address *source,
                        const efi_mac_address *destination, const u16 *protocol) {
  // Only the plain header can be built here. An application that wants a VLAN tag has to write the
  // header itself and pass a header size of 0.
  if (!destination || !protocol || header_size != kEthernetHeader) return EFI_INVALID_PARAMETER;
  EthernetHeader header = {.protocol = *protocol};
  memcpy(header.destination, destination, ARP_HLEN);
  // Without a source, the device's current address is used.
  memcpy(header.source, source ? source : &self->mode->current_address, ARP_HLEN);
  // Overwrites the first 14 bytes of the application's buffer, which has to leave them free. The
  // caller has already checked that the buffer is that long.
  memcpy(buffer, &header, sizeof header);
  return EFI_SUCCESS;
}

efi_status_t efi_net_transmit(efi_simple_network *self, size_t header_size, size_t buffer_size, void *buffer,
                              efi_mac_address *source, efi_mac_address *destination, u16 *protocol) {
  efi_timer_check();
  if (!self || !buffer || buffer_size > kLongestFrame) return EFI_INVALID_PARAMETER;
  // Also ensures that add_header() doesn't write beyond the buffer.
  if (buffer_size < self->mode->media_header_size) return EFI_BUFFER_TOO_SMALL;
  if (header_size)
    if (efi_status_t status = add_header(self, header_size, buffer, source, destination, protocol)) return status;
  if (efi_status_t status = check_initialized(self)) return status;
  // The device sends from a DMA buffer of its own, whose kLongestFrame bytes are enough because of
  // the check above.
  memcpy(netobj->transmit_buffer.get(), buffer, buffer_size);
  (void)eth_send(netobj->transmit_buffer.get(), int(buffer_size));  // an error is treated like a frame lost on its way
  // Kept only as a pointer to be returned. A second transmission before GetStatus replaces it, so
  // the first buffer is then not reported.
  netobj->new_tx_packet = buffer;
  self->int_status |= EFI_SIMPLE_NETWORK_TRANSMIT_INTERRUPT;
  return EFI_SUCCESS;
}

void read_header(ByteView frame, size_t *header_size, efi_mac_address *source, efi_mac_address *destination,
                 u16 *protocol) {
  Reader reader{frame};
  // Can't run short, because the ring doesn't accept frames below 14 bytes.
  EthernetHeader header = *reader.take<EthernetHeader>();
  // The tag's type alone is not enough: a frame of 14 to 17 bytes has no room for the rest of the
  // tag, and is reported as untagged.
  bool tagged = header.protocol == kVlanTag && reader.left() >= kTaggedHeader - kEthernetHeader;
  if (header_size) *header_size = tagged ? kTaggedHeader : kEthernetHeader;
  if (destination) memcpy(destination, header.destination, ARP_HLEN);
  if (source) memcpy(source, header.source, ARP_HLEN);
  if (tagged) (void)reader.skip(sizeof(be16));  // the tag is there, as was just seen
  // In a tagged frame, bytes 12 and 13 hold the tag's type and 14 and 15 its content, so the
  // actual protocol is in bytes 16 and 17.
  if (protocol) *protocol = tagged ? *reader.take<be16>() : header.protocol;
}

efi_status_t efi_net_receive(efi_simple_network *self, size_t *header_size, size_t *buffer_size, void *buffer,
                             efi_mac_address *source, efi_mac_address *destination, u16 *protocol) {
  efi_timer_check();
  if (!self || !buffer || !buffer_size) return EFI_INVALID_PARAMETER;
  if (efi_status_t status = check_initialized(self)) return status;
  ReceiveRing &received = netobj->received;
  if (received.empty()) return EFI_NOT_READY;
  ByteView frame = received.oldest();
  // Done before the size check, so the header's fields are delivered even if the buffer is too
  // small.
  read_header(frame, header_size, source, destination, protocol);
  bool fits = *buffer_size >= frame.size();
  *buffer_size = frame.size();
  // The frame stays in the ring, so the application can retry with the size just stored: for a
  // frame of 100 bytes and a buffer of 60, it finds 100 there.
  if (!fits) return EFI_BUFFER_TOO_SMALL;
  memcpy(buffer, frame.data(), frame.size());
  received.pop();
  // The interrupt is withdrawn with the last frame. As long as others wait, the event is signaled
  // again, because the timer doesn't poll until the ring is empty.
  if (received.empty()) self->int_status &= ~EFI_SIMPLE_NETWORK_RECEIVE_INTERRUPT;
  else self->wait_for_packet->is_signaled = true;
  return EFI_SUCCESS;
}

efi_status_t efi_net_mcastiptomac(efi_simple_network *self, int ipv6, efi_ip_address *ip, efi_mac_address *mac) {
  if (!self || !ip || !mac) return EFI_INVALID_PARAMETER;
  if (ipv6) return EFI_UNSUPPORTED;
  const u8 *address = ip->ip_addr;
  // IPv4 multicast addresses begin with the bits 1110, so the first byte is 224 to 239. The MAC
  // address takes over the low 23 bits: a second byte of 129 becomes 1, and the last two are
  // copied.
  if (address[0] >> 4 != 0xe) return EFI_INVALID_PARAMETER;
  if (self->mode->state == EFI_NETWORK_STOPPED) return EFI_NOT_STARTED;
  *mac = {{0x01, 0x00, 0x5e, u8(address[1] & 0x7f), address[2], address[3]}};
  return EFI_SUCCESS;
}

// --- Unsupported services ---

efi_status_t efi_net_receive_filters(efi_simple_network *, u32, u32, int, size_t, efi_mac_address *) {
  return EFI_UNSUPPORTED;
}
efi_status_t efi_net_station_address(efi_simple_network *, int, efi_mac_address *) { return EFI_UNSUPPORTED; }
efi_status_t efi_net_statistics(efi_simple_network *, int, size_t *, void *) { return EFI_UNSUPPORTED; }
efi_status_t efi_net_nvdata(efi_simple_network *, int, size_t, size_t, char *) { return EFI_UNSUPPORTED; }
// Takes no parameters, so that one function can fill all the operations of the PXE protocol.
efi_status_t efi_pxe_base_code_unsupported() { return EFI_UNSUPPORTED; }

// --- Set-up ---

void describe(efi_net_obj *object) {
  object->net = {
      .revision = 0x10000,
      .start = efi_service<efi_net_start>,
      .stop = efi_service<efi_net_stop>,
      .initialize = efi_service<efi_net_initialize>,
      .reset = efi_service<efi_net_reset>,
      .shutdown = efi_service<efi_net_shutdown>,
      .receive_filters = efi_service<efi_net_receive_filters>,
      .station_address = efi_service<efi_net_station_address>,
      .statistics = efi_service<efi_net_statistics>,
      .mcastiptomac = efi_service<efi_net_mcastiptomac>,
      .nvdata = efi_service<efi_net_nvdata>,
      .get_status = efi_service<efi_net_get_status>,
      .transmit = efi_service<efi_net_transmit>,
      .receive = efi_service<efi_net_receive>,
      .mode = &object->net_mode,
  };
  object->net_mode = {.state = EFI_NETWORK_STOPPED,
                      .hwaddr_size = ARP_HLEN,
                      .media_header_size = kEthernetHeader,
                      .max_packet_size = 1522,
                      .if_type = 1};
  memcpy(&object->net_mode.current_address, eth_get_ethaddr(), ARP_HLEN);
  constexpr efi_pxe_operation kNone = efi_pxe_base_code_unsupported;
  object->pxe = {0x10000, kNone, kNone, kNone, kNone, kNone, kNone,
                 kNone,   kNone, kNone, kNone, kNone, kNone, &object->pxe_mode};
  // Fetches a reply that came before this object existed. Later ones are copied by
  // efi_net_set_dhcp_ack().
  if (dhcp_ack) object->pxe_mode.dhcp_ack = *dhcp_ack;
}

efi_status_t register_events(efi_net_obj *object) {
  // The event must exist before the timer runs, because the timer's function signals it, and so
  // must it before any change of state through enter().
  efi_status_t status = efi_create_event(EVT_NOTIFY_WAIT, TPL_CALLBACK, efi_service<efi_network_timer_notify>, nullptr,
                                         nullptr, &object->net.wait_for_packet);
  efi_event *network_timer_event;
  if (status == EFI_SUCCESS)
    status = efi_create_event(EVT_TIMER | EVT_NOTIFY_SIGNAL, TPL_NOTIFY, efi_service<efi_network_timer_notify>,
                              &object->net, nullptr, &network_timer_event);
  if (status != EFI_SUCCESS) {
    printf("ERROR: Failed to register network event\n");
    return status;
  }
  status = efi_set_timer(network_timer_event, EFI_TIMER_PERIODIC, 0);  // expires whenever efi_timer_check() is called
  if (status != EFI_SUCCESS) printf("ERROR: Failed to set network timer\n");
  return status;
}

}  // namespace

efi_status_t efi_net_register() {
  if (!eth_get_dev()) return EFI_SUCCESS;
  auto object = ObjectPtr<efi_net_obj>::create();
  if (object) object->transmit_buffer = dma_buffer(kLongestFrame);
  efi_device_path *path = efi_dp_from_eth();
  // The allocations are checked together. Up to here `object` still owns its buffers and frees
  // them on return.
  if (!object || !object->transmit_buffer || !object->received.allocate() || !path) {
    printf("ERROR: Out of memory\n");
    return EFI_OUT_OF_RESOURCES;
  }
  netobj = object.release();  // from now on owned by the handle database
  describe(netobj);
  efi_add_handle(&netobj->header);
  // Passing an existing handle puts the protocols on it, instead of creating a new one. The list
  // of protocols ends with the null pointer.
  efi_handle_t handle = &netobj->header;
  efi_status_t status =
      efi_install_multiple_protocol_interfaces(&handle, &efi_net_guid, &netobj->net, &efi_guid_device_path, path,
                                               &efi_pxe_base_code_protocol_guid, &netobj->pxe, nullptr);
  if (status != EFI_SUCCESS) {
    printf("ERROR: Failure to add protocol\n");
    return status;
  }
  return register_events(netobj);
}

void efi_net_end_use() {
  // If the program has already stopped the device, this only returns EFI_NOT_STARTED, which is
  // ignored.
  if (netobj) efi_net_stop(&netobj->net);
}

void efi_net_set_dhcp_ack(const void *pkt, int len) {
  // Allocated at the first reply, then reused for later ones. Without memory, the reply is
  // dropped.
  if (!dhcp_ack) dhcp_ack = HeapPtr<efi_pxe_packet>::zeroed().release();
  if (!dhcp_ack) return;
  *dhcp_ack = {};
  // A negative length copies nothing, and a reply longer than the packet is cut off. As the
  // structure was zeroed, nothing of an earlier, longer reply remains behind a short one.
  memcpy(dhcp_ack->packet, pkt, std::min(size_t(std::max(len, 0)), sizeof dhcp_ack->packet));
  if (netobj) netobj->pxe_mode.dhcp_ack = *dhcp_ack;
}

}  // namespace tarn
