/*
 * Mirrors the trusted networks of the settings into a list and turns each edit into calls to the
 * daemon. Data flows one way: the settings repository tells of new settings, entries_of() turns
 * them into entries, and an edit shows up here only when the daemon's settings come back changed.
 * Edits go through send_addition() and send_removal(), which expect names that check() has let
 * through, and outcome_of() turns the answer into what the user is told.
 */
#include "setting_lists/trusted_network_list.h"

#include <algorithm>

#include "events/log.h"
#include "setting_lists/exchange.h"

namespace setting_lists {

using async::Task;
using repositories::ProductType;
using settings::TrustedSSID;
using vayl_ipc::IpcResult;

namespace {

// The error itself goes only to the log; the user gets the given text.
Outcome outcome_of(const IpcResult<>& done, const texts::Text& failure) {
  if (done) return {.is_done = true};
  LOG_ERROR("Unable to change the trusted networks").with("err", done.error());
  return {.kind = Outcome::error, .notice = failure};
}

// Settings of an organisation give an empty list, so the networks stored beside them are not
// offered for editing.
std::vector<Entry> entries_of(const repositories::CompositeAppSettings& settings) {
  std::vector<Entry> entries;
  if (settings.is_gatefold()) return entries;
  for (const TrustedSSID& network : settings.app_settings.disable_for_networks) {
    // One that is no text could not be named to the daemon again.
    if (auto name = network.name(); name && TrustedSSID::of(*name))
      entries.push_back({*std::move(name)});
  }
  return entries;
}

}  // namespace

TrustedNetworkList::TrustedNetworkList(const ipc_manager::DaemonCalls& calls,
                                       repositories::Repositories& repositories)
    : calls_(calls), repositories_(repositories) {
  repositories.settings.keep_fresh();
  // While the settings are unknown the entries stay as they are and are not cleared.
  settings_ = repositories.settings.latest().follow([this](const auto& settings) {
    if (settings) entries_.set(entries_of(*settings));
  });
}

// Names that differ in the case of a letter are different networks.
Verdict TrustedNetworkList::check(const std::optional<std::string>& edited,
                                  std::string_view name) const {
  // An unchanged name must leave before the search for duplicates, which would find the edited
  // entry itself: "Home" edited to "Home" would be called already trusted.
  if (name.empty() || edited == name) return {};
  // The limit is in bytes, so letters that take several bytes reach it with fewer characters. The
  // senders rely on this test, since they convert the name again without looking at the result.
  if (!TrustedSSID::of(name)) return {.problem = texts::current().networkNameMust32BytesLess()};
  if (std::ranges::find(*entries_, name, &Entry::value) != entries_->end())
    return {.problem = texts::current().alreadyTrustedNetwork(name)};
  return {.is_valid = true};
}

Task<Outcome> TrustedNetworkList::add_entry(Entry network) {
  const auto added = co_await send_addition(std::move(network.value));
  co_return outcome_of(added, texts::current().unableAddWiFiNetwork());
}

Task<Outcome> TrustedNetworkList::update_entry(Entry old, Entry changed) {
  // Without this, the addition and the removal below would aim at the same name and could leave it
  // untrusted.
  if (changed.value == old.value) co_return Outcome{.is_done = true};
  // A change of name is an addition and a removal. The third step takes the new name away again,
  // which undoes the first. The lambdas hold copies of the names.
  const auto done = co_await exchange([=, this] { return send_addition(changed.value); },
                                      [=, this] { return send_removal(old.value); },
                                      [=, this] { return send_removal(changed.value); });
  co_return outcome_of(done, texts::current().unableModifyWiFiNetwork());
}

Task<Outcome> TrustedNetworkList::remove_entry(Entry network) {
  const auto removed = co_await send_removal(std::move(network.value));
  co_return outcome_of(removed, texts::current().unableRemoveWiFiNetwork());
}

Task<Outcome> TrustedNetworkList::bring_defaults_back() { co_return Outcome{.is_done = true}; }

// ---- Sending. The names have passed check(). ----

Task<IpcResult<>> TrustedNetworkList::send_addition(std::string name) {
  // The name is converted before the request starts, and the request keeps its own copy.
  return repositories_.only_for(
      ProductType::consumer, "trusted networks",
      [this, ssid = TrustedSSID::of(name).value()] { return calls_.set_trusted_ssid(ssid); });
}

Task<IpcResult<>> TrustedNetworkList::send_removal(std::string name) {
  // Names that come from entries_of() convert here too, as it has dropped those that do not.
  return repositories_.only_for(
      ProductType::consumer, "trusted networks",
      [this, ssid = TrustedSSID::of(name).value()] { return calls_.remove_trusted_ssid(ssid); });
}

}  // namespace setting_lists
