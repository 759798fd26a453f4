/*
 * Simulates Ethernet devices and the hosts on their cable, and prepares the global state that the
 * network code expects. A frame from the loader reaches send(), which records it and passes it to
 * the port's on_send, where add_host() has chained the hosts. Their answers go through
 * Port::deliver() into a queue sorted by due time, from which recv() takes them once clock_us has
 * reached that time. Driver and tests share the ports through a map keyed by device name. Each
 * received frame must be freed before the next recv().
 */
#include "net/network.h"

#include <cstring>

#include "boot/bootm.h"
#include "boot/image.h"
#include "env/env.h"
#include "lib/error_codes.h"
#include "memory_map/lmb.h"
#include "net/protocol.h"
#include "platform.h"

namespace tarn {

// An ARP frame has 14 + 28 = 42 bytes. In IPv4, 0x45 means a header of 20 bytes without options,
// and a checksum over data that includes its own checksum field gives 0. A frame of 50 bytes must
// therefore state an IP length of 36 and a UDP length of 16.
std::optional<Datagram> check_frame(const Bytes &frame) {
  EXPECT_GE(frame.size(), 14u);
  EXPECT_LE(frame.size(), 1514u);
  if (big16_at(frame, 12) == 0x0806) {
    EXPECT_EQ(frame.size(), 42u);
    return std::nullopt;
  }
  EXPECT_EQ(big16_at(frame, 12), 0x0800u);
  EXPECT_EQ(frame[14], 0x45);
  EXPECT_EQ(big16_at(frame, 16), frame.size() - 14);
  EXPECT_EQ(checksum(part(frame, 14, 20)), 0u);
  if (frame[23] != 17) {
    EXPECT_EQ(checksum(part(frame, 34, frame.size() - 34)), 0u);
    return std::nullopt;
  }
  EXPECT_EQ(big16_at(frame, 38), frame.size() - 34);
  return datagram_in(frame);
}

// ---------------------------------------------------------------------------------------------------- the driver

void Port::deliver(Bytes frame, u64 delay_us) { incoming.emplace(clock_us + delay_us, std::move(frame)); }

static std::map<std::string, Port> ports;
// Creates the port on first use, so a test can set it up before the driver asks for it.
static Port &port_of(const udevice *dev) { return ports[dev->name]; }

static int start(udevice *dev) {
  Port &port = port_of(dev);
  EXPECT_FALSE(port.running);
  port.starts++;
  port.running = !port.start_result;
  return port.start_result;
}

// Releasing the buffer invalidates a packet that the network code still holds, as with a real
// driver that takes back its buffers.
static void stop(udevice *dev) {
  Port &port = port_of(dev);
  port.stops++;
  port.running = false;
  port.buffer.reset();
}

static int send(udevice *dev, void *packet, int length) {
  Port &port = port_of(dev);
  EXPECT_TRUE(port.running);
  auto *bytes = static_cast<const u8 *>(packet);
  Bytes frame(bytes, bytes + length);
  port.sent.push_back(frame);
  if (port.on_send) port.on_send(frame);
  return 0;
}

static int recv(udevice *dev, int, u8 **packetp) {
  Port &port = port_of(dev);
  EXPECT_FALSE(port.buffer) << "the last frame wasn't freed";
  // Only the earliest frame needs a look, as the map is sorted by due time. Frames due at the same
  // time keep their order.
  if (port.incoming.empty() || port.incoming.begin()->first > clock_us) return -EAGAIN;
  Bytes frame = std::move(port.incoming.extract(port.incoming.begin()).mapped());
  port.buffer = std::make_unique<u8[]>(frame.size());
  std::ranges::copy(frame, port.buffer.get());
  *packetp = port.buffer.get();
  return int(frame.size());
}

static int free_pkt(udevice *dev, u8 *packet, int) {
  Port &port = port_of(dev);
  // This also fails if the device was stopped since recv(), because the buffer is gone then.
  EXPECT_EQ(packet, port.buffer.get());
  port.buffer.reset();
  return 0;
}

static int write_hwaddr(udevice *dev) {
  const u8 *address = plat<eth_pdata>(dev)->enetaddr;
  port_of(dev).programmed_address.assign(address, address + ARP_HLEN);
  return 0;
}

static int read_rom_hwaddr(udevice *dev) {
  const Bytes &address = port_of(dev).rom_address;
  if (address.empty()) return -ENOENT;
  memcpy(plat<eth_pdata>(dev)->enetaddr, address.data(), ARP_HLEN);
  return 0;
}

constexpr eth_ops kOps = {
    .start = start,
    .send = send,
    .recv = recv,
    .free_pkt = free_pkt,
    .stop = stop,
    .write_hwaddr = write_hwaddr,
    .read_rom_hwaddr = read_rom_hwaddr,
};
constexpr udevice_id kCompatible[] = {{"test,ethernet"}, {}};

DRIVER(test_ethernet) = {
    .name = "test_ethernet",
    .id = UCLASS_ETH,
    .of_match = kCompatible,
    .plat_auto = sizeof(eth_pdata),
    .ops = &kOps,
};

// ---------------------------------------------------------------------------------------------------- the fixture

NetworkTest::NetworkTest(const std::string &tree) : old_board_(std::exchange(gd->bd, &board_)) {
  // Ports and network settings are global and would otherwise carry over from the previous test.
  ports.clear();
  net_ip = net_gateway = net_netmask = net_server_ip = net_dns_server = {};
  *net_boot_file_name = *net_hostname = *net_root_path = '\0';
  net_boot_file_name_explicit = false;
  net_our_vlan = net_native_vlan = 0xffff;
  set("ethaddr", "02:54:41:52:4e:01");
  start(tree);
}

NetworkTest::~NetworkTest() {
  // The devices stop while gd->bd still points to board_, which is destroyed along with the
  // fixture.
  stop();
  gd->ram_base = gd->ram_size = 0;
  gd->bd = old_board_;
}

void NetworkTest::set(const std::string &name, const std::string &value) {
  const char *text = value.empty() ? nullptr : value.c_str();
  EXPECT_EQ(env_change(name.c_str(), text, HF_INTERACTIVE | HF_FORCE), 0) << name;
}

std::string NetworkTest::variable(const std::string &name) {
  const char *value = env_get(name.c_str());
  return value ? value : "(unset)";
}

Port &NetworkTest::port(const std::string &name) { return ports[name]; }

void NetworkTest::give_memory(size_t size) {
  // The addresses below point into this vector, so it must have its final size first.
  memory.assign(size, 0xa5);
  gd->ram_base = ulong(memory.data());
  gd->ram_size = size;
  image_load_addr = ulong(memory.data());
  char address[20];
  snprintf(address, sizeof address, "%lx", image_load_addr);
  set("loadaddr", address);
}

void NetworkTest::add_host(const Host &host, std::function<void(const Datagram &)> receive) {
  // Hosts added earlier see the frame first. Datagrams are selected by MAC address, not by IP
  // address, so a gateway also receives what it should forward.
  port().on_send = [this, host, receive, next = port().on_send](const Bytes &frame) {
    if (next) next(frame);
    auto datagram = check_frame(frame);
    if (auto who = asks_for(frame, host.address)) port().deliver(host.arp(2, *who));
    bool is_for_host = datagram && (datagram->to.mac == host.mac || datagram->to.mac == Bytes(6, 0xff));
    if (is_for_host && receive) receive(*datagram);
  };
}

}  // namespace tarn
