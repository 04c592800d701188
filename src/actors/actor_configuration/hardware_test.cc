// Registrations that are bound to a key of this Mac's hardware.

#include <openssl/x509.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "actor_configuration/test_device.h"
#include "api_endpoints/credentials.h"
#include "cert_utils/certificate.h"
#include "fs/directory.h"
#include "platform/paths.h"
#include "tpm/store.h"

namespace actor_configuration {
namespace {

using namespace api_endpoints;

// Tests registrations whose key lives in this Mac's hardware, against files below the paths that
// platform::resolve() gives. enrol() prescribes the policy and makes a stored registration with a
// real key and a certificate of chosen length; a test then damages, expires or deletes one part
// before or after the start and checks whether the registration stays, is replaced or is still
// deleted at the service. A login is played by a console file, since on macOS /dev/console belongs
// to whoever is logged in.
void log_in() {
  const std::string console = platform::resolve("/dev/console");
  EXPECT_TRUE(fs::create_dir_all_safe(platform::resolve("/dev")));
  EXPECT_TRUE(fs::create_file_nofollow(console));
  // Only root can give a file away, and only root needs to: with another user running the tests,
  // the new file already belongs to somebody other than root.
  if (::geteuid() == 0) EXPECT_EQ(::chown(console.c_str(), 501, 501), 0);
}

// Removes what the keys of this Mac are sealed with.
void move_to_another_mac() {
  EXPECT_TRUE(std::filesystem::remove(platform::resolve("/var/db/platform/secure_enclave/secret")));
}

cert_utils::CertPem certificate_that_ends(timing::WallTime end) {
  auto certificate =
      cert_utils::Certificate::create(cert_utils::KeyPair::generate().value()).value();
  X509* x509 = certificate.to_boring();
  auto seconds = std::chrono::floor<std::chrono::seconds>(end).time_since_epoch();
  ASN1_TIME_set_posix(X509_getm_notAfter(x509), seconds.count());
  // The end is part of what the signature covers, so the certificate has to be signed again after
  // the change.
  X509_sign(x509, certificate.key().to_boring(), EVP_sha256());
  // The first call only measures the length. The second writes and moves the pointer it is given
  // to the end, which is why it gets `out` and not the vector's own.
  std::vector<std::uint8_t> der(i2d_X509(x509, nullptr));
  auto* out = der.data();
  i2d_X509(x509, &out);
  return cert_utils::CertPem::from_der(der);
}

// Enrolled unattended. The daemon is not started yet.
Task<registration::Registration> enrol(async::Duration certificate_lasts) {
  co_await prescribe("acme", service_token + "<key>hardware_backed_registration</key><true/>");
  auto stored = registration_by_token("acme");
  // The key really exists in the store, so a test that needs it lost or deleted has to do that
  // itself afterwards.
  stored.secrets.registration_persistence =
      registration::Hardware{(co_await tpm::TpmStore().create_key()).value().key_id(),
                             certificate_that_ends(async::wall_now() + certificate_lasts)};
  co_return stored;
}

ASYNC_TEST(HardwareKey, ThatThisMacDoesNotHaveIsReplacedOnceAUserHasLoggedIn) {
  TestDevice device;
  auto stored = co_await enrol(24h);
  // Comes after enrol(), so that the registration names a key that was good once and can no longer
  // be opened.
  move_to_another_mac();
  co_await device.start_with(stored);
  // As long as nobody has logged in, a key that does not open is no proof that it is lost, and the
  // registration stays even after an hour.
  co_await async::sleep(1h);
  EXPECT_TRUE(device.active());

  log_in();
  // The login alone does not condemn the key either. After four minutes the registration is still
  // there; after eight it has been given up and the service token is used.
  co_await async::sleep(4min);
  EXPECT_TRUE(device.active());
  EXPECT_EQ(device.waiting<ServiceTokenRegistrationRequest>(), 0u);
  co_await async::sleep(4min);
  EXPECT_FALSE(device.active());
  EXPECT_EQ(device.waiting<ServiceTokenRegistrationRequest>(), 1u);
}

// Without it, the user would have to sign in again.
ASYNC_TEST(HardwareKey, OutlastsATypoInThePolicyThatWantsIt) {
  const std::string wanted = "<key>hardware_backed_registration</key><true/>";
  TestDevice device;
  auto stored = co_await enrol(24h * 365);
  // Signed in by a user, so no service token could bring the registration back if it were dropped.
  stored.secrets.stored_auth_method = registration::Access();
  co_await prescribe("acme", wanted);
  co_await device.start_with(stored);
  // The bare ampersand is not valid XML, so the policy cannot be read as a whole. The check below
  // confirms that the wish for a hardware key is really gone from the settings meanwhile.
  co_await prescribe("acme", wanted + "<string>a&b</string>");
  co_await async::sleep(1h);
  EXPECT_FALSE(device.output->settings.configuration().value()->hardware_backed_registration);
  co_await prescribe("acme", wanted);
  co_await async::sleep(1h);
  EXPECT_TRUE(device.active());
  EXPECT_EQ(device.waiting<DeleteRegistrationRequest>(), 0u);
}

ASYNC_TEST(HardwareKey, WhoseCertificateHasExpiredAndIsRefusedIsReplaced) {
  for (bool has_expired : {false, true}) {
    TestDevice device;
    co_await device.start_with(co_await enrol(has_expired ? -1h : 1h));
    log_in();
    // The order matters. A 503 says nothing about the certificate, so the second round must find
    // the registration active even with an expired one. The 403 is a refusal, and it leads to a
    // replacement only together with the expiry.
    for (std::uint16_t status : {503, 403}) {
      EXPECT_TRUE(device.active());
      auto renewal = device.client_asks(request::RenewApiCertificate{});
      co_await settle();
      device.take<RenewApiCertificateRequest>().fail(api_request::ApiError{status, {}});
      EXPECT_NE((co_await renewal.wait()).value(), "Success");
      co_await settle();
    }
    EXPECT_EQ(device.active() == nullptr, has_expired);
    EXPECT_EQ(device.waiting<ServiceTokenRegistrationRequest>(), has_expired ? 1u : 0u);
  }
}

// The keys go soon after their registrations, while the service may be out of reach for days.
ASYNC_TEST(HardwareKey, ThatIsDeletedServesTheDeletionOfItsDeviceAllTheSame) {
  TestDevice device;
  const auto stored = co_await enrol(24h);
  const auto key = std::get<registration::Hardware>(stored.secrets.registration_persistence).key_id;
  // The deletion is recorded while the key still exists, and the key is deleted before the daemon
  // starts, as when the service was out of reach for a while.
  co_await device.storage.add_deletion(stored.secrets);
  EXPECT_TRUE(co_await tpm::TpmStore().delete_key(key));
  co_await device.start();
  // A copy, because the call that take() returns is gone at the end of this statement.
  const auto session = std::get<api_session::AnySessionContext>(
      device.take<DeleteRegistrationRequest>().request.session_ctx());
  const auto& persistence = std::get<registration::Hardware>(session.registration_persistence);
  // The deletion authenticates with this key, so it has to open although the store was told to
  // delete it. Otherwise the device would remain at the service.
  EXPECT_TRUE(co_await tpm::TpmStore().open_key(persistence.key_id));
}

ASYNC_TEST(HardwareKey, ThatTheMacCannotMakeIsNamedAsTheReason) {
  TestDevice device;
  // Has to come before the next line, because enrol() creates a key itself. The registration it
  // returns is dropped, so the device starts without one and must enrol by the policy.
  std::ignore = co_await enrol(1h);  // as far as the policy
  std::ofstream(platform::resolve("/var/db/platform/secure_enclave/absent")).flush();
  co_await device.start();
  auto state = device.state();
  CO_ASSERT(std::holds_alternative<registration::Missing>(state));
  // The reason names the hardware key, so that the cause can be told from a failure of the network
  // or the service.
  EXPECT_EQ(std::get<registration::Missing>(state).reason.to_text(),
            "Registration Persistence Mismatch");
}

}  // namespace
}  // namespace actor_configuration
