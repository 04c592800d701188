// The managed policy may hold several configurations. These tell them apart.

#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <variant>

#include "record/record.h"

namespace settings {

struct PreLoginOptions {
  // How long the pre-login configuration stays in force after a user has logged in.
  std::optional<std::chrono::nanoseconds> post_login_delay;
  RECORD(PreLoginOptions);
};

struct PreLoginConfig {
  PreLoginOptions options;
};
struct SingleConfig {};  // the only one
struct NamedConfig {
  std::string name;
};

// Identifies one of the managed configurations.
struct Config : std::variant<SingleConfig, PreLoginConfig, NamedConfig> {
  using variant::variant;
  UNION(Config);

  std::string to_text() const;              // the name, "<single-config>", "pre_login(...)"
  std::string to_audit_log_string() const;  // the name, "<single>", "<prelogin>"
};

}  // namespace settings
