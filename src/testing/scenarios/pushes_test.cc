// What the service pushes to a device, and how that answers; and what its user may reach.

#include <fmt/format.h>

#include "async/channel.h"
#include "scenarios/administrator.h"
#include "scenarios/product.h"
#include "timing/date_time.h"
#include "vayl_ipc/transient_update.h"

namespace scenarios {
namespace {

using namespace testing;

std::string now() { return timing::DateTime(std::chrono::system_clock::now()).to_text(); }

class Pushes : public Product {
 protected:
  const Administrator administrator{bed};

  // The number of unacknowledged notifications, of all since the device listens.
  std::ptrdiff_t unacknowledged() const {
    const std::string listing = bed({"notifications"});
    std::ptrdiff_t count = 0;
    for (std::size_t at = 0; (at = listing.find(R"("acknowledged":false)", at)) != listing.npos;
         ++at)
      ++count;
    return count;
  }
  void wait_until_acknowledged() const {
    bed::wait_until("the acknowledgements", [&] { return unacknowledged() == 0; });
  }
  void change_policy(const std::string& support_url) const {
    bed.set_policy(R"({"support_url": ")" + support_url + "\"}");
    bed::wait_until("the policy to arrive",
                    [&] { return ask(request::GetSupportUrl{}) == support_url; });
  }
};

TEST_F(Pushes, BringAChangedPolicyUnasked) {
  const std::string id = enrol_unattended("<key>hardware_backed_registration</key><true/>");
  EXPECT_EQ(bed.wait_for_request("notifications").certificate, id);
  for (const char* url : {"https://one.example", "https://me:hidden@two.example"})
    change_policy(url);
  wait_until_acknowledged();
  EXPECT_THAT(bed.requests("notifications"), SizeIs(1));  // on the same socket
  EXPECT_THAT(mac.daemon_log(), Not(HasSubstr("hidden")));
}

TEST_F(Pushes, AreNotLostHoweverManyComeAndWhateverTheSocketDoes) {
  enrol();
  bed.wait_for_request("notifications");
  bed({"listeners", "ping"});
  bed({"notify", "--times", "1000",
       R"({"type": "notification", "data": {"action": "client-notification", "timestamp": ")" +
           now() +
           R"(", "correlation_id": "", "title": "Blocked", "msg": "By rule", "support_url": ""}})"});
  administrator.push_emergency(true);
  mac.wait_for_status("Admin directed disconnect");
  wait_until_acknowledged();
  EXPECT_THAT(bed.requests("notifications"), SizeIs(1));

  // A service that hangs up each time is not asked in a circle.
  bed({"listeners", "turn-away"});
  bed.wait_for_request("notifications", 2);
  bed({"policy", R"({"support_url": "https://later.example"})"});
  std::this_thread::sleep_for(std::chrono::seconds(5));
  EXPECT_THAT(bed.requests("notifications"), SizeIs(2));
  bed({"listeners", "serve"});
  bed::wait_until("what was missed",
                  [&] { return ask(request::GetSupportUrl{}) == "https://later.example"; });
  wait_until_acknowledged();
}

// Returns the first update for the app after `cause` that contains `wanted`; "" if none comes.
async::Task<std::string> wait_for_update(std::string wanted, std::function<void()> cause) {
  auto [sender, updates] = async::unbounded_channel<vayl_ipc::TransientUpdate>();
  auto client = co_await vayl_ipc::AsyncIpcClient::connect();
  if (!client) co_return client.error().to_text();
  client->set_updates_callback([sender](const auto& update) { sender.send(update); });
  std::ignore = co_await client->send(request::GetOrganization{});  // it is a client from here on
  cause();
  for (;;) {
    auto update = co_await async::timeout(bed::patience, updates.receive());
    if (!update || !*update) co_return "";
    if (auto text = record::to_json(**update); text.contains(wanted)) co_return text;
  }
}

TEST_F(Pushes, HaveTheMacSignInAgainByItself) {
  enrol_unattended();
  bed.wait_for_request("notifications");
  administrator.let_sign_ins_expire();
  EXPECT_EQ(bed.wait_for_request("execute_access_reauth").status, 200);
  mac.wait_for_log("Service token reauth succeeded");
}

TEST_F(Pushes, HaveTheUserSignInAgain) {
  enrol();
  bed.wait_for_request("notifications");
  async::Runtime runtime({.threads = 2});
  EXPECT_THAT(runtime.block_on(
                  wait_for_update("guild_reauth", [&] { administrator.let_sign_ins_expire(); })),
              HasSubstr("guild_reauth"));
  const auto visit =
      mac.run({"curl", "--silent", "--output", "/dev/null", "--write-out", "%{redirect_url}",
               "https://acme.access.quorvane.example/edge-cgi/access/refresh-identity"});
  EXPECT_THAT(visit.output, HasSubstr("reauth_result=success"));
  EXPECT_THAT(
      runtime.block_on(wait_for_update("guild_reauth_complete",
                                       [&] { mac.cli({"registration", "token", visit.output}); })),
      HasSubstr("acme.access.quorvane.example"));
}

TEST_F(Pushes, HaveTheAppSignInAgainSilently) {
  bed({"org", R"({"registration": {"entra_properties": {"tenant_id": "tenant", "client_id": "app",
                                                       "scopes": ["openid"]}}})"});
  bed.set_policy(R"({"enable_device_credential_authentication": true})");
  enrol();
  bed.wait_for_request("notifications");
  async::Runtime runtime({.threads = 2});
  const std::string asked = runtime.block_on(
      wait_for_update("request_sso_token", [&] { administrator.let_sign_ins_expire(); }));
  EXPECT_THAT(asked, HasSubstr(R"("openid")"));
  const std::size_t id = asked.find(R"("id":")") + 6;
  const auto fetches = bed.requests("get_registration_config").size();
  ask(request::ReportSsoToken{
      {uuid::Uuid::from_text(asked.substr(id, 36)).value(),
       vayl_ipc::SsoTokens{secret::Text("an-identity-token"), secret::Text("an-access-token")}}});
  EXPECT_THAT(bed.wait_for_request("submit_idp_token").body,
              AllOf(HasSubstr("an-identity-token"), HasSubstr("an-access-token")));
  bed.wait_for_request("get_registration_config", fetches + 1);
  EXPECT_THAT(mac.daemon_log(),
              Not(AnyOf(HasSubstr("an-identity-token"), HasSubstr("an-access-token"))));
}

