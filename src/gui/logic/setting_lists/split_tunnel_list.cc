/*
 * Shows the networks and hosts excluded from the tunnel as one list and turns the user's changes
 * into requests to the daemon. Everything rests on destination_of(), which reads a text as a
 * network or a host: it decides which texts mean the same entry and which of the daemon's calls
 * fits. Additions and updates first pass refusal(); then exclude() and include_again() do the
 * asking, and failure() picks the notice if they fail. The entries themselves change only when new
 * settings arrive.
 */
#include "setting_lists/split_tunnel_list.h"

#include <algorithm>

#include "events/log.h"
#include "setting_lists/exchange.h"
#include "settings/domain_name.h"
#include "text/utf8.h"

namespace setting_lists {

using async::Task;
using repositories::ProductType;
using vayl_ipc::IpcError;
using vayl_ipc::IpcResult;
using vayl_ipc::IpcStatus;

namespace {

constexpr std::size_t longest_description = 255;  // UTF-16 code units

// A network without its host bits, or a host.
using Destination = std::variant<ip::Network, std::string>;

Destination destination_of(std::string_view value) {
  if (auto network = ip::Network::from_text(value)) return network->masked();
  if (auto address = ip::Address::from_text(value)) return ip::Network(*address);
  return settings::normalize_domain(value);
}

// No domain ends in a number: "10.0.0.300" is an address with a mistake in it.
bool ends_in_number(std::string_view host) {
  // Without a dot, rfind() gives npos, and adding 1 wraps it to 0: the whole text is then the last
  // label.
  const auto label = host.substr(host.rfind('.') + 1);
  // This also holds for an empty label, so an empty host or one that ends in a dot is refused too.
  return std::ranges::all_of(label, [](char c) { return c >= '0' && c <= '9'; });
}

// Cuts by whole characters, so that the result stays valid UTF-8. The limit counts UTF-16 units
// while the text is in bytes, hence the two counters.
std::string shortened(std::string_view description) {
  std::size_t units = 0;
  std::size_t size = 0;
  while (size < description.size()) {
    // At least one byte, so that the loop moves on even if no size can be told.
    const std::size_t character = std::max(text::character_size(description.substr(size)), 1uz);
    // A character of four bytes takes two units in UTF-16. After 254 letters such a character
    // would make 256 units, so it is left out whole and 254 bytes remain.
    units += character == 4 ? 2 : 1;
    if (units > longest_description) break;
    size += character;
  }
  return std::string(description.substr(0, size));
}

std::optional<std::string> description_of(const Entry& entry) {
  if (entry.description.empty()) return std::nullopt;
  return shortened(entry.description);
}

// Networks come before hosts, each in the order in which they were given.
std::vector<Entry> entries_of(const std::vector<vayl_ipc::IpNetWithDescription>& networks,
                              const std::vector<vayl_ipc::HostWithDescription>& hosts) {
  std::vector<Entry> entries;
  for (const auto& [network, description] : networks)
    entries.push_back({network.to_text(), description.value_or("")});
  for (const auto& [host, description] : hosts) entries.push_back({host, description.value_or("")});
  return entries;
}

// Two statuses have a notice of their own. Any other error, also one without a status, gets the
// caller's `otherwise`.
Outcome failure(const IpcError& error, const texts::Text& otherwise) {
  const auto& t = texts::current();
  const IpcStatus* status = error.status();
  if (status && *status == IpcStatus::InvalidExcludedDomain)
    return {.kind = Outcome::error, .notice = t.invalidEntryEnterValidIpAddress()};
  if (status && *status == IpcStatus::NotFound)
    return {.kind = Outcome::error, .notice = t.entryNotFoundListMayUpdated()};
  return {.kind = Outcome::error, .notice = otherwise};
}

}  // namespace

SplitTunnelList::SplitTunnelList(const ipc_manager::DaemonCalls& calls,
                                 repositories::Repositories& repositories)
    : calls_(calls), repositories_(repositories) {
  repositories.settings.keep_fresh();
  settings_ = repositories.settings.latest().follow([this](const auto& settings) {
    // Until there are settings the list keeps what it has, which at first is nothing.
    if (!settings) return;
    const auto& config = settings->split_tunnel;
    entries_.set(entries_of(config.exclude_ips, config.exclude_hosts));
  });
}

Verdict SplitTunnelList::check(const std::optional<std::string>&, std::string_view value) const {
  return {.is_valid = !value.empty()};  // the rest is told when it is saved
}

// ---- Changes ----

Task<Outcome> SplitTunnelList::add_entry(Entry entry) {
  const auto& t = texts::current();
  if (auto refused = refusal(entry, nullptr)) co_return *refused;
  if (auto added = co_await exclude(std::move(entry)); !added)
    co_return failure(added.error(), t.failedAddEntryTryAgain());
  co_return Outcome{.is_done = true, .notice = t.entryAddedExcludedList()};
}

Task<Outcome> SplitTunnelList::update_entry(Entry old, Entry changed) {
  const auto& t = texts::current();
  // This must precede the requests. If the new value belonged to another entry, adding it would
  // overwrite that entry, and a recovery in exchange() would then remove it.
  if (auto refused = refusal(changed, &old)) co_return *refused;
  IpcResult<> done;
  if (destination_of(old.value) == destination_of(changed.value)) {
    done = co_await exclude(changed);  // replaces the description
  } else {
    done = co_await exchange([=, this] { return exclude(changed); },
                             [=, this] { return include_again(old); },
                             [=, this] { return include_again(changed); });
  }
  if (!done) co_return failure(done.error(), t.failedUpdateEntryTryAgain());
  co_return Outcome{.is_done = true, .notice = t.entryUpdated()};
}

Task<Outcome> SplitTunnelList::remove_entry(Entry entry) {
  const auto& t = texts::current();
  if (auto removed = co_await include_again(std::move(entry)); !removed)
    co_return failure(removed.error(), t.failedRemoveEntryTryAgain());
  co_return Outcome{.is_done = true, .notice = t.entryRemoved()};
}

Task<Outcome> SplitTunnelList::bring_defaults_back() {
  const auto& t = texts::current();
  auto restored = co_await repositories_.only_for(ProductType::consumer, "split tunnel", [this] {
    return calls_.reset_custom_private_ip_overrides();
  });
  if (restored) co_return Outcome{.is_done = true, .notice = t.excludedEntriesRestoredDefaults()};
  // Logged here, because this request does not pass through exclude() or include_again(), which
  // log their own failures.
  LOG_ERROR("Unable to reset the split tunnel to its defaults").with("err", restored.error());
  co_return Outcome{.kind = Outcome::error, .notice = t.failedRestoreDefaultsTryAgain()};
}

// Why the entry cannot be in the list, beside or in the place of `replaced`.
std::optional<Outcome> SplitTunnelList::refusal(const Entry& entry, const Entry* replaced) const {
  const auto& t = texts::current();
  const Destination wanted = destination_of(entry.value);
  const auto* host = std::get_if<std::string>(&wanted);
  if (host && ends_in_number(*host))
    return Outcome{.kind = Outcome::error, .notice = t.invalidEntryEnterValidIpAddress()};
  for (const Entry& listed : *entries_) {
    // The entry that is being replaced does not stand in its own way; otherwise a new description
    // alone would be refused as a duplicate.
    if (replaced && listed.value == replaced->value) continue;
    if (destination_of(listed.value) == wanted)
      return Outcome{.kind = Outcome::information, .notice = t.entryAlreadyExists()};
  }
  return std::nullopt;
}

Task<IpcResult<>> SplitTunnelList::exclude(Entry entry) {
  // The request works on its own copy of the entry. It derives the destination again, so the
  // daemon gets the masked network or normalized host and not the text as typed.
  auto done = co_await repositories_.only_for(ProductType::consumer, "split tunnel", [=, this] {
    const Destination destination = destination_of(entry.value);
    if (const auto* network = std::get_if<ip::Network>(&destination))
      return calls_.add_excluded_ip({*network, description_of(entry)});
    return calls_.add_excluded_host({std::get<std::string>(destination), description_of(entry)});
  });
  if (!done) LOG_ERROR("Unable to add an entry to the split tunnel").with("err", done.error());
  co_return done;
}

// The destination alone tells the daemon which entry to remove; the description is not sent.
Task<IpcResult<>> SplitTunnelList::include_again(Entry entry) {
  auto done = co_await repositories_.only_for(ProductType::consumer, "split tunnel", [=, this] {
    const Destination destination = destination_of(entry.value);
    if (const auto* network = std::get_if<ip::Network>(&destination))
      return calls_.remove_excluded_ip({*network});
    return calls_.remove_excluded_host({std::get<std::string>(destination)});
  });
  if (!done) LOG_ERROR("Unable to remove an entry of the split tunnel").with("err", done.error());
  co_return done;
}

SplitTunnelRules SplitTunnelRules::of(const repositories::ClientSplitTunnelConfig& config) {
  // One included network or host is enough for the include lists to be used, and the exclude lists
  // are then ignored. When nothing is included, the result is false with the excluded entries,
  // even if there are none.
  if (!config.include_ips.empty() || !config.include_hosts.empty())
    return {true, entries_of(config.include_ips, config.include_hosts)};
  return {false, entries_of(config.exclude_ips, config.exclude_hosts)};
}

}  // namespace setting_lists
