/*
 * Mirrors the daemon's fallback domains as entries and sends the user's changes to the daemon. The
 * coroutines never write entries_: a change shows when the follower in the constructor receives
 * the new list. Every request goes through only_for() with the consumer product, and outcome_of()
 * turns its result into what the user is told. Domains are compared in their normalized form, but
 * sent as the entry has them.
 */
#include "setting_lists/fallback_domain_list.h"

#include "events/log.h"
#include "setting_lists/exchange.h"
#include "settings/domain_name.h"

namespace setting_lists {

using async::Task;
using repositories::ProductType;
using settings::normalize_domain;
using vayl_ipc::DomainWithDescription;
using vayl_ipc::IpcResult;

namespace {

// An empty description is sent as none, the reverse of what the constructor does with
// value_or("").
DomainWithDescription domain_of(const Entry& entry) {
  if (entry.description.empty()) return {entry.value};
  return {entry.value, entry.description};
}

// Success carries no notice. The details of an error go to the log only, while the user reads
// `failure`.
Outcome outcome_of(const IpcResult<>& done, const texts::Text& failure) {
  if (done) return {.is_done = true};
  LOG_ERROR("Unable to change the fallback domains").with("err", done.error());
  return {.kind = Outcome::error, .notice = failure};
}

}  // namespace

FallbackDomainList::FallbackDomainList(const ipc_manager::DaemonCalls& calls,
                                       repositories::Repositories& repositories)
    : calls_(calls), repositories_(repositories) {
  repositories.fallback_domains.keep_fresh();
  domains_ = repositories.fallback_domains.latest().follow([this](const auto& domains) {
    // Without a list from the daemon, the entries stay as they are.
    if (!domains) return;
    std::vector<Entry> entries;
    for (const auto& [suffix, description] : *domains)
      entries.push_back({suffix, description.value_or("")});
    entries_.set(std::move(entries));
  });
}

Verdict FallbackDomainList::check(const std::optional<std::string>& edited,
                                  std::string_view value) const {
  if (value.empty()) return {};
  const std::string wanted = normalize_domain(value);
  // This has to come before the loop: the edited entry is itself in the list and would be reported
  // as its own duplicate. Changing "corp.example" to "CORP.example." is valid for this reason.
  if (edited && normalize_domain(*edited) == wanted) return {.is_valid = true};
  for (const Entry& listed : *entries_) {
    if (normalize_domain(listed.value) == wanted)
      return {.problem = texts::current().alreadyFallbackDomain(value)};
  }
  return {.is_valid = true};
}

Task<Outcome> FallbackDomainList::add_entry(Entry entry) {
  const auto added = co_await send_addition(std::move(entry));
  co_return outcome_of(added, texts::current().unableAddFallbackDomain());
}

Task<Outcome> FallbackDomainList::update_entry(Entry old, Entry changed) {
  // Saving without a change counts as done, and the daemon is not asked.
  if (changed == old) co_return Outcome{.is_done = true};
  IpcResult<> done;
  // For one and the same domain exchange() would be wrong: its second step would remove what its
  // first has just added.
  if (normalize_domain(old.value) == normalize_domain(changed.value)) {
    done = co_await send_addition(changed);  // replaces the description
  } else {
    // The requests hold copies of both entries. The third one runs only if `old` cannot be
    // removed.
    done = co_await exchange([=, this] { return send_addition(changed); },
                             [=, this] { return send_removal(old); },
                             [=, this] { return send_removal(changed); });
  }
  co_return outcome_of(done, texts::current().unableModifyFallbackDomain());
}

Task<Outcome> FallbackDomainList::remove_entry(Entry entry) {
  const auto removed = co_await send_removal(std::move(entry));
  co_return outcome_of(removed, texts::current().unableRemoveFallbackDomain());
}

Task<Outcome> FallbackDomainList::bring_defaults_back() {
  const auto restored =
      co_await repositories_.only_for(ProductType::consumer, "fallback domains",
                                      [this] { return calls_.restore_default_fallback_domains(); });
  co_return outcome_of(restored, texts::current().unableRestoreDefaultFallbackDomains());
}

Task<IpcResult<>> FallbackDomainList::send_addition(Entry entry) {
  return repositories_.only_for(ProductType::consumer, "fallback domains",
                                [=, this] { return calls_.add_fallback_domain(domain_of(entry)); });
}

Task<IpcResult<>> FallbackDomainList::send_removal(Entry entry) {
  return repositories_.only_for(ProductType::consumer, "fallback domains", [=, this] {
    return calls_.remove_fallback_domain(domain_of(entry));
  });
}

}  // namespace setting_lists
