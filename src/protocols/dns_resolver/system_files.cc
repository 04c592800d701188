/*
 * Turns the text of a hosts file and a resolv.conf into DNS records and resolver settings. Both
 * parsers take their lines from for_each_line, which hands them words that point into the text,
 * and they pass over what they cannot read. So only a failure to read resolv.conf itself makes
 * read_system_config fail; an unreadable hosts file just leaves the settings without one. The
 * reading blocks, and therefore goes through async::blocking.
 */
#include "dns_resolver/system_files.h"

#include <fcntl.h>
#include <net/if.h>

#include <algorithm>
#include <ranges>

#include "async/blocking.h"
#include "error/try.h"
#include "fs/file.h"
#include "platform/paths.h"
#include "text/bytes.h"
#include "text/number.h"

namespace dns_resolver {
namespace {

using Words = std::span<const std::string_view>;

// The file gives no lifetime for its entries, so each record gets a day, in seconds.
constexpr std::uint32_t hosts_ttl = 86400;

// Follows links: only root writes these files, and on a Mac resolv.conf is one.
error::Result<std::string> read_file(const std::string& path) {
  int opened = ::open(platform::resolve(path).c_str(), O_RDONLY | O_CLOEXEC);
  if (opened < 0)
    return std::unexpected(error::Error(platform::last_error().error()).context(path));
  auto bytes = TRY(fs::File(platform::Descriptor(opened)).read_to_end(), path);
  return std::string(text::characters_of(bytes));
}

// Calls `use` with the first word of each line and the others, without comments.
void for_each_line(std::string_view text, auto use) {
  constexpr std::string_view blanks = " \t\r";
  std::vector<std::string_view> words;
  for (auto range : text | std::views::split('\n')) {
    std::string_view line(range);
    // The cut is made even inside a word: "a#b" leaves "a".
    line = line.substr(0, line.find_first_of("#;"));
    words.clear();
    // The last word of a line has no blank after it, so `end` becomes npos. substr then takes the
    // rest of the line, and the next search from npos finds nothing and ends the loop.
    for (std::size_t end = 0, start; (start = line.find_first_not_of(blanks, end)) != line.npos;) {
      end = line.find_first_of(blanks, start);
      words.push_back(line.substr(start, end - start));
    }
    // A keyword without a value is dropped here, which is why the callers may use the front of the
    // others unchecked. The span is good for this call only, as the next line reuses `words`.
    if (words.size() >= 2) use(words.front(), Words(words).subspan(1));
  }
}

std::vector<dns::Name> names_among(Words words) {
  std::vector<dns::Name> names;
  for (std::string_view word : words)
    if (auto name = dns::Name::from_text(word)) names.push_back(name->fully_qualified());
  return names;
}

// "192.0.2.1", "fe80::1%en0".
std::optional<ip::SocketAddress> server_address(std::string_view word) {
  // Without a '%' this is npos, and the whole word is taken as the address.
  std::size_t percent = word.find('%');
  auto address = ip::Address::from_text(word.substr(0, percent));
  if (!address) return std::nullopt;
  ip::SocketAddress server{*address, 53};
  if (percent != word.npos) {
    // A zone may be a number or the name of an interface. if_nametoindex gives 0 for a name it
    // does not know.
    std::string zone(word.substr(percent + 1));
    server.scope = static_cast<std::uint32_t>(
        text::parse_natural(zone).value_or(if_nametoindex(zone.c_str())));
  }
  return server;
}

// The limits are those of the C library.
void apply_option(std::string_view option, ResolverOptions& options) {
  // The name keeps its colon: "ndots:2" splits into "ndots:" and "2". An option without a colon
  // has an empty name, which matches nothing below.
  std::string_view name = option.substr(0, option.find(':') + 1);
  auto value = text::parse_natural(option.substr(name.size()));
  if (!value) return;
  // Limits the value before it is narrowed, so that a huge number cannot wrap round: "ndots:99"
  // becomes 15.
  auto within = [&](std::uint64_t least, std::uint64_t most) {
    return static_cast<unsigned>(std::clamp(*value, least, most));
  };
  if (name == "ndots:") options.ndots = within(0, 15);
  if (name == "timeout:") options.timeout = std::chrono::seconds(within(1, 30));
  // The file counts the first try and `retries` does not: "attempts:3" gives 2, and "attempts:0"
  // is raised to 1 and gives 0.
  if (name == "attempts:") options.retries = within(1, 5) - 1;
}

error::Result<SystemConfig> read_files() {
  auto system = SystemConfig::parse(TRY(read_file("/etc/resolv.conf")));
  if (auto hosts = Hosts::read_system())
    system.config.hosts = std::make_shared<Hosts>(*std::move(hosts));
  return system;
}

}  // namespace

Hosts Hosts::parse(std::string_view text) {
  Hosts hosts;
  for_each_line(text, [&](std::string_view first, Words others) {
    auto address = ip::Address::from_text(first);
    auto names = names_among(others);
    if (!address || names.empty()) return;
    for (const dns::Name& name : names)
      hosts.add(dns::Record::of_address(name, hosts_ttl, *address));
    // An address has the first name that is given for it; block lists give one thousands.
    if (auto reverse = dns::Name::reverse_of(*address); !hosts.records_.contains(reverse))
      hosts.add(dns::Record::of_target(reverse, dns::RecordType::PTR, hosts_ttl, names.front()));
  });
  return hosts;
}

error::Result<Hosts> Hosts::read_system() { return parse(TRY(read_file("/etc/hosts"))); }

void Hosts::add(dns::Record record) {
  auto& known = records_[record.name];
  // Lines that say the same twice leave one record; different addresses of a name stay in the
  // order of the file.
  if (std::ranges::find(known, record) == known.end()) known.push_back(std::move(record));
}

std::vector<dns::Record> Hosts::find(const dns::Question& question) const {
  std::vector<dns::Record> found;
  // A name that is known only with other types gives an empty result, just like an unknown one.
  if (auto entry = records_.find(question.name); entry != records_.end()) {
    for (const dns::Record& record : entry->second)
      if (record.type == question.type) found.push_back(record);
  }
  return found;
}

SystemConfig SystemConfig::parse(std::string_view text) {
  SystemConfig system;
  for_each_line(text, [&](std::string_view keyword, Words values) {
    // Servers add up over the lines, while a later domain, search or option replaces the earlier
    // one.
    if (keyword == "nameserver") {
      // Networks often list a server that knows their own names beside one that does not.
      if (auto address = server_address(values.front()))
        system.config.servers.push_back({.address = *address, .trust_negative_answers = false});
    } else if (keyword == "domain") {
      if (auto names = names_among(values); !names.empty()) system.config.domain = names.front();
    } else if (keyword == "search") {
      system.config.search = names_among(values);
    } else if (keyword == "options") {
      for (std::string_view option : values) apply_option(option, system.options);
    }
  });
  return system;
}

async::Task<error::Result<SystemConfig>> read_system_config() {
  co_return co_await async::blocking(&read_files);
}

}  // namespace dns_resolver
