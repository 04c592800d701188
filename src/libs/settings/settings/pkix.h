#pragma once

#include <memory>
#include <string>

#include "record/record.h"

namespace settings {

// The certificate authorities that the edge is checked against, as PEM: one text, shared by all
// copies. Texts for logs and people hold its digest in its place.
class CaBundle {
 public:
  CaBundle() = default;
  explicit CaBundle(std::string pem) : pem_(std::make_shared<const std::string>(std::move(pem))) {}

  const std::string& pem() const;
  std::string sha256() const;  // of the text, in lower-case hexadecimal digits

  std::string to_debug() const;
  const std::string& to_form() const { return pem(); }
  static CaBundle from_form(std::string pem) { return CaBundle(std::move(pem)); }
  bool operator==(const CaBundle& other) const;

 private:
  std::shared_ptr<const std::string> pem_;
};

// The server names presented on connections to the edge.
struct PkixSni {
  std::string tunnel;
  std::string proxy;  // in proxy mode
  RECORD(PkixSni);
};

struct PkixConfig {
  CaBundle ca_bundle;
  PkixSni sni;
  RECORD(PkixConfig);

  std::string ca_bundle_hash() const { return ca_bundle.sha256(); }
  std::string to_text() const;
};

}  // namespace settings
