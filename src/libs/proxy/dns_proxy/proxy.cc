#include "dns_proxy/proxy.h"

#include "dns_proxy/answers.h"
#include "dns_proxy/statistics.h"
#include "events/log.h"
#include "product/service_addresses.h"
#include "stats/recorder.h"

namespace dns_proxy {
namespace {

using namespace std::chrono_literals;
using async::Task;
using dns::Message;
using dns_resolver::NetError;
using stats::StatisticsRecorder;

// On the raw path a negative answer travels as a response, and its result is an empty lookup.
std::optional<dns_resolver::NoRecords> negative_response(const FallbackOutcome& outcome) {
  const auto& response = outcome.raw_response;
  if (!response) return std::nullopt;
  if (response->header.code == dns::ResponseCode::NoError && !response->answers.empty())
    return std::nullopt;
  return dns_resolver::NoRecords{outcome.result->question, response->header.code,
                                 response->authorities};
}

}  // namespace

DnsProxy::DnsProxy(Parts parts)
    : parts_(std::move(parts)),
      connectivity_check_name_(
          dns::Name::from_text(product::connectivity_check_host).value().fully_qualified()) {}

Task<Message> DnsProxy::handle_request(Message request) const {
  const async::Instant arrival = async::now();
  if (request.questions.size() != 1)
    co_return response_from_failure(request, dns::ResponseCode::FormErr);

  FallbackOutcome outcome = co_await resolve(request);
  const async::Duration elapsed = async::now() - arrival;
  const std::initializer_list<stats::Label> labels = {
      {"origin", std::string(outcome.origin.label())},
      {"mode", std::string(record::text_of(parts_.mode))},
      {"path", std::string(to_text(outcome.path))}};

  post_log(request.questions.front(), outcome, elapsed);
  StatisticsRecorder::histogram_with_labels(DnsProxyStats::query_ms, statistics_component, labels)
      .record(static_cast<double>(elapsed / 1ms));
  if (parts_.answer_hook) {
    auto speaks_for = [&](const dns::Name& name) {
      return outcome.origin.kind == dns_log::DnsResolverOrigin::Kind::Primary ||
             parts_.fallback.share_servers(request.questions.front().name, name);
    };
    if (auto routing = parts_.answer_hook(outcome.result, speaks_for)) co_await *std::move(routing);
  }

  if (!outcome.result) {
    bool timed_out = outcome.result.error().kind() == NetError::Kind::timeout;
    auto counter = timed_out ? DnsProxyStats::query_timeouts : DnsProxyStats::other_query_errors;
    StatisticsRecorder::counter_with_labels(counter, statistics_component, labels).increment();
    co_return response_from_failure(request, outcome.result.error());
  }
  if (outcome.raw_response)
    co_return response_from_dns_response(request, *std::move(outcome.raw_response));
  co_return response_from_success(request, *std::move(outcome.result));
}

Task<FallbackOutcome> DnsProxy::resolve(const Message& request) const {
  if (auto fallback = parts_.fallback.maybe_resolve_with_fallback(request))
    return *std::move(fallback);

  const dns::Question& question = request.questions.front();
  const DnssecFlags flags(request);
  LOG_TRACE_TO("dns_log", "Resolving via primary client")
      .with("name", question.name.lower_cased())
      .with("do_flag", flags.text_of(flags.dnssec_ok))
      .with("ad_flag", flags.text_of(flags.authentic_data))
      .with("query_type", question.type);
  // The check is whether the upstream answers now.
  if (question.name == connectivity_check_name_)
    parts_.primary.forget(question.name, question.type);
  return resolve_with_raw_fallback(&parts_.primary, &request, {});
}

void DnsProxy::post_log(const dns::Question& question, const FallbackOutcome& outcome,
                        async::Duration elapsed) const {
  if (!parts_.log_sender) return;
  auto post = [&](const dns_resolver::Result<dns_resolver::Lookup>& result) {
    dns_log::LoggedQuery query{std::string(to_text(question.type)),
                               question.name.lower_cased().to_text()};
    parts_.log_sender->send(dns_log::DnsLogEntry::create(outcome.origin, outcome.path,
                                                         std::move(query), result, elapsed));
  };
  if (auto negative = negative_response(outcome))
    return post(std::unexpected(*std::move(negative)));
  post(outcome.result);
}

}  // namespace dns_proxy
