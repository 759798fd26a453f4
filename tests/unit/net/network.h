// A network for unit tests: Ethernet devices whose frames are passed to functions of the test, and hosts that answer
// them. Received frames are in buffers of exactly their size, so that the sanitizer detects accesses beyond their end.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "arch/global_data.h"
#include "driver_model.h"
#include "empty_environment.h"
#include "lib/types.h"
#include "net/net.h"
#include "tests/wire.h"

namespace tarn {

using Bytes = wire::Octets;
using namespace wire;

// Checks a frame that the loader has sent. Returns the datagram if the frame contains one.
std::optional<Datagram> check_frame(const Bytes &frame);

// An Ethernet device and the cable that is plugged into it.
struct Port {
  std::function<void(const Bytes &frame)> on_send;
  std::vector<Bytes> sent;
  int starts = 0, stops = 0, start_result = 0;
  bool running = false;
  Bytes programmed_address, rom_address;

  void deliver(Bytes frame, u64 delay_us = 10);

  // For the device's driver.
  std::multimap<u64, Bytes> incoming;
  std::unique_ptr<u8[]> buffer;
};

class NetworkTest : public DriverModelTest {
 protected:
  static constexpr char kOneDevice[] =
      "aliases { ethernet0 = \"/mac@0\"; }; mac@0 { compatible = \"test,ethernet\"; };";
  explicit NetworkTest(const std::string &tree = kOneDevice);
  ~NetworkTest() override;

  void set(const std::string &name, const std::string &value);  // like a user; an empty value deletes the variable
  std::string variable(const std::string &name);
  // Adds a host that answers ARP requests. Datagrams for it are passed to `receive`.
  void add_host(const Host &host, std::function<void(const Datagram &)> receive = {});
  Port &port(const std::string &name = "mac@0");
  // Provides memory for files, which is then the only RAM.
  void give_memory(size_t size);

  const Host kServer{{2, 0, 0, 0, 0, 0x11}, ip(10, 0, 0, 1)};
  const Host kBoard{{2, 0x54, 0x41, 0x52, 0x4e, 1}, ip(10, 0, 0, 5)};
  std::vector<u8> memory;

 private:
  EmptyEnvironment environment_;
  bd_info board_{}, *old_board_;
};

}  // namespace tarn
