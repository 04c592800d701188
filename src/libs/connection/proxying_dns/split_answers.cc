#include "proxying_dns/split_answers.h"

#include <unordered_map>

#include "events/log.h"

namespace proxying_dns {
namespace {

using dns::Name;
using dns::Record;
using dns::RecordType;

// The names that the question leads to, each with the name that it counts for.
using Names = std::unordered_map<Name, Name>;

Names split_tunnel_additional_names(const dns_resolver::Lookup& lookup,
                                    const dns_proxy::SpeaksFor& speaks_for) {
  std::unordered_multimap<Name, const Record*> leading_on;
  for (const Record& record : lookup.answers) {
    if (record.type == RecordType::CNAME || record.type == RecordType::MX ||
        record.type == RecordType::NS || record.type == RecordType::SRV)
      leading_on.emplace(record.name, &record);
  }
  Names names = {{lookup.question.name, lookup.question.name}};
  for (std::vector<Name> found = {lookup.question.name}; !found.empty();) {
    const Name name = std::move(found.back());
    found.pop_back();
    for (auto [next, last] = leading_on.equal_range(name); next != last; ++next) {
      auto target = next->second->target();
      if (!target || names.contains(*target)) continue;
      bool is_believed = speaks_for(*target);
      if (!is_believed && next->second->type != RecordType::CNAME) continue;
      names.emplace(*target, is_believed ? *target : names.at(name));
      found.push_back(*std::move(target));
    }
  }
  return names;
}

}  // namespace

std::vector<split_tunnel::AnswerRecord> records_to_check(const dns_resolver::Lookup& lookup,
                                                         const dns_proxy::SpeaksFor& speaks_for) {
  const Names names = split_tunnel_additional_names(lookup, speaks_for);
  std::vector<split_tunnel::AnswerRecord> records;
  for (const auto* section : {&lookup.answers, &lookup.additionals}) {
    for (const Record& record : *section) {
      auto owner = names.find(record.name);
      if (owner == names.end()) continue;
      if (auto address = record.address()) {
        records.push_back({owner->second.to_text(), *address});
      } else if (auto alias = record.type == RecordType::CNAME ? record.target() : std::nullopt) {
        auto target = names.find(*alias);
        if (target != names.end() && target->second != owner->second)
          records.push_back({owner->second.to_text(), target->second.to_text()});
      }
    }
  }
  return records;
}

dns_proxy::AnswerHook split_tunnel_hook(
    std::shared_ptr<split_tunnel::DnsSplitTracker> tracker,
    std::shared_ptr<const split_tunnel::SplitUpdateCoordinator> coordinator) {
  return [=](const dns_resolver::Result<dns_resolver::Lookup>& lookup,
             const dns_proxy::SpeaksFor& speaks_for) -> std::optional<async::Task<>> {
    if (!lookup) return std::nullopt;
    auto update = tracker->check_split_tunnel(records_to_check(*lookup, speaks_for));
    if (!update) LOG_WARN("Failure in split tunnel").with("error", update.error());
    if (!update || !*update) return std::nullopt;
    return coordinator->submit(std::move(**update));
  };
}

}  // namespace proxying_dns
