// The actor with its real clients, against the test bed's service.

#include <gmock/gmock.h>

#include <fstream>
#include <thread>

#include "actor_api/api_actor.h"
#include "api_client/api_client.h"
#include "api_dex/command_requests.h"
#include "api_dex/dex_test_requests.h"
#include "api_endpoints/account.h"
#include "api_endpoints/credentials.h"
#include "api_endpoints/hostnames.h"
#include "api_endpoints/network_defaults.h"
#include "api_endpoints/new_registration.h"
#include "api_endpoints/posture.h"
#include "api_endpoints/registration_upkeep.h"
#include "api_endpoints/targets.h"
#include "api_hosts/endpoint_manager.h"
#include "api_transport/direct_fetch.h"
#include "api_uploads/aggregate_stats.h"
#include "api_uploads/device_state.h"
#include "api_uploads/reports.h"
#include "async/runtime.h"
#include "bed/scenario.h"
#include "bed/waiting.h"
#include "bus/testing.h"
#include "dynamic_timeouts/dynamic_timeouts.h"
#include "events/capture.h"
#include "network_info/messages.h"
#include "panic_logger/sentry_event.h"
#include "platform/paths.h"
#include "settings/global_configuration.h"
#include "tpm/csr.h"

namespace actor_api {
namespace {

using namespace std::chrono_literals;
using namespace api_endpoints;
using api_client::ApiClientResponse;
using registration::DetectedInvalidatedRegistration;
using registration::RegistrationInvalidatedReason;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

// Two retries, a millisecond apart, make three attempts at most. Rate limiting ends it sooner: in
// the table of scripted answers a lasting 500 is seen three times and a lasting 429 only twice.
const api_request::RetryPolicy twice_more =
    api_request::Custom{backoff::Constant{.delay = 1ms, .max_times = 2}, 1};

// block_on drives its own task on the test's thread, which is not on the Mac. Spawning moves the
// work to one of the runtime's threads, and only the wait for it stays outside.
template <class T>
async::Task<T> on_a_worker(async::Task<T> task) {
  auto running = async::spawn("test", std::move(task));
  co_return (co_await running.wait()).value();
}

// Holds a runtime made on the Mac, a bus with the actor on it and a listener for invalidated
// registrations. Tests script the service through `bed`, send requests through `ask` and its
// shorthands, and then read back what the service saw. Requests and bus messages go through `run`.
class Service : public bed::Scenario {
 protected:
  void SetUp() override {
    // Without a bed nothing is set up, and the empty `runtime_` tells TearDown that there is
    // nothing to stop.
    if (!bed) return;
    mac.inside([&] { runtime_.emplace(async::Runtime::Options{.threads = 2}); });
    // Long enough not to interfere. Tests of time limits lower it, and as this runs before each
    // test, a short limit does not reach the next one.
    set_request_timeout(60s);
    api_hosts::EndpointManager::get().update_from_settings(settings::GlobalConfiguration());
    run(start());
  }

  void TearDown() override {
    // The bus stops first, while the scenario that its actor talks to is still there.
    if (runtime_) run(stop());
    Scenario::TearDown();
  }

  // On the runtime's threads: only those are on the Mac.
  template <class T>
  T run(async::Task<T> task) {
    return runtime_->block_on(on_a_worker(std::move(task)));
  }
  template <class R>
  ApiClientResponse<R> ask(R request) {
    return run(api_client::spawn_and_wait(std::move(request)));
  }
  // Returns as soon as the request has been spawned, so that a test can act while it is under way.
  // It is a task itself so that the spawning happens on the runtime; the handle then goes to
  // `end`.
  template <class R>
  static async::Task<async::TaskHandle<ApiClientResponse<R>>> begin(R request) {
    co_return async::spawn("request", api_client::spawn_and_wait(std::move(request)));
  }
  template <class T>
  static async::Task<T> end(async::TaskHandle<T> begun) {
    co_return (co_await begun.wait()).value();
  }
  // "Ok", or the error's text.
  template <class R>
  std::string outcome(R request) {
    auto result = ask(std::move(request)).result;
    return result ? "Ok" : result.error().to_text();
  }
  // For steps that later ones depend on: an error is thrown with its text and ends the test, where
  // `outcome` would hand it back for comparison.
  template <class R>
  R::Answer answer(R request) {
    auto result = ask(std::move(request)).result;
    if (!result) throw std::runtime_error(result.error().to_text());
    return std::move(*result);
  }

