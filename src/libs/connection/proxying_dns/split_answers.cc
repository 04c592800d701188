/*
 * Finds out which host names an answer's addresses count for, and has them routed before the
 * answer goes on. hosts_to_check() walks from the question along the records that lead to other
 * names, then collects addresses for the names it has reached. split_tunnel_hook() gives these
 * hosts to the tracker and passes a resulting update to the coordinator.
 */
#include "proxying_dns/split_answers.h"

#include <deque>
#include <set>
#include <unordered_map>

#include "events/log.h"

namespace proxying_dns {
namespace {

using dns::Name;
using dns::Record;
using dns::RecordType;

// Whoever runs a network may send aliases by the thousand.
constexpr int most_steps = 16;

// A name that the question leads to.
struct Found {
  Name name;
  bool is_believed = true;          // the server speaks for it
  const Found* alias_of = nullptr;  // none for the question, and for servers of a domain
  int steps = 0;
  std::set<ip::Address> addresses = {};  // an answer may repeat one by the thousand

  // Goes from the name back to the question. A name that is not believed is skipped, but the ones
  // before it still count: for printer.lan => bank.example this gives printer.lan alone.
  std::vector<std::string> names() const {
    std::vector<std::string> names;
    for (const Found* found = this; found; found = found->alias_of)
      if (found->is_believed) names.push_back(found->name.to_text());
    return names;
  }
};

bool leads_on(const Record& record) {
  return record.type == RecordType::CNAME || record.type == RecordType::MX ||
         record.type == RecordType::NS || record.type == RecordType::SRV;
}

}  // namespace

std::vector<split_tunnel::AnsweredHost> hosts_to_check(const dns_resolver::Lookup& lookup,
                                                       const dns_proxy::SpeaksFor& speaks_for) {
  std::unordered_multimap<Name, const Record*> leading_on;
  for (const Record& record : lookup.answers)
    if (leads_on(record)) leading_on.emplace(record.name, &record);

  std::deque<Found> all{{lookup.question.name}};  // does not move what it holds
  std::unordered_map<Name, Found*> by_name{{lookup.question.name, &all.front()}};
  // Names are appended one step further than the one that led to them, so they stand in order of
  // steps and the first with 16 ends the walk. It can still receive addresses, but leads no
  // further.
  for (std::size_t next = 0; next < all.size() && all[next].steps < most_steps; ++next) {
    const Found& found = all[next];
    for (auto [at, end] = leading_on.equal_range(found.name); at != end; ++at) {
      const bool is_alias = at->second->type == RecordType::CNAME;
      auto target = at->second->target();
      if (!target) continue;
      if (by_name.contains(*target)) {
        if (is_alias)
          LOG_DEBUG_TO("dns_log", "Encountered circular CNAME {} => {}", found.name.to_text(),
                       target->to_text());
        continue;
      }
      const bool is_believed = speaks_for(*target);
      // An alias is followed through a name that is not believed, since the names before it remain
      // answerable for the address. Other records start a new chain without alias_of, so their
      // target must be believed itself; hence names() is never empty.
      if (!is_believed && !is_alias) continue;
      all.push_back({*target, is_believed, is_alias ? &found : nullptr, found.steps + 1});
      by_name.emplace(*std::move(target), &all.back());
    }
  }

  // Additional records only supply addresses here. They were not indexed above, so a CNAME among
  // them leads nowhere.
  for (const auto* section : {&lookup.answers, &lookup.additionals}) {
    for (const Record& record : *section) {
      auto owner = by_name.find(record.name);
      if (auto address = record.address(); address && owner != by_name.end())
        owner->second->addresses.insert(*address);
    }
  }
  std::vector<split_tunnel::AnsweredHost> hosts;
  for (const Found& found : all)
    if (!found.addresses.empty())
      hosts.push_back({found.names(), {found.addresses.begin(), found.addresses.end()}});
  return hosts;
}

dns_proxy::AnswerHook split_tunnel_hook(
    std::shared_ptr<split_tunnel::DnsSplitTracker> tracker,
    std::shared_ptr<const split_tunnel::SplitUpdateCoordinator> coordinator) {
  return [=](const dns_resolver::Result<dns_resolver::Lookup>& lookup,
             const dns_proxy::SpeaksFor& speaks_for) -> std::optional<async::Task<>> {
    if (!lookup) return std::nullopt;
    auto update = tracker->check_split_tunnel(hosts_to_check(*lookup, speaks_for));
    if (!update) LOG_WARN("Failure in split tunnel").with("error", update.error());
    // Nothing to wait for: the answer goes on at once, also when the tracker has failed.
    if (!update || !*update) return std::nullopt;
    return coordinator->submit(std::move(**update));
  };
}

}  // namespace proxying_dns
