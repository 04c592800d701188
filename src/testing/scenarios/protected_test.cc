// The fixture, and the proof that its check for leaks can fail.

#include "scenarios/protected.h"

#include <algorithm>
#include <set>

#include "daemon_status/daemon_status.h"
#include "network_extension/vpn_preferences.h"

namespace scenarios {
namespace {

std::string key(const std::string& name, const std::string& value) {
  return "<key>" + name + "</key><string>" + value + "</string>";
}

std::string keys_of(const Carrier& carrier) {
  return key("tunnel_provider", carrier.provider) +
         key("masque_http_version", carrier.protocol == "h2" ? "h2_only" : "h3_with_h2_fallback");
}

bool is_allowed(const bed::Flow& flow, Terms terms) {
  const auto port = flow.destination_port;
  // The network's resolvers on the Mac's own link are always asked there.
  constexpr ip::Network own_link({0xfe80, 0, 0, 0, 0, 0, 0, 0}, 10);
  if (port == 53 && own_link.contains(flow.destination)) return true;
  if (terms == Terms::tunnel_is_up) return false;
  const bool is_a_users = flow.destination == ip::Address(203, 0, 113, 20) ||
                          flow.destination == ip::Address(0x2001, 0xdb8, 0x120, 0, 0, 0, 0, 1);
  // The error is the Mac's reply to a DNS answer that nobody has waited for.
  bool is_like_a_probe = (port == 53 && !is_a_users) || port == 80 || port == 443 ||
                         flow.protocol == "port-unreachable";
  if (terms == Terms::searching && is_like_a_probe) return true;
  return (flow.protocol == "icmp" && !flow.destination.is_v4()) ||
         (port == 53 && flow.destination == ip::Address(192, 168, 1, 1));
}

std::string way_told_by(const std::string& page) {
  return page.contains("here: tunnel") ? "tunnel" : page.contains("here: direct") ? "direct" : "";
}

}  // namespace

std::vector<Carrier> each_protocol() {
  return {{"h3", "daemon"}, {"h2", "daemon"}, {"wireguard", "daemon"}, {"h3", "network_extension"}};
}

std::vector<Carrier> any_protocol() { return {{"h3", "daemon"}, {"h3", "network_extension"}}; }

std::vector<Carrier> for_consumers_too(std::vector<Carrier> carriers) {
  const std::size_t count = carriers.size();
  for (std::size_t i = 0; i < count; ++i)
    carriers.push_back({carriers[i].protocol, carriers[i].provider, "consumer"});
  return carriers;
}

ProtectedMac::ProtectedMac(Carrier carrier) : carrier_(std::move(carrier)) {
  if (bed && carrier_.uplink != "home") bed({"uplink", carrier_.uplink});
}

void ProtectedMac::TearDown() {
  if (router_) stop_watching();
  Scenario::TearDown();
}

void ProtectedMac::start_for_carrier() {
  if (carrier_.provider == "network_extension") mac.answer_for_extension("approve");
  mac.write_managed_policy(keys_of(carrier_));
  start();
}

void ProtectedMac::enrol_for_carrier(const std::string& further_keys) {
  if (carrier_.organization == "consumer") {
    start_for_carrier();
    if (carrier_.protocol == "wireguard") mac.cli({"tunnel", "protocol", "set", "WireGuard"});
    mac.cli({"registration", "new"});
    return;
  }
  if (carrier_.provider == "network_extension") mac.answer_for_extension("approve");
  if (carrier_.protocol == "wireguard") bed.set_policy(R"({"tunnel_protocol": "wireguard"})");
  enrol_unattended(keys_of(carrier_) + further_keys);
}

void ProtectedMac::switch_on() {
  mac.cli({"connect"});
  wait_for_status("Connected");
}

void ProtectedMac::switch_off() {
  mac.cli({"disconnect"});
  wait_for_status("Manual Disconnection");
  wait_until_retired();
}

void ProtectedMac::connect() {
  ask(request::SetAlwaysOn{true});
  wait_for_protection();
}

void ProtectedMac::enrol_connect_and_watch() {
  enrol_for_carrier();
  connect();
  watch();
}

// Until the program is known to run, its silence would prove nothing.
void ProtectedMac::watch() {
  router_.emplace(bed);
  auto asked = [&] {
    return std::ranges::count(bed.queries(), "chatter.example.", &bed::Query::name);
  };
  const auto before = asked();
  chatter_.emplace(bed.chatter());
  bed::wait_until("the careless program", [&] { return asked() > before; });
}

void ProtectedMac::stop_watching() {
  EXPECT_TRUE(chatter_->running());
  EXPECT_THAT(take_leaks(), testing::IsEmpty());
  abandon_watch();
}

void ProtectedMac::abandon_watch() {
  chatter_.reset();
  router_.reset();
}

void ProtectedMac::from_now_on(Terms terms) {
  if (router_) EXPECT_THAT(take_leaks(), testing::IsEmpty());
  // Consumers are always allowed to log in to a portal.
  const bool is_consumer = carrier_.organization == "consumer";
  terms_ = is_consumer && terms == Terms::between_tunnels ? Terms::searching : terms;
  searches_ = count_searches();
}

std::size_t ProtectedMac::count_searches() const {
  const std::string log = mac.daemon_log(), search = "Acquiring captive portal firewall lock";
  std::size_t count = 0;
  for (auto at = log.find(search); at != log.npos; at = log.find(search, at + 1)) ++count;
  return count;
}

std::vector<std::string> ProtectedMac::take_leaks() {
  std::vector<std::string> lines;
  const auto leaks = router_->leaks();
  const bool searches = terms_ == Terms::between_tunnels && count_searches() > searches_;
  for (const bed::Flow& flow : leaks) {
    if (is_allowed(flow, searches ? Terms::searching : terms_)) continue;
    std::string line = flow.protocol + " " + flow.destination.to_text() + " " +
                       std::to_string(flow.destination_port);
    if (!std::ranges::count(lines, line)) lines.push_back(std::move(line));
  }
  router_->clear();
  return lines;
}

bool ProtectedMac::has_leaked(Terms terms) {
  return std::ranges::any_of(router_->leaks(),
                             [&](const bed::Flow& flow) { return !is_allowed(flow, terms); });
}

std::string ProtectedMac::way_to(const std::string& host, const bed::Words& options) {
  return way_told_by(mac.fetch("http://" + host, options).value_or(""));
}

std::string ProtectedMac::way(const bed::Words& options) {
  bed::Words all = {"--max-time", "3"};
  all.insert(all.end(), options.begin(), options.end());
  return way_told_by(mac.fetch("https://site.example", all).value_or(""));
}

void ProtectedMac::wait_for_status(const std::string& text) {
  std::string status;
  try {
    bed::wait_until("the status " + text, [&] {
      auto answer = try_to_ask(request::GetDaemonStatus{});
      return (status = answer ? answer->to_text() : answer.error().to_text()).contains(text);
    });
  } catch (const std::runtime_error& error) {
    throw std::runtime_error(std::string(error.what()) + "; last seen: " + status);
  }
}

void ProtectedMac::wait_for_protection() {
  wait_for_status("Connected");
  bed::wait_until("a page through the tunnel", [&] { return way() == "tunnel"; });
  wait_for_status("Connected");
}

void ProtectedMac::wait_until_retired() {
  using namespace network_extension;
  bed::wait_until("the extension to be retired", [] {
    return std::ranges::all_of(load_all_configurations().value(), [](const VpnConfiguration& vpn) {
      return !is_armed_to_connect(vpn) && is_down(tunnel_status(vpn.id));
    });
  });
}

bed::Tunnel ProtectedMac::wait_for_tunnel_other_than(const std::vector<bed::Tunnel>& known) {
  std::vector<bed::Tunnel> open;
  bed::wait_until("another tunnel", [&] {
    open = bed.tunnels();
    std::erase_if(open, [&](const bed::Tunnel& tunnel) {
      return std::ranges::count(known, tunnel.client, &bed::Tunnel::client);
    });
    return !open.empty();
  });
  return open.back();
}

bool ProtectedMac::can_bypass(const std::string& address) {
  return way_to(address, {"--interface", "en0", "--max-time", "3"}) == "direct";
}

using LeakCheck = Protected;
TELL_WITH(LeakCheck, any_protocol());

TEST_P(LeakCheck, FindsEverythingWhenThereIsNeitherTunnelNorFilter) {
  enrol_connect_and_watch();
  from_now_on(Terms::searching);
  bed({"block", "192.0.2.40"});
  bed({"block", "2001:db8:40::1"});
  ask(request::Reconnect{});
  EXPECT_EQ(way(), "");
  EXPECT_THAT(take_leaks(), testing::IsEmpty());

  std::set<std::string> missing = {"tcp 203.0.113.20 7", "udp 203.0.113.20 7",
                                   "icmp 203.0.113.20 0", "tcp 2001:db8:120::1 7",
                                   "udp 2001:db8:120::1 7"};
  bed::wait_until("each kind of leak", [&] {
    mac.run({"nft", "flush", "ruleset"});  // again, as each attempt loads its rules
    for (const std::string& leak : take_leaks()) missing.erase(leak);
    return missing.empty();
  });
  abandon_watch();
}

}  // namespace scenarios
