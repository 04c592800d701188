/*
 * Runs the store against a temporary root directory and a test installation of the system tools,
 * then looks at the files it leaves and at the roots the system trusts. Failures are provoked by
 * putting a shell script in the place of the `security` tool. The cases cover which roots the
 * store may remove, hostile text in an issuer, and what is still done after a partial failure.
 */
#include "root_ca/account_cert_store.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "async/runtime.h"
#include "fs/file.h"
#include "paths/paths.h"
#include "platform/paths.h"
#include "platform/private_files.h"
#include "platform/temporary_root.h"
#include "platform/trusted_roots.h"
#include "root_ca/installed_certs.h"
#include "system_tools/test_installation.h"
#include "tls/test_server.h"

namespace root_ca {
namespace {

using cert_utils::AccountCertificate;
using cert_utils::CertPem;

AccountCertificate new_root() {
  auto pem = fs::read_to_string_nofollow(tls::TestAuthority().certificate()).value();
  return {.id = uuid::Uuid::random(), .certificate = CertPem::from_text(pem).value()};
}

struct Roots : testing::Test {
  Roots() {
    EXPECT_TRUE(paths::create_data_dir());
    system_tools::install_for_test();
  }
  Result<> install(std::vector<AccountCertificate> certificates) {
    return runtime.block_on(AccountCertStore::install(std::move(certificates)));
  }
  static bool is_trusted(const AccountCertificate& entry) {
    return CertPem::read_all(platform::trusted_roots().value()).contains(entry.certificate);
  }
  void replace_tool(const std::string& script) {
    EXPECT_TRUE(platform::write_private_file(tool, "#!/bin/sh\n" + script));
    std::filesystem::permissions(tool, std::filesystem::perms(0700));
  }

  // Members are initialised in this order, so the temporary root exists before the paths below are
  // worked out.
  platform::TemporaryRoot root;
  async::Runtime runtime{{.threads = 1}};
  std::string data = paths::app_data_path(), tool = platform::resolve("/usr/bin/security");
  AccountCertificate a = new_root(), b = new_root();
};

TEST_F(Roots, OnlyWhatTheStoreAddedIsRemoved) {
  ASSERT_TRUE(install({a}));
  // Without the list the store no longer knows that it added `a`, which must therefore survive the
  // empty installation below.
  std::filesystem::remove(data + "/trust_store.pem");  // now it is trusted by other means
  b.issuer_raw = "CN=b";
  // An empty expiry gives no line at all, as the expected file shows. Passing `b` twice shows that
  // duplicates are harmless.
  b.expires_on = "";
  ASSERT_TRUE(install({a, b, b}));
  EXPECT_TRUE(is_trusted(b));
  EXPECT_EQ(runtime.block_on(get_installed_certs()).value(),
            (std::set{a.certificate, b.certificate}));
  EXPECT_EQ(
      fs::read_to_string_nofollow(data + "/installed_certs/" + b.id.to_text() + ".pem").value(),
      "# Issuer: CN=b\n" + b.certificate.to_text());

  ASSERT_TRUE(install({}));
  EXPECT_TRUE(is_trusted(a));
  EXPECT_FALSE(is_trusted(b));
  // With an empty account both lists and the folder are deleted, not written empty.
  EXPECT_TRUE(std::filesystem::is_empty(data));
  EXPECT_TRUE(runtime.block_on(get_installed_certs()).value().empty());
}

TEST_F(Roots, AnIssuerCannotNameAnotherRootForDeletion) {
  // If the line break and dashes went into the file unchanged, `b` would be read back as managed
  // and later deleted.
  a.issuer_raw = "x\n" + b.certificate.to_text();
  ASSERT_TRUE(install({a}));
  auto managed = fs::read_to_string_nofollow(data + "/trust_store.pem").value();
  EXPECT_EQ(CertPem::try_read_all(managed).value(), std::set{a.certificate});
}

TEST_F(Roots, AFailedRemovalIsTriedAgain) {
  ASSERT_TRUE(install({a}));
  std::filesystem::rename(tool, tool + ".real");
  replace_tool("exit 1");
  EXPECT_EQ(install({}).error().kind, CustomCertError::Kind::RemovalFailed);
  EXPECT_TRUE(is_trusted(a));
  // The failed run has kept `a` in the managed file, which is how the next one still finds it.
  std::filesystem::rename(tool + ".real", tool);
  EXPECT_TRUE(install({}));
  EXPECT_FALSE(is_trusted(a));
}

TEST_F(Roots, AWithdrawnRootGoesAlsoWhenAnotherCannotBeAdded) {
  ASSERT_TRUE(install({a}));
  std::filesystem::create_directory(tool + ".d");
  std::filesystem::rename(tool, tool + ".d/security");
  // Deletions are passed on to the moved tool; every other command fails.
  replace_tool("[ \"$1\" = delete-certificate ] && exec '" + tool + ".d/security' \"$@\"; exit 1");
  EXPECT_FALSE(install({b}));
  EXPECT_FALSE(is_trusted(a));
}

TEST_F(Roots, ARefusalOfTrustHidesNoOtherFailure) {
  auto first = std::min(a.certificate, b.certificate).to_text();
  // `$7` is the path of the certificate file, the last argument of `add-trusted-cert`. The shell
  // strips the final line break from the output of `cat`, so the script puts it back before
  // comparing. The lesser certificate is refused trust and the other fails with `broken`, so the
  // ignored failure belongs to the first in the set's order.
  replace_tool("[ \"$(/bin/cat \"$7\")\n\" = '" + first +
               "' ] && echo SecTrustSettingsSetTrustSettings >&2 || echo broken >&2; exit 1");
  EXPECT_TRUE(install({a.certificate < b.certificate ? a : b}));
  EXPECT_EQ(install({a, b}).error().to_text(), "Error installing certificate: broken\n");
}

}  // namespace
}  // namespace root_ca
