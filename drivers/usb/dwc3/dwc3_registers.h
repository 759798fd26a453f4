// The registers of the DWC3 dual-role controller except its xHCI ones, and the records that it reads and writes in
// memory. All offsets count from the controller's base.
#pragma once

#include "lib/mmio.h"

namespace tarn {

// Releases of the controller, as its id register reports them: 0x5533, then the release, such as 183a for 1.83a.
constexpr u32 kDwc3Id = 0x5533;
constexpr u32 kRelease183a = 0x5533183a, kRelease187a = 0x5533187a, kRelease188a = 0x5533188a;
constexpr u32 kRelease190a = 0x5533190a, kRelease194a = 0x5533194a, kRelease210a = 0x5533210a;
constexpr u32 kRelease220a = 0x5533220a, kRelease240a = 0x5533240a, kRelease250a = 0x5533250a;
constexpr u32 kRelease290a = 0x5533290a;

struct Dwc3Global {
  static constexpr Reg32 bus{0xc100};  // GSBUSCFG0
  static constexpr Field burst_types{bus, 7, 0};
  static constexpr Bit burst_any_length{bus, 0};

  static constexpr Reg32 control{0xc110};  // GCTL
  static constexpr Bit no_clock_gating{control, 0}, hibernation{control, 1}, u2_exit_lfps{control, 2};
  static constexpr Bit no_scrambling{control, 3}, sof_sync{control, 10}, core_reset{control, 11};
  static constexpr Field scale_down{control, 5, 4}, port_direction{control, 13, 12};
  static constexpr Bit u2_reset_ecn{control, 16};

  static constexpr Reg32 user_control1{0xc11c};  // GUCTL1
  static constexpr Bit l1_suspend_threshold{user_control1, 24}, no_tx_gap_line_check{user_control1, 28};

  static constexpr Reg32 id{0xc120};  // GSNPSID

  static constexpr Reg32 user_control{0xc12c};  // GUCTL
  static constexpr Bit host_in_retry{user_control, 14};
  static constexpr Field reference_period{user_control, 31, 22};  // in ns

  static constexpr Reg32 usb2_phy{0xc200};  // GUSB2PHYCFG
  static constexpr Bit usb2_16_bit{usb2_phy, 3}, usb2_suspend{usb2_phy, 6}, usb2_sleep{usb2_phy, 8};
  static constexpr Field usb2_turnaround{usb2_phy, 13, 10};
  static constexpr Bit usb2_free_clock{usb2_phy, 30}, usb2_reset{usb2_phy, 31};

  static constexpr Reg32 usb3_phy{0xc2c0};  // GUSB3PIPECTL
  static constexpr Field usb3_de_emphasis{usb3_phy, 2, 1};
  static constexpr Bit usb3_detect_to_polling{usb3_phy, 8}, usb3_lfps_filter{usb3_phy, 9}, usb3_suspend{usb3_phy, 17};
  static constexpr Bit usb3_delay_power_change{usb3_phy, 18}, usb3_delay_p1p2p3{usb3_phy, 19};
  static constexpr Bit usb3_request_p1p2p3{usb3_phy, 24}, usb3_inactive_p3{usb3_phy, 29}, usb3_reset{usb3_phy, 31};

  static constexpr Reg32 frame_adjust{0xc630};  // GFLADJ
  static constexpr Field frame_length{frame_adjust, 5, 0};
  static constexpr Bit use_frame_length{frame_adjust, 7};
  static constexpr Field clock_adjustment{frame_adjust, 21, 8}, decrement_240mhz{frame_adjust, 30, 24};
  static constexpr Bit decrement_half_step{frame_adjust, 31};
};

// What the controller was built with.
struct Dwc3Parameters {
  static constexpr Reg32 buses{0xc144}, ports{0xc14c}, build{0xc158};  // GHWPARAMS1, 3 and 6
  static constexpr Field event_buffers{buses, 20, 15}, power_optimisation{buses, 25, 24};
  static constexpr Field usb3_interface{ports, 1, 0}, endpoints{ports, 17, 12}, in_endpoints{ports, 22, 18};
  static constexpr Bit fpga{build, 7};
  static constexpr u32 kClockGating = 1, kHibernation = 2;  // of power_optimisation
};

struct Dwc3EventRing {
  explicit constexpr Dwc3EventRing(uint index) : offset{0xc400 + 16 * index} {}
  u32 offset;
  constexpr Reg32 address_low() const { return {offset}; }       // GEVNTADRLO
  constexpr Reg32 address_high() const { return {offset + 4}; }  // GEVNTADRHI
  constexpr Reg32 size() const { return {offset + 8}; }          // GEVNTSIZ
  constexpr Reg32 count() const { return {offset + 12}; }        // GEVNTCOUNT, in bytes; a written value is subtracted
  constexpr Bit<u32> masked() const { return {size(), 31}; }
};

struct Dwc3Device {
  static constexpr Reg32 config{0xc700};  // DCFG
  static constexpr Field speed{config, 2, 0}, address{config, 9, 3};
  static constexpr Bit lpm_capable{config, 22};

