// Makes readable names of certificate owners.
#include <algorithm>
#include <string_view>

#include "common/text/format.h"
#include "efi/crypto/x509.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Turns an encoded name into one line of text. x509_fabricate_name walks the sets of the name,
// take_attributes notes the three parts of interest as views into the encoded data, and the parts
// are then joined in a new string.
constexpr size_t kAlike = 7;  // if this many first characters are equal, the common name is enough

struct NameParts {
  std::string_view common_name, organization, email;
};

bool take_attributes(Asn1Reader set, NameParts *parts) {
  while (!set.at_end()) {
    auto attribute = set.enter(ASN1_SEQUENCE);
    auto type = attribute ? attribute->take(ASN1_OID) : std::nullopt;
    auto value = type ? attribute->take() : std::nullopt;
    if (!value || !attribute->at_end()) return false;
    std::string_view text{reinterpret_cast<const char *>(value->value.data()), value->value.size()};
    switch (look_up_OID(type->value.data(), type->value.size())) {
      // If an attribute occurs more than once, the last one counts.
      case OID_commonName: parts->common_name = text; break;
      case OID_organizationName: parts->organization = text; break;
      case OID_email_address: parts->email = text; break;
      default: break;
    }
  }
  return true;
}

}  // namespace

char *x509_fabricate_name(Asn1Reader name) {
  NameParts parts;
  while (!name.at_end()) {
    auto set = name.enter(ASN1_SET);
    if (!set || !take_attributes(*set, &parts)) return error_pointer<char>(-EBADMSG);
  }
  auto &[common, organization, email] = parts;
  // "Example Org Root" contains "Example Org" at its start, and "Example Root" shares seven
  // characters with "Example Org", so both stand alone. "Root" doesn't, and gives "Example Org:
  // Root".
  bool says_both = common.starts_with(organization) || (std::min(common.size(), organization.size()) >= kAlike &&
                                                        common.starts_with(organization.substr(0, kAlike)));
  std::string_view head = organization, tail = common;
  if (common.empty() || organization.empty() || says_both) {
    // With no part at all, the result is an empty string, not an error.
    head = !common.empty() ? common : !organization.empty() ? organization : email;
    tail = {};
  }
  // Room for ": " and the final null, which calloc provides.
  size_t size = head.size() + tail.size() + 3;
  auto *text = static_cast<char *>(calloc(1, size));
  if (!text) return nullptr;
  char *end = std::ranges::copy(head, text).out;
  if (!tail.empty()) std::ranges::copy(tail, std::ranges::copy(std::string_view{": "}, end).out);
  return text;
}

}  // namespace tarn
