#include <fmt/ranges.h>

#include <algorithm>
#include <ranges>
#include <set>
#include <sstream>
#include <utility>
#include <vector>

#include "packet_filter/nft_script.h"

namespace packet_filter {

namespace {

using routing::Prefix;
using Rules = std::vector<const Rule*>;

const std::string set_beginning = "add set inet ";
constexpr std::size_t least_worth_a_set = 32;  // networks

// The rules of one direction in the order in which the first match decides.
Rules in_deciding_order(std::span<const Rule> rules, Direction direction) {
  Rules quick, others;
  for (const Rule& rule : rules) {
    if (rule.direction != direction && rule.direction != Direction::any) continue;
    (rule.quick ? quick : others).push_back(&rule);
  }
  quick.insert(quick.end(), others.rbegin(), others.rend());
  return quick;
}

// The sets of a table, which both of its chains use.
class Sets {
 public:
  explicit Sets(const std::string& table) : beginning_(set_beginning + table + ' ') {}

  // The right side of a comparison with an address: the one network, or the name of a set.
  std::string match(std::vector<Prefix> networks) {
    bool v6 = networks.front().is_v6;
    std::string elements = elements_of(std::move(networks));
    if (!elements.contains(',')) return elements;
    std::string name = fmt::format("networks_{:016x}", std::hash<std::string>()(elements));
    lines_.insert(beginning_ + name + (v6 ? " { type ipv6_addr;" : " { type ipv4_addr;") +
                  " flags interval; elements = { " + elements + " }; }\n");
    return '@' + name;
  }

  std::string script() const { return fmt::to_string(fmt::join(lines_, "")); }

 private:
  // A set refuses elements that overlap.
  static std::string elements_of(std::vector<Prefix> networks) {
    std::ranges::sort(networks);
    std::string text;
    const Prefix* last = nullptr;
    for (const Prefix& network : networks) {
      if (last && last->contains(network)) continue;
      text += (last ? ", " : "") + network.to_text();
      last = &network;
    }
    return text;
  }

  const std::string beginning_;
  std::set<std::string> lines_;
};

std::vector<std::string> set_lines(const std::string& script) {
  std::vector<std::string> lines;
  std::istringstream text(script);
  for (std::string line; std::getline(text, line);) {
    if (line.starts_with(set_beginning)) lines.push_back(std::move(line));
  }
  return lines;
}

std::vector<std::string> sets_only_in(const std::string& script, const std::string& other) {
  std::vector<std::string> lines = set_lines(script);
  const std::vector<std::string> others = set_lines(other);
  std::erase_if(lines, [&](const std::string& line) { return std::ranges::count(others, line); });
  return lines;
}

std::string address_match(bool v6, bool of_source) {
  return std::string(v6 ? " ip6" : " ip") + (of_source ? " saddr " : " daddr ");
}

// Writes the chain for one direction. When many neighbouring rules differ only in the far end's
// network, they become one rule with a set, which the kernel searches instead of trying a thousand
// rules. Loading takes longer with a new set, which needs a transaction of its own.
class ChainWriter {
 public:
  ChainWriter(const std::string& table, Direction direction, std::uint32_t first_mark,
              std::span<const std::string> bound_interfaces, const std::set<std::uint8_t>& windows,
              Sets& sets)
      : inbound_(direction == Direction::in),
        beginning_("add rule inet " + table + (inbound_ ? " inbound" : " outbound")),
        first_mark_(first_mark),
        bound_interfaces_(bound_interfaces),
        windows_(windows),
        sets_(sets) {}

  std::string write(const Rules& rules) && {
    add(" ct mark " + std::to_string(first_mark_) + " accept");
    for (std::uint8_t window : windows_) {
      add(" ct mark " + mark_of({.window = window}) + " accept");
    }
    for (const std::string& interface : bound_interfaces_) {
      add(" ct mark " + mark_of({.interface = interface}) + interface_match(interface) + " accept");
    }
    for (auto first = rules.begin(); first != rules.end();) {
      auto end = std::find_if(first + 1, rules.end(),
                              [&](const Rule* rule) { return !folds(**first, *rule); });
      add_run({first, end});
      first = end;
    }
    return std::move(script_);
  }

 private:
  auto& far_end(auto& rule) const { return inbound_ ? rule.from : rule.to; }
  const Endpoint& near_end(const Rule& rule) const { return inbound_ ? rule.to : rule.from; }

  bool folds(const Rule& first, Rule next) const {
    if (!far_end(first).network || !far_end(next).network) return false;
    far_end(next).network = far_end(first).network;
    return first == next;
  }

  void add_run(std::span<const Rule* const> run) {
    const Rule& rule = *run.front();
    if (!far_end(rule).network) return add_rule(rule, "");
    for (bool v6 : {false, true}) {
      std::vector<Prefix> networks;
      for (const Rule* each : run) {
        const Prefix& network = *far_end(*each).network;
        if (network.is_v6 == v6) networks.push_back(network.masked());
      }
      if (networks.size() >= least_worth_a_set) {
        add_rule(rule, address_match(v6, inbound_) + sets_.match(std::move(networks)));
      } else {
        for (const Prefix& each : networks)
          add_rule(rule, address_match(v6, inbound_) + each.to_text());
      }
    }
  }

