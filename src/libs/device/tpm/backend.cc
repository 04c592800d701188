/*
 * Drives the Secure Enclave through the C-style shim calls and turns their numeric results into
 * typed results. Each operation that yields bytes hands the shim a buffer of fixed size, then
 * passes the result through finish_shim_output, and points and signatures are parsed after that.
 * The backend has no fields: the key travels in the blob inside the caller's KeyId, so concurrent
 * calls share nothing here.
 */
#include "tpm/backend.h"

#include <fmt/format.h>

#include "error/try.h"
#include "events/log.h"
#include "record/describe.h"
#include "secure_enclave/shim.h"

namespace tpm {

DESCRIBE_RECORD(BackendInfo) { record.field("provider_name", provider_name); }

namespace {

using device_keys::KeyId;
using enum TpmError::Kind;
using Bytes = std::vector<std::uint8_t>;

// A positive result is the number of bytes written. Other results are errors: two named codes get
// kinds of their own, and the rest become BackendFailure with the number kept in the code.
Result<Bytes> finish_shim_output(std::ptrdiff_t result, Bytes buffer, const char* operation) {
  if (result > std::ssize(buffer)) {
    return fail(BackendFailure, fmt::format("{}: shim reported {} bytes for a {}-byte buffer",
                                            operation, result, buffer.size()));
  }
  if (result == secure_enclave::unavailable) return fail(UnavailableBackend);
  if (result == secure_enclave::unusable_blob) return fail(CorruptKey);
  if (result <= 0) {
    return fail(BackendFailure, fmt::format("{} failed", operation),
                fmt::format("secure_enclave_shim:{}", result));
  }
  // Cuts off the unused tail, which the parsers would refuse: a 65-byte point in the 128-byte
  // buffer must arrive as exactly 65 bytes.
  buffer.resize(result);
  return buffer;
}

// The span points into the key, so the key must outlive its use.
Result<std::span<const std::uint8_t>> blob_of(const KeyId& key) {
  auto* payload = std::get_if<device_keys::Macos>(&key.payload());
  if (!payload) return fail(InvalidInput, "expected macos key identifier payload");
  return payload->blob.bytes;
}

class MacosSecureEnclaveBackend final : public TpmBackend {
 public:
  Result<KeyId> create_key() override {
    Bytes blob(1024);
    auto result = secure_enclave::vayl_se_generate(blob);
    blob = TRY(finish_shim_output(result, std::move(blob), "generate Secure Enclave key"));
    KeyId key(device_keys::Macos{{std::move(blob)}});
    // Exports the public key once, so that an id is returned only for a key that already works.
    TRY(open_key(key));
    return key;
  }

  Result<> open_key(const KeyId& key) override {
    TRY(public_key_sec1_uncompressed(key));
    return {};
  }

  Result<> delete_key(const KeyId& key) override {
    // Checks just the payload's type; a damaged blob still counts as deleted.
    TRY(blob_of(key));
    LOG_DEBUG_TO("tpm::platform::macos",
                 "macOS Secure Enclave delete_key is a no-op; the SE-wrapped key persists only in "
                 "the caller's blob, with no keychain or Enclave artifact to remove");
    return {};
  }

  Result<UncompressedPoint> public_key_sec1_uncompressed(const KeyId& key) override {
    Bytes point(128);
    auto result = secure_enclave::vayl_se_public_key(TRY(blob_of(key)), point);
    point = TRY(finish_shim_output(result, std::move(point), "export Secure Enclave public key"));
    return point_from_sec1_uncompressed(point);
  }

  Result<Signature> sign_digest(const KeyId& key, const Digest& digest) override {
    Bytes der(256);
    auto result = secure_enclave::vayl_se_sign_digest(TRY(blob_of(key)), digest, der);
    der = TRY(finish_shim_output(result, std::move(der), "sign digest with Secure Enclave key"));
    return Signature::from_der(der);
  }

  Result<BackendInfo> backend_info() override {
    if (!secure_enclave::vayl_se_supported()) return fail(UnavailableBackend);
    return BackendInfo{"Apple Secure Enclave"};
  }
};

}  // namespace

std::shared_ptr<TpmBackend> platform_backend() {
  return std::make_shared<MacosSecureEnclaveBackend>();
}

}  // namespace tpm
