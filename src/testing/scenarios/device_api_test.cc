// A device API that is not at its best.

#include <filesystem>

#include "paths/paths.h"
#include "scenarios/product.h"

namespace scenarios {
namespace {

using namespace testing;
using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

class DeviceApi : public Product {
 protected:
  void script(const std::string& kind, bed::Words answer) const {
    answer.insert(answer.begin(), {"script", kind});
    bed(answer);
  }
};

TEST_F(DeviceApi, IsAskedAgainUntilTheMacIsEnrolled) {
  start();
  script("new_registration", {"409", "--code", "2081"});
  script("new_registration", {"503"});
  script("new_registration", {"429", "--header", "Retry-After: 3"});
  const auto began = Clock::now();
  ask(request::NewRegistration{});
  EXPECT_GE(Clock::now() - began, 3s);
  auto attempts = bed.requests("new_registration");
  ASSERT_THAT(attempts, SizeIs(4));
  EXPECT_THAT(attempts[0].body, Not(HasSubstr(bed.devices().at(0).key)));
  EXPECT_THAT(attempts[3].body, HasSubstr(bed.devices().at(0).key));
}

TEST_F(DeviceApi, ThatRefusesAnEnrolmentLeavesRoomForTheNext) {
  start();
  EXPECT_EQ(status_of(request::GuildRegistration{secret::Text("nonsense")}), "InvalidJWT");
  auto revoked = sign_in_token();
  bed({"revoke"});
  EXPECT_EQ(status_of(request::GuildRegistration{revoked}), "ApiErrorInvalidRegistration");
  script("new_registration", {"--result", R"({"id": 7})"});
  EXPECT_EQ(status_of(request::GuildRegistration{sign_in_token()}), "InvalidApiResponse");
  EXPECT_EQ(registration_id(), "");
  ask(request::GuildRegistration{sign_in_token()});
}

TEST_F(DeviceApi, IsNotNeededToConnectAgain) {
  enrol();
  for (const char* address : {"192.0.2.20", "192.0.2.21", "2001:db8:20::1", "2001:db8:21::1"})
    bed({"block", address});
  kill_and_start();
  mac.cli({"connect"});
  mac.wait_for_status("Connected");
}

TEST_F(DeviceApi, TakesTheEnrolmentAwayOnlyByRefusingItsToken) {
  const std::string id = enrol();
  // A rotation that a user has asked for is tried once.
  const std::pair<bed::Words, const char*> faults[] = {
      {{"500"}, "ApiError"},
      {{"403"}, "ApiError"},
      {{"409", "--code", "2081"}, "ApiError"},
      {{"--body", "<html>"}, "ApiError"},
      {{"401"}, "ApiError"},  // without a code it may be anybody's
      {{"--result", "[]"}, "InvalidApiResponse"},
      {{"200", "--result", "{}", "--cut"}, "ApiError"},
  };
  for (const auto& [answer, status] : faults) {
    script("rotate_keys", answer);
    EXPECT_EQ(status_of(request::RotateKeys{}), status) << PrintToString(answer);
    EXPECT_EQ(registration_id(), id);
  }
  EXPECT_THAT(bed.requests("rotate_keys"), SizeIs(std::size(faults)));

  script("get_registration_config", {"502"});
  script("get_registration_config", {"--delay", "2s"});
  ask(request::RefreshRegistration{});

  bed({"org", R"({"registration": {"config": {"peers": []}}})"});
  EXPECT_EQ(status_of(request::RefreshRegistration{}), "InvalidApiResponse");
  kill_and_start();
  EXPECT_EQ(registration_id(), id);

  script("rotate_keys", {"401", "--code", "2108"});
  EXPECT_EQ(status_of(request::RotateKeys{}), "ApiErrorInvalidRegistration");
  bed::wait_until("the registration to go", [] { return registration_id().empty(); });
  EXPECT_FALSE(std::filesystem::exists(paths::system_reg_config_path()));
}

TEST_F(DeviceApi, ThatAnswersForAnotherRegistrationDoesNotHaveTheSecretsErased) {
  const std::string id = enrol();
  mac.stop_daemon();
  ASSERT_TRUE(std::filesystem::remove(paths::system_reg_config_path()));
  bed({"org", R"({"registration": {"id": "t.00000000-0000-0000-0000-000000000001"}})"});
  start();
  EXPECT_EQ(registration_id(), "");
  bed({"org", R"({"registration": {"id": ")" + id + R"("}})"});
  kill_and_start();
  EXPECT_EQ(registration_id(), id);
}

TEST_F(DeviceApi, WithAnUntrustedCertificateIsToldNothing) {
  const std::string id = enrol();
  mac.stop_daemon();
  bed({"certificates", "untrusted"});
  bed({"requests", "clear"});
  start();
  EXPECT_NE(status_of(request::RotateKeys{}), "Success");
  EXPECT_THAT(bed.requests(),
              Each(Field(&bed::Request::headers, Not(Contains(Key("authorization"))))));
  EXPECT_EQ(registration_id(), id);
}

TEST_F(DeviceApi, ThatCannotBeReachedDoesNotHoldUpTheStart) {
  const std::string id = enrol();
  mac.stop_daemon();
  bed({"block", "tcp"});
  bed({"block", "udp"});
  bed({"requests", "clear"});
  start();
  EXPECT_EQ(registration_id(), id);
  EXPECT_THAT(bed.requests(), IsEmpty());
  bed({"unblock"});
  bed.wait_for_request("get_posture_rules");
}

}  // namespace
}  // namespace scenarios
