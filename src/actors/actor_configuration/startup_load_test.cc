/*
 * Runs StartupLoad on a TestDevice. A test stores a registration, spoils or withholds one of its
 * sources (the managed policy, the keychain or the config file), starts the device, and then
 * checks the registration state and the requests that wait for an answer. The pauses are chosen
 * against the limits in startup_load.cc: 15 seconds for the managed policy and five minutes for
 * the loading.
 */
#include "actor_configuration/startup_load.h"

#include <filesystem>

#include "actor_configuration/test_device.h"
#include "fs/async.h"
#include "network_info/messages.h"
#include "platform/paths.h"

namespace actor_configuration {
namespace {

using namespace api_endpoints;
using namespace registration;

ASYNC_TEST(StartUp, WaitsForTheManagedPolicyOfItsRegistration) {
  for (bool it_comes : {true, false}) {
    TestDevice device;
    auto stored = registration_with("acme");
    // The name of a managed configuration is what makes verify() look for the policy file. Without
    // one it would return at once, and the start would not wait.
    stored.config.stored_config_name = settings::SingleConfig();
    CO_ASSERT(co_await device.storage.write_active(stored));
    auto starting = async::spawn("start", device.start());
    // One second less than policy_patience, so the start must still be waiting. A file written now
    // is found by the next look, which comes every 500ms.
    co_await async::sleep(14s);
    EXPECT_FALSE(starting.ended());
    if (it_comes) co_await prescribe("acme");
    EXPECT_TRUE(co_await starting.wait());
    EXPECT_EQ(is<RefreshInProgress>(device), it_comes);
    // Without the file, verify() asks the device API to delete the device and removes the stored
    // registration, the config file included.
    EXPECT_EQ(device.waiting<DeleteRegistrationRequest>(), it_comes ? 0u : 1u);
    EXPECT_EQ(std::filesystem::exists(paths::system_reg_config_path()), it_comes);
  }
}

ASYNC_TEST(StartUp, WaitsUntilTheManagedPolicyCanBeRead) {
  TestDevice device;
  auto stored = registration_with("acme");
  stored.config.stored_config_name = settings::SingleConfig();
  CO_ASSERT(co_await device.storage.write_active(stored));
  const std::string policy = "<dict><key>organization</key><string>acme</string></dict>";
  // The first 30 characters end just after the "<" of the string tag, so the file exists but
  // cannot be parsed, as if the system were still writing it.
  CO_ASSERT(co_await fs::async_::write(paths::mdm_path_override(), policy.substr(0, 30)));
  auto starting = async::spawn("start", device.start());
  co_await async::sleep(5s);
  EXPECT_FALSE(starting.ended());
  CO_ASSERT(co_await fs::async_::write(paths::mdm_path_override(), policy));
  EXPECT_TRUE(co_await starting.wait());
  EXPECT_TRUE(is<RefreshInProgress>(device));
}

// The daemon that was running when somebody mistyped it has stayed connected.
ASYNC_TEST(StartUp, KeepsTheRegistrationOfAManagedPolicyThatCannotBeRead) {
  TestDevice device;
  auto stored = registration_with("acme");
  stored.config.stored_config_name = settings::SingleConfig();
  CO_ASSERT(co_await device.storage.write_active(stored));
  // The bare & makes this malformed XML. Reading fails until the 15 seconds are over; then it is
  // enough for verify() that the file exists.
  co_await prescribe("acme", "<key>support_url</key><string>https://a.example/?b&c</string>");
  co_await device.start();
  co_await async::sleep(1h);
  EXPECT_TRUE(device.active());
  EXPECT_EQ(device.waiting<DeleteRegistrationRequest>(), 0u);
}

// An enrolment in the meantime would overwrite the stored registration, and leave its device with
// the organisation.
ASYNC_TEST(StartUp, ReadsTheKeychainUntilItAnswers) {
  for (bool has_registration : {true, false}) {
    TestDevice device;
    co_await prescribe("acme", service_token);
    CO_ASSERT(co_await device.storage.write_active(registration_by_token("acme")));
    // A deletion left over from earlier. It cannot be sent before the keychain answers, and shows
    // below that request_all() has run.
    co_await device.storage.add_deletion(registration_with("globex").secrets);
    const std::string keychain = platform::resolve("/var/db/platform/keychain/passwords");
    CO_ASSERT(std::filesystem::is_regular_file(keychain + "/VAYL/VAYLSecret"));
    std::filesystem::rename(keychain, keychain + ".kept");
    // Paths below a link to /dev/null cannot be opened, which differs from an item that is absent.
    // Storing fails too.
    std::filesystem::create_symlink("/dev/null", keychain);

    co_await device.start();
    co_await bus::send_update(network_info::NetworkInfoChanged{});
    // Longer than load_patience. The loading is overdue by then but goes on, because is_unreadable
    // also needs can_store() to succeed.
    co_await async::sleep(10min);
    EXPECT_TRUE(is_missing(device, DaemonStartup()));
    EXPECT_TRUE(device.state().is_loading());
    EXPECT_EQ(device.waiting<ServiceTokenRegistrationRequest>(), 0u);
    auto deletion =
        co_await bus::ask(ConfigRequest<request::DeleteAllRegistrations>{{}, false}, 1h);
    EXPECT_EQ(*deletion.value().get_if<IpcStatus>(), IpcStatus::StorageError);

    std::filesystem::remove(keychain);
    std::filesystem::rename(keychain + ".kept", keychain);
    // Now the keychain answers, but has no such item. That is absence and not silence, so the
    // device may enrol with its service token.
    if (!has_registration) std::filesystem::remove(keychain + "/VAYL/VAYLSecret");
    co_await async::sleep(1min);
    // This is the deletion for globex. It is sent in both cases, whether or not a registration was
    // found.
    EXPECT_EQ(device.waiting<DeleteRegistrationRequest>(), 1u);
    EXPECT_FALSE(device.state().is_loading());
    EXPECT_EQ(device.active() != nullptr, has_registration);
    EXPECT_EQ(device.waiting<Fetch>(), has_registration ? 1u : 0u);
    EXPECT_EQ(device.waiting<ServiceTokenRegistrationRequest>(), has_registration ? 0u : 1u);
  }
}

// Starts with only the secrets of that registration. Nobody answers the start's own request for the
// rest, so the API actor gets one.
Task<Call> start_without_config(TestDevice* device, Registration stored) {
  co_await offer(
      configuration("work", "acme", "<key>override_api_endpoint</key><string>127.0.0.1</string>") +
      configuration("client", "globex"));
  EXPECT_TRUE(co_await device->storage.write_active(stored));
  // Leaves the secrets alone in the keychain, so load() fails with them in found and keeps them in
  // awaits_config.
  EXPECT_TRUE(std::filesystem::remove(paths::system_reg_config_path()));
  co_await device->start();
  co_return device->take<GetConfigToSwitchRegistrationRequest>();
}

// The settings begin with the first configuration, "work" of acme, while the registration belongs
// to globex. So own_config_name() has to pass over "work" and choose "client".
ASYNC_TEST(StartUp, FindsTheManagedConfigurationOfARegistrationWithoutConfig) {
  TestDevice device;
  auto stored = registration_with("globex");
  auto call = co_await start_without_config(&device, stored);
  const auto retries = std::get<api_request::Custom>(call.request.config().retry_policy).backoff;
  EXPECT_LE(std::get<backoff::Exponential>(retries).max_delay, 1min);  // it is offline until then
  answer(std::move(call), response_for(stored));
  co_await settle();
  CO_ASSERT(device.state().matches_org({"globex"}));
  EXPECT_EQ(device.output->settings.configuration().value()->organization,
            settings::Organization{"globex"});
}

ASYNC_TEST(Switch, WaitsForTheConfigOfTheRegistrationThatItParks) {
  TestDevice device;
  auto stored = registration_with("acme");
  auto late = co_await start_without_config(&device, stored);
  // Refused while the config is awaited. The late answer must then still bring acme into force.
  EXPECT_EQ(co_await device.status_of(switch_to("client")), "StorageError");
  answer(std::move(late), response_for(stored));
  co_await settle();
  EXPECT_TRUE(device.state().matches_org({"acme"}));
}

ASYNC_TEST(StartUp, RevivesNoRegistrationThatHasBeenDeletedMeanwhile) {
  for (bool is_reset : {true, false}) {
    TestDevice device;
    auto stored = registration_with("acme");
    auto late = co_await start_without_config(&device, stored);
    auto by_root =
        is_reset ? co_await bus::ask(ConfigRequest<request::ResetSettings>{{}, false}, 1h)
                 : co_await bus::ask(ConfigRequest<request::DeleteRegistration>{{}, false}, 1h);
    EXPECT_TRUE(by_root.value().is_success());
    // The answer comes after the command has removed the registration. on_missing_config() drops
    // it if awaits_config is empty, before anything is stored or sent.
    answer(std::move(late), response_for(stored));
    co_await settle();
    EXPECT_TRUE(is<Missing>(device));
    // Exactly one: the command has the device deleted, and the late answer must not add a second
    // request.
    EXPECT_EQ(device.waiting<DeleteRegistrationRequest>(), 1u);
  }
}

}  // namespace
}  // namespace actor_configuration
