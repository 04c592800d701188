#pragma once

#include <string>
#include <variant>
#include <vector>

#include "http/headers.h"
#include "record/record.h"

namespace dex {

// The sealed headers of an HTTP test; three texts in Base64.
struct DexTestEncryptedHeadersResponse {
  std::string encapsulated_key;
  std::string cipher_text;
  std::string aad;
  RECORD(DexTestEncryptedHeadersResponse);
};

struct DexHeaders {
  http::HeaderMap headers;
  RECORD(DexHeaders);
};

struct DexHeaderErrors {
  std::vector<std::string> errors;  // why the service gave no headers
  RECORD(DexHeaderErrors);
};

// The decrypted content.
struct DexHeaderResult : std::variant<DexHeaders, DexHeaderErrors> {
  using variant::variant;
  UNION(DexHeaderResult);
};

}  // namespace dex
