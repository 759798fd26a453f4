// The hub inside a host controller. It isn't connected by a bus: the controller's driver answers the requests to it, so
// that it looks like any other hub.
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <span>

#include "drivers/usb/host/usb_hub.h"
#include "lib/mmio.h"

namespace tarn {

// Request type and request in one number, for a switch over both.
constexpr u16 hub_request(u8 type, u8 request) { return u16(type << 8 | request); }
inline u16 hub_request(const devrequest &setup) { return hub_request(setup.requesttype, setup.request); }

// A string descriptor with its two bytes of header.
template <size_t N>
constexpr auto string_descriptor(const char (&text)[N]) {
  std::array<u8, 2 * N> descriptor{u8(2 * N), USB_DT_STRING};
  for (size_t i = 0; i + 1 < N; i++) descriptor[2 + 2 * i] = u8(text[i]);
  return descriptor;
}

using Descriptor = std::span<const u8>;

// The only configuration of a self-powered hub: an interface, and the endpoint that reports changes.
struct HubConfiguration {
  u8 configuration[9], interface[9], endpoint[7];
};
constexpr auto hub_configuration(u8 total_length, u8 packet_size) {
  return std::bit_cast<std::array<u8, sizeof(HubConfiguration)>>(
      HubConfiguration{.configuration = {9, USB_DT_CONFIG, total_length, 0, 1, 1, 0, 0x40, 0},
                       .interface = {9, USB_DT_INTERFACE, 0, 0, 1, USB_CLASS_HUB, 0, 0, 0},
                       .endpoint = {7, USB_DT_ENDPOINT, 0x81, USB_ENDPOINT_XFER_INT, packet_size, 0, 255}});
}

struct RootHubDescriptors {
  Descriptor device, configuration;
  std::array<Descriptor, 3> strings;  // empty: there is none

  // Returns an empty span if the hub doesn't have the descriptor.
  Descriptor find(u16 value) const {
    switch (value >> 8) {
      case USB_DT_DEVICE: return device;
      case USB_DT_CONFIG: return configuration;
      case USB_DT_STRING: return (value & 0xff) < strings.size() ? strings[value & 0xff] : Descriptor{};
    }
    return {};
  }
};

// What a bit of a controller's port register means in the status that a hub reports.
struct PortStatusBit {
  Bit<u32> bit;
  u16 status, change;
};
inline usb_port_status translate_port_status(u32 value, std::span<const PortStatusBit> bits) {
  u16 status = 0, change = 0;
  for (const PortStatusBit &row : bits) {
    if (!row.bit.in(value)) continue;
    status |= row.status;
    change |= row.change;
  }
  return {status, change};
}

// The answer to one request. Unknown requests are answered with `stalled`.
struct RootHubAnswer {
  u8 data[64];
  size_t size = 0;
  bool stalled = false;

  void set(Descriptor descriptor) {
    size = std::min(descriptor.size(), sizeof data);
    memcpy(data, descriptor.data(), size);
    stalled = descriptor.empty();
  }
  template <class Record>
  void set_record(const Record &record) {
    set({reinterpret_cast<const u8 *>(&record), sizeof record});
  }

  // Returns 0, or -1 for a stall.
  [[nodiscard]] int deliver(usb_device *udev, const devrequest &setup, void *buffer, int length) const {
    size_t count = stalled ? 0 : std::min({size, size_t{setup.length}, size_t(std::max(length, 0))});
    if (count) memcpy(buffer, data, count);
    udev->act_len = int(count);
    udev->status = stalled ? ulong{USB_ST_STALLED} : 0;
    return stalled ? -1 : 0;
  }
};

}  // namespace tarn