  void add_rule(const Rule& rule, const std::string& far_match) {
    constexpr const char* families[] = {"", " meta nfproto ipv4", " meta nfproto ipv6"};
    constexpr const char* protocols[] = {"", " meta l4proto 1", " meta l4proto 6",
                                         " meta l4proto 17", " meta l4proto 58"};
    std::string match = interface_match(rule.interface);
    match += families[std::to_underlying(rule.family)];
    match += far_match;
    if (const auto& near = near_end(rule).network) {
      match += address_match(near->is_v6, !inbound_) + near->masked().to_text();
    }
    match += protocols[std::to_underlying(rule.protocol)];
    std::string transport = rule.protocol == Protocol::tcp ? " tcp" : " udp";
    if (rule.from.port) match += transport + " sport " + std::to_string(*rule.from.port);
    if (rule.to.port) match += transport + " dport " + std::to_string(*rule.to.port);
    if (rule.echo_requests_only) match += " icmp type echo-request";
    if (rule.user) match += " meta skuid " + std::to_string(*rule.user);

    switch (rule.action) {
      case Action::pass:
        if (rule.keep_state) match += " ct mark set " + mark_of(rule);
        return add(match + " accept");
      case Action::drop:
        return add(match + " drop");
      case Action::refuse:
        if (rule.protocol == Protocol::any) add(match + " meta l4proto 6 reject with tcp reset");
        return add(match + (rule.protocol == Protocol::tcp ? " reject with tcp reset" : " reject"));
    }
  }

  std::string interface_match(const std::string& interface) const {
    if (interface.empty()) return "";
    return std::string(inbound_ ? " iifname \"" : " oifname \"") +
           (interface == "lo0" ? "lo" : interface) + '"';
  }

  // A connection through a tunnel has a mark that counts only there. With the common one it would
  // go on in clear as soon as its route is gone. That of a window counts while the window is open.
  std::string mark_of(const Rule& rule) const {
    if (rule.window != 0) return std::to_string(first_mark_ + rule.window);
    if (rule.interface.empty()) return std::to_string(first_mark_);
    auto place = std::ranges::find(bound_interfaces_, rule.interface) - bound_interfaces_.begin();
    return std::to_string(first_mark_ + most_windows + place);
  }

  void add(const std::string& rule) { script_ += beginning_ + rule + '\n'; }

  const bool inbound_;
  const std::string beginning_;
  const std::uint32_t first_mark_;
  const std::span<const std::string> bound_interfaces_;
  const std::set<std::uint8_t>& windows_;
  Sets& sets_;
  std::string script_;
};

// The chains are kept from load to load and only emptied: a packet that passed a new hook just
// before the change and the old hook just after it would meet no rule at all.
std::string frame_of(const std::string& table) {
  struct Hook {
    std::string chain, hook, priority, rules;
  };
  // A forwarded packet must pass the inbound rules and then the outbound ones. Equal priorities do
  // not give this order, and the mark of a rule that lets a packet out would also let it in.
  const Hook hooks[] = {{"input", "input", "filter", "inbound"},
                        {"output", "output", "filter", "outbound"},
                        {"forward_in", "forward", "filter", "inbound"},
                        {"forward_out", "forward", "filter + 1", "outbound"}};
  std::string in_table = " inet " + table + " ";
  std::string script = "add table inet " + table + "\nflush table inet " + table + "\n";
  script += "add chain" + in_table + "inbound\nadd chain" + in_table + "outbound\n";
  for (const auto& [chain, hook, priority, rules] : hooks) {
    script += "add chain" + in_table + chain + " { type filter hook " + hook + " priority " +
              priority + "; policy accept; }\n";
    script += "add rule" + in_table + chain + " jump " + rules + "\n";
  }
  return script;
}

}  // namespace

bool is_plain_name(std::string_view name) {
  return !name.empty() && std::ranges::all_of(name, [](unsigned char c) {
    return c > ' ' && !std::string_view("\"\\*;#/").contains(static_cast<char>(c));
  });
}

std::string add_new_sets(const std::string& wanted, const std::string& existing) {
  std::string script;
  for (const std::string& line : sets_only_in(wanted, existing)) script += line + '\n';
  return script;
}

// A set that somebody else has removed already is created first, empty, or the script would fail.
std::string remove_old_sets(const std::string& wanted, const std::string& existing) {
  std::string script;
  for (const std::string& line : sets_only_in(existing, wanted)) {
    const auto name_end = line.find(" {");
    script += line.substr(0, line.find(" elements")) + " }\n";
    script += "delete" + line.substr(3, name_end - 3) + '\n';
  }
  return script;
}

Result<NftScript> nft_script(const std::string& table, std::span<const Rule> rules,
                             std::uint32_t first_mark) {
  std::vector<std::string> bound_interfaces;
  std::set<std::uint8_t> windows;
  for (const Rule& rule : rules) {
    if (rule.window != 0) windows.insert(rule.window);
    if (rule.interface.empty()) continue;
    if (!is_plain_name(rule.interface)) {
      return std::unexpected(Error{"invalid interface name: " + rule.interface});
    }
    if (rule.keep_state && !std::ranges::count(bound_interfaces, rule.interface)) {
      bound_interfaces.push_back(rule.interface);
    }
  }
  if (bound_interfaces.size() + most_windows > marks_of_anchor) {
    return std::unexpected(Error{"too many interfaces with states"});
  }
  Sets sets(table);
  std::string script = frame_of(table);
  for (Direction direction : {Direction::in, Direction::out}) {
    script += ChainWriter(table, direction, first_mark, bound_interfaces, windows, sets)
                  .write(in_deciding_order(rules, direction));
  }
  return NftScript{sets.script(), std::move(script)};
}

}  // namespace packet_filter
