// A network for native tests: Ethernet devices whose frames go to functions of the test, and what a host there needs to
// answer them. Received frames lie in buffers of exactly their size, so that the sanitizer sees every step beyond.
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

// Checks all that can be checked in a frame that we sent, and gives back the datagram if it is one.
std::optional<Datagram> check_frame(const Bytes &frame);

// One device: what happens to it, and what its wire does.
struct Port {
  std::function<void(const Bytes &frame)> on_send;
  std::vector<Bytes> sent;
  int starts = 0, stops = 0, start_result = 0;
  bool running = false;
  Bytes programmed_address, rom_address;

  void deliver(Bytes frame, u64 delay_us = 10);

  // The driver's side.
  std::multimap<u64, Bytes> incoming;
  std::unique_ptr<u8[]> buffer;
};

class NetworkTest : public DriverModelTest {
 protected:
  static constexpr char kOneDevice[] =
      "aliases { ethernet0 = \"/mac@0\"; }; mac@0 { compatible = \"test,ethernet\"; };";
  explicit NetworkTest(const std::string &tree = kOneDevice);
  ~NetworkTest() override;

  void set(const std::string &name, const std::string &value);  // as a user; empty deletes
  std::string variable(const std::string &name);
  // A host that answers to ARP, and hands datagrams for it to the function.
  void add_host(const Host &host, std::function<void(const Datagram &)> receive = {});
  Port &port(const std::string &name = "mac@0");
  // Memory for files, as the only RAM there is.
  void give_memory(size_t size);

  const Host kServer{{2, 0, 0, 0, 0, 0x11}, ip(10, 0, 0, 1)};
  const Host kBoard{{2, 0x54, 0x41, 0x52, 0x4e, 1}, ip(10, 0, 0, 5)};
  std::vector<u8> memory;

 private:
  EmptyEnvironment environment_;
  bd_info board_{}, *old_board_;
};

}  // namespace tarn
