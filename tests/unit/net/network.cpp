#include "net/network.h"

#include <cstring>

#include "boot/bootm.h"
#include "boot/image.h"
#include "common/memory/lmb.h"
#include "env/env.h"
#include "lib/error_codes.h"
#include "net/protocol.h"
#include "platform.h"

namespace tarn {

Bytes operator+(Bytes a, const Bytes &b) {
  a.insert(a.end(), b.begin(), b.end());
  return a;
}
Bytes big16(unsigned value) { return {u8(value >> 8), u8(value)}; }
Bytes big32(u32 value) { return big16(value >> 16) + big16(value & 0xffff); }
Bytes text(const std::string &value) { return Bytes(value.c_str(), value.c_str() + value.size() + 1); }
unsigned big16_at(const Bytes &bytes, size_t offset) { return unsigned(bytes.at(offset) << 8 | bytes.at(offset + 1)); }
static u32 big32_at(const Bytes &bytes, size_t offset) {
  return big16_at(bytes, offset) << 16 | big16_at(bytes, offset + 2);
}
static Bytes part(const Bytes &bytes, size_t from, size_t size) {
  return Bytes(bytes.begin() + long(from), bytes.begin() + long(from + size));
}

unsigned checksum(const Bytes &bytes) {
  unsigned sum = 0;
  for (size_t i = 0; i < bytes.size(); i++) sum += i % 2 ? bytes[i] : unsigned(bytes[i] << 8);
  while (sum >> 16) sum = (sum & 0xffff) + (sum >> 16);
  return ~sum & 0xffff;
}

Bytes Host::ethernet(const Bytes &to, unsigned type, const Bytes &payload) const {
  return to + mac + big16(type) + payload;
}

Bytes Host::arp(unsigned operation, const Host &to) const {
  return ethernet(
      to.mac, 0x0806,
      big16(1) + big16(0x800) + Bytes{6, 4} + big16(operation) + mac + big32(address) + to.mac + big32(to.address));
}

Bytes Host::ipv4(const Host &to, u8 protocol, const Bytes &payload) const {
  Bytes header = Bytes{0x45, 0} + big16(unsigned(20 + payload.size())) + Bytes{0, 1, 0, 0, 64, protocol, 0, 0} +
                 big32(address) + big32(to.address);
  unsigned sum = checksum(header);
  header[10] = u8(sum >> 8);
  header[11] = u8(sum);
  return ethernet(to.mac, 0x0800, header + payload);
}

Bytes Host::udp(const Host &to, unsigned from_port, unsigned to_port, const Bytes &payload) const {
  return ipv4(to, 17, big16(from_port) + big16(to_port) + big16(unsigned(8 + payload.size())) + Bytes{0, 0} + payload);
}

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
  return Datagram{{part(frame, 6, 6), big32_at(frame, 26)},
                  {part(frame, 0, 6), big32_at(frame, 30)},
                  big16_at(frame, 34),
                  big16_at(frame, 36),
                  part(frame, 42, frame.size() - 42)};
}

// Nothing else lies in this memory.
[[gnu::weak]] void arch_lmb_reserve(lmb *) {}
[[gnu::weak]] int bootm_maybe_autostart(const cmd_tbl *, const char *) { return 0; }

// ---------------------------------------------------------------------------------------------------- the driver

void Port::deliver(Bytes frame, u64 delay_us) { incoming.emplace(clock_us + delay_us, std::move(frame)); }

static std::map<std::string, Port> ports;
static Port &port_of(const udevice *dev) { return ports[dev->name]; }

static int start(udevice *dev) {
  Port &port = port_of(dev);
  EXPECT_FALSE(port.running);
  port.starts++;
  port.running = !port.start_result;
  return port.start_result;
}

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
  EXPECT_FALSE(port.buffer) << "the last frame was not given back";
  if (port.incoming.empty() || port.incoming.begin()->first > clock_us) return -EAGAIN;
  Bytes frame = std::move(port.incoming.extract(port.incoming.begin()).mapped());
  port.buffer = std::make_unique<u8[]>(frame.size());
  std::ranges::copy(frame, port.buffer.get());
  *packetp = port.buffer.get();
  return int(frame.size());
}

static int free_pkt(udevice *dev, u8 *packet, int) {
  Port &port = port_of(dev);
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
  ports.clear();
  net_ip = net_gateway = net_netmask = net_server_ip = net_dns_server = {};
  *net_boot_file_name = *net_hostname = *net_root_path = '\0';
  net_boot_file_name_explicit = false;
  net_our_vlan = net_native_vlan = 0xffff;
  set("ethaddr", "02:54:41:52:4e:01");
  start(tree);
}

NetworkTest::~NetworkTest() {
  stop();
  gd->bd = old_board_;
}

void NetworkTest::set(const std::string &name, const std::string &value) {
  char *const arguments[] = {const_cast<char *>("setenv"), const_cast<char *>(name.c_str()),
                             const_cast<char *>(value.c_str()), nullptr};
  EXPECT_EQ(_do_env_set(0, value.empty() ? 2 : 3, arguments, HF_INTERACTIVE | HF_FORCE), 0) << name;
}

std::string NetworkTest::variable(const std::string &name) {
  const char *value = env_get(name.c_str());
  return value ? value : "(unset)";
}

Port &NetworkTest::port(const std::string &name) { return ports[name]; }

void NetworkTest::give_memory(size_t size) {
  memory.assign(size, 0xa5);
  board_.bi_dram[0] = {ulong(memory.data()), size};
  image_load_addr = ulong(memory.data());
  char address[20];
  snprintf(address, sizeof address, "%lx", image_load_addr);
  set("loadaddr", address);
}

void NetworkTest::add_host(const Host &host, std::function<void(const Datagram &)> receive) {
  port().on_send = [this, host, receive, next = port().on_send](const Bytes &frame) {
    if (next) next(frame);
    auto datagram = check_frame(frame);
    bool asks = big16_at(frame, 12) == 0x0806 && big16_at(frame, 20) == 1 && big32_at(frame, 38) == host.address;
    if (asks) port().deliver(host.arp(2, {part(frame, 6, 6), big32_at(frame, 28)}));
    bool is_for_host = datagram && (datagram->to.mac == host.mac || datagram->to.mac == Bytes(6, 0xff));
    if (is_for_host && receive) receive(*datagram);
  };
}

}  // namespace tarn
