/*
 * Derives what the page shows about a test, such as latency, failure and path, from the raw result
 * it holds. The result is a variant, so at most one of http() and trace() is non-null, and both
 * are null while there is no result.
 */
#include "connection_quality/dex_tests.h"

#include <numeric>

#include "url/url.h"

namespace connection_quality {

std::optional<double> DexHop::average_rtt_ms() const {
  if (rtts.empty()) return std::nullopt;
  const auto sum = std::accumulate(rtts.begin(), rtts.end(), std::int64_t{0});
  return static_cast<double>(sum) / static_cast<double>(rtts.size());
}

double DexHop::loss_percent() const {
  if (sent == 0) return 0;
  // Only answered probes leave an rtt, so 4 sent with 3 rtts is a loss of 25%.
  return static_cast<double>(sent - std::ssize(rtts)) * 100 / static_cast<double>(sent);
}

bool DexTracerouteResult::starts_on_local_network() const {
  return !prelude_hops && !hops.empty() && hops.front().ip && is_private_address(*hops.front().ip);
}

std::vector<DexHop> DexTracerouteResult::path_hops() const {
  if (starts_on_local_network()) return hops;
  return prelude_hops.value_or(std::vector<DexHop>());
}

std::optional<double> DexTest::latency_ms() const {
  // A failed request gives no latency, however long it took.
  if (const auto* answer = http(); answer && answer->timing && !answer->is_failing())
    return static_cast<double>(answer->timing->total());
  if (const auto* route = trace(); route && route->destination_reached && !route->hops.empty())
    return route->hops.back().average_rtt_ms();
  return std::nullopt;
}

bool DexTest::is_failing() const {
  if (const auto* answer = http()) return answer->is_failing();
  const auto* route = trace();
  // Null here means no result, which does not count as failing.
  return route && !route->destination_reached;
}

Text DexTest::name_or_unknown(const Texts& texts) const {
  return name.empty() ? texts.unnamedTest() : Text(name);
}

Text DexTest::subtitle(timing::WallTime now, const Texts& texts) const {
  const auto url = url::Url::from_text(host);
  // Text that does not parse as a URL with a host, as a bare name may not, is shown as it is.
  const Text target = url && url->host() && !url->host()->empty() ? Text(*url->host()) : Text(host);
  return last_run ? both(target, time_ago(last_run, now, texts), texts) : target;
}

bool is_private_address(const ip::Address& address) {
  return address.is_private() || (address.is_v6() && address.is_link_local());
}

}  // namespace connection_quality
