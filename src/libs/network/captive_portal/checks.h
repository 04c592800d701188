// Questions that several hosts are asked at once. The first good answer settles them.

#pragma once

#include "captive_portal/transport.h"

namespace captive_portal {

using Hosts = std::vector<std::string>;

// The service's three.
Hosts probe_hosts();

// Whether one of the names resolves, to whatever. Gives up when for six seconds none has ended.
async::Task<bool> have_dns(Hosts hosts, Transport transport);

// Whether one of the hosts answers over TLS. Gives up when for five seconds none has ended.
async::Task<bool> have_https(Hosts hosts, Transport transport);

// The first answer for "/test" over plain HTTP whose status is no error; else the last failure.
async::Task<std::expected<HttpResponse, std::optional<HttpRequestError>>> attempt_http(
    Hosts hosts, Transport transport);

}  // namespace captive_portal
