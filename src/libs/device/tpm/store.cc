/*
 * Puts backend checks, retries and the blocking pool between callers and the hardware. The
 * asynchronous methods run their work as pool jobs, while delete_key_sync and sign_digest block
 * the caller's thread. Creating or opening a key yields an OpenedKey that carries a copy of the
 * store, and so shares its backend and retry limit.
 */
#include "tpm/store.h"

#include <algorithm>

#include "error/try.h"
#include "events/log.h"
#include "events/span.h"
#include "tpm/on_pool.h"

namespace tpm {

namespace {

using device_keys::BackendKind;
using device_keys::KeyId;
using enum TpmError::Kind;

constexpr const char* target = "tpm::interface::store";

// Runs before the backend is called, so a key of another platform fails as InvalidInput without
// any retry.
Result<> check_backend(const KeyId& key) {
  BackendKind kind = key.payload().backend_kind();
  if (kind == BackendKind::SecureEnclave) return {};
  return fail(InvalidInput, "key payload backend " + to_debug(kind) +
                                " does not match active backend SecureEnclave");
}

template <class Attempt>
auto with_retries(std::size_t max_retries, std::initializer_list<TpmError::Kind> retryable,
                  const char* warning, Attempt attempt) {
  // The first attempt is not a retry: with max_retries 5 there are up to six attempts and five
  // warnings. There is no pause between them. An error whose kind is not listed returns at once,
  // and the last error is returned as it came.
  for (std::size_t retries = 0;;) {
    auto result = attempt();
    if (result || retries == max_retries ||
        std::ranges::count(retryable, result.error().kind) == 0) {
      return result;
    }
    ++retries;
    LOG_WARN_TO(target, "{}", warning)
        .with("retry_attempt", retries)
        .with("max_retries", max_retries);
  }
}

}  // namespace

async::Task<Result<OpenedKey>> TpmStore::create_key() const {
  // Captures a copy of the store, which keeps the backend alive even if the caller's store is gone
  // before the job runs.
  return on_pool<OpenedKey>([*this]() -> Result<OpenedKey> {
    SPAN_DEBUG_TO(target, span, "create_key");
    // KeyAlreadyExists is worth another attempt here alone, since each attempt asks for a new key.
    auto key = with_retries(max_retries_, {Busy, KeyAlreadyExists},
                            "backend reported retryable create_key error; retrying",
                            [&] { return backend_->create_key(); });
    return OpenedKey(TRY(key), *this);
  });
}

async::Task<Result<OpenedKey>> TpmStore::open_key(KeyId key) const {
  return on_pool<OpenedKey>([*this, key]() -> Result<OpenedKey> {
    SPAN_DEBUG_TO(target, span, "open_key").with("key_id", key);
    TRY(check_backend(key));
    TRY(with_retries(max_retries_, {Busy}, "backend busy; retrying open_key",
                     [&] { return backend_->open_key(key); }));
    return OpenedKey(key, *this);
  });
}

async::Task<Result<>> TpmStore::delete_key(KeyId key) const {
  return on_pool<void>([*this, key] {
    SPAN_DEBUG_TO(target, span, "delete_key").with("key_id", key);
    return delete_key_sync(key);
  });
}

Result<> TpmStore::delete_key_sync(const KeyId& key) const {
  TRY(check_backend(key));
  auto deleted = with_retries(max_retries_, {Busy}, "backend busy; retrying delete_key_sync",
                              [&] { return backend_->delete_key(key); });
  // Turns NotFound into success, also when it follows a Busy attempt, so deleting twice does no
  // harm.
  if (!deleted && deleted.error().kind == NotFound) return {};
  return deleted;
}

async::Task<Result<BackendInfo>> TpmStore::backend_info() const {
  return on_pool<BackendInfo>([backend = backend_] {
    SPAN_DEBUG_TO(target, span, "backend_info");
    return backend->backend_info();
  });
}

async::Task<Result<std::vector<std::uint8_t>>> OpenedKey::public_key_spki() const {
  return on_pool<std::vector<std::uint8_t>>([*this]() -> Result<std::vector<std::uint8_t>> {
    SPAN_DEBUG_TO(target, span, "public_key_spki");
    // Not wrapped in with_retries, so a single Busy reaches the caller.
    auto point = TRY(store_.backend_->public_key_sec1_uncompressed(key_id_));
    return p256_spki_from_sec1_uncompressed(point);
  });
}

// Calls the backend directly on this thread; code that must not block has to run it on the pool
// itself.
Result<Signature> OpenedKey::sign_digest(const Digest& digest) const {
  return with_retries(store_.max_retries_, {Busy}, "backend busy; retrying digest sign",
                      [&] { return store_.backend_->sign_digest(key_id_, digest); });
}

std::string OpenedKey::to_debug() const {
  return "OpenedKey { key_id: " + record::to_debug(key_id_) + ", backend: SecureEnclave }";
}

}  // namespace tpm
