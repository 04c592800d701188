#pragma once

#include "tls/client_config.h"
#include "tpm/store.h"

namespace tpm {

// Proves the device's identity in TLS handshakes, which the hardware signs. `chain` is in DER, the
// key's certificate first. Fails when the key cannot be used.
//
//   auto key = CO_TRY(co_await TpmStore().open_key(hardware.key_id));
//   auto identity = CO_TRY(co_await client_certificate(key, {certificate}));
//   tls::use_client_certificate(context, identity);
async::Task<Result<std::shared_ptr<const tls::ClientCertificate>>> client_certificate(
    OpenedKey key, std::vector<std::vector<std::uint8_t>> chain);

}  // namespace tpm
