#include "api_transport/client_auth.h"

#include "events/log.h"
#include "tpm/client_certificate.h"
#include "tpm/store.h"

namespace api_transport {
namespace {

std::unexpected<ClientCreationError> key_failure(tpm::TpmError error) {
  return std::unexpected(ClientCreationError{"tpm error: " + error.to_text(), error});
}

}  // namespace

async::Task<std::expected<ClientAuth, ClientCreationError>> client_auth_for_session(
    api_session::MaybeSessionContext context) {
  auto* session = std::get_if<api_session::AnySessionContext>(&context);
  if (!session || !session->registration_persistence.is_hardware()) co_return nullptr;
  const auto& hardware = std::get<registration::Hardware>(session->registration_persistence);

  auto key = co_await tpm::TpmStore().open_key(hardware.key_id);
  if (!key) {
    LOG_WARN("Failed to open key for mTLS").with("err", key.error());
    co_return key_failure(key.error());
  }
  auto der = hardware.certificate.as_der();
  if (!der) co_return std::unexpected(ClientCreationError{"invalid DER: " + der.error().to_text()});
  auto identity = co_await tpm::client_certificate(std::move(*key), {std::move(*der)});
  if (!identity) co_return key_failure(identity.error());
  co_return *identity;
}

}  // namespace api_transport
