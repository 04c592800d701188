#include "posture_identity/identity_provider.h"

#include <cstdlib>
#include <fstream>

#include "api_client/testing.h"
#include "api_endpoints/credentials.h"
#include "async/testing.h"
#include "fs/file.h"
#include "platform/paths.h"
#include "platform/temporary_root.h"

namespace posture_identity {
namespace {

using namespace std::chrono_literals;
using api_endpoints::DpSignatureRequest;

// The service, which signs for two days.
struct Service {
  Service() {
    shell(
        "openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -keyout ca.key "
        "-out ca.crt -subj /CN=Issuer/OU=GF-Client");
  }

  void sign(api_client::FakeApi::Call call) const {
    std::ofstream(folder + "device.csr") << call.request.as<DpSignatureRequest>()->csr;
    shell("openssl x509 -req -in device.csr -CA ca.crt -CAkey ca.key -days 2 -out device.crt");
    auto certificate = fs::read_to_string_nofollow(folder + "device.crt").value();
    call.answer(record::to_json(api_endpoints::DpSignatureResponse{certificate}));
  }
  void shell(const std::string& command) const {
    EXPECT_EQ(std::system(("cd " + folder + " && (" + command + ") 2>/dev/null").c_str()), 0);
  }

  platform::TemporaryRoot root;
  const std::string folder = platform::resolve("/");
};

std::shared_ptr<const registration::Registration> of_an_organization() {
  auto made = std::make_shared<registration::Registration>();
  const identifiers::AccountId account{uuid::Uuid::random()};
  made->secrets.registration_id = identifiers::GuildRegistrationId{uuid::Uuid::random()};
  made->secrets.account_id = account;
  made->config.registration_id = made->secrets.registration_id;
  made->config.account = registration::VaylAccount::Team{account, {}, "acme"};
  return made;
}

async::Task<> sleep_past_the_expiry(async::Runtime* runtime) {
  const Service service;
  const auto registration = of_an_organization();
  auto statuses = async::unbounded_channel<daemon_status::ConnectionStatus>();
  bus::TestBus bus;
  api_client::FakeApi api(bus);
  bus.start();

  MtlsIdentityProvider provider{daemon_status::ConnectingStatusUpdater(statuses.sender)};
  auto started = async::spawn("start", provider.ensure_mtls_identity(registration));
  service.sign(co_await api.next());
  EXPECT_TRUE((co_await started.wait()).value());
  EXPECT_FALSE(co_await async::timeout(1h, api.next()));

  // The Mac sleeps for three days, in which only the calendar goes on.
  runtime->set_wall_time(async::wall_now() + 72h);
  EXPECT_TRUE(co_await async::timeout(2min, api.next()));
}

TEST(PostureIdentity, IsRenewedSoonAfterTheMacHasSleptPastItsExpiry) {
  async::Runtime runtime({.test_clock = true});
  runtime.block_on(sleep_past_the_expiry(&runtime));
}

}  // namespace
}  // namespace posture_identity