  static void set_request_timeout(async::Duration limit) {
    dynamic_timeouts::set_overrides({{dynamic_timeouts::TimeoutKind::api_request, {limit, limit}}});
  }

  // Asks the bed on each call. Both credentials have to be there as strings, since they are
  // dereferenced unchecked.
  api_session::ServiceTokenCredentials service_token() {
    const auto org = json::Value::parse(bed({"org"})).value();
    return {.client_id = *org.find("client_id")->as_string(),
            .client_secret = secret::Text(*org.find("client_secret")->as_string()),
            .access_uri = {"acme.access.quorvane.example"}};
  }

  // The service token is traded for a JWT, the JWT enrols the device, and only then is there a
  // session from which `guild` can be made.
  void enrol_in_organization(std::optional<PendingHardwareKey> key = {}) {
    auto jwt = answer(ServiceTokenRegistrationRequest{service_token()}).jwt;
    enrol({.setup = {.persistence = std::move(key)}, .credentials = {.jwt = std::move(jwt)}});
    guild = api_session::GuildSessionContext::try_from(session()).value();
  }

  void enrol(NewRegistrationRequest request = {}) {
    // Passed as a copy, because its hardware key is looked at again below.
    auto response = ask(request);
    if (!response.result) throw std::runtime_error(response.result.error().to_text());
    // Has to come before the conversion into a configuration, which moves the response away.
    auto pieces = VaylRegistrationResponseSecrets::from_response(*response.result);
    // The keys of the attempt that was answered: after a key conflict the next attempt has others
    // than the first.
    RegistrationInputs inputs{.keys = response.attempt_context.value().keys};
    if (const auto& key = request.setup.persistence) {
      // The certificate comes with the answer, while the key itself is only named by its id.
      inputs.registration_persistence = registration::Hardware{
          key->key_id, cert_utils::CertPem::from_text(pieces.mtls_certificate.value()).value()};
    }
    enrolled = std::make_shared<registration::Registration>(build_registration(
        std::move(*response.result).into_registration_config({}).value(), inputs, pieces));
    run(bus::send_update(registration::RegistrationChanged{registration::Registered{enrolled}}));
    // Answered after the update has been handled.
    run(bus::ask(api_client::GetInFlightRequests{}, bus::no_timeout)).value();
  }

  // Needs an enrolment first, as it dereferences `enrolled`, which is null until then.
  api_session::AnySessionContext session() const { return api_session::session_of(*enrolled); }
  GetDevicesRequest get_devices() const {
    return {twice_more, api_session::ConsumerSessionContext::try_from(session()).value()};
  }

  // Takes one notice, waiting for it if there is none yet, and checks that it is about the
  // registration made last.
  async::Task<RegistrationInvalidatedReason> next_invalidation() {
    const auto notice = (co_await invalidations_->receive()).value();
    EXPECT_EQ(notice.registration_id, enrolled->config.registration_id);
    co_return notice.reason;
  }

  std::shared_ptr<const registration::Registration> enrolled;
  // Filled only by enrol_in_organization, not by a plain `enrol`.
  api_session::GuildSessionContext guild;

 private:
  async::Task<> start() {
    bus_.emplace();
    // Listens before the bus starts, so that no notice is missed.
    invalidations_ = bus_->listen<DetectedInvalidatedRegistration>();
    bus_->add<ApiActor>(state_.subscribe());
    bus_->start();
    co_return;
  }
  async::Task<> stop() {
    co_await bus_->stop();
    bus_.reset();
  }

