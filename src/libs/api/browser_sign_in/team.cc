/*
 * Turns typed names into host labels, and maps teams to their sign-in hosts and back.
 * access_host() only joins its arguments, so it expects a name that has been through
 * team_from_text(), where the rules for names are kept.
 */
#include "browser_sign_in/team.h"

#include <algorithm>

#include "product/service_addresses.h"
#include "text/ascii.h"
#include "text/trim.h"

namespace browser_sign_in {

std::optional<std::string> team_from_text(std::string_view typed) {
  // DNS allows no more than 63 bytes in one label.
  constexpr std::size_t longest_label = 63;
  std::string name = text::to_lower(text::trim(typed));
  const bool is_label = !name.empty() && name.size() <= longest_label && name.front() != '-' &&
                        name.back() != '-' && std::ranges::all_of(name, [](char c) {
                          // The ranges are spelled out, so the bytes of a letter such as ü fail
                          // whatever the locale is.
                          return (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') || c == '-';
                        });
  if (!is_label) return std::nullopt;
  return name;
}

std::string_view access_domain(settings::ComplianceEnvironment environment) {
  return environment == settings::ComplianceEnvironment::Normal ? product::access_domain
                                                                : product::fedramp_access_domain;
}

std::string access_host(std::string_view team, settings::ComplianceEnvironment environment) {
  return std::string(team) + "." + std::string(access_domain(environment));
}

// For "Acme.fed.access.quorvane.example" the name is "acme"; the rest differs from the normal
// domain and equals the FedRAMP one. A host without a dot passes as a name but is refused by
// is_access_host().
std::optional<Team> team_of_host(std::string_view host) {
  const auto name = team_from_text(host.substr(0, host.find('.')));
  if (!name) return std::nullopt;
  for (auto environment :
       {settings::ComplianceEnvironment::Normal, settings::ComplianceEnvironment::FedrampHigh})
    if (is_access_host(host, *name, environment)) return Team{*name, environment};
  return std::nullopt;
}

bool is_access_host(std::string_view host, std::string_view team,
                    settings::ComplianceEnvironment environment) {
  const auto dot = host.find('.');
  // All that follows the first dot is compared, so a further label before or after the domain
  // makes the host a different one.
  return dot != host.npos && host.substr(dot + 1) == access_domain(environment) &&
         text::equal_ignoring_case(host.substr(0, dot), team);
}

}  // namespace browser_sign_in
