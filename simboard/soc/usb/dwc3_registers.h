// Register offsets and bits of the DWC3, and of its records in memory; shared by the sources of its model.
#pragma once

#include <cstdint>

namespace tarn::simboard::dwc3 {

// Names the register offsets and bit values through which the model and the firmware understand
// each other. The offsets are byte addresses within the controller's register space, while the
// other constants are events, link states and bits of the records in memory.
enum Register : uint32_t {
  kXhciEnd = 0x8000,
  kGlobalControl = 0xc110,
  kId = 0xc120,
  kHardware0 = 0xc140,
  kHardware1 = 0xc144,
  kHardware3 = 0xc14c,
  kHardware7 = 0xc15c,
  kUsb2Phy = 0xc200,
  kUsb3Phy = 0xc2c0,
  kEventAddressLow = 0xc400,
  kEventAddressHigh = 0xc404,
  kEventSize = 0xc408,
  kEventCount = 0xc40c,
  kHardware8 = 0xc600,
  kDeviceConfiguration = 0xc700,
  kDeviceControl = 0xc704,
  kDeviceEvents = 0xc708,
  kDeviceStatus = 0xc70c,
  kGenericCommand = 0xc714,
  kEndpointsEnabled = 0xc720,
  kEndpointCommands = 0xc800,
  kEndpointCommandsEnd = 0xca00,
};

constexpr uint32_t kRelease = 0x5533330a;
constexpr unsigned kEndpointCount = 16, kInCount = 8, kEventBuffers = 1;

// Bit 31 needs an unsigned 1, because the constant would otherwise be shifted into the sign.
constexpr uint32_t kCoreReset = 1 << 11, kPhyReset = 1u << 31;
constexpr uint32_t kRun = 1u << 31, kSoftReset = 1 << 30;
constexpr uint32_t kActive = 1 << 10;

enum DeviceEvent { kDisconnect, kUsbReset, kConnectionDone, kLinkChange, kWakeUp };
enum EndpointEvent { kComplete = 1, kInProgress = 2, kNotReady = 3, kCommandComplete = 7 };
enum LinkState { kU0 = 0, kU3 = 3, kDisabled = 4, kDetecting = 5 };

// Values count up from 1, so kData is 5 and kIsochronous 6; kLink skips 7.
enum TrbType { kNormal = 1, kSetupStage, kStatus2, kStatus3, kData, kIsochronous, kLink = 8 };
constexpr uint32_t kOwned = 1 << 0, kLast = 1 << 1, kChain = 1 << 2, kContinueOnShort = 1 << 3;
constexpr uint32_t kReportShort = 1 << 10, kReport = 1 << 11, kSizeMask = 0xffffff;
constexpr unsigned kSetupPending = 2;

// The type sits in bits 4 to 9, between the flags: 0x813 gives 0x81 & 0x3f, which is 1, kNormal.
inline unsigned type_of(uint32_t control) { return control >> 4 & 0x3f; }

}  // namespace tarn::simboard::dwc3
