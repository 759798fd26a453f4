// Reads the device-tree options of a DWC3 controller: workarounds for its faults, and settings of its bus and PHYs.
#include <algorithm>

#include "drivers/core/device_read.h"
#include "dwc3.h"

namespace tarn {
namespace {

struct Flag {
  const char *property;
  bool dwc3_options::*value;
};
constexpr Flag kFlags[] = {
    {"snps,has-lpm-erratum", &dwc3_options::has_lpm_erratum},
    {"snps,is-utmi-l1-suspend", &dwc3_options::is_utmi_l1_suspend},
    {"snps,disable_scramble_quirk", &dwc3_options::disable_scramble_quirk},
    {"snps,u2exit_lfps_quirk", &dwc3_options::u2exit_lfps_quirk},
    {"snps,u2ss_inp3_quirk", &dwc3_options::u2ss_inp3_quirk},
    {"snps,req_p1p2p3_quirk", &dwc3_options::req_p1p2p3_quirk},
    {"snps,del_p1p2p3_quirk", &dwc3_options::del_p1p2p3_quirk},
    {"snps,del_phy_power_chg_quirk", &dwc3_options::del_phy_power_chg_quirk},
    {"snps,lfps_filter_quirk", &dwc3_options::lfps_filter_quirk},
    {"snps,rx_detect_poll_quirk", &dwc3_options::rx_detect_poll_quirk},
    {"snps,dis_u3_susphy_quirk", &dwc3_options::dis_u3_susphy_quirk},
    {"snps,dis_u2_susphy_quirk", &dwc3_options::dis_u2_susphy_quirk},
    {"snps,dis-del-phy-power-chg-quirk", &dwc3_options::dis_del_phy_power_chg_quirk},
    {"snps,dis-tx-ipgap-linecheck-quirk", &dwc3_options::dis_tx_ipgap_linecheck_quirk},
    {"snps,dis_enblslpm_quirk", &dwc3_options::dis_enblslpm_quirk},
    {"snps,dis-u2-freeclk-exists-quirk", &dwc3_options::dis_u2_freeclk_exists_quirk},
    {"snps,tx_de_emphasis_quirk", &dwc3_options::tx_de_emphasis_quirk},
};

u8 read_byte(const udevice *dev, const char *property, u8 default_value) {
  const u8 *value = dev_read_u8_array_ptr(dev, property, 1);
  return value ? *value : default_value;
}

// The burst lengths that the bus may use.
void read_bursts(const udevice *dev, dwc3_options *options) {
  u32 lengths[8] = {};
  int count = std::min(dev_read_size(dev, "snps,incr-burst-type-adjustment") / int(sizeof(u32)), 8);
  if (count <= 0 || dev_read_u32_array(dev, "snps,incr-burst-type-adjustment", lengths, count)) return;
  options->incrx_size = *std::max_element(lengths, lengths + count);
  options->incrx_mode = count > 1;
}

}  // namespace

void dwc3_of_parse(dwc3 *dwc) {
  const udevice *dev = dwc->dev;
  dwc3_options &options = dwc->options;
  options.hsphy_mode = usb_get_phy_mode(dev_ofnode(dev));
  for (const Flag &flag : kFlags) options.*flag.value = dev_read_bool(dev, flag.property);
  options.lpm_nyet_threshold = read_byte(dev, "snps,lpm-nyet-threshold", 0xff);
  options.hird_threshold = read_byte(dev, "snps,hird-threshold", 12) | u8(options.is_utmi_l1_suspend << 4);
  options.tx_de_emphasis = read_byte(dev, "snps,tx_de_emphasis", 1) & 3;
  (void)dev_read_u32(dev, "snps,quirk-frame-length-adjustment", &options.fladj);  // optional
  read_bursts(dev, &options);
}

}  // namespace tarn
