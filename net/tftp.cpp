// The TFTP client: fetches one file to the load address. The server may send a window of blocks for each
// acknowledgement; block numbers have 16 bits and wrap in large files.
#include <algorithm>
#include <cstring>

#include "common/console/console.h"
#include "common/events/event.h"
#include "common/text/format.h"
#include "common/time/timing.h"
#include "env/env.h"
#include "env/load_address.h"
#include "memory_map/ram.h"
#include "net/eth_current.h"
#include "net/protocol.h"

namespace tarn {

int tftp_timeout_count_max = 10;

namespace {

enum Opcode : u16 { kReadRequest = 1, kData = 3, kAcknowledgement = 4, kError = 5, kOptionAcknowledgement = 6 };
enum ErrorCode : u16 { TFTP_ERR_FILE_NOT_FOUND = 1, TFTP_ERR_ACCESS_DENIED = 2, TFTP_ERR_OPTION_NEGOTIATION = 8 };
enum State { kRequestSent = 1, kReceiving = 2, kOptionsAcknowledged = 5, kOptionsRefused = 8 };

constexpr int kServerPort = 69, kFirstPort = 1024, kPorts = 3072;
constexpr u16 kDefaultBlockSize = 512, kLargestBlockSize = 1468;  // fits into one frame
constexpr ulong kShortestTimeout = 1000;
constexpr u32 kBlockNumbers = 0x10000;
constexpr ulong kBlocksPerMark = 10, kMarksPerLine = 65;

// Kept between transfers.
u16 tftp_block_size_option = kLargestBlockSize, tftp_window_size_option = 1;
ulong timeout_ms = 5000;

struct Transfer {
  State state;
  in_addr remote_ip;
  int remote_port, our_port;
  char filename[512];
  ulong load_addr, load_size;  // free memory for the file
  u16 requested_block_size, block_size;
  u16 window_size, next_ack, last_nack;
  u16 cur_block;  // the last one received in order
  ulong block_wrap;
  int timeout_count, timeout_count_max;
  ulong time_start;
};
constinit Transfer transfer{};

void refuse_address() {
  net_fail();
  puts("\nTFTP error: trying to overwrite reserved memory...\n");
}

// ---------------------------------------------------------------------------------------------------- sending

class Message {
 public:
  explicit Message(Opcode opcode) { add(opcode); }

  void add(u16 number) { out_.put(be16{number}); }
  void add(const char *text) { out_.put_string(text); }
  void add(const char *option, ulong value) {
    char number[24];
    snprintf(number, sizeof number, "%lu", value);
    add(option);
    add(number);
  }
  void send() {
    (void)net_send_udp_packet(conversation().server_ethaddr, transfer.remote_ip, transfer.remote_port,
                              transfer.our_port,
                              int(out_.written().size()));  // lost messages are repeated
  }

