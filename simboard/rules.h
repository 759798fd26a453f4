// What the hardware doesn't forgive. Who sees the firmware break a rule says so here; the run then ends at that very
// access with one report: who, what, at which address, and the instruction that did it.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

namespace tarn::simboard {

class Rules {
 public:
  // `where` is the address touched, if there is one. Only the first breach counts: what follows is its consequence.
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

  // The board completes the report and stops.
  void set_found(std::function<void(std::string &report, std::optional<uint64_t> where)> found) {
    found_ = std::move(found);
  }

 private:
  std::optional<std::string> report_;
  std::optional<uint64_t> access_;
  std::function<void(std::string &, std::optional<uint64_t>)> found_;
};

}  // namespace tarn::simboard