  // Declared before the bus and the receiver, so it is destroyed after them.
  std::optional<async::Runtime> runtime_;
  // Stays at its first value: `enrol` tells the actor of the registration through the bus instead.
  async::WatchSender<registration::RegistrationState> state_{registration::NewInProgress()};
  std::optional<bus::TestBus> bus_;
  std::optional<async::Receiver<DetectedInvalidatedRegistration>> invalidations_;
};

TEST_F(Service, AConsumerEnrolsAfterAKeyConflictRotatesAndLeaves) {
  // A scripted answer serves one request unless --times says otherwise, so the second attempt
  // reaches the service's own logic.
  bed({"script", "new_registration", "409", "--code", "2081"});
  enrol({.retry_policy = twice_more});
  const auto attempts = bed.requests("new_registration");
  const std::string key = enrolled->secrets.public_key.to_text();
  // Asserted rather than expected, as the next line indexes the attempts.
  ASSERT_EQ(attempts.size(), 2u);
  // The refused attempt must have carried another key, since sending the same one again would only
  // conflict again.
  EXPECT_THAT(attempts[0].body, Not(HasSubstr(key)));
  EXPECT_EQ(bed.devices().at(0).key, key);

  auto rotation = RotateKeysRequest::from_registration(*enrolled, {}).value();
  // `rotation` is copied into the call, so that its new key can still be compared with the one in
  // the answer.
  EXPECT_EQ(answer(rotation).key, rotation.secrets.keys.public_key.to_text());
  EXPECT_EQ(answer(get_devices()).size(), 1u);
  EXPECT_TRUE(answer(DefaultNetworkSettingsRequest()).split_config);

  EXPECT_EQ(outcome(DeleteRegistrationRequest{session()}), "Ok");
  EXPECT_TRUE(bed.devices().empty());
}

TEST_F(Service, TakesEveryKindOfAnOrganizationAndNoSecretIsLogged) {
  // Capturing starts before the enrolment, whose token and JWT are among the secrets looked for at
  // the end.
  events::Capture log;
  enrol_in_organization();
  const auto id = uuid::Uuid::random();

  EXPECT_EQ(outcome(GetRegistrationConfigRequest{session(), "office"}), "Ok");
  EXPECT_EQ(outcome(GetConfigToSwitchRegistrationRequest::from_secrets(enrolled->secrets, {})),
            "Ok");
  EXPECT_EQ(outcome(PatchRegistrationRequest{guild, {.name = "Ada's"}}), "Ok");
  EXPECT_EQ(outcome(GetCertificates{guild}), "Ok");
  EXPECT_EQ(outcome(GetEmergencyDisconnect{guild}), "Ok");
  EXPECT_EQ(outcome(GetPostureRulesRequest{guild}), "Ok");
  EXPECT_EQ(outcome(PatchPostureRulesRequest{guild, {}}), "Ok");
  EXPECT_EQ(outcome(SubmitIdpTokenRequest{guild, secret::Text("idp-secret"), {}, id}), "Ok");
  const auto service = service_token();
  EXPECT_EQ(outcome(ExecuteAccessReauthRequest{
                {service.client_id, service.client_secret, service.access_uri}}),
            "Ok");
  // Taken with `answer`, as the token itself is looked for in the log below.
  const auto resolver_token = answer(GetAccessTokenRequest{twice_more, guild}).token;

  // The id is random, so the policy is made to allow it before the device chooses it.
  bed.set_policy(R"({"virtual_networks": {"allowed": [")" + id.to_text() + R"("]}})");
  EXPECT_EQ(outcome(SetVirtualNetworksRequest{twice_more, guild, {id}}), "Ok");

  const auto name = answer(CreateDeviceHostnameRequest{guild, "ada"});
  EXPECT_TRUE(answer(UpdateDeviceHostnameRequest{guild, name.id, {}, true}).canonical);
  EXPECT_EQ(answer(ListDeviceHostnamesRequest{guild}).size(), 1u);
  EXPECT_EQ(outcome(DeleteDeviceHostnameRequest{guild, name.id}), "Ok");

  const auto settings = std::make_shared<settings::GlobalConfiguration>();
  const json::Object crash = panic_logger::panic_event("a test", {});
  EXPECT_EQ(
      outcome(api_uploads::CrashReport{.event = crash, .platform = "macos", .session_ctx = guild}),
      "Ok");
  // A crash can come before there is a registration, so a report without a session has to be taken
  // too.
  EXPECT_EQ(outcome(api_uploads::CrashReport{.event = crash, .platform = "macos"}), "Ok");
  EXPECT_EQ(outcome(api_uploads::StructuredLogsRequest{guild, {}}), "Ok");
  EXPECT_EQ(outcome(api_uploads::ReportAggregateStats{{}, guild, id}), "Ok");
  EXPECT_EQ(outcome(api_uploads::DeviceStateBuilder{.gf_session_ctx = guild, .settings = settings}),
            "Ok");
  EXPECT_EQ(outcome(api_dex::UploadDexTestResultsRequest{guild, {}}), "Ok");
  EXPECT_EQ(outcome(api_dex::RemoteDexCmdStatusRequest{guild, id, {}}), "Ok");
  EXPECT_EQ(outcome(api_dex::RemoteDexCmdSpeedtestRequest{.gf_session_ctx = guild}), "Ok");
  // The result is scripted so that it holds a known secret, for which the log is searched below.
  bed({"script", "remote_dex_turn_credentials", "--result", R"(["user", "turn-secret"])"});
  EXPECT_EQ(outcome(api_dex::RemoteDexTurnCredentialsRequest{guild}), "Ok");
  bed({"script", "dex_http_test_secret_headers", "--result", R"(["a", "b", "c"])"});
  EXPECT_EQ(outcome(api_dex::DexHttpTestSecretHeadersRequest{guild, id, {}}), "Ok");

  // Answers of the wrong shape, with a token in them.
  const bed::Device device = bed.devices().at(0);
  // The first body is a bare JSON string, the second an object whose result is a string. Neither
  // converts, and an error that quoted its input would carry the token into the log.
  for (const std::string& body :
       {'"' + device.token + '"', R"({"result": ")" + device.token + R"("})"}) {
    bed({"script", "get_registration_config", "--body", body});
    EXPECT_NE(outcome(GetRegistrationConfigRequest{session()}), "Ok");
    bed({"script", "delete_registration", "--body", body});
    EXPECT_NE(outcome(DeleteRegistrationRequest{session()}), "Ok");
  }

  const auto lines = log.lines();
  // Shows that the capture works: the check of each line below would also pass on an empty log.
  EXPECT_THAT(lines, testing::Contains(HasSubstr("Sending API request.")));
  // Covers secrets from answers, from requests and from the service token. The JWT is read back
  // from a header of the enrolment.
  for (const std::string& secret :
       {device.token, device.override_secret, std::string("idp-secret"), std::string("turn-secret"),
        std::string(service.client_secret.reveal()), std::string(resolver_token.reveal()),
        bed.requests("new_registration").at(0).headers.at("qz-access-jwt-assertion")}) {
    EXPECT_THAT(lines, testing::Each(Not(HasSubstr(secret))));
  }
}

TEST_F(Service, StreamsAnArchiveWhichGoesWithItsRequest) {
  enrol_in_organization();
  auto archive = fs::TemporaryFile::create(platform::root()).value();
  const std::string path = archive.path();
  // 3 << 20 is 3145728 bytes. The temporary stream closes at the end of the statement, so the file
  // is complete before it is sent.
  std::ofstream(path) << std::string(3 << 20, 'z');

  // The request takes ownership of the file, so its own end is what removes the file.
  EXPECT_EQ(outcome(api_dex::RemoteDexCmdUploadRequest{.gf_session_ctx = guild,
                                                       .zip_artifact = std::move(archive)}),
            "Ok");
  EXPECT_EQ(bed.requests("remote_dex_cmd_upload").at(0).body_size, 3u << 20);
  // The request may be destroyed a little after its answer has arrived, so the file's absence is
  // waited for rather than checked at once.
  bed::wait_until("the archive to go", [&] { return !std::ifstream(path).is_open(); });
}

TEST_F(Service, ListsTargetsInPiecesThatFitTogether) {
  enrol_in_organization();
  json::Array targets;
  for (char name = 'a'; name <= 'g'; ++name) {
    const vayl_ipc::Target target{.id = uuid::Uuid::random(), .hostname = {name}};
    targets.push_back(json::Value::parse(record::to_json(target)).value());
  }
  bed({"org", json::Value(json::Object{{"targets", targets}}).to_json()});

  std::string names;
  // With seven targets, pages of three and at most two items an answer, the pieces are ab, cd, ef
  // and g. The item c has to open the second answer, neither lost with the rest of a page nor
  // repeated.
  api_request::PageQuery query{.per_page = 3, .strategy = api_request::MaxItems{2}};
  do {
    auto response = ask(ListTargetsRequest{guild, query});
    for (const auto& target : response.result.value()) names += target.hostname;
    names += ' ';
    // The id from each answer leads to the next piece, and an answer without one ends the loop.
    // The space added before this makes the division visible in the result.
    query.page_id = response.page_response_info.value().page_id;
  } while (query.page_id);
  EXPECT_EQ(names, "ab cd ef g ");
}

TEST_F(Service, SeesTheCertificateOfAHardwareKeyAndNothingWithoutIt) {
  // The key is made first and the signing request is built from it. Both go along with the
  // enrolment, so that the certificate in the answer belongs to this key.
  const auto key = run(tpm::TpmStore().create_key()).value();
  const auto csr = run(tpm::CertificateRequestBuilder::create(key)).value();
  const std::string pem = run(csr.build_pem()).value();
  enrol_in_organization(PendingHardwareKey{key.key_id(), csr.public_key_der(), pem});

  EXPECT_EQ(outcome(DpSignatureRequest{guild, pem}), "Ok");
  // The service must have seen the client certificate that belongs to this device.
  EXPECT_EQ(bed.requests("dp_signature").at(0).certificate, bed.devices().at(0).id);
  EXPECT_EQ(outcome(RenewApiCertificateRequest{guild, pem, {}, key.key_id()}), "Ok");

  // A key that does not open.
  std::get<registration::Hardware>(guild.registration_persistence).key_id =
      device_keys::KeyId(device_keys::Macos{{{1, 2, 3}}});
  EXPECT_NE(outcome(GetCertificates{guild}), "Ok");
  // The failure has to come before anything is sent, instead of a request going out without the
  // certificate.
  EXPECT_TRUE(bed.requests("get_certificates").empty());
}

TEST_F(Service, EachScriptedAnswerHasItsConsequence) {
  enrol();
  // A script is what follows `script get_devices`, `attempts` is how many requests the service saw
  // and `outcome` is how the text begins. A 503 is answered once, so the second attempt succeeds;
  // with --times 0 a 500 lasts and uses up all three attempts. Refusals such as 403 and answers
  // that cannot be read are not tried again.
  const struct {
    bed::Words script;
    std::size_t attempts;
    std::string outcome;
  } cases[] = {
      {{"503"}, 2, "Ok"},
      {{"500", "--times", "0"}, 3, "API request failed with 500 (None)"},
      {{"429"}, 2, "Ok"},
      {{"429", "--times", "0"}, 2, "Request will not be processed as it has reached the max"},
      {{"409", "--code", "2081"}, 1, "API request failed with 409"},
      {{"403", "--body", "<html>"}, 1, "API request failed with 403 (None)"},
      // The service does not say here that the registration is gone.
      {{"401", "--body", "<html>"}, 1, "API request failed with 401 (None)"},
      {{"404", "--code", "1404"}, 1, "API request failed with 404"},
      {{"--cut"}, 1, "HTTP client error"},
      {{"200"}, 1, "Other error: JSON error: EOF"},
      {{"--body", "<html>"}, 1, "Other error: JSON error: "},
      {{"--result", R"([{"id": 7}])"}, 1, "Failed to convert API response to expected type"},
  };
  // Bound by copy, because the script is extended in place: {"503"} becomes script, get_devices,
  // 503.
  for (auto [script, attempts, expected] : cases) {
    SCOPED_TRACE(testing::PrintToString(script));
    script.insert(script.begin(), {"script", "get_devices"});
    bed(script);
    EXPECT_THAT(outcome(get_devices()), StartsWith(expected));
    EXPECT_EQ(bed.requests("get_devices").size(), attempts);
    // Both are cleared, as a leftover script or request would spoil the count of the next case.
    bed({"script", "clear"});
    bed({"requests", "clear"});
  }

  // None of those has been reported as the registration's end; these are.
  bed({"script", "get_devices", "401", "--code", "2108"});
  EXPECT_THAT(outcome(get_devices()), HasSubstr("Revoked"));
  // Notices are taken in order, so one caused by the table above would turn up here with an
  // unexpected reason.
  EXPECT_EQ(run(next_invalidation()), RegistrationInvalidatedReason::Revoked);
  // Nothing is scripted this time: the service itself no longer knows the registration.
  bed({"devices", "remove", enrolled->config.registration_id.to_text()});
  EXPECT_THAT(outcome(get_devices()), HasSubstr("ApiMismatch"));
  EXPECT_EQ(run(next_invalidation()), RegistrationInvalidatedReason::ApiMismatch);
}

TEST_F(Service, WaitsAsLongAsItAsksButNotForEver) {
  enrol();
  bed({"script", "get_devices", "429", "--header", "Retry-After: 1"});
  // The policy's own pause is a millisecond, so a whole second can only come from the Retry-After
  // header.
  const auto start = std::chrono::steady_clock::now();
  EXPECT_EQ(outcome(get_devices()), "Ok");
  EXPECT_GE(std::chrono::steady_clock::now() - start, 1s);

  set_request_timeout(300ms);
  // The delay of ten minutes applies to every attempt, so only the limit of 300 ms can end this.
  bed({"script", "get_devices", "--delay", "10m", "--times", "0"});
  EXPECT_THAT(outcome(get_devices()), HasSubstr("timed out"));
}

TEST_F(Service, MakesOneDeviceForAnEnrolmentThatItAnswersLate) {
  set_request_timeout(300ms);
  // The pause is longer than the limit on every attempt. `enrol` throws unless an answer arrives,
  // and however many attempts that takes, one device must be left.
  bed({"script", "new_registration", "--pause", "1s", "--times", "0"});
  enrol({.retry_policy = twice_more});
  EXPECT_EQ(bed.devices().size(), 1u);
}

TEST_F(Service, OutlastsAChangeOfTheNetworkWhileARequestIsUnderWay) {
  enrol();
  bed({"script", "get_devices", "--delay", "1s"});
  GetDevicesRequest request = get_devices();
  // Keeps a second attempt under this policy from hiding the loss of the first.
  request.retry_policy = api_request::NoRetry();
  auto asked = run(begin(request));
  // Well inside the delay of one second, so the request is still unanswered when the network
  // changes.
  std::this_thread::sleep_for(300ms);
  bed({"uplink", "cafe"});
  const auto changed = std::chrono::steady_clock::now();
  // The test has to tell the actor, as no other actor on this bus watches the network.
  run(bus::send_update(network_info::NetworkInfoChanged{}));
  EXPECT_TRUE(run(end(std::move(asked))).result);
  EXPECT_LT(std::chrono::steady_clock::now() - changed, 6s);  // of the minute that it may take
}

TEST_F(Service, GetsNothingWhenItsCertificateIsNotTrusted) {
  bed({"certificates", "untrusted"});
  EXPECT_THAT(outcome(NewRegistrationRequest{.retry_policy = twice_more}),
              testing::AllOf(StartsWith("HTTP client error"), HasSubstr("certificate")));
  // The connection fails in the handshake, so the service sees no request at all.
  EXPECT_TRUE(bed.requests("new_registration").empty());
}

TEST_F(Service, RedirectsTakeNoSecretElsewhere) {
  const auto token = service_token();
  const auto jwt = answer(ServiceTokenRegistrationRequest{token}).jwt;
  const std::string elsewhere = "Location: https://api.quorvane.example/elsewhere";
  // Answers with 403 for good, which shows in the outcome that a redirect was followed.
  bed({"script", "/elsewhere", "403", "--times", "0"});

  bed({"script", "execute_access_reauth", "302", "--header", elsewhere});
  EXPECT_THAT(
      outcome(ExecuteAccessReauthRequest{{token.client_id, token.client_secret, token.access_uri}}),
      HasSubstr("Access reauth failed: http error 403 Forbidden : None , None"));
  bed({"script", "new_registration", "302", "--header", elsewhere});
  EXPECT_THAT(outcome(NewRegistrationRequest{.credentials = {.jwt = jwt}}), HasSubstr("403"));
  // A client that follows a 307 sends the body there too.
  bed({"script", "new_registration", "307", "--header", elsewhere});
  EXPECT_THAT(outcome(NewRegistrationRequest{.credentials = {.jwt = jwt}}), HasSubstr("307"));

  const auto seen = bed.requests("/elsewhere");
  // One request for each 302 and none for the 307. Asserted because the next lines index them.
  ASSERT_EQ(seen.size(), 2u);
  EXPECT_FALSE(seen[0].headers.contains("qz-access-client-secret"));
  EXPECT_FALSE(seen[1].headers.contains("qz-access-jwt-assertion"));
}

TEST_F(Service, TheAccessLayerMustSendAToken) {
  for (auto [location, expected] : {
           // The first location does not lead back to the app. The second does, but what it calls
           // tokens are not JWTs.
           std::pair{"Location: /login", "Access get JWT failed: invalid response"},
           {"Location: app://x/auth?token=no&token=b", "Failed to parse Access JWT: "},
       }) {
    bed({"script", "service_token_registration", "302", "--header", location});
    EXPECT_THAT(outcome(ServiceTokenRegistrationRequest{service_token()}), HasSubstr(expected));
  }
  // A link to the app without a token is worth another try. The scripted answer is used up by
  // then, so the next one is the service's own.
  bed({"script", "service_token_registration", "302", "--header", "Location: app://x/login"});
  EXPECT_EQ(outcome(ServiceTokenRegistrationRequest{service_token()}), "Ok");  // the second time
  bed({"script", "service_token_registration", "403"});
  EXPECT_THAT(outcome(ServiceTokenRegistrationRequest{service_token()}),
              HasSubstr("ServiceTokenMismatch"));
}

TEST_F(Service, TheDirectFetchOutlastsAFaultOfTheServerButNoRefusal) {
  enrol();
  // Both scripts serve one request only. After the 503 the fetch tries again and succeeds. Another
  // try after the 429 would have succeeded as well, so the failure below shows that there was
  // none.
  bed({"script", "get_registration_config", "503"});
  EXPECT_TRUE(run(api_transport::fetch_registration_config({session()})));
  bed({"script", "get_registration_config", "429"});
  EXPECT_FALSE(run(api_transport::fetch_registration_config({session()})));
}

}  // namespace
}  // namespace actor_api
