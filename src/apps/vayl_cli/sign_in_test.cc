#include <filesystem>
#include <fstream>

#include "platform/paths.h"
#include "vayl_cli/diagnostic_log.h"
#include "vayl_cli/test_daemon.h"

namespace vayl_cli {
namespace {

using testing::HasSubstr;

// The launcher notes the URL, and ends with this status.
void install_browser(int status) {
  const std::filesystem::path open = platform::resolve("/usr/bin/open");
  std::filesystem::create_directories(open.parent_path());
  std::ofstream(open) << "#!/bin/sh\necho \"$@\" >\"$0.url\"\nexit " << status << "\n";
  std::filesystem::permissions(open, std::filesystem::perms::owner_all);
}

std::string opened_page() {
  std::string url;
  std::ifstream(platform::resolve("/usr/bin/open.url")) >> url;
  return url;
}

ASYNC_TEST_ON_THREADS(SignIn, AnOrganizationsPageIsOpenedAndAConsumerNeedsNone) {
  TestDaemon daemon;
  EXPECT_EQ((co_await daemon.run("registration new")).sent, R"("new_registration")");

  daemon.config.organization = {"acme"};
  const Ending without_browser = co_await daemon.run("registration new");
  EXPECT_EQ(without_browser.status, 0);
  EXPECT_EQ(without_browser.sent, "");
  EXPECT_THAT(without_browser.errors,
              HasSubstr("\n\nhttps://acme.access.quorvane.example/vayl\n\n"));
  EXPECT_EQ(without_browser.output,
            "Complete the sign-in in your browser to finish the enrollment.\n");

  install_browser(0);
  EXPECT_EQ((co_await daemon.run("registration new other")).status, 0);
  EXPECT_EQ(opened_page(), "https://other.access.quorvane.example/vayl");
}

ASYNC_TEST(SignIn, NeitherALockNorAnOldRegistrationIsPassedBy) {
  TestDaemon daemon;
  daemon.config.allowed_to_leave = false;
  EXPECT_THAT(
      (co_await daemon.run("registration new Other")).errors,
      HasSubstr("\n - Desired team: Other\n - Current team: <could not find a current team>"));
  daemon.config.organization = {"acme"};
  EXPECT_THAT((co_await daemon.run("registration new other")).errors,
              HasSubstr("Current team: acme"));
  daemon.registration.emplace();
  EXPECT_THAT((co_await daemon.run("registration new ACME")).errors,
              HasSubstr("Old registration is still around."));
}

ASYNC_TEST(SignIn, OnlyAtAHostOfTheService) {
  TestDaemon daemon;
  EXPECT_THAT((co_await daemon.run("registration new evil.example/x")).errors,
              HasSubstr("\"evil.example/x\" is no team name."));
}

ASYNC_TEST_ON_THREADS(SignIn, AgainNeedsAnOrganizationAndABrowser) {
  TestDaemon daemon;
  const settings::SharedConfiguration fresh = std::make_shared<settings::GlobalConfiguration>();
  const Replies acme = {std::string("acme"), fresh};
  const std::string page = "https://acme.access.quorvane.example/edge-cgi/access/refresh-identity";

  EXPECT_THAT((co_await daemon.run("debug access-reauth", acme)).errors,
              HasSubstr("complete the sign in: " + page));
  install_browser(0);
  EXPECT_EQ((co_await daemon.run("debug access-reauth", {std::string(), fresh})).errors,
            "No team account found. Are you signed in?\n");
  EXPECT_EQ(opened_page(), "");
  EXPECT_THAT((co_await daemon.run("debug access-reauth", acme)).output, HasSubstr(page));
  EXPECT_EQ(opened_page(), page);
}

ASYNC_TEST(Callback, HandsOnTheFirstTokenAndLogsNone) {
  auto log = std::make_shared<std::string>();
  auto before = events::install(
      diagnostic_log({.output = [log](std::string_view line) { return *log += line, true; }}, 4));
  TestDaemon daemon;
  const Ending ending =
      co_await daemon.run("registration token app://host/auth?a=1&&token=hu%2Bs+h&b&token=hush");
  const Ending malformed = co_await daemon.run("registration token auth?token=hush");
  events::install(before);

  EXPECT_EQ(ending.sent, R"({"guild_registration":"hu+s h"})");
  EXPECT_EQ(malformed.errors, "Failed to parse TokenCallback URL\n");
  EXPECT_THAT(*log, HasSubstr("?a=1&token=%5BREDACTED%5D&b=&token=%5BREDACTED%5D"));
  EXPECT_THAT(*log, testing::Not(testing::ContainsRegex("hush|hu%2B")));
}

ASYNC_TEST(Callback, WithoutATokenAtItsPathIsRefused) {
  TestDaemon daemon;
  EXPECT_EQ((co_await daemon.run("registration token app://host/auth/?token=t")).errors,
            "Invalid token path: /auth/\n");
  EXPECT_EQ((co_await daemon.run("registration token app://host/auth?Token=t")).errors,
            "No valid token found from URL path\n");
}

ASYNC_TEST(Callback, EndsAReauthenticationEitherWayButSucceedsOnlyWithIt) {
  TestDaemon daemon;
  const Ending done = co_await daemon.run("registration token app://host/x?reauth_result=success");
  EXPECT_EQ(done.sent, R"({"notify_guild_reauth_complete":{"callback_url_host":"host"}})");
  EXPECT_EQ(done.output, "Success\n");

  const Ending failed = co_await daemon.run("registration token app://host/x?reauth_result=denied");
  EXPECT_EQ(failed.sent, R"({"notify_guild_reauth_complete":{"callback_url_host":null}})");
  EXPECT_EQ(failed.status, 1);
  EXPECT_EQ(failed.errors, "Reauth failed: reauth_result=denied\n");
}

}  // namespace
}  // namespace vayl_cli
