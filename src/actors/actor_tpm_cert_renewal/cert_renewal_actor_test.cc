#include "actor_tpm_cert_renewal/cert_renewal_actor.h"

#include <openssl/x509.h>

#include "async/test_sleep.h"
#include "async/testing.h"
#include "bus/send.h"
#include "bus/testing.h"
#include "cert_utils/certificate.h"
#include "registration/registration.h"
#include "vayl_ipc/messages.h"

namespace actor_tpm_cert_renewal {
namespace {

using namespace std::chrono_literals;
using namespace registration;

RegistrationState with_certificate_aged(std::chrono::seconds age) {
  auto certificate =
      cert_utils::Certificate::create(cert_utils::KeyPair::generate().value()).value();
  X509* x509 = certificate.to_boring();
  auto issued = std::chrono::floor<std::chrono::seconds>(async::wall_now() - age);
  ASN1_TIME_set_posix(X509_getm_notBefore(x509), issued.time_since_epoch().count());
  X509_sign(x509, certificate.key().to_boring(), EVP_sha256());
  std::vector<std::uint8_t> der(i2d_X509(x509, nullptr));
  auto* end = der.data();
  i2d_X509(x509, &end);

  auto made = std::make_shared<Registration>();
  made->secrets.registration_persistence =
      Hardware{.certificate = cert_utils::CertPem::from_der(der)};
  return Registered{made};
}

ASYNC_TEST(CertRenewal, AsksEveryHourFromTheFourteenthDayUntilThereIsANewOne) {
  int asked = 0;
  bus::TestBus bus;
  bus.fake([&](vayl_ipc::ConfigRequest<vayl_ipc::request::RenewApiCertificate>) {
    ++asked;
    return vayl_ipc::IpcResponse(vayl_ipc::IpcStatus::Timeout);
  });
  bus.add<TpmCertRenewalActor>(async::watch(with_certificate_aged(14 * 24h - 90min)).receiver);
  bus.start();
  co_await async::sleep(1min);
  for (int expected : {0, 1, 2}) {
    co_await async::sleep(1h);
    EXPECT_EQ(asked, expected);
  }

  co_await bus::send_update(RegistrationChanged{with_certificate_aged(0s)});
  co_await async::sleep(13 * 24h);
  co_await bus::send_update(RegistrationChanged{Missing{}});
  co_await async::sleep(2 * 24h);
  EXPECT_EQ(asked, 2);
}

ASYNC_TEST(CertRenewal, LooksSoonAfterTheMacHasSlept) {
  int asked = 0;
  bus::TestBus bus;
  bus.fake([&](vayl_ipc::ConfigRequest<vayl_ipc::request::RenewApiCertificate>) {
    ++asked;
    return vayl_ipc::IpcResponse(vayl_ipc::IpcStatus::Success);
  });
  bus.add<TpmCertRenewalActor>(async::watch(with_certificate_aged(1h)).receiver);
  bus.start();
  co_await async::sleep(5min);
  async::let_system_sleep(90 * 24h);
  // A Mac that wakes again and again does not put the check off.
  for (int i = 0; i < 4; ++i) {
    co_await bus::send_update(network_info::PowerStatusChanged{machine::PowerStatus::Wakeup});
    co_await async::sleep(20s);
  }
  EXPECT_EQ(asked, 2);
}

// Some Macs are never awake for an hour between two starts.
ASYNC_TEST(CertRenewal, BeginsSoonAfterTheStart) {
  bool is_asked = false;
  bus::TestBus bus;
  bus.fake([&](vayl_ipc::ConfigRequest<vayl_ipc::request::RenewApiCertificate>) {
    is_asked = true;
    return vayl_ipc::IpcResponse(vayl_ipc::IpcStatus::Success);
  });
  bus.add<TpmCertRenewalActor>(async::watch(with_certificate_aged(90 * 24h)).receiver);
  bus.start();
  co_await async::sleep(1min);
  EXPECT_TRUE(is_asked);
}

}  // namespace
}  // namespace actor_tpm_cert_renewal
