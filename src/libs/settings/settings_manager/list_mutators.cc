// The part of mutators.h that changes lists.

#include "settings/domain_name.h"
#include "settings/user_overrides.h"
#include "settings_manager/mutators.h"

namespace settings_manager {
namespace {

using settings::FallbackDomain;
using settings::SplitAddress;
using settings::SplitConfig;
using settings::SplitHost;
using settings::UserOverrides;
using enum MutateResult;

bool is_same(const SplitAddress& entry, const ip::Network& network) {
  return entry.address.masked() == network.masked();
}
// Only the entry's side is normalized here, so `host` must arrive normalized to match.
bool is_same(const SplitHost& entry, const std::string& host) {
  return settings::normalize_domain(entry.host) == host;
}
bool is_same(const FallbackDomain& entry, const std::string& suffix) {
  return settings::normalize_domain(entry.suffix) == suffix;
}

// Keeps the list free of a second entry for the same key. An existing entry keeps its place, its
// spelling and its other fields; only its description is replaced, even by an absent one.
template <class Entry>
void add(std::vector<Entry>& list, Entry entry, const auto& key) {
  for (Entry& old : list) {
    if (!is_same(old, key)) continue;
    old.description = std::move(entry.description);
    return;
  }
  list.push_back(std::move(entry));
}

// `own` is the user's override and `current` the configuration captured when the mutator was made.
// Without an override that excludes, the whole of `current` is copied first, both ips and hosts,
// because the override must also hold the entries in force so far. If `current` includes as well,
// there is no list of exclusions to extend: the answer is NotFound and `own` stays as it was.
template <class Entry>
MutateResult add_to_override(std::optional<SplitConfig>& own, const SplitConfig& current,
                             std::vector<Entry> SplitConfig::* list, const Entry& entry,
                             const auto& key) {
  if (!own || own->mode == SplitConfig::Include) {
    if (current.mode == SplitConfig::Include) return NotFound;
    own = current;
  }
  add((*own).*list, entry, key);
  return Applied;
}

// Works on a copy, so that NotFound leaves `own` untouched and creates no override. Unlike
// add_to_override, an override in Include mode gives NotFound even if `current` excludes. With no
// override and two ips in `current`, removing one stores an override with the other.
template <class Entry>
MutateResult remove_from_override(std::optional<SplitConfig>& own, const SplitConfig& current,
                                  std::vector<Entry> SplitConfig::* list, const auto& key) {
  SplitConfig changed = own.value_or(current);
  if (changed.mode == SplitConfig::Include) return NotFound;
  auto is_removed = [&](const Entry& entry) { return is_same(entry, key); };
  if (std::erase_if(changed.*list, is_removed) == 0) return NotFound;
  own = std::move(changed);
  return Applied;
}

}  // namespace

UserMutator add_excluded_ip(SplitAddress entry, SplitConfig current) {
  return [entry = std::move(entry), current = std::move(current)](UserOverrides& user) {
    return add_to_override(user.split_config, current, &SplitConfig::ips, entry, entry.address);
  };
}

UserMutator clear_excluded_ip(ip::Network network, SplitConfig current) {
  return [network, current = std::move(current)](UserOverrides& user) {
    return remove_from_override(user.split_config, current, &SplitConfig::ips, network);
  };
}

UserMutator add_excluded_host(SplitHost entry, SplitConfig current) {
  return [entry = std::move(entry), current = std::move(current)](UserOverrides& user) {
    return add_to_override(user.split_config, current, &SplitConfig::hosts, entry, entry.host);
  };
}

UserMutator clear_excluded_host(std::string host, SplitConfig current) {
  return [host = std::move(host), current = std::move(current)](UserOverrides& user) {
    return remove_from_override(user.split_config, current, &SplitConfig::hosts, host);
  };
}

// Drops the user's whole split configuration, hosts and mode included, not just the ips. It is
// Applied even if there was none.
UserMutator exclude_private_ips() {
  return [](UserOverrides& user) {
    user.split_config.reset();
    return Applied;
  };
}

UserMutator add_fallback_domain(std::string suffix, std::optional<std::string> description,
                                std::vector<FallbackDomain> current) {
  return [entry = FallbackDomain{std::move(suffix), std::move(description), {}},
          current = std::move(current)](UserOverrides& user) {
    // `current` only fills in for a missing list. A list that the user has emptied is still an
    // override and is extended as it is.
    if (!user.fallback_domains) user.fallback_domains = current;
    add(*user.fallback_domains, entry, entry.suffix);
    return Applied;
  };
}

// Removing the last domain leaves an empty list, not an absent one, so `current` is not consulted
// again until restore_default_fallback_domains resets it.
UserMutator clear_fallback_domain(std::string suffix, std::vector<FallbackDomain> current) {
  return [suffix = std::move(suffix), current = std::move(current)](UserOverrides& user) {
    std::vector<FallbackDomain> changed = user.fallback_domains.value_or(current);
    auto is_removed = [&](const FallbackDomain& entry) { return is_same(entry, suffix); };
    if (std::erase_if(changed, is_removed) == 0) return NotFound;
    user.fallback_domains = std::move(changed);
    return Applied;
  };
}

UserMutator restore_default_fallback_domains() {
  return [](UserOverrides& user) {
    user.fallback_domains.reset();
    return Applied;
  };
}

}  // namespace settings_manager
