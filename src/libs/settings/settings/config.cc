/*
 * Describes how the identifier of a managed configuration is read and written, and gives its texts
 * for people and for audit logs. A tagged object or a bare name selects the variant, and the delay
 * of a pre-login configuration travels as whole seconds.
 */
#include "settings/config.h"

#include "record/describe.h"

namespace settings {
namespace {

// Half a second rounds up.
std::chrono::seconds to_seconds(const std::chrono::nanoseconds& delay) {
  using namespace std::chrono_literals;
  // `floor` leaves a remainder from zero to just under a second: 2500ms gives 2s and 500ms, hence
  // 3s.
  auto whole = std::chrono::floor<std::chrono::seconds>(delay);
  return delay - whole < 500ms ? whole : whole + 1s;
}

std::chrono::nanoseconds from_seconds(std::chrono::seconds delay) { return delay; }

}  // namespace

DESCRIBE_RECORD(PreLoginOptions) {
  record.field("post_login_delay", post_login_delay)
      .as(to_seconds, from_seconds)
      .or_default()
      .omit_unset();
}

DESCRIBE_UNION(Config) {
  choice.tagged_by("type");
  choice.variant<PreLoginConfig>("pre_login", &PreLoginConfig::options).named("PreLogin");
  choice.variant<SingleConfig>("single").named("Single");
  // Any bare string is a name, even `"single"`; the other variants need their tag.
  choice.untagged<NamedConfig>(&NamedConfig::name).named("Named");
}

std::string Config::to_text() const {
  if (const auto* named = std::get_if<NamedConfig>(this)) return named->name;
  if (const auto* before = std::get_if<PreLoginConfig>(this)) {
    return "pre_login(post_login_delay: " + record::to_debug(before->options) + ")";
  }
  return "<single-config>";
}

std::string Config::to_audit_log_string() const {
  if (const auto* named = std::get_if<NamedConfig>(this)) return named->name;
  return std::holds_alternative<SingleConfig>(*this) ? "<single>" : "<prelogin>";
}

}  // namespace settings
