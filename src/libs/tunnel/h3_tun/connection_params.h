#pragma once

#include "corvel_async/settings.h"
#include "masque/client_certificate_hook.h"
#include "qlog_sink/collector.h"

namespace h3_tun {

// With a collector the connection logs into that. A directory for logs that cannot be made is
// logged and done without.
corvel_async::ConnectionParams create_connection_params(
    masque::ClientCertificateHook tls, std::optional<qlog_sink::QlogCollectorHandle> collector,
    const edge_dialer::TunnelConnectionSettings& settings,
    const edge_dialer::IdleTimeout& idle_timeout);

}  // namespace h3_tun
