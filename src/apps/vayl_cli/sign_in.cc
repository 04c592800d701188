#include "vayl_cli/sign_in.h"

#include <fmt/format.h>
#include <unistd.h>

#include "api_session/access.h"
#include "async/child.h"
#include "browser_sign_in/callback.h"
#include "browser_sign_in/team.h"
#include "error/error.h"
#include "error/try.h"
#include "events/log.h"
#include "platform/paths.h"
#include "settings/global_configuration.h"
#include "text/ascii.h"

namespace vayl_cli {
namespace {

using api_session::AccessUri;

// A launcher that has not ended by then has become the browser.
constexpr auto launcher_patience = std::chrono::seconds(5);

Task<error::Result<>> open_in_browser(std::string url) {
  async::Child::Command open{.program = platform::resolve("/usr/bin/open"), .arguments = {url}};
  for (char** variable = environ; *variable; ++variable) open.environment.emplace_back(*variable);
  auto launcher = CO_TRY(async::Child::start(open));
  auto ended = co_await async::timeout(launcher_patience, launcher.wait());
  if (!ended) std::move(launcher).detach();
  if (!ended || CO_TRY(*ended).success()) co_return {};
  co_return std::unexpected("no application has opened the URL");
}

std::optional<std::string> objection_to_enrolling(const Run* run,
                                                  const settings::GlobalConfiguration& settings,
                                                  const std::string& desired) {
  const auto& current = settings.organization;
  if (settings.allowed_to_leave == false &&
      (!current || current->name != text::to_lower(desired))) {
    return fmt::format(
        "Cannot enroll new team because you already belong to an existing team. Contact your "
        "administrator for details.\n - Desired team: {}\n - Current team: {}",
        desired, current ? current->name : "<could not find a current team>");
  }
  if (run->is_registered != true) return std::nullopt;
  return R"(Old registration is still around. Try running: "vayl-cli registration delete" and )"
         "re-run this command";
}

// The daemon learns of the end either way, so that it stops waiting.
Task<CliResult> end_reauthentication(Run* run, const std::optional<std::string>& host,
                                     const std::string& result) {
  if (result == "success") return run->order(request::NotifyGuildReauthComplete{{host}});
  const std::string failure = "Reauth failed: reauth_result=" + result;
  LOG_WARN("{}", failure);
  return run->order(request::NotifyGuildReauthComplete{},
                    std::unexpected(CliError::invalid_input(failure)));
}

}  // namespace

Task<CliResult> enroll_in_organization(Run* run, std::string typed) {
  const auto settings = CO_TRY(run->config);
  const auto organization = browser_sign_in::team_from_text(typed);
  if (!organization)
    co_return std::unexpected(CliError::failed_to_enroll_into_team(
        "\"" + typed + "\" is no team name. It has letters, digits and hyphens only."));
  if (auto objection = objection_to_enrolling(run, *settings, typed))
    co_return std::unexpected(CliError::failed_to_enroll_into_team(*objection));

  const std::string page = AccessUri::from_settings(*organization, *settings).jwt_url();
  run->console.error(fmt::format(
      "A browser window should open at the following URL:\n\n{}\n\n"
      "If the browser fails to open, please visit the URL above directly in your browser.\n",
      page));
  std::ignore = co_await open_in_browser(page);
  run->console.output("Complete the sign-in in your browser to finish the enrollment.\n");
  co_return std::nullopt;
}

Task<CliResult> reauthenticate(Run* run) {
  auto organization = co_await run->client.send(request::GetOrganization{});
  if (!organization) co_return std::unexpected(CliError::ipc(organization.error()));
  auto config = co_await run->client.send(request::GetAppSettings{});
  if (!config) co_return std::unexpected(CliError::ipc(config.error()));
  if (organization->empty())
    co_return std::unexpected(
        CliError::team_not_found("No team account found. Are you signed in?"));

  const std::string page = AccessUri::from_settings(*organization, **config).reauth_url();
  if (auto opened = co_await open_in_browser(page); !opened)
    co_return std::unexpected(CliError::failed_to_open_browser(opened.error().to_text(), page));
  co_return CliOutput{
      fmt::format("A browser should have opened at the following URL:\n\n{}\n"
                  "If the browser failed to open, please visit the URL above directly in your "
                  "browser.",
                  page),
      json::Object{{"url", page}}};
}

Task<CliResult> take_callback(Run* run, std::string link) {
  LOG_INFO("registration token callback received").with("url", browser_sign_in::redact(link));
  auto refuse = [](const std::string& why) { return fails_with(CliError::invalid_input(why)); };

  const auto callback = browser_sign_in::Callback::from_text(link);
  if (!callback) return refuse(callback.error());
  if (auto result = callback->reauth_result())
    return end_reauthentication(run, callback->host(), *result);
  auto token = callback->token();
  if (!token) return refuse(token.error());
  return run->order(request::GuildRegistration{*std::move(token)});
}

}  // namespace vayl_cli