 private:
  Writer out_{bytes_at(net_tx_packet, kPacketBufferSize).subspan(net_eth_hdr_size() + sizeof(ip_udp_hdr))};
};

void send_request() {
  Message request{kReadRequest};
  request.add(transfer.filename);
  request.add("octet");
  request.add("timeout", timeout_ms / 1000);
  request.add("blksize", transfer.requested_block_size);
  if (tftp_window_size_option > 1) request.add("windowsize", tftp_window_size_option);
  request.send();
}

void acknowledge() {
  Message message{kAcknowledgement};
  message.add(transfer.cur_block);
  message.send();
}

void refuse_options() {
  transfer.state = kOptionsRefused;
  Message message{kError};
  message.add(TFTP_ERR_OPTION_NEGOTIATION);
  message.add("Option Negotiation Failed");
  message.send();
  conversation().state = NETLOOP_FAIL;
}

void tftp_send() {
  if (transfer.state == kRequestSent) send_request();
  else acknowledge();
}

void tftp_timeout_handler() {
  if (++transfer.timeout_count > transfer.timeout_count_max) {
    puts("\nRetry count exceeded; starting again\n");
    net_start_again();
    return;
  }
  puts("T ");
  net_set_timeout(timeout_ms);
  tftp_send();
}

// ---------------------------------------------------------------------------------------------------- options

// Applies an option from the server's reply. Returns false if the request doesn't allow its value.
bool take_option(std::string_view name, ulong value) {
  auto is = [&](const char *option) { return !strcasecmp(name.data(), option); };
  if (is("blksize")) {
    if (value < 1 || value > transfer.requested_block_size) {
      printf("Invalid blk size(=%d)\n", int(value));
      return false;
    }
    transfer.block_size = u16(value);
  } else if (is("timeout")) {
    if (value != timeout_ms / 1000) {
      printf("Invalid timeout val(=%d s)\n", int(value));
      return false;
    }
  } else if (is("windowsize") && u16(value)) {
    transfer.window_size = u16(value);
  }
  return true;
}

void receive_options(ByteView pairs) {
  if (transfer.state == kOptionsAcknowledged) return acknowledge();  // the last acknowledgement was lost
  if (transfer.state != kRequestSent) return;
  transfer.state = kOptionsAcknowledged;
  Reader reader{pairs};
  for (;;) {
    auto name = reader.take_string(), value = reader.take_string();
    if (!name || !value) break;
    if (!take_option(*name, dectoul(value->data(), nullptr))) return refuse_options();
  }
  transfer.next_ack = transfer.window_size;
  acknowledge();
}

// ---------------------------------------------------------------------------------------------------- data

bool store_block(ByteView data) {
  // When the block number wraps around to 0, block_wrap has already been increased.
  u64 number = u64(transfer.block_wrap) * kBlockNumbers + transfer.cur_block - 1;
  u64 offset = number * transfer.block_size;
  if (offset > transfer.load_size || data.size() > transfer.load_size - offset) {
    refuse_address();
    return false;
  }
  memcpy(reinterpret_cast<void *>(transfer.load_addr + offset), data.data(), data.size());
  net_boot_file_size = std::max(net_boot_file_size, u32(offset + data.size()));
  return true;
}

void show_progress() {
  ulong blocks = transfer.cur_block + kBlockNumbers * transfer.block_wrap;
  if ((blocks - 1) % kBlocksPerMark == 0) putc('#');
  else if (blocks % (kBlocksPerMark * kMarksPerLine) == 0) puts("\n\t ");
}

void complete() {
  acknowledge();
  if (ulong time = get_timer(transfer.time_start)) {
    puts("\n\t ");
    print_size(u64(net_boot_file_size) * 1000 / time, "/s");
  }
  puts("\ndone\n");
  if (!net_boot_file_size) env_set_hex("filesize", 0);  // or scripts would see the size of an earlier file
  announce_file_loaded(
      {"Net", "", transfer.filename, reinterpret_cast<void *>(transfer.load_addr), size_t(net_boot_file_size)});
  conversation().state = NETLOOP_SUCCESS;
}

// Blocks are missing. The server continues after the one that is acknowledged here.
void report_gap() {
  if (transfer.cur_block == transfer.last_nack) return;
  acknowledge();
  transfer.last_nack = transfer.cur_block;
  transfer.next_ack = u16(transfer.cur_block + transfer.window_size);
}

void receive_data(u16 block, ByteView data) {
  const u16 expected = u16(transfer.cur_block + 1);
  if (block != expected) {
    if (s16(block - expected) > 0) report_gap();
    return;
  }
  if (transfer.state == kRequestSent) transfer.next_ack = transfer.window_size;
  transfer.state = kReceiving;
  transfer.cur_block = expected;
  if (!expected) {
    transfer.block_wrap++;
    transfer.timeout_count = 0;
  }
  show_progress();
  transfer.timeout_count_max = conversation().request.no_retries ? 0 : tftp_timeout_count_max;
  net_set_timeout(timeout_ms);
  if (!store_block(data)) return;
  if (data.size() < transfer.block_size) return complete();
  if (expected != transfer.next_ack) return;
  acknowledge();
  transfer.next_ack = u16(transfer.next_ack + transfer.window_size);
}

void receive_error(ByteView error) {
  Reader reader{error};
  auto code = reader.take<be16>();
  if (!code) return;
  ByteView text = reader.rest();
  printf("\nTFTP error: '%.*s' (%d)\n", int(net_text_length(text)), reinterpret_cast<const char *>(text.data()),
         u16(*code));
  conversation().refused = *code <= TFTP_ERR_ACCESS_DENIED;  // some servers say 0 when a file is missing
  if (*code == TFTP_ERR_FILE_NOT_FOUND || *code == TFTP_ERR_ACCESS_DENIED) {
    puts("Not retrying...\n");
    return net_fail();
  }
  puts("Starting again\n\n");
  net_start_again();
}

// The first host that answers the request is the server: it may have several addresses, and use another one than the
// request was sent to. The rest of the transfer must come from there.
void tftp_handler(const UdpMessage &received) {
  if (int(received.to_port) != transfer.our_port || conversation().state != NETLOOP_CONTINUE) return;
  auto [sip, src] = std::pair{received.from, received.from_port};
  Reader message{received.payload};
  auto opcode = message.take<be16>();
  if (!opcode) return;
  auto block = *opcode == kData ? message.take<be16>() : std::nullopt;
  if (transfer.state != kRequestSent) {
    if (int(src) != transfer.remote_port || sip.s_addr != transfer.remote_ip.s_addr) return;
  } else if (*opcode == kOptionAcknowledgement || (block && *block == 1)) {
    transfer.remote_ip = sip;
    transfer.remote_port = int(src);
  }
  if (*opcode == kOptionAcknowledgement) return receive_options(message.rest());
  if (*opcode == kError) return receive_error(message.rest());
  if (block) receive_data(*block, message.rest());
}

// ---------------------------------------------------------------------------------------------------- start

void read_settings() {
  constexpr ulong kLargest = 0xffff;
  tftp_block_size_option = u16(std::min(env_get_ulong("tftpblocksize", 10, tftp_block_size_option), kLargest));
  tftp_window_size_option = u16(std::min(env_get_ulong("tftpwindowsize", 10, tftp_window_size_option), kLargest));
  timeout_ms = env_get_ulong("tftptimeout", 10, timeout_ms);
  if (timeout_ms < kShortestTimeout) {
    printf("TFTP timeout (%ld ms) too low, set min = 1000 ms\n", timeout_ms);
    timeout_ms = kShortestTimeout;
  }
  if (const char *count = env_get("tftptimeoutcountmax"))
    tftp_timeout_count_max = int(simple_strtol(count, nullptr, 10));
  if (tftp_timeout_count_max < 0) {
    printf("TFTP timeout count max (%d ms) negative, set to 0\n", tftp_timeout_count_max);
    tftp_timeout_count_max = 0;
  }
  transfer.requested_block_size = std::min(tftp_block_size_option, kLargestBlockSize);
  if (tftp_block_size_option > kLargestBlockSize)
    printf("Capping tftp block size option to %d (was %d)\n", kLargestBlockSize, tftp_block_size_option);
}

void choose_file() {
  transfer.remote_ip = net_server_ip;
  if (net_parse_bootfile(&transfer.remote_ip, transfer.filename, sizeof transfer.filename)) return;
  u32 ip = net_ip.s_addr;
  sprintf(transfer.filename, "%02X%02X%02X%02X.img", ip >> 24, ip >> 16 & 0xff, ip >> 8 & 0xff, ip & 0xff);
  printf("*** Warning: no boot file name; using '%s'\n", transfer.filename);
}

void announce() {
  printf("Using %s device\n", eth_get_name());
  printf("TFTP %s server %pI4; our IP address is %pI4", "from", &transfer.remote_ip, &net_ip);
  if (net_gateway.s_addr && net_netmask.s_addr && (net_ip.s_addr ^ transfer.remote_ip.s_addr) & net_netmask.s_addr)
    printf("; sending through gateway %pI4", &net_gateway);
  printf("\nFilename '%s'.\n", transfer.filename);
}

int tftp_init_load_addr() {
  transfer.load_addr = image_load_addr;
  transfer.load_size = free_ram_at(image_load_addr);
  return transfer.load_size ? 0 : -1;
}

void tftp_start() {
  conversation().refused = false;
  transfer = {};
  read_settings();
  choose_file();
  announce();
  if (tftp_init_load_addr()) return refuse_address();
  printf("Load address: 0x%lx\nLoading: *\b", transfer.load_addr);
  transfer.state = kRequestSent;
  transfer.time_start = get_timer(0);
  transfer.timeout_count_max = conversation().request.no_retries ? 0 : tftp_timeout_count_max;
  transfer.remote_port = kServerPort;
  transfer.our_port = kFirstPort + int(get_timer(0) % kPorts);
  transfer.window_size = 1;
  transfer.block_size = kDefaultBlockSize;
  memset(conversation().server_ethaddr, 0, ARP_HLEN);  // for ARP to fill in
  net_set_timeout(timeout_ms);
  tftp_send();
}

}  // namespace

NET_PROTOCOL(tftp) = {
    .id = TFTPGET,
    .missing = [] { return net_server_ip.s_addr || is_serverip_in_cmd() ? nullptr : "`serverip' not set"; },
    .start = tftp_start,
    .receive = tftp_handler,
    .time_out = tftp_timeout_handler,
};

}  // namespace tarn
