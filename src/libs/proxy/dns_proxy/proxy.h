#pragma once

#include <functional>
#include <optional>

#include "async/broadcast.h"
#include "dns_log/entry.h"
#include "dns_proxy/fallback.h"
#include "settings/dns.h"

namespace dns_proxy {

// Whether an answer may be believed about a name. The primary upstream's may about all. Those of a
// fallback come from whoever runs the network, and count only for names that it is asked for.
using SpeaksFor = std::function<bool(const dns::Name&)>;

// Sees the result of every resolution, on any thread. The client gets its answer only when the
// task that this returns has ended: by then the addresses in it are routed as they should be.
// `speaks_for` lasts until the hook returns.
using AnswerHook = std::function<std::optional<async::Task<>>(
    const dns_resolver::Result<dns_resolver::Lookup>& result, const SpeaksFor& speaks_for)>;

// Turns a query into its answer: by a fallback rule if one covers the name, else through the
// primary upstream. Nothing in it changes, so any number of tasks may use it.
class DnsProxy {
 public:
  struct Parts {
    settings::DnsMode mode;
    dns_resolver::Resolver primary;
    FallbackBehavior fallback;
    AnswerHook answer_hook = {};  // may be empty
    std::optional<async::BroadcastSender<dns_log::DnsLogEntry>> log_sender = {};
  };
  explicit DnsProxy(Parts parts);

  // Every failure is an answer too.
  async::Task<dns::Message> handle_request(dns::Message request) const;

 private:
  async::Task<FallbackOutcome> resolve(const dns::Message& request) const;
  void post_log(const dns::Question& question, const FallbackOutcome& outcome,
                async::Duration elapsed) const;

  const Parts parts_;
  const dns::Name connectivity_check_name_;
};

}  // namespace dns_proxy
