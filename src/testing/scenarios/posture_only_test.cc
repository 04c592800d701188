// The mode in which a connection is nothing but a client certificate in the keychain.

#include "keychain/certificates.h"
#include "scenarios/product.h"

namespace scenarios {
namespace {

using testing::SizeIs;

class PostureOnly : public Product {
 protected:
  // Runs before the body of each test, so the policy is in place before enrol() asks for anything.
  void SetUp() override {
    if (bed) bed.set_policy(R"({"operation_mode": "PostureOnly"})");
  }

  void connect() {
    mac.cli({"connect"});
    mac.wait_for_status("Connected");
  }

  // Fingerprints let a test tell a renewed identity from the one before it, which a mere count
  // could not.
  static std::vector<std::string> identities() {
    std::vector<std::string> fingerprints;
    auto items = keychain::find_items(keychain::ItemClass::identities);
    for (const keychain::Item& item : items.value()) fingerprints.push_back(item.fingerprint);
    return fingerprints;
  }
};

TEST_F(PostureOnly, GetsOneIdentityAndLeavesTheNetworkAlone) {
  enrol();
  // Taken after enrolment, so that a difference further down can only come from connecting.
  const std::string before = mac.network_state();
  connect();
  EXPECT_THAT(identities(), SizeIs(1));
  EXPECT_EQ(mac.network_state(), before);
  EXPECT_THAT(mac.fetch("https://site.example"), testing::Optional(testing::HasSubstr("direct")));

  mac.cli({"disconnect"});
  mac.wait_for_status("Disconnected");
  connect();
  // Two connections have been made by now, but only one signature was asked for: the second
  // connection uses the identity that the first one left.
  EXPECT_THAT(bed.requests("dp_signature"), SizeIs(1));
}

TEST_F(PostureOnly, KeepsItsIdentityUntilItHasAnother) {
  bed({"org", R"({"certificate_seconds": 100})"});  // due for renewal from the start
  enrol();
  connect();
  bed({"script", "dp_signature", "400", "--times", "0"});
  mac.wait_for_log("Failed to rotate identity");
  // Read after the log has told of a failed renewal, so this is what a failure leaves behind.
  const auto kept = identities();
  EXPECT_THAT(kept, SizeIs(1));

  bed({"script", "clear"});
  bed::wait_until("a new identity in its place", [&] {
    auto now = identities();
    // Both conditions are needed. If the keychain held A, then neither {A}, {A, B} nor an empty
    // list ends the wait; only {B} does.
    return now.size() == 1 && now != kept;
  });
}

TEST_F(PostureOnly, RenewsItsIdentityUndisturbedByFetchesThatFail) {
  bed({"org", R"({"certificate_seconds": 100})"});
  // Each failed fetch replaces the registration by an equal copy, and nobody else needs the earlier
  // one any more.
  auto fail_a_fetch = [&] {
    bed({"script", "get_registration_config", "--body", "<html>"});
    EXPECT_NE(status_of(request::RefreshRegistration{}), "Success");
  };
  enrol();
  // One fetch fails before the connection and one during it, so the registration is replaced both
  // ahead of the connection and beneath it.
  fail_a_fetch();
  connect();
  fail_a_fetch();

  const auto before = bed.requests("dp_signature").size();
  // With one request so far, two are not enough (2 > 2 is false) and the third ends the wait. The
  // second renewal shows that the first did not stop the work.
  bed::wait_until("two renewals", [&] { return bed.requests("dp_signature").size() > before + 1; });
  EXPECT_FALSE(mac.daemon_log().contains("Connection task experienced error"));
}

}  // namespace
}  // namespace scenarios
