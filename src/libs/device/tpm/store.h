// The keys that are bound to this computer's hardware.
//
//   auto key = CO_TRY(co_await TpmStore().create_key());   // keep key.key_id()
//   auto request = CO_TRY(co_await CertificateRequestBuilder::create(key));
//
// Stores and keys are handles without state: any thread may use and copy them, and their tasks
// outlive them. What the hardware is too busy for is tried again at once, `max_retries` times.

#pragma once

#include "async/task.h"
#include "tpm/backend.h"

namespace tpm {

class OpenedKey;

class TpmStore {
 public:
  explicit TpmStore(std::shared_ptr<TpmBackend> backend = platform_backend(),
                    std::size_t max_retries = 5)
      : backend_(std::move(backend)), max_retries_(max_retries) {}

  async::Task<Result<OpenedKey>> create_key() const;
  async::Task<Result<OpenedKey>> open_key(device_keys::KeyId key) const;
  // A key that does not exist counts as deleted.
  async::Task<Result<>> delete_key(device_keys::KeyId key) const;
  Result<> delete_key_sync(const device_keys::KeyId& key) const;  // blocks
  async::Task<Result<BackendInfo>> backend_info() const;

 private:
  friend OpenedKey;

  std::shared_ptr<TpmBackend> backend_;
  std::size_t max_retries_;
};

class OpenedKey {
 public:
  const device_keys::KeyId& key_id() const { return key_id_; }

  // The SubjectPublicKeyInfo in DER.
  async::Task<Result<std::vector<std::uint8_t>>> public_key_spki() const;
  Result<Signature> sign_digest(const Digest& digest) const;  // blocks

  std::string to_debug() const;

 private:
  friend TpmStore;
  OpenedKey(device_keys::KeyId key_id, TpmStore store)
      : key_id_(std::move(key_id)), store_(std::move(store)) {}

  device_keys::KeyId key_id_;
  TpmStore store_;
};

}  // namespace tpm
