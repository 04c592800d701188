#include "dns_proxy/answers.h"

#include <algorithm>

#include "events/log.h"

namespace dns_proxy {
namespace {

using dns::Edns;
using dns::Message;
using dns::Record;
using dns::RecordType;
using dns::ResponseCode;
using dns_resolver::NetError;

// RFC 8914, 4.
enum InfoCode : std::uint16_t {
  other_error = 0,
  not_ready = 14,
  blocked = 15,
  not_supported = 21,
  no_reachable_authority = 22,
  network_error = 23,
};

bool is_soa(const Record& record) { return record.type == RecordType::SOA; }

bool answers(const Record& record, const dns::Question& question) {
  return record.type == question.type || record.type == RecordType::CNAME ||
         question.type == RecordType::ANY;
}

// TSIG and SIG(0) sign one message, and mean nothing in another.
bool signs_a_message(const Record& record) {
  return record.type == RecordType::TSIG ||
         (record.type == RecordType::SIG && record.data.starts_with(std::string_view("\0\0", 2)));
}

bool may_claim_authenticity(const Message& request) {
  return DnssecFlags(request).any() && !request.header.checking_disabled;
}

std::string target_of(const Message& request) {
  return request.questions.size() == 1 ? request.questions.front().name.to_text() : "<unknown>";
}

bool is_refusal(const NetError& error) {
  return error.kind() == NetError::Kind::fixed_message && error.to_text() == refusal_text;
}

// Whatever names a query goes to the log that root alone can read.
std::optional<Edns::Option> explain(const Message& request, const NetError& error) {
  using enum NetError::Kind;
  switch (error.kind()) {
    case no_records:
    case response_code:
      return std::nullopt;
    case busy:
      return Edns::extended_error(not_ready, "Resolver resource busy");
    case fixed_message:
      return Edns::extended_error(is_refusal(error) ? blocked : other_error, error.to_text());
    case message:
      LOG_DEBUG("DnsProxy Msg").with("m", error);
      return Edns::extended_error(other_error, error.to_text());
    case no_connections:
      LOG_TRACE_TO("dns_log", "DnsProxy NoConnections").with("target", target_of(request));
      return Edns::extended_error(network_error, "No connections");
    case protocol:
      LOG_WARN_TO("dns_log", "DnsProxy Proto").with("request", request.questions).with("p", error);
      return Edns::extended_error(not_supported, "Unsupported query");
    case timeout:
      LOG_DEBUG_TO("dns_log", "DnsProxy timeout").with("target", target_of(request));
      return Edns::extended_error(no_reachable_authority, "Upstream request timed out");
    case io:
      LOG_WARN("DnsProxy Io").with("e", error);
      break;
    case tls:
    case http:
    case http_status:
    case decode:
      break;
  }
  return Edns::extended_error(network_error, error.to_text());
}

}  // namespace

Message response_from_success(const Message& request, dns_resolver::Lookup lookup) {
  Message response = request.reply();
  for (Record& record : lookup.answers) {
    if (answers(record, lookup.question)) {
      if (is_soa(record)) response.authorities.push_back(record);
      response.answers.push_back(std::move(record));
    } else {
      (is_soa(record) ? response.authorities : response.additionals).push_back(std::move(record));
    }
  }
  for (Record& record : lookup.authorities)
    if (is_soa(record)) response.authorities.push_back(std::move(record));
  for (Record& record : lookup.additionals)
    if (!is_soa(record) && !signs_a_message(record))
      response.additionals.push_back(std::move(record));
  response.edns = request.edns;
  return response;
}

Message response_from_dns_response(const Message& request, Message upstream) {
  Message response = request.reply(upstream.header.code);
  response.header.authoritative = upstream.header.authoritative;
  response.header.truncated = upstream.header.truncated;
  response.header.recursion_available = upstream.header.recursion_available;
  response.header.authentic_data =
      upstream.header.authentic_data && may_claim_authenticity(request);

  response.answers = std::move(upstream.answers);
  response.authorities = std::move(upstream.authorities);
  std::ranges::stable_partition(response.authorities, std::not_fn(is_soa));
  response.additionals = std::move(upstream.additionals);
  std::erase_if(response.additionals, signs_a_message);

  response.edns = upstream.edns ? upstream.edns : request.edns;
  if (response.edns) response.edns->dnssec_ok = DnssecFlags(request).dnssec_ok;
  return response;
}

Message response_from_failure(const Message& request, const NetError& error) {
  Message response = request.reply(error.response_code().value_or(
      is_refusal(error) ? ResponseCode::Refused : ResponseCode::ServFail));
  if (const auto* negative = error.no_records()) {
    response.header.authentic_data = negative->authentic_data && may_claim_authenticity(request);
    if (const Record* soa = negative->soa()) response.authorities.push_back(*soa);
  }
  response.edns = request.edns;
  if (auto explanation = explain(request, error); explanation && response.edns)
    response.edns->options.push_back(*std::move(explanation));
  return response;
}

Message response_from_no_records(const dns_resolver::NoRecords& negative) {
  Message response = Message::query(negative.question).reply(negative.code);
  response.header.authentic_data = negative.authentic_data;
  response.authorities = negative.authorities;
  return response;
}

dns_resolver::Lookup lookup_from_raw_response(const dns::Question& question,
                                              const Message& response) {
  dns_resolver::Lookup lookup{.question = question, .answers = {}, .valid_until = async::now()};
  for (const Record& record : response.answers)
    if (answers(record, question)) lookup.answers.push_back(record);
  if (!lookup.answers.empty())
    lookup.valid_until +=
        std::chrono::seconds(std::ranges::min(lookup.answers, {}, &Record::ttl).ttl);
  return lookup;
}

}  // namespace dns_proxy
