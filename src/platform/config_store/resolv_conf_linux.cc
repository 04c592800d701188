#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <iterator>
#include <sstream>

#include "config_store/live_keys.h"
#include "config_store/resolv_conf.h"
#include "config_store/store_files.h"
#include "platform/descriptor.h"
#include "platform/own_network.h"
#include "platform/paths.h"

namespace config_store {

namespace {

std::string resolv_conf_path() { return platform::resolve("/etc/resolv.conf"); }

// Exists from before the store's first own text until the file has been given back.
std::string original_path() { return store_directory() + "/original_resolv.conf"; }

Texts list_of(const Dictionary& keys, std::string_view property) {
  const Texts* texts = keys.texts(property);
  if (!texts) return {};
  // Nothing that was configured as one value may add words or lines.
  Texts words;
  std::ranges::copy_if(*texts, std::back_inserter(words), [](const std::string& text) {
    return !text.empty() && std::ranges::all_of(text, [](unsigned char c) { return c > ' '; });
  });
  return words;
}

// The text for the configured resolvers. Nothing if the network's own text holds.
std::optional<std::string> configured_text(const LiveKeys& live, const std::string& service) {
  auto of_service = read_key("Setup:/Network/Service/" + service + "/DNS");
  Dictionary setup = read_key(tunnel_dns_key).value_or(of_service.value_or(Dictionary()));
  Texts servers = list_of(setup, "ServerAddresses");
  Texts domains = list_of(setup, "SearchDomains");
  if (servers.empty() && domains.empty()) return std::nullopt;

  Dictionary given = parse_resolv_conf(live.given_resolvers(service).value_or(""));
  if (servers.empty()) servers = list_of(given, "ServerAddresses");
  if (domains.empty()) domains = list_of(given, "SearchDomains");
  const std::string* domain = given.text("DomainName");
  if (domains.empty() && domain) domains = {*domain};

  std::string text = "# Made from the system configuration store; changes here do not last.\n";
  if (!domains.empty()) {
    text += "search";
    for (const std::string& each : domains) text += " " + each;
    text += '\n';
  }
  for (const std::string& server : servers) text += "nameserver " + server + "\n";
  return text;
}

// In place, as the file may be mounted elsewhere. It is never empty meanwhile, and never has the
// end of its old text.
platform::Result<> overwrite(std::string text, std::size_t old_size) {
  platform::Descriptor file(open(resolv_conf_path().c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0644));
  if (!file) return platform::last_error();
  auto size = static_cast<off_t>(text.size());
  text.resize(std::max(text.size(), old_size), '\n');
  errno = ENOSPC;  // what a short write means
  if (pwrite(file.get(), text.data(), text.size(), 0) != std::ssize(text) ||
      ftruncate(file.get(), size) != 0) {
    return platform::last_error();
  }
  return {};
}

}  // namespace

Dictionary parse_resolv_conf(const std::string& text) {
  Dictionary keys;
  Texts servers;
  std::istringstream lines(text);
  for (std::string line; std::getline(lines, line);) {
    std::istringstream in(line);
    Texts words(std::istream_iterator<std::string>(in), {});
    if (words.size() < 2) continue;
    if (words[0] == "nameserver") servers.push_back(words[1]);
    if (words[0] == "domain") keys["DomainName"] = words[1];
    if (words[0] == "search") keys["SearchDomains"] = Texts(words.begin() + 1, words.end());
  }
  if (!servers.empty()) keys["ServerAddresses"] = std::move(servers);
  return keys;
}

std::optional<std::string> original_resolv_conf() {
  // In this order: the copy is made before the file is changed.
  auto current = read_file(resolv_conf_path());
  auto original = read_file(original_path());
  return original ? original : current;
}

platform::Result<> render_resolv_conf(const LiveKeys& live) {
  if (auto own = platform::check_own_network(); !own) return own;
  // The keys are read under the lock, so that whoever writes last has seen the last change. It is
  // not on the file itself, where every user could hold it.
  std::error_code shows_below;
  std::filesystem::create_directories(store_directory(), shows_below);
  std::filesystem::create_directories(platform::resolve("/etc"), shows_below);
  platform::Descriptor lock(
      open((store_directory() + "/lock").c_str(), O_RDONLY | O_CREAT | O_CLOEXEC, 0600));
  if (!lock || flock(lock.get(), LOCK_EX) != 0) return platform::last_error();

  std::string current = read_file(resolv_conf_path()).value_or("");
  auto service = live.resolving_service();
  auto configured = service ? configured_text(live, *service) : std::nullopt;
  if (configured && !read_file(original_path())) {
    if (auto kept = replace_file(original_path(), current); !kept) return kept;
  }
  auto given = service ? live.given_resolvers(*service) : original_resolv_conf();
  std::string wanted = configured.value_or(given.value_or(current));
  if (wanted != current) {
    if (auto written = overwrite(wanted, current.size()); !written) return written;
  }
  if (!configured) unlink(original_path().c_str());
  return {};
}

}  // namespace config_store
