#include "proxying_dns/split_answers.h"

#include <unordered_set>

#include "events/log.h"

namespace proxying_dns {
namespace {

using dns::RecordType;

std::unordered_set<dns::Name> split_tunnel_additional_names(const dns_resolver::Lookup& lookup) {
  std::unordered_set<dns::Name> names = {lookup.question.name};
  for (const dns::Record& record : lookup.answers) {
    bool leads_on = record.type == RecordType::CNAME || record.type == RecordType::MX ||
                    record.type == RecordType::NS || record.type == RecordType::SRV;
    if (auto target = leads_on ? record.target() : std::nullopt) names.insert(*target);
  }
  return names;
}

}  // namespace

std::vector<split_tunnel::AnswerRecord> records_to_check(const dns_resolver::Lookup& lookup) {
  std::vector<split_tunnel::AnswerRecord> records;
  auto add = [&](const dns::Record& record) {
    if (auto address = record.address()) {
      records.push_back({record.name.to_text(), *address});
    } else if (auto alias = record.type == RecordType::CNAME ? record.target() : std::nullopt) {
      records.push_back({record.name.to_text(), alias->to_text()});
    }
  };
  for (const dns::Record& record : lookup.answers) add(record);
  if (lookup.additionals.empty()) return records;
  auto names = split_tunnel_additional_names(lookup);
  for (const dns::Record& record : lookup.additionals) {
    if (names.contains(record.name)) add(record);
  }
  return records;
}

dns_proxy::AnswerHook split_tunnel_hook(
    std::shared_ptr<split_tunnel::DnsSplitTracker> tracker,
    std::shared_ptr<const split_tunnel::SplitUpdateCoordinator> coordinator) {
  return [=](const dns_resolver::Result<dns_resolver::Lookup>& lookup)
             -> std::optional<async::Task<>> {
    if (!lookup) return std::nullopt;
    auto update = tracker->check_split_tunnel(records_to_check(*lookup));
    if (!update) LOG_WARN("Failure in split tunnel").with("error", update.error());
    if (!update || !*update) return std::nullopt;
    return coordinator->submit(std::move(**update));
  };
}

}  // namespace proxying_dns
