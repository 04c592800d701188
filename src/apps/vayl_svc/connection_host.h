#pragma once

#include "actor_connection/connection.h"
#include "async/broadcast.h"
#include "async/runtime.h"
#include "dns_log/entry.h"

namespace vayl_svc {

using DnsLogSender = async::BroadcastSender<dns_log::DnsLogEntry>;

// Makes the connection actor's connections on this Mac. `tunnel_thread` is of a runtime with one
// thread, which must outlive them.
std::shared_ptr<actor_connection::ConnectionHost> connection_host(async::Spawner tunnel_thread,
                                                                  DnsLogSender dns_log);

}  // namespace vayl_svc
