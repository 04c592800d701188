/*
 * Runs the certificate code against real keys and certificates, which the openssl command makes in
 * a temporary root. One test follows an identity from its request through storing and finding to
 * deletion. The other loads PEM files in several orders and states, and checks what is found and
 * logged.
 */
#include "cert_manager/cert_store.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

#include "cert_manager/identity.h"
#include "events/capture.h"
#include "fs/file.h"
#include "platform/paths.h"
#include "platform/temporary_root.h"

namespace cert_manager {
namespace {

using testing::HasSubstr;

struct Stores : testing::Test {
  // The members exist before this body runs, so the files land in the temporary root. The issuer's
  // unit is in lower case, unlike identity_unit, so deletion must ignore case.
  Stores() {
    shell(
        "openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -keyout ca.key "
        "-out ca.crt -subj /CN=Issuer/OU=gf-client");
  }
  void shell(const std::string& command) {
    EXPECT_EQ(std::system(("cd " + file("") + " && (" + command + ") 2>/dev/null").c_str()), 0);
  }
  std::string file(const std::string& name) { return platform::resolve("/" + name); }

  platform::TemporaryRoot root;
};

TEST_F(Stores, AnIdentityFromItsRequestToItsDeletion) {
  auto [key, csr] = generate_key_and_csr("Abc").value();
  std::ofstream(file("device.csr")) << csr;
  shell(
      "openssl req -in device.csr -noout -subject | grep -q 'CN = Abc, O = Quorvane, OU = "
      "GF-Client'"
      " && openssl x509 -req -in device.csr -CA ca.crt -CAkey ca.key -days 2 -out device.crt");
  auto certificate = fs::read_to_string_nofollow(file("device.crt")).value();
  EXPECT_EQ(store_identity(key, "text").error().kind, X509CertError::Kind::PemParsing);
  // A certificate must not be stored with the key of another pair.
  EXPECT_FALSE(store_identity(generate_key_and_csr("Abc")->private_key, certificate));

  auto left = store_identity(key, certificate).value().time() - std::chrono::system_clock::now();
  // The certificate is valid for 2 days, which is 48 hours. Rounding absorbs the moments since it
  // was issued.
  EXPECT_EQ(std::chrono::round<std::chrono::hours>(left).count(), 48);
  // An item that is no certificate must not disturb the search or the deletion.
  std::ofstream(file("var/db/platform/keychain/certificates/damaged.der")) << "x";
  EXPECT_EQ(get_cert("aBC").value(), X509CertificateBuffer::from_pem(certificate).value());
  // The whole name has to match, not just its beginning.
  EXPECT_FALSE(get_cert("Ab").value());

  // Deleting succeeds when no issuer matches, and the identity stays.
  EXPECT_TRUE(delete_certs_from_store("another"));
  EXPECT_EQ(Keychain().find_certificates({}, true)->size(), 1);
  EXPECT_TRUE(delete_certs_from_store(identity_unit));
  EXPECT_FALSE(get_cert("Abc").value());
}

TEST_F(Stores, FilesMatchKeysWithCertificatesAndSkipTheRest) {
  auto count = [&](std::vector<std::string> paths, std::optional<std::string> name, bool with_key) {
    for (auto& path : paths) path = file(path);
    auto store = cert_store_from_type({CertStoreType::Kind::Files, paths}).value();
    return store->find_certificates(name, with_key).value().size();
  };
  // The link is refused because files are read without following links. The openssl ec command
  // writes the label "EC PRIVATE KEY", which the store does not take.
  shell("ln -s ca.key link.key && openssl ec -in ca.key -out old.key");
  // A certificate that is read twice is found once.
  EXPECT_EQ(count({"ca.key", "ca.crt", "ca.crt"}, "ISSUER", true), 1);
  // The key may come after its certificate, since they are matched at the search.
  EXPECT_EQ(count({"ca.crt", "ca.key"}, {}, true), 1);
  EXPECT_EQ(count({"ca.crt"}, "Other", false), 0);
  EXPECT_EQ(count({"missing", "ca.crt"}, {}, false), 1);
  events::Capture log;
  EXPECT_EQ(count({"ca.crt", "link.key", "old.key"}, {}, true), 0);
  EXPECT_THAT(log.lines(), testing::ElementsAre(HasSubstr("Invalid x509 certificate file path: "),
                                                HasSubstr("PEM label not supported")));
}

}  // namespace
}  // namespace cert_manager
