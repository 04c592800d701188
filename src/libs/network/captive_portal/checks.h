// Checks that ask several hosts at the same time and end with the first success.

#pragma once

#include "captive_portal/transport.h"

namespace captive_portal {

using Hosts = std::vector<std::string>;

// The three hosts of the service.
Hosts probe_hosts();

// Whether one of the names resolves to any address. Gives up when no lookup has ended for six
// seconds.
async::Task<bool> have_dns(Hosts hosts, Transport transport);

// Whether one of the hosts answers over TLS. Gives up when no check has ended for five seconds.
async::Task<bool> have_https(Hosts hosts, Transport transport);

// The first answer for "/test" over plain HTTP whose status is no error; else the last failure.
async::Task<std::expected<HttpResponse, std::optional<HttpRequestError>>> attempt_http(
    Hosts hosts, Transport transport);

}  // namespace captive_portal
