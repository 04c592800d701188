/*
 * Builds the `tunnel` part of the command tree and the actions behind it. A command with a fixed
 * request passes it to `orders` or `shows`; others have a function here that takes the Run, looks
 * at its arguments or at the settings in run->config, and hands a request to run->order or
 * run->ask. The settings may be an error instead of a value, so they are tested before use: where
 * they decide what is sent, the command fails without them; where they only shape the text, it
 * goes on. Building the tree sends nothing.
 */
#include <fmt/format.h>

#include "error/try.h"
#include "settings/global_configuration.h"
#include "vayl_cli/commands.h"
#include "vayl_cli/connection_output.h"
#include "vayl_stats/vayl_stats.h"

namespace vayl_cli {
namespace {

// ---- The split tunnel ----

constexpr const char* added_here = "CLI exclude";

// Takes the settings themselves, so callers test run->config for an error first. Whatever is not
// Include counts as excluding.
bool includes(const settings::SharedConfiguration& settings) {
  return settings->split_config.mode == settings::SplitConfig::Include;
}

// `what` is "hosts" or "routes".
template <class GetIncluded, class GetExcluded>
Action lists(std::string what) {
  // The action runs after lists() has returned, so it holds its own copy of `what`. `show` holds
  // copies too, because it is applied to a reply that comes later.
  return [what](Run* run) {
    // Without settings the mode is unknown, and with it which of the two requests to send. So the
    // error is returned and nothing is asked.
    if (!run->config) return fails_with(run->config.error());
    const bool included = includes(*run->config);
    // For "hosts" in exclude mode the text is headed "Excluded hosts:" and the JSON is {"mode":
    // "exclude", "hosts": [...]}: the list that list_output made is put under the key `what`.
    auto show = [what, included](const auto& entries) {
      CliOutput list = list_output((included ? "Included " : "Excluded ") + what + ":", entries);
      list.json = json::Object{{"mode", included ? "include" : "exclude"}, {what, list.json}};
      return list;
    };
    // Only the list of the mode in force is asked for. Entries kept for the other mode are not
    // shown.
    return included ? run->ask(GetIncluded{}, show) : run->ask(GetExcluded{}, show);
  };
}

// Only what is excluded can be changed from here.
template <class R>
Task<CliResult> change_excluded(Run* run, R request) {
  // Both tests come before run->order, so nothing is changed when the settings are missing or the
  // mode is include. In that mode a new entry would join a list that `list` does not show.
  if (!run->config) return fails_with(run->config.error());
  if (includes(*run->config)) return fails_with(CliError::not_yet_implemented());
  return run->order(std::move(request));
}

// `add` and `remove` go through change_excluded and are refused in include mode. `reset` does not:
// it sends ExcludePrivateIps directly, the same request as `ip reset`.
Command host_command() {
  auto add = [](Run* run, std::string host) {
    return change_excluded(run, request::AddExcludedHost{{host, added_here}});
  };
  // An entry is named by its value alone when it is removed; the `added_here` text that went with
  // it plays no part.
  auto remove = [](Run* run, std::string host) {
    return change_excluded(run, request::ClearExcludedHost{{.value = host}});
  };
  return group(
      "host", "Configure split tunnel hosts",
      list_add_remove_reset(lists<request::GetIncludedHosts, request::GetExcludedHosts>("hosts"),
                            add, remove, orders(request::ExcludePrivateIps{})));
}

Command ip_command() {
  const auto range = positional<ip::Network>("RANGE", "A valid IPv4 or IPv6 address range");
  // Generic because two parameters feed it: ip_address() for `add` and `range` for `add-range`.
  // Either is turned into an ip::Network here, so both commands send the same kind of request.
  // `remove` below does likewise.
  auto add = [](Run* run, auto where) {
    return change_excluded(run, request::AddExcludedIP{{ip::Network(where), added_here}});
  };
  auto remove = [](Run* run, auto where) {
    return change_excluded(run, request::ClearExcludedIP{{.value = ip::Network(where)}});
  };
  return group(
      "ip", "Configure split tunnel IPs",
      {command("list", "List IP ranges in the split tunnel configuration",
               lists<request::GetIncludeRoutes, request::GetExcludedIps>("routes")),
       command("add", "Add an IP to split tunnel configuration (Consumer only)", ip_address(), add),
       command("remove", "Remove an IP from split tunnel configuration (Consumer only)",
               ip_address(), remove),
       command("add-range", "Add an IP range to split tunnel configuration (Consumer only)", range,
               add),
       command("remove-range", "Remove an IP range from split tunnel configuration (Consumer only)",
               range, remove),
       command("reset", "Reset IP ranges in the split tunnel configuration to default",
               orders(request::ExcludePrivateIps{}))});
}

CliOutput routes_output(const std::vector<ip::Network>& routes) {
  std::string text = "Excluded:";
  for (const auto& route : routes) text += "\n  " + route.to_text();
  return {text, json_of(routes)};
}

// ---- Sizes of packets ----

// `on_detection` is added where the MTU would be found by probing.
Task<CliResult> override_mtu(Run* run, std::optional<std::uint64_t> mtu, std::string text,
                             std::string_view on_detection) {
  // Missing settings do not stop the order, they only leave out the note. With detection enabled,
  // `set 1280` gives "Tunnel MTU override set to 1280." and the note on the line below.
  if (run->config && (*run->config)->enable_pmtud) text.append("\n").append(on_detection);
  // Only the text is special. The JSON is that of any plain success, so the note on detection does
  // not appear there.
  return run->order(request::SetTunnelMTU{mtu}, CliOutput{text, CliOutput::success().json});
}

Command mtu_command() {
  auto set = [](Run* run, std::uint64_t mtu) {
    return override_mtu(run, mtu, fmt::format("Tunnel MTU override set to {}.", mtu),
                        "Automatic MTU detection (PMTUD) is disabled while this override is set. "
                        "Run `vayl-cli tunnel mtu reset` to restore automatic MTU detection.");
  };
  // The absent value is what clears the override; no number is set aside to mean that.
  auto reset = [](Run* run) {
    return override_mtu(run, std::nullopt, "Tunnel MTU override cleared.",
                        "Automatic MTU detection (PMTUD) restored.");
  };
  return group(
      "mtu", "Set the MTU value of the tunnel",
      {command("set", "Set an override MTU for the tunnel", positional<std::uint64_t>("MTU"), set),
       command("reset", "Remove any configured MTU override on the tunnel", reset)});
}

// Numbers begin at 1, so "0" is refused while the words are still being read, and from_form is not
// called with it. TRY hands an error in reading straight back to the parser.
command_line::Read<settings::NonZeroSeconds> read_interval(std::string_view word) {
  return settings::NonZeroSeconds::from_form(
      TRY(command_line::read_number(word, 1, std::numeric_limits<std::uint64_t>::max())));
}

Command pmtud_command() {
  using request::SetPmtudEnabled;
  // One object with two uses: `enable` lists it as a parameter, and the action looks up its value
  // with it in run->given.
  const Parameter<settings::NonZeroSeconds> interval(
      {.value_name = "SECONDS",
       .help = "Wait this many seconds between searches for a larger PMTU"},
      read_interval);
  // Captures by copy, because `interval` is gone once pmtud_command() returns, while the action
  // stays in the tree.
  auto enable = [=](Run* run) {
    // A given interval also switches detection on, so one request is enough. Without it only the
    // switch is sent, and no interval is chosen here.
    if (auto seconds = run->given.optional(interval))
      return run->order(SetPmtudEnabled{vayl_ipc::EnabledWithSearchInterval{*seconds}});
    return run->order(SetPmtudEnabled{vayl_ipc::PmtudEnabled{true}});
  };
  return group(
      "pmtud",
      "Configure Path MTU Discovery (PMTUD) for MASQUE tunnels (requires elevated privileges)",
      {command("enable", "Enable Path MTU Discovery (PMTUD) for MASQUE tunnels", {interval},
               enable),
       command("disable", "Disable Path MTU Discovery (PMTUD) for MASQUE tunnels",
               orders(SetPmtudEnabled{vayl_ipc::PmtudEnabled{false}})),
       command("reset", "Reset PMTUD setting to use the client-provided default",
               orders(request::ResetPmtudEnabled{}))});
}

// There are three states: on, off, and no choice made here. `reset` is therefore a request of its
// own and not another name for `disable`.
Command mss_clamp_command() {
  return group("doh-mss-clamp", "Configure the DoH TCP MSS clamp setting",
               {command("enable", "Clamp the TCP MSS option on DoH handshake packets",
                        orders(request::SetDohMssClampEnabled{true})),
                command("disable", "Don't clamp the TCP MSS option on DoH handshake packets",
                        orders(request::SetDohMssClampEnabled{false})),
                command("reset", "Follow the API setting (or default)",
                        orders(request::ResetDohMssClampEnabled{}))});
}

// ---- Whereto, and by which protocol ----

Task<CliResult> set_endpoint(Run* run, ip::SocketAddress endpoint) {
  // Possible with the zone of an IPv6 address.
  if (endpoint.to_text().size() > settings::CustomEndpoint::capacity)
    return fails_with(CliError::invalid_input("Endpoints are at most 54 bytes long"));
  // Comes after the test of the size, since a CustomEndpoint has a fixed capacity. An IPv6 address
  // written in full takes 39 characters, and its brackets, colon and five-digit port 8 more, which
  // leaves 7 of the 54 for a zone.
  return run->order(request::SetCustomEndpoint{settings::CustomEndpoint::of(endpoint)});
}

// `reset` uses the same request as `set`, with a default-constructed CustomEndpoint to stand for
// no override.
Command endpoint_command() {
  return group(
      "endpoint",
      "Force the client to connect to the specified IP:PORT endpoint (Gatefold customers must run "
      "this command as a privileged user)",
      {command("set", "Set an override", positional<ip::SocketAddress>("SOCKADDR"), set_endpoint),
       command("reset", "Remove any configured override",
               orders(request::SetCustomEndpoint{settings::CustomEndpoint()}))});
}

// The settings serve only the confirmation. When they are missing, is_proxy is false and the
// protocol is ordered all the same.
Task<CliResult> set_protocol(Run* run, settings::VaylTunnelProtocol protocol) {
  const bool is_proxy =
      run->config && (*run->config)->operation_mode == settings::OperationMode::VaylProxy;
  return run->order(request::SetTunnelProtocol{protocol},
                    confirmation_for(is_proxy, protocol, true));
}

Command protocol_command() {
  using enum settings::VaylTunnelProtocol;
  // The parser maps the word to an enum value, so set_protocol gets one of these two. `reset` goes
  // round it and sends std::nullopt, which leaves the choice to the client's default.
  const auto protocol = one_of<settings::VaylTunnelProtocol>(
      "PROTOCOL",
      {{"MASQUE", Masque, "Use the MASQUE protocol. This is the default behavior"},
       {"WireGuard", Wireguard, "Use the WireGuard protocol. This is the legacy behavior"}});
  return group(
      "protocol", "Modify the preferred tunnel protocol (Consumer only)",
      {command("set", "Set the preferred tunnel protocol", protocol, set_protocol),
       command("reset", "Reset the preferred tunnel protocol and use the client-provided default",
               orders(request::SetTunnelProtocol{std::nullopt}))});
}

Command masque_options_command() {
  using enum settings::MasqueHttpVersion;
  // Each word stands for a whole MasqueProtocolSettings and not just for a version, so the parsed
  // value fits into the request as it is, and `sends` can do the work of a function here.
  const auto options = one_of<settings::MasqueProtocolSettings>(
      "OPTIONS", {{"h3-only", {H3Only}, "Only use MASQUE over HTTP/3 to establish the tunnel"},
                  {"h2-only", {H2Only}, "Only use MASQUE over HTTP/2 to establish the tunnel"},
                  {"h3-with-h2-fallback",
                   {H3WithH2Fallback},
                   "Use MASQUE over HTTP/3 to establish the tunnel, falling back to HTTP/2 if "
                   "HTTP/3 fails ( default )"}});
  return group(
      "masque-options", "Modify the MASQUE tunnel protocol options (Consumer only)",
      {command("set", "Set the preferred MASQUE protocol options", options,
               sends<request::SetMasqueProtocolOptions>),
       command("reset",
               "Reset the preferred MASQUE protocol options and use the client-provided default",
               orders(request::SetMasqueProtocolOptions{std::nullopt}))});
}

// One request carries three states in an optional. `disable` is still an override, with the value
// false; only `reset`, with no value, gives the decision back to the policy or the default.
Command lan_override_command() {
  using Allow = request::SetAllowUnrestrictedLanOverride;
  return group("lan-override",
               "Configure unrestricted LAN inclusion override routes (Consumer only)",
               {command("enable", "Allow automatic LAN override routes for non-RFC1918 subnets",
                        orders(Allow{true})),
                command("disable", "Restrict automatic LAN override routes to RFC1918 subnets",
                        orders(Allow{false})),
                command("reset", "Reset to the value supplied by policy or the client default",
                        orders(Allow{std::nullopt}))});
}

// Over WireGuard the service's answer is lost with the old key. The daemon then needs a time-out
// and another request to learn the outcome, and that request is repeated if the service is silent.
Task<CliResult> rotate_keys(Run* run) {
  constexpr std::chrono::minutes patience(2);
  // The longer time wins: an ipctimeout of 5 seconds becomes 120, while one of 300 stays. It has
  // to be set before the order is sent, as the order waits under it.
  run->client.set_timeout(std::max<async::Duration>(run->options.ipctimeout, patience));
  return run->order(request::RotateKeys{});
}

}  // namespace

// The one function here that other files can call. Each call builds a new tree, whose actions own
// copies of what they use, so it may outlive everything local to the functions above.
Command tunnel_command() {
  return group(
      "tunnel", "Configure tunnel settings",
      {
          command("dump",
                  "Get split tunnel routing dump. For include-only mode, this shows routes NOT "
                  "included",
                  shows(request::GetTunnelRoutes{}, routes_output)),
          host_command(),
          ip_command(),
          command("stats", "Retrieve the stats for the current tunnel connection",
                  shows(request::GetVaylStats{}, tunnel_stats_output)),
          command("rotate-keys", "Generate a new key-pair, keeping the current registration",
                  rotate_keys),
          endpoint_command(),
          hidden(mtu_command()),
          protocol_command(),
          lan_override_command(),
          masque_options_command(),
          hidden(pmtud_command()),
          hidden(mss_clamp_command()),
      });
}

}  // namespace vayl_cli
