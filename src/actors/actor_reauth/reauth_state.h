#pragma once

#include <expected>
#include <optional>
#include <string>

#include "async/time.h"
#include "identifiers/identifiers.h"
#include "uuid/identifier.h"
#include "vayl_ipc/status.h"
#include "vayl_ipc/transient_update.h"

namespace actor_reauth {

// For whom, and at which identity provider, tokens can be had without asking the user.
struct SsoIdentity {
  std::optional<identifiers::RegistrationId> registration_id;
  std::optional<vayl_ipc::SsoProvider> provider;
  bool operator==(const SsoIdentity&) const = default;
};

// Why a report or a result does not fit the request that is under way.
enum class SsoCompletionError : std::uint8_t { NotPending, Expired, MismatchedId };
std::string_view to_text(SsoCompletionError error);

// The one attempt to sign in again without the user.
//
//   Idle -- the GUI is asked --> Pending -- tokens in time --> Submitting --> Idle
//                                   |  90 s, an error, or another identity     ^
//                                   +------------------------------------------+
class ReauthState {
 public:
  explicit ReauthState(SsoIdentity identity) : identity_(std::move(identity)) {}

  // The id of the new request.
  std::expected<uuid::Uuid, vayl_ipc::IpcStatus> register_start();
  // Ends the wait for the tokens of that request. Changes nothing when it fails.
  std::expected<void, SsoCompletionError> complete(const uuid::Uuid& id);
  void begin_submission(const uuid::Uuid& id);
  std::expected<void, SsoCompletionError> end_submission(const uuid::Uuid& id);
  void abort();

  // Ends a request for another identity, and gives its id.
  std::optional<uuid::Uuid> change_identity(SsoIdentity identity);

  const SsoIdentity& identity() const { return identity_; }
  std::optional<uuid::Uuid> active_request() const;
  async::Instant expires_at() const { return expires_at_; }  // never unless it is pending
  bool has_expired() const { return async::now() >= expires_at_; }
  std::string to_debug() const;

 private:
  enum class Phase : std::uint8_t { Idle, Pending, Submitting };

  Phase phase_ = Phase::Idle;
  SsoIdentity identity_;
  uuid::Uuid id_;
  async::Instant expires_at_ = async::never;
};

}  // namespace actor_reauth
