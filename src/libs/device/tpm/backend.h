#pragma once

#include <memory>
#include <optional>
#include <string>

#include "device_keys/key_id.h"
#include "tpm/p256.h"

namespace tpm {

struct BackendInfo {
  std::optional<std::string> provider_name;
  RECORD(BackendInfo);
};

// Hardware that keeps P-256 signing keys. Its calls block, and come from several threads at once.
class TpmBackend {
 public:
  virtual ~TpmBackend() = default;

  // The returned id is all that is needed to use the key later.
  virtual Result<device_keys::KeyId> create_key() = 0;
  virtual Result<> open_key(const device_keys::KeyId& key) = 0;    // whether it can be used
  virtual Result<> delete_key(const device_keys::KeyId& key) = 0;  // NotFound when it is gone
  virtual Result<UncompressedPoint> public_key_sec1_uncompressed(const device_keys::KeyId& key) = 0;
  virtual Result<Signature> sign_digest(const device_keys::KeyId& key, const Digest& digest) = 0;
  virtual Result<BackendInfo> backend_info() = 0;
};

// The Secure Enclave. A key exists only in the blob of its id, so deleting it removes nothing.
std::shared_ptr<TpmBackend> platform_backend();

}  // namespace tpm
