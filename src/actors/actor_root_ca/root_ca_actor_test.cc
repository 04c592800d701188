#include "actor_root_ca/root_ca_actor.h"

#include <gmock/gmock.h>

#include "api_client/testing.h"
#include "async/testing.h"
#include "fs/file.h"
#include "paths/paths.h"
#include "platform/temporary_root.h"
#include "registration/registration.h"
#include "tls/test_server.h"

namespace actor_root_ca {
namespace {

using namespace std::chrono_literals;

registration::RegistrationState of_an_organization() {
  auto made = std::make_shared<registration::Registration>();
  made->secrets.registration_id = identifiers::GuildRegistrationId{uuid::Uuid::random()};
  made->secrets.account_id = identifiers::AccountId{uuid::Uuid::random()};
  return registration::Registered{made};
}

// Without the system's tool no certificate can be installed.
ASYNC_TEST(RootCa, TriesAFailedInstallationAgainWithPausesThatGrow) {
  platform::TemporaryRoot root;
  EXPECT_TRUE(paths::create_data_dir());
  auto pem = fs::read_to_string_nofollow(tls::TestAuthority().certificate()).value();
  const std::vector<cert_utils::AccountCertificate> one = {
      {.id = uuid::Uuid::random(), .certificate = cert_utils::CertPem::from_text(pem).value()}};

  bus::TestBus bus;
  int asked = 0;
  bus.fake([&](api_client::ApiActorCommand command) {
    ++asked;
    command.reply.send({api_endpoints::AnyAnswer::of(one)});
  });
  bus.add<RootCaActor>(async::watch(of_an_organization()).receiver);
  bus.start();
  co_await async::sleep(3min);
  EXPECT_GE(asked, 2);
  co_await async::sleep(24h);
  EXPECT_THAT(asked, testing::AllOf(testing::Ge(15), testing::Le(35)));
}

}  // namespace
}  // namespace actor_root_ca
