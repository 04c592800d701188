/*
 * Runs the provider against a small certificate authority made with the openssl command line,
 * whose files lie under a temporary root. A fake on the bus signs each request and counts it, and
 * the tests judge the provider by that count. The runtime's clock is simulated, but openssl dates
 * certificates by the real one, so each test first sets the simulated wall time to the real time.
 */
#include "posture_identity/identity_provider.h"

#include <gtest/gtest.h>

#include <fstream>

#include "api_client/testing.h"
#include "api_endpoints/credentials.h"
#include "async/runtime.h"
#include "fs/file.h"
#include "platform/paths.h"
#include "platform/temporary_root.h"

namespace posture_identity {
namespace {

using namespace std::chrono_literals;

// Signs a certificate for two days, the next one for four and so on, counted from the real time.
struct Service {
  Service() {
    shell(
        "openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -keyout ca.key "
        "-out ca.crt -subj /CN=Issuer/OU=gf-client");
    bus.fake([this](api_client::ApiActorCommand command) {
      ++requests;
      api_client::FakeApi::Call call{std::move(command)};
      // The temporary stream closes at the end of this statement, so the request is fully written
      // before openssl reads it.
      std::ofstream(file("csr")) << call.request.as<api_endpoints::DpSignatureRequest>()->csr;
      shell("openssl x509 -req -in csr -CA ca.crt -CAkey ca.key -out crt -days " +
            std::to_string(2 * requests));
      api_endpoints::DpSignatureResponse signature{
          fs::read_to_string_nofollow(file("crt")).value()};
      call.answer(record::to_json(signature));
    });
    bus.start();
  }

  void shell(const std::string& command) {
    EXPECT_EQ(std::system(("cd " + file("") + " && (" + command + ") 2>/dev/null").c_str()), 0);
  }
  std::string file(const std::string& name) { return platform::resolve("/" + name); }

  // The bus is declared last and so destroyed first, while the root and the counter that its
  // handler uses still exist.
  platform::TemporaryRoot root;
  int requests = 0;
  bus::TestBus bus;
};

// The account must be a team's: get_device_id fails for a registration without an organisation.
std::shared_ptr<const registration::Registration> of_an_organization() {
  registration::Registration made;
  uuid::Uuid id = uuid::Uuid::random();
  made.config.account = registration::VaylAccount::Team{.id = {id}};
  made.config.registration_id = made.secrets.registration_id = identifiers::GuildRegistrationId{id};
  made.secrets.api_token = {id};
  return std::make_shared<const registration::Registration>(std::move(made));
}

async::Task<> sleep_past_the_expiry(async::Runtime* runtime) {
  runtime->set_wall_time(std::chrono::system_clock::now());
  Service service;
  auto registration = of_an_organization();
  auto [statuses, reports] = async::unbounded_channel<daemon_status::ConnectionStatus>();
  MtlsIdentityProvider provider{daemon_status::ConnectingStatusUpdater(statuses)};
  EXPECT_TRUE(co_await provider.ensure_mtls_identity(registration));
  // The first certificate lasts 48 hours and is due two minutes before that, so after 47 hours
  // there must be no second request.
  co_await async::sleep(47h);
  EXPECT_EQ(service.requests, 1);

  // Timers stand still while the system sleeps; the calendar goes on.
  runtime->set_wall_time(async::wall_now() + 10h);
  co_await async::sleep(1min);
  EXPECT_EQ(service.requests, 2);
  co_await provider.stop();
}

TEST(PostureIdentity, IsRenewedInTimeThoughTheSystemHasSlept) {
  async::Runtime runtime({.test_clock = true});
  runtime.block_on(sleep_past_the_expiry(&runtime));
}

async::Task<> ensure_without_the_key(async::Runtime* runtime) {
  runtime->set_wall_time(std::chrono::system_clock::now());
  Service service;
  auto registration = of_an_organization();
  // Each round has a new provider, so just the keychain carries over. The first round finds
  // nothing and asks for a certificate, the second asks again because the key is gone, and the
  // third finds the identity of the second: two requests in all.
  for (bool is_key_lost : {false, true, false}) {
    if (is_key_lost) service.shell("rm var/db/platform/keychain/certificates/*.key");
    auto [statuses, reports] = async::unbounded_channel<daemon_status::ConnectionStatus>();
    MtlsIdentityProvider provider{daemon_status::ConnectingStatusUpdater(statuses)};
    EXPECT_TRUE(co_await provider.ensure_mtls_identity(registration));
    co_await provider.stop();
  }
  EXPECT_EQ(service.requests, 2);
}

TEST(PostureIdentity, IsMadeAnewWhenItsPrivateKeyIsGone) {
  async::Runtime runtime({.test_clock = true});
  runtime.block_on(ensure_without_the_key(&runtime));
}

}  // namespace
}  // namespace posture_identity