using Targets = Product;

TEST_F(Targets, AreListedPageByPage) {
  const std::string network = "00000000-0000-0000-0000-00000000000a";
  std::string targets;
  for (int i = 0; i < 60; ++i) {
    targets += fmt::format(
        R"({}{{"id": "{}", "hostname": "host-{}", "protocol": "SSH", "port": 22,)"
        R"("ips": [{{"ip": "10.0.0.{}", "vnet": "{}"}}], "attributes": {{}}, "usernames": []}})",
        i ? "," : "", uuid::Uuid::random().to_text(), i, i + 1, network);
  }
  bed({"org", R"({"targets": [)" + targets + "]}"});
  bed.set_policy(R"({"virtual_networks": {"default": ")" + network + R"(", "allowed": [")" +
                 network + R"("], "networks": [{"id": ")" + network +
                 R"(", "name": "office", "comment": ""}]}})");
  start();
  EXPECT_NE(mac.run_cli({"target", "list"}).status, 0);
  mac.cli({"registration", "token", bed.sign_in_url()});

  const std::string all = mac.cli({"target", "list", "--per-page", "7"});
  EXPECT_THAT(all, AllOf(HasSubstr("host-0 "), HasSubstr("host-59 "), HasSubstr("(office)"),
                         HasSubstr("Displaying 60 results. No results left.")));
  const std::string some = mac.cli({"target", "list", "--per-page", "7", "--max-items", "30"});
  EXPECT_THAT(some, AllOf(HasSubstr("host-29 "), Not(HasSubstr("host-30 "))));
  const std::string page = some.substr(some.rfind(' ') + 1);
  EXPECT_THAT(mac.cli({"target", "list", "--per-page", "7", "--page-id", page}),
              AllOf(Not(HasSubstr("host-29 ")), HasSubstr("host-30 "), HasSubstr("host-59 ")));
}

}  // namespace
}  // namespace scenarios
