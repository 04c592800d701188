// The organisation at which a user signs in.

#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "settings/compliance_environment.h"

namespace browser_sign_in {

// The name that a user has typed, in lower case and without blanks around it. Nothing when it is no
// single label of a host name: it becomes the first part of the host that is given the user's
// password.
std::optional<std::string> team_from_text(std::string_view typed);

// The domain to which the organisations' sign-in hosts belong.
std::string_view access_domain(settings::ComplianceEnvironment environment);
// Where the organisation's users sign in.
std::string access_host(std::string_view team, settings::ComplianceEnvironment environment);
struct Team {
  std::string name;
  settings::ComplianceEnvironment environment{};
  bool operator==(const Team&) const = default;
};
// The organisation to which a host of the access layer belongs; nothing for any other host.
std::optional<Team> team_of_host(std::string_view host);
// Whether `host` is the team's sign-in host. The letter case of the team's name does not matter.
bool is_access_host(std::string_view host, std::string_view team,
                    settings::ComplianceEnvironment environment);

}  // namespace browser_sign_in
