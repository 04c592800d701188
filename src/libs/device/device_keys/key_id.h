#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <variant>
#include <vector>

#include "record/record.h"

// The keys that prove the device's identity. They never leave the hardware that made them.
namespace device_keys {

// What the Secure Enclave needs to use a key again. Worthless elsewhere, yet never logged.
struct KeyBlob {
  std::vector<std::uint8_t> bytes;

  const std::vector<std::uint8_t>& to_form() const { return bytes; }
  static KeyBlob from_form(std::vector<std::uint8_t> bytes) { return {std::move(bytes)}; }
  std::string to_debug() const { return std::to_string(bytes.size()); }
  bool operator==(const KeyBlob&) const = default;
};

struct Macos {
  KeyBlob blob;
  RECORD(Macos);
};

struct KeyIdPayload : std::variant<Macos> {
  using variant::variant;
  UNION(KeyIdPayload);
};

struct V1 {
  std::shared_ptr<const KeyIdPayload> payload;
  RECORD(V1);
};

// Names a key. It is stored with the registration, so its written form must stay readable; copies
// share the payload.
struct KeyId : std::variant<V1> {
  using variant::variant;
  explicit KeyId(KeyIdPayload payload);
  UNION(KeyId);
};

}  // namespace device_keys
