#include "dns_proxy/fallback.h"

#include <algorithm>
#include <map>

#include "dns_proxy/answers.h"
#include "dns_proxy/reverse_zones.h"
#include "events/log.h"
#include "events/span.h"
#include "network_info/network_info.h"

namespace dns_proxy {
namespace {

using async::Task;
using dns::Record;
using dns_resolver::NetError;
using Origin = dns_log::DnsResolverOrigin::Kind;
using Path = dns_log::DnsResolverPath;

constexpr std::uint32_t fixed_ttl = 1;

std::vector<FallbackRule> fixed_rules(const std::vector<ip::Address>& tunnel_addresses) {
  const dns::Name name = dns::Name::from_text(own_name).value();
  std::vector<FallbackRule> rules;
  auto add_reverse = [&](const ip::Address& address) {
    auto reverse = dns::Name::reverse_of(address);
    auto pointer = Record::of_target(reverse, dns::RecordType::PTR, fixed_ttl, name);
    rules.push_back({reverse, FallbackRule::Fixed{{pointer}}});
  };
  FallbackRule::Fixed forward;
  for (const ip::Address& address : network_info::advertised_dns_targets) {
    add_reverse(address);
    forward.records.push_back(Record::of_address(name, fixed_ttl, address));
  }
  for (const ip::Address& address : tunnel_addresses) add_reverse(address);
  forward.records.push_back(Record::of_address(name, fixed_ttl, {0, 0, 0, 0, 0, 0, 0, 1}));
  rules.push_back({name, std::move(forward)});
  return rules;
}

std::unexpected<NetError> nx_error(const dns::Question& question) {
  return std::unexpected<NetError>(
      dns_resolver::NoRecords{question, dns::ResponseCode::NxDomain, {}, true});
}

dns_resolver::Result<dns_resolver::Lookup> look_up(const FallbackRule::Fixed& table,
                                                   const dns::Question& question) {
  dns_resolver::Lookup lookup{.question = question, .answers = {}};
  for (Record record : table.records) {
    if (record.name != question.name || record.type != question.type) continue;
    record.name = question.name;  // in the client's case of letters
    lookup.valid_until = async::after(std::chrono::seconds(record.ttl));
    lookup.answers.push_back(std::move(record));
  }
  if (lookup.answers.empty()) return nx_error(question);
  return lookup;
}

}  // namespace

bool FallbackRule::covers(const dns::Name& name) const {
  if (!domain.covers(name)) return false;
  if (!addresses) return true;
  auto network = network_of_reverse_name(name);
  return network && addresses(*network);
}

std::vector<FallbackRule> build_fallback_rules(const std::vector<FallbackDomain>& domains,
                                               const std::vector<ip::Address>& tunnel_addresses,
                                               const HostsSnapshot& hosts) {
  std::vector<FallbackRule> rules = fixed_rules(tunnel_addresses);
  std::map<std::vector<ip::Address>, dns_resolver::Resolver> clients;
  for (const auto& [domain, servers, addresses] : domains) {
    rules.push_back({domain.lower_cased(), FallbackRule::Default{}, addresses});
    if (!servers) continue;
    if (!clients.contains(*servers))
      clients.emplace(*servers, new_specific_fallback(*servers, hosts));
    rules.back().target = FallbackRule::Specific{*servers, clients.at(*servers)};
  }
  return rules;
}

std::optional<Task<FallbackOutcome>> FallbackBehavior::maybe_resolve_with_fallback(
    const dns::Message& request) const {
  if (const FallbackRule* rule = rule_for(request.questions.front().name))
    return follow(rule, &request);
  return std::nullopt;
}

bool FallbackBehavior::share_servers(const dns::Name& one, const dns::Name& other) const {
  const FallbackRule *first = rule_for(one), *second = rule_for(other);
  if (first == second || !first || !second) return first == second;
  const auto* servers = std::get_if<FallbackRule::Specific>(&first->target);
  const auto* others = std::get_if<FallbackRule::Specific>(&second->target);
  if (servers && others) return servers->servers == others->servers;
  return std::holds_alternative<FallbackRule::Default>(first->target) &&
         std::holds_alternative<FallbackRule::Default>(second->target);
}

const FallbackRule* FallbackBehavior::rule_for(const dns::Name& name) const {
  auto rule = std::ranges::find_if(rules_, [&](auto& each) { return each.covers(name); });
  return rule == rules_.end() ? nullptr : &*rule;
}

Task<FallbackOutcome> FallbackBehavior::follow(const FallbackRule* rule,
                                               const dns::Message* request) const {
  const dns::Question& question = request->questions.front();
  const DnssecFlags flags(*request);
  SPAN_TRACE(span, "real_maybe_resolve_with_fallback")
      .with("do_flag", flags.text_of(flags.dnssec_ok))
      .with("ad_flag", flags.text_of(flags.authentic_data));

  if (std::holds_alternative<FallbackRule::Default>(rule->target))
    co_return co_await ask_default(request);
  if (const auto* specific = std::get_if<FallbackRule::Specific>(&rule->target)) {
    LOG_TRACE_TO("dns_log", "Resolving via specific fallback {}", rule->domain)
        .with("name", question.name.lower_cased())
        .with("do", flags.text_of(flags.dnssec_ok))
        .with("ad", flags.text_of(flags.authentic_data))
        .with("query_type", question.type);
    dns_log::DnsResolverOrigin origin{.kind = Origin::Specific, .domain = rule->domain.to_text()};
    co_return co_await resolve_with_raw_fallback(&specific->client, request, std::move(origin));
  }
  if (const auto* table = std::get_if<FallbackRule::Fixed>(&rule->target)) {
    LOG_TRACE_TO("dns_log", "Fixed").with("name", question.name.lower_cased());
    co_return FallbackOutcome{{Origin::Fixed}, Path::Stub, look_up(*table, question)};
  }
  LOG_TRACE_TO("dns_log", "Explicit NXDOMAIN").with("name", question.name.lower_cased());
  co_return FallbackOutcome{{Origin::Explicit}, Path::Stub, nx_error(question)};
}

Task<FallbackOutcome> FallbackBehavior::ask_default(const dns::Message* request) const {
  const dns::Question& question = request->questions.front();
  const DnssecFlags flags(*request);
  auto slot = co_await default_client_->read();
  if (!*slot) {
    LOG_TRACE_TO("dns_log", "Request refused").with("name", question.name.lower_cased());
    NetError refusal(NetError::Kind::fixed_message, std::string(refusal_text));
    co_return FallbackOutcome{{Origin::NoFallback}, Path::Stub, std::unexpected(refusal)};
  }
  LOG_TRACE_TO("dns_log", "Resolving via default fallback")
      .with("name", question.name.lower_cased())
      .with("do", flags.text_of(flags.dnssec_ok))
      .with("ad", flags.text_of(flags.authentic_data))
      .with("query_type", question.type);
  const auto& [servers, client] = **slot;
  co_return co_await resolve_with_raw_fallback(&client, request, {Origin::Default, servers});
}

Task<> update_default_client(std::shared_ptr<DefaultClientSlot> slot,
                             async::WatchReceiver<FallbackServers> updates,
                             dns_resolver::SystemConfig system, HostsSnapshot hosts,
                             dns_resolver::ConnectionSettings::Protect protect) {
  while (co_await updates.changed()) {
    auto client = build_default_handler(updates.latest(), system, hosts, protect);
    *co_await slot->write() = std::move(client);
  }
}

}  // namespace dns_proxy
