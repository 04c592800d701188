#include "dns_log/entry.h"

#include <fmt/ranges.h>

#include "dns_resolver/lookup.h"
#include "dns_resolver/net_error.h"
#include "json/writer.h"
#include "text/enum_table.h"
#include "text/format.h"
#include "text/quote.h"
#include "text/utf8.h"

namespace dns_log {
namespace {

using namespace std::chrono_literals;
using dns::RecordType;
using dns_resolver::NetError;
using Status = DnsResponseStatus::Kind;

std::string_view name_of(Status status) {
  constexpr text::EnumTable<Status> names{
      {"NoError", "NxDomain", "NoRecords", "Timeout", "ServFail", "UnknownError"}};
  return names[status];
}

DnsResponseStatus status_of(const NetError& error) {
  if (error.kind() == NetError::Kind::timeout) return {Status::Timeout};
  if (!error.no_records()) return {Status::ServFail, error.to_debug()};
  if (error.response_code() == dns::ResponseCode::NoError) return {Status::NoRecords};
  if (error.response_code() == dns::ResponseCode::NxDomain) return {Status::NxDomain};
  return {Status::UnknownError};
}

void list_records(const dns_resolver::Lookup& lookup, DnsLogEntry& entry) {
  for (const dns::Record& record : lookup.answers) {
    bool wanted = record.type == lookup.question.type;
    bool is_soa = record.type == RecordType::SOA;
    if (wanted) entry.answers.push_back(legible_trio(record));
    if (is_soa) entry.authority.push_back(legible_trio(record));
    if (!wanted && !is_soa) entry.additional.push_back(legible_trio(record));
  }
  for (const dns::Record& record : lookup.authorities)
    if (record.type == RecordType::SOA) entry.authority.push_back(legible_trio(record));
  for (const dns::Record& record : lookup.additionals)
    if (record.type != RecordType::SOA) entry.additional.push_back(legible_trio(record));
}

std::string list_text(const std::vector<LoggedRecord>& records) {
  std::vector<std::string> texts;
  for (const auto& [type, name, data] : records) {
    texts.push_back(
        fmt::format("({}, {}, {})", text::quoted(type), text::quoted(name), text::quoted(data)));
  }
  return fmt::format("[{}]", fmt::join(texts, ", "));
}

void write_texts(json::Writer& writer, std::initializer_list<std::string_view> texts) {
  writer.begin_array();
  for (std::string_view text : texts) writer.string(text);
  writer.end_array();
}

void write_list(json::Writer& writer, std::string_view key,
                const std::vector<LoggedRecord>& records) {
  if (records.empty()) return;
  writer.key(key);
  writer.begin_array();
  for (const auto& [type, name, data] : records) write_texts(writer, {type, name, data});
  writer.end_array();
}

void write_status(json::Writer& writer, const DnsResponseStatus& status) {
  if (status.kind != Status::ServFail) return writer.string(name_of(status.kind));
  writer.begin_object();
  writer.key(name_of(status.kind));
  writer.string(status.reason);
  writer.end_object();
}

}  // namespace

std::optional<std::vector<ip::Address>> DnsResolverOrigin::fallback_servers() const {
  return kind == Kind::Default ? std::optional(servers) : std::nullopt;
}

std::string DnsResolverOrigin::to_text() const {
  if (kind == Kind::NoFallback) return "default (disabled)";
  return kind == Kind::Specific ? "specific (" + domain + ")" : std::string(label());
}

std::string_view DnsResolverOrigin::label() const {
  constexpr text::EnumTable<Kind> labels{
      {"primary", "default", "no_fallback", "specific", "explicit", "fixed"}};
  return labels[kind];
}

std::string_view to_text(DnsResolverPath path) {
  constexpr text::EnumTable<DnsResolverPath> names{{"lookup", "stub", "raw"}};
  return names[path];
}

std::string DnsResponseStatus::to_text() const {
  return kind == Kind::ServFail ? "ServFail / " + reason : std::string(name_of(kind));
}

std::string rdata_to_string(const dns::Record& record) {
  if (auto address = record.address()) return address->to_text();
  if (auto target = record.target()) {
    auto numbers = record.numbers();
    if (record.type == RecordType::MX)
      return fmt::format("MX {{ preference: {}, exchange: {} }}", numbers[0], *target);
    if (record.type != RecordType::SRV) return target->to_text();
    return fmt::format("SRV {{ priority: {}, weight: {}, port: {}, target: {} }}", numbers[0],
                       numbers[1], numbers[2], *target);
  }
  if (auto soa = record.soa()) {
    return fmt::format("{} {} {} {} {} {} {}", soa->primary, soa->mailbox, soa->serial,
                       soa->refresh, soa->retry, soa->expire, soa->minimum);
  }
  if (auto texts = record.texts()) {
    std::string joined;
    for (const std::string& text : *texts) joined += text::lossy_utf8(text) + "  ";
    return joined;
  }
  return fmt::format("Unknown {}", record.type);
}

LoggedRecord legible_trio(const dns::Record& record) {
  return {std::string(to_text(record.type)), record.name.to_text(), rdata_to_string(record)};
}

DnsLogEntry DnsLogEntry::create(DnsResolverOrigin origin, DnsResolverPath path, LoggedQuery query,
                                const dns_resolver::Result<dns_resolver::Lookup>& result,
                                std::chrono::nanoseconds elapsed) {
  DnsLogEntry entry{std::move(origin), path, {}, elapsed, std::move(query), {}, {}, {}};
  if (result) {
    list_records(*result, entry);
    entry.from_memory = result->from_memory;
    return entry;
  }
  entry.status = status_of(result.error());
  if (auto* negative = result.error().no_records()) {
    if (negative->soa()) entry.authority.push_back(legible_trio(*negative->soa()));
    entry.from_memory = negative->from_memory;
  }
  return entry;
}

std::string DnsLogEntry::to_text() const {
  return fmt::format("via {} ({}) {} {}ms query:({}, {}) answers:{} authority:{} additional:{}",
                     origin, path, status, duration / 1ms, text::quoted(query.type),
                     text::quoted(query.name), list_text(answers), list_text(authority),
                     list_text(additional));
}

std::string DnsLogEntry::to_json() const {
  std::string json;
  json::Writer writer(json);
  writer.begin_object();
  writer.key("origin");
  writer.string(origin.to_text());
  writer.key("path");
  writer.string(dns_log::to_text(path));
  writer.key("status");
  write_status(writer, status);
  writer.key("duration_ms");
  writer.integer((duration + 500us) / 1ms);
  writer.key("query");
  write_texts(writer, {query.type, query.name});
  write_list(writer, "answers", answers);
  write_list(writer, "authority", authority);
  write_list(writer, "additional", additional);
  writer.end_object();
  return json;
}

}  // namespace dns_log
