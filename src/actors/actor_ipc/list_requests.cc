// The settings that are lists: the split tunnel, fallback domains and trusted Wi-Fi networks.

#include <algorithm>

#include "actor_ipc/dispatcher.h"
#include "actor_ipc/topics.h"
#include "async/semaphore.h"
#include "error/try.h"
#include "settings/domain_name.h"
#include "settings/global_configuration.h"
#include "settings_manager/mutators.h"

namespace actor_ipc {
namespace {

namespace mutators = settings_manager;
using settings::SplitConfig;

// The DNS limit for a name written as text without its final dot. It is compared with the
// normalised name, in bytes.
constexpr std::size_t longest_domain = 253;

// Additions take turns, and each is measured together with the ones before it. A status may carry
// two whole configurations, and clients can only read it up to the size of a frame.
template <class R>
Task<Outcome<>> add_if_room(R request, Call call, Task<Outcome<>> (*add)(R, Call),
                            std::shared_ptr<async::Semaphore> turns) {
  // The permit lives until this coroutine ends, and so past the awaited add. If it were given back
  // earlier, two additions could both be measured against the same configuration and exceed the
  // limit together.
  auto turn = co_await turns->acquire();
  // Read only once the turn has come: the settings that arrived with the call may be older than an
  // addition that went first. The add also takes its current list from here, so it must not see
  // the one from before the wait.
  call.settings = call.manager().configuration().value();
  auto size = record::to_json(*call.settings).size() + record::to_json(request.value).size();
  // With a quarter as the limit for one configuration, two of them fill at most half a frame and
  // leave the rest for everything else in the status. If a frame held 1000 bytes, a sum of 250
  // would pass and 251 would be refused, before the add has changed anything.
  if (size > vayl_ipc::longest_message / 4) co_return std::unexpected(IpcStatus::LimitReached);
  co_return co_await add(std::move(request), std::move(call));
}

// Normalises first and checks the result, so that the limits hold for the text that is stored and
// not for the one that was typed.
Outcome<std::string> valid_domain(std::string_view text) {
  std::string domain = settings::normalize_domain(text);
  // The parameter is unsigned on purpose: where char is signed, bytes from 0x80 up would be
  // negative and count as control characters. A slash or colon that is still there after
  // normalising, as in "a.example:443", marks a URL or a port and not a bare name.
  auto is_foreign = [](unsigned char c) { return c <= ' ' || c == 0x7f || c == '/' || c == ':'; };
  if (domain.empty() || domain.size() > longest_domain || std::ranges::any_of(domain, is_foreign))
    return std::unexpected(IpcStatus::InvalidExcludedDomain);
  return domain;
}

// A missing name and an empty one are refused alike, so callers get a name with at least one byte.
Outcome<std::string> valid_ssid(const settings::TrustedSSID& ssid) {
  auto name = ssid.name();
  if (!name || name->empty()) return std::unexpected(IpcStatus::InvalidSsid);
  return *name;
}

// ---- The split tunnel. The lists of the mode that it is not in are empty. ----

template <SplitConfig::Mode mode>
auto list_ips(const vayl_ipc::IpcRequest&, const Call& call) {
  std::vector<vayl_ipc::IpNetWithDescription> list;
  // The configuration has one list for both modes, and the mode gives it its meaning. Without this
  // check, excluded networks would also be reported as included ones.
  if (call.settings->split_config.mode != mode) return list;
  for (const auto& entry : call.settings->split_config.ips)
    list.push_back({entry.address, entry.description});
  return list;
}

template <SplitConfig::Mode mode>
auto list_hosts(const vayl_ipc::IpcRequest&, const Call& call) {
  std::vector<vayl_ipc::HostWithDescription> list;
  if (call.settings->split_config.mode != mode) return list;
  for (const auto& entry : call.settings->split_config.hosts)
    list.push_back({entry.host, entry.description});
  return list;
}

Task<Outcome<>> add_excluded_ip(request::AddExcludedIP request, Call call) {
  // These refer into the request, which the coroutine holds by value, so they stay valid while the
  // change is awaited.
  auto& [network, description] = request.value;
  co_return co_await call.change(
      mutators::add_excluded_ip({network.masked(), description}, call.settings->split_config));
}

Task<Outcome<>> clear_excluded_ip(request::ClearExcludedIP request, Call call) {
  // Masked just as in add_excluded_ip, so that a network is named in the same form when it is
  // cleared as when it was added.
  return call.change(
      mutators::clear_excluded_ip(request.value.value.masked(), call.settings->split_config));
}

Task<Outcome<>> add_excluded_host(request::AddExcludedHost request, Call call) {
  // Returns the error at once when the domain is invalid, so the settings are not touched.
  auto host = CO_TRY(valid_domain(request.value.value));
  co_return co_await call.change(
      mutators::add_excluded_host({host, request.value.description}, call.settings->split_config));
}

Task<Outcome<>> clear_excluded_host(request::ClearExcludedHost request, Call call) {
  // Normalised as when adding, so that both name the same entry, but not validated: a name that
  // valid_domain() would refuse can still be asked to go.
  return call.change(mutators::clear_excluded_host(settings::normalize_domain(request.value.value),
                                                   call.settings->split_config));
}

// ---- Fallback domains ----

auto list_fallback_domains(request::GetFallbackDomains, const Call& call) {
  std::vector<vayl_ipc::DomainWithDescription> list;
  for (const auto& entry : call.settings->fallback_domains)
    list.push_back({entry.suffix, entry.description});
  return list;
}

Task<Outcome<>> add_fallback_domain(request::AddFallbackDomain request, Call call) {
  // Shares the check of the excluded hosts, so a bad suffix is also answered with
  // InvalidExcludedDomain.
  auto suffix = CO_TRY(valid_domain(request.value.value));
  co_return co_await call.change(mutators::add_fallback_domain(suffix, request.value.description,
                                                               call.settings->fallback_domains));
}

Task<Outcome<>> clear_fallback_domain(request::ClearFallbackDomain request, Call call) {
  return call.change(mutators::clear_fallback_domain(
      settings::normalize_domain(request.value.value), call.settings->fallback_domains));
}

// ---- Trusted networks ----

Task<Outcome<>> set_trusted_ssid(request::SetTrustedSSID request, Call call) {
  auto name = CO_TRY(valid_ssid(request.value));
  co_return co_await call.change(mutators::set_trusted_ssid(name));
}

Task<Outcome<>> clear_trusted_ssid(request::ClearTrustedSSID request, Call call) {
  // Unlike the other clearing requests, this one validates its input: a network without a name is
  // answered with InvalidSsid.
  auto name = CO_TRY(valid_ssid(request.value));
  co_return co_await call.change(mutators::clear_trusted_ssid(name));
}

}  // namespace

void add_list_requests(Dispatcher& dispatcher) {
  using namespace request;
  // The semaphore is made once and shared by every handler that this wraps. The limit is for the
  // configuration as a whole, so an excluded host and a fallback domain must wait for each other
  // too; a semaphore for each handler would let them through side by side.
  auto if_room = [turns = std::make_shared<async::Semaphore>(1)](auto add) {
    return [=](auto request, Call call) {
      return add_if_room(std::move(request), std::move(call), add, turns);
    };
  };

  dispatcher.on<GetExcludedIps>(list_ips<SplitConfig::Exclude>);
  dispatcher.on<GetIncludeRoutes>(list_ips<SplitConfig::Include>);
  dispatcher.on<GetExcludedHosts>(list_hosts<SplitConfig::Exclude>);
  dispatcher.on<GetIncludedHosts>(list_hosts<SplitConfig::Include>);
  dispatcher.on<AddExcludedIP>(if_room(add_excluded_ip));
  // Clearing is not measured, so that a configuration which has reached its limit can still be
  // made smaller.
  dispatcher.on<ClearExcludedIP>(clear_excluded_ip);
  dispatcher.on<AddExcludedHost>(if_room(add_excluded_host));
  dispatcher.on<ClearExcludedHost>(clear_excluded_host);
  dispatcher.on_change<ExcludePrivateIps>(mutators::exclude_private_ips);

  dispatcher.on<GetFallbackDomains>(list_fallback_domains);
  dispatcher.on<AddFallbackDomain>(if_room(add_fallback_domain));
  dispatcher.on<ClearFallbackDomain>(clear_fallback_domain);
  dispatcher.on_change<RestoreDefaultFallbackDomains>(mutators::restore_default_fallback_domains);

  dispatcher.on<SetTrustedSSID>(if_room(set_trusted_ssid));
  dispatcher.on<ClearTrustedSSID>(clear_trusted_ssid);
}

}  // namespace actor_ipc
