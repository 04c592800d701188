/*
 * Turns the result of a trace into text for a report: the target on the first line, and indented
 * below it Ok(...) or Err(...). Failures thus become part of the text, and a report can go on with
 * its other entries.
 */
#include "network_traces/network_traces.h"

#include "connectivity_check/trace.h"
#include "text/indented.h"

namespace network_traces {

async::Task<std::string> traceroute_text(std::string destination,
                                         dex_runner::TraceOptions options) {
  auto trace = co_await dex_runner::collect_trace_with(destination, options);
  std::string outcome =
      trace ? "Ok(" + to_debug(*trace) + ")" : "Err(" + trace.error().to_text() + ")";
  co_return destination + '\n' + text::indented(outcome);
}

async::Task<std::string> outside_tunnel_trace_text(ip::Address address) {
  // The check takes a list, here of a single address.
  auto trace = co_await connectivity_check::outside_tunnel_connectivity({address});
  std::string outcome =
      trace ? "Ok(" + to_debug(*trace) + ")" : "Err(" + trace.error().to_debug() + ")";
  co_return address.to_text() + '\n' + text::indented(outcome);
}

}  // namespace network_traces
