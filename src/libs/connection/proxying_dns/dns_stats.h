// Statistics of the DNS proxy's queries: their results and durations.

#pragma once

#include <map>
#include <string>

#include "async/broadcast.h"
#include "async/channel.h"
#include "async/oneshot.h"
#include "async/task.h"
#include "dns_log/entry.h"
#include "vayl_ipc/answers.h"

namespace proxying_dns {

class DnsStatsAggregator {
 public:
  void add_entry(const dns_log::DnsLogEntry& entry);

  const vayl_ipc::DnsStats& totals() const { return totals_; }
  std::string to_text() const;  // the totals, then each origin, the busiest first

 private:
  std::map<dns_log::DnsResolverOrigin, vayl_ipc::DnsStats> per_origin_;
  vayl_ipc::DnsStats totals_{.dns_proxy_enabled = true};
};

using DnsStatsRequest = async::OneshotSender<vayl_ipc::DnsStats>;

// Logs a summary every two minutes. Answers each request with the statistics since the previous
// request, but of at most ten seconds. Never ends.
async::Task<> run_dns_stats(async::BroadcastReceiver<dns_log::DnsLogEntry> entries,
                            async::Receiver<DnsStatsRequest> requests);

}  // namespace proxying_dns
