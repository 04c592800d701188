#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <variant>
#include <vector>

#include "device_keys/key_name.h"
#include "record/record.h"

// The keys that prove the device's identity. They never leave the hardware that made them.
namespace device_keys {

// The blob with which the Secure Enclave can use a key again. It is useless on other machines, but
// is never logged.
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

// The keys of other systems. Their ids are read and kept, though they cannot be used here.
struct TpmHandle {
  std::uint32_t value = 0;

  std::uint32_t to_form() const { return value; }
  static TpmHandle from_form(std::uint32_t value) { return {value}; }
  std::string to_debug() const;  // 0x81000001
  bool operator==(const TpmHandle&) const = default;
};
struct TpmName {
  std::vector<std::uint8_t> bytes;

  const std::vector<std::uint8_t>& to_form() const { return bytes; }
  static TpmName from_form(std::vector<std::uint8_t> bytes) { return {std::move(bytes)}; }
  std::string to_debug() const;  // "000B"
  bool operator==(const TpmName&) const = default;
};
struct Linux {
  TpmHandle persistent_handle;
  TpmName name;
  RECORD(Linux);
};
struct Windows {
  VaylKeyName key_name;
  RECORD(Windows);
};

enum class BackendKind : std::uint8_t { SecureEnclave, Tpm2, NcryptTpm, NotAvailable };
ENUMERATION(BackendKind);

struct KeyIdPayload : std::variant<Linux, Macos, Windows> {
  using variant::variant;
  UNION(KeyIdPayload);

  BackendKind backend_kind() const;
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

  const KeyIdPayload& payload() const { return *std::get<V1>(*this).payload; }
};

}  // namespace device_keys