  static constexpr Reg32 control{0xc704};  // DCTL
  static constexpr Field test_mode{control, 4, 1}, link_request{control, 8, 5}, u1u2_enables{control, 12, 9};
  static constexpr Bit accept_u1{control, 9}, initiate_u1{control, 10}, accept_u2{control, 11},
      initiate_u2{control, 12};
  static constexpr Field target_link{control, 20, 17};
  static constexpr Bit keep_connect{control, 19};
  static constexpr Field lpm_nyet{control, 23, 20}, hird{control, 28, 24};
  static constexpr Bit soft_reset{control, 30}, run{control, 31};

  static constexpr Reg32 event_enable{0xc708};  // DEVTEN
  static constexpr u32 kEvents = 0x1e1f;        // disconnect to wake-up, and bits 9-12

  static constexpr Reg32 status{0xc70c};  // DSTS
  static constexpr Field connected_speed{status, 2, 0}, frame{status, 16, 3}, link{status, 21, 18};
  static constexpr Bit halted{status, 22}, not_ready{status, 29};

  static constexpr Reg32 generic_parameter{0xc710}, generic_command{0xc714};  // DGCMDPAR, DGCMD
  static constexpr Bit generic_active{generic_command, 10};
  static constexpr u32 kSetPeriodicParameter = 2;

  static constexpr Reg32 endpoints_enabled{0xc720};  // DALEPENA
};

// The command registers of a physical endpoint.
struct Dwc3Command {
  explicit constexpr Dwc3Command(uint endpoint) : offset{0xc800 + 16 * endpoint} {}
  u32 offset;
  constexpr Reg32 parameter(uint index) const { return {offset + 8 - 4 * index}; }  // DEPCMDPAR0 to 2
  constexpr Reg32 command() const { return {offset + 12}; }                         // DEPCMD
  constexpr Field<u32> argument() const { return {command(), 22, 16}; }

  static constexpr u32 kSetConfiguration = 1, kSetTransferResource = 2, kSetStall = 4, kClearStall = 5;
  static constexpr u32 kStartTransfer = 6, kUpdateTransfer = 7, kEndTransfer = 8, kStartConfiguration = 9;
  static constexpr u32 kInterruptOnCompletion = 1 << 8, kActive = 1 << 10, kForceRemoval = 1 << 11;
  static constexpr u32 with_argument(u32 command, u32 value) { return command | value << 16; }
};

// Parameters 0 and 1 of the command kSetConfiguration.
struct Dwc3EndpointConfig {
  static constexpr Reg32 first{0}, second{4};
  static constexpr Field type{first, 2, 1}, max_packet{first, 13, 3}, fifo{first, 21, 17}, burst{first, 25, 22};
  static constexpr Bit ignore_sequence{first, 31};
  static constexpr Bit transfer_complete{second, 8}, transfer_in_progress{second, 9}, transfer_not_ready{second, 10};
  static constexpr Field interval{second, 23, 16}, number{second, 29, 25};
};

// A transfer request block: one buffer for the controller to fill or to send.
struct dwc3_trb {
  u32 bpl, bph;  // the buffer's address
  u32 size;
  u32 ctrl;  // has the bit that hands the block to the controller
};
static_assert(sizeof(dwc3_trb) == 16);

struct Dwc3Trb {
  static constexpr Reg32 size{8}, ctrl{12};
  static constexpr Field length{size, 23, 0}, status{size, 31, 28};  // when done, `length` is what was not transferred
  static constexpr u32 kMissedIsochronous = 1, kSetupPending = 2;
  static constexpr Bit owned_by_hardware{ctrl, 0}, last{ctrl, 1}, chain{ctrl, 2}, continue_on_short{ctrl, 3};
  static constexpr Field type{ctrl, 9, 4};
  static constexpr Bit interrupt_on_short{ctrl, 10}, interrupt_on_completion{ctrl, 11};
};

enum dwc3_trb_type : u32 {
  DWC3_TRB_NORMAL = 1,
  DWC3_TRB_CONTROL_SETUP = 2,
  DWC3_TRB_CONTROL_STATUS2 = 3,  // of a transfer without data
  DWC3_TRB_CONTROL_STATUS3 = 4,
  DWC3_TRB_CONTROL_DATA = 5,
  DWC3_TRB_ISOCHRONOUS_FIRST = 6,
  DWC3_TRB_LINK = 8,
};

// A word of the event buffer.
struct Dwc3Event {
  static constexpr Reg32 word{0};
  static constexpr Bit of_device{word, 0};
  // Events of an endpoint:
  static constexpr Field endpoint{word, 5, 1}, kind{word, 9, 6}, status{word, 15, 12}, parameters{word, 31, 16};
  static constexpr Bit bus_error{word, 12};
  static constexpr u32 kTransferComplete = 1, kTransferInProgress = 2, kTransferNotReady = 3, kStream = 6;
  static constexpr u32 kWantsData = 1, kWantsStatus = 2;  // `status` of kTransferNotReady on endpoint 0
  // Events of the device:
  static constexpr Field source{word, 7, 1}, type{word, 11, 8}, link{word, 19, 16};
  static constexpr u32 kDisconnect = 0, kReset = 1, kConnectDone = 2, kLinkChange = 3, kWakeup = 4;
  static constexpr u32 kHibernationRequest = 5;
};

}  // namespace tarn
