// The rules of the hardware. Code that sees the firmware break one calls violation(). This ends the run at that access,
// with a report that names the peripheral, the mistake, the address and the instruction.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

namespace tarn::simboard {

class Rules {
 public:
  // `where` is the address that was accessed, if any. Only the first violation is reported, because others may be its
  // consequences.
  void violation(const std::string &who, const std::string &what, std::optional<uint64_t> where = {}) {
    if (report_) return;
    if (!where) where = access_;
    report_ = who + ": " + what;
    if (found_) found_(*report_, where);
  }

  const std::optional<std::string> &report() const { return report_; }
  void forget() { report_.reset(); }

  // The register that the processor is using at the moment.
  void set_access(std::optional<uint64_t> address) { access_ = address; }
  const std::optional<uint64_t> &access() const { return access_; }

  // Sets a function that completes the report and stops the board.
  void set_found(std::function<void(std::string &report, std::optional<uint64_t> where)> found) {
    found_ = std::move(found);
  }

 private:
  std::optional<std::string> report_;
  std::optional<uint64_t> access_;
  std::function<void(std::string &, std::optional<uint64_t>)> found_;
};

}  // namespace tarn::simboard
