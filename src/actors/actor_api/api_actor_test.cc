// The actor's decisions, under a clock that jumps and with a service that the test plays.

#include "actor_api/api_actor.h"

#include <gmock/gmock.h>

#include "api_client/api_client.h"
#include "async/testing.h"
#include "bus/testing.h"
#include "platform/temporary_root.h"
#include "registration/registration.h"
#include "stats/recording.h"

namespace actor_api {
namespace {

using namespace std::chrono_literals;
using namespace api_request;
using api_endpoints::ApiRequest;
using api_endpoints::Attempt;
using api_transport::ApiResult;
using async::Task;
using testing::ElementsAre;
using testing::HasSubstr;
using Played = std::expected<ApiResult, BackoffError>;

// The second member of Transient is the pause that the service asks for: none here, 7 seconds in
// rate_limit.
const Played server_fault = std::unexpected(Transient{ApiError{503, {}}, {}});
const Played rate_limit = std::unexpected(Transient{RateLimited(), 7s});

// The id depends on the number alone, so two registrations made from the same number count as the
// same one.
std::shared_ptr<const registration::Registration> registration_of(std::uint8_t number) {
  auto made = std::make_shared<registration::Registration>();
  made->secrets.registration_id = identifiers::GuildRegistrationId{{uuid::Uuid{{number}}}};
  return made;
}

// A kind that is whatever a test needs. Its answer is the result as JSON.
struct Probe {
  static constexpr std::string_view name = "probe";
  using Answer = std::string;

  std::string text;
  RequestConfig config;
  int subject = 0;
  // Matches the registration that World starts with; another number makes a request that belongs
  // elsewhere.
  std::uint8_t registration = 1;

  api_endpoints::RequestTraits traits() const {
    return {.session_ctx = api_session::session_of(*registration_of(registration)),
            .config = config};
  }
  // The played service reads the probe itself, so the endpoint can stay empty.
  api_endpoints::Endpoint to_endpoint(const Attempt&) const { return {}; }
  // Ignores the text, so a test can tell apart the answers to requests that conflict with each
  // other.
  bool is_equivalent(const Probe& other) const { return subject == other.subject; }
  std::optional<Probe> batch_with(const Probe& newer) const {
    // The older text comes first, so the result shows the order in which uploads were joined.
    return Probe{.text = text + "+" + newer.text, .config = config};
  }
  static api_endpoints::Read<Answer> read_answer(const json::Value& result) {
    // As JSON a text gains quotation marks, which sets a real answer such as "a" apart from the
    // name of an error.
    return result.to_json();
  }
};

Probe with(ConflictPolicy policy, std::string text, int subject = 0) {
  return {.text = std::move(text), .config = {.conflict_policy = policy}, .subject = subject};
}

Probe kept(std::string text, bool batch = false) {
  return {.text = std::move(text), .config = {.persistence = PersistencePolicy{.batch = batch}}};
}

// Each attempt takes `latency`. It gets the first of `script`, then `usual`, or else its own text.
struct PlayedService : api_transport::Client {
  Task<api_transport::Attempted> request(ApiRequest request, Attempt attempt) override {
    const std::string text = request.as<Probe>()->text;
    // Text and time are noted when the attempt begins, before the latency.
    seen.push_back(text);
    times.push_back(std::chrono::duration<double>(async::now() - start).count());
    // The outcome is settled before the latency too, so a change to `usual` affects later attempts
    // only.
    Played outcome = usual.value_or(ApiResult{text});
    if (!script.empty()) {
      outcome = script.front();
      script.pop_front();
    }
    co_await async::sleep(latency);
    co_return api_transport::Attempted{std::move(outcome), std::move(attempt)};
  }

  async::Duration latency{};
  std::deque<Played> script;
  std::optional<Played> usual;
  std::vector<std::string> seen;
  std::vector<double> times;
  async::Instant start = async::now();
};

class World {
 public:
  World() {
    bus.add<ApiActor>(
        state_.subscribe(),
        api_transport::ApiClientFactory([this](const ApiRequest&) { return provide(service); }));
    bus.start();
  }

  // Each answer comes into `answers` as "text: result".
  void send(Probe probe) {
    // Returns without waiting; a test lets time pass before it looks at `answers`.
    client_.spawn(std::move(probe), [this](const api_client::ApiClientResponse<Probe>& response) {
      const auto& result = response.result;
      answers.push_back(response.request->text + ": " +
                        (result ? *result : to_debug(result.error())));
    });
  }

  Task<> pass(async::Duration time) {
    // The end is fixed once, so answers that arrive on the way do not lengthen the wait.
    const auto end = async::after(time);
    while (async::now() < end)
      co_await async::select(client_.next(), async::on(async::sleep_until(end), [] {}));
  }

  Task<> switch_to(std::uint8_t number) {
    co_await bus::send_update(
        registration::RegistrationChanged{registration::Registered{registration_of(number)}});
    // The answer itself is of no interest. Waiting for it gives the actor time to work through the
    // update before the test goes on.
    std::ignore = co_await bus::ask(api_client::GetInFlightRequests{}, bus::no_timeout);
  }

  std::shared_ptr<PlayedService> service = std::make_shared<PlayedService>();
  std::vector<std::string> answers;

 private:
  // Static and with its argument by value, so the coroutine shares ownership of the service and
  // depends neither on the World nor on the lambda that called it.
  static Task<std::expected<std::shared_ptr<api_transport::Client>, ApiRequestError>> provide(
      std::shared_ptr<PlayedService> played) {
    co_return played;
  }

  platform::TemporaryRoot root_;
  async::WatchSender<registration::RegistrationState> state_{
      registration::Registered{registration_of(1)}};
  api_client::ApiClient client_;

 public:
  // Declared last and so destroyed first: the actor ends while the service and the root directory
  // still exist.
  bus::TestBus bus;
};

ASYNC_TEST(ApiActor, EachRetryPolicyHasItsPauses) {
  // `seconds` is the start of the last attempt. BestEffort makes two attempts with 2 seconds
  // between them, and Standard spreads its five pauses over 26.4.
  const struct {
    RetryPolicy policy;
    std::size_t attempts;
    double seconds;
  } cases[] = {
      {NoRetry(), 1, 0}, {BestEffort(), 2, 2}, {Standard(), 6, 26.4}, {Critical(), 14, 582}};
  for (const auto& [policy, attempts, seconds] : cases) {
    World world;
    world.service->usual = server_fault;
    world.send({.text = "a", .config = {.retry_policy = policy}});
    // Longer than the 582 seconds of Critical, so each policy has used up its attempts and given
    // its one answer.
    co_await world.pass(1h);
    EXPECT_EQ(world.service->times.size(), attempts);
    EXPECT_NEAR(world.service->times.back(), seconds, 0.1);
    EXPECT_THAT(world.answers, ElementsAre(HasSubstr("503")));
  }
}

ASYNC_TEST(ApiActor, WhileARequestSitsOutARateLimitOnlyCriticalOnesPass) {
  stats::Recording recording;
  World world;
  // Only the first attempt is limited; every later one succeeds with its own text.
  world.service->script = {rate_limit};
  world.send({.text = "first", .config = {.retry_policy = Standard()}});
  co_await world.pass(1s);
  EXPECT_THAT((co_await bus::ask(api_client::GetInFlightRequests{}))->to_text(),
              testing::AllOf(testing::StartsWith("\nIn-flight API requests (1 total):\n╭"),
                             HasSubstr("│ probe   │ Yes (until: "), HasSubstr("│ Count: 1 "),
                             HasSubstr("│ • Request was rate limited │")));
  world.send({.text = "plain", .subject = 1});
  world.send({.text = "critical", .config = {.retry_policy = Critical()}});
  co_await world.pass(10s);

  EXPECT_THAT(world.answers, ElementsAre("plain: Skipped(RateLimitedEndpoint)",
                                         R"(critical: "critical")", R"(first: "first")"));
  // The last attempt is the second one of "first", made after the 7 seconds that the service asked
  // for.
  EXPECT_NEAR(world.service->times.back(), 7, 0.1);
  EXPECT_THAT(recording.text(), HasSubstr("api_req_num_rate_limited"));
  EXPECT_THAT(
      recording.text(),
      HasSubstr("(request=probe,status=failed,error=rate_limited_endpoint,wake_state=awake)"));
}

ASYNC_TEST(ApiActor, EachConflictPolicyDecidesBetweenEquivalentRequests) {
  using enum ConflictPolicy;
  const std::pair<ConflictPolicy, std::vector<std::string>> cases[] = {
      {Permissive, {R"(a: "a")", R"(b: "b")", R"(c: "c")"}},
      {Restrictive,
       {"b: Skipped(RestrictiveConflictPolicy)", "c: Skipped(RestrictiveConflictPolicy)",
        R"(a: "a")"}},
      {AbortExisting, {"a: Cancelled", "b: Cancelled", R"(c: "c")"}},
      {FirstSuccessWins, {R"(a: "a")", "b: Cancelled", R"(c: "c")"}},
      {Coalesce, {R"(a: "a")", R"(b: "a")", R"(c: "a")"}},
  };
  for (auto [policy, expected] : cases) {
    World world;
    // The three equivalent requests start one second apart and take ten, so "b" and "c" each meet
    // an earlier one that is still under way.
    world.service->latency = 10s;
    world.send(with(policy, "unrelated", 1));  // must not hide the one that counts
    for (const char* text : {"a", "b", "c"}) {
      world.send(with(policy, text));
      co_await world.pass(1s);
    }
    co_await world.pass(1min);
    expected.emplace_back(R"(unrelated: "unrelated")");
    // The order is left open because "unrelated" was sent first but stands last in the list.
    EXPECT_THAT(world.answers, testing::UnorderedElementsAreArray(expected));
  }
}

ASYNC_TEST(ApiActor, WithholdsTheAnswerForARegistrationThatHasGone) {
  World world;
  world.service->latency = 10s;
  world.send({.text = "a"});
  co_await world.pass(1s);
  // The request has run for one of its ten seconds. When its result arrives, registration 2 is
  // current, and the sender gets the mismatch instead.
  co_await world.switch_to(2);
  co_await world.pass(1min);
  EXPECT_THAT(world.answers, ElementsAre("a: RegistrationMismatch"));
}

ASYNC_TEST(ApiActor, KeepsAnUploadAndAnswersWhenItHasGoneOut) {
  World world;
  world.service->script = {server_fault, server_fault};
  world.send(kept("a"));
  // Ends a second before the second replay. The attempts at 0 and 15 seconds have failed, and the
  // sender has heard of neither.
  co_await world.pass(314s);
  EXPECT_TRUE(world.answers.empty());
  co_await world.pass(1h);
  EXPECT_THAT(world.answers, ElementsAre(R"(a: "a")"));
  // The first replay comes 15 seconds after the start and the next one 300 seconds later.
  EXPECT_THAT(world.service->times, testing::Pointwise(testing::DoubleNear(0.1), {0., 15., 315.}));
}

ASYNC_TEST(ApiActor, TroublesAFailingServiceWithOneKeptUploadAtATime) {
  World world;
  world.service->usual = server_fault;
  for (const char* text : {"a", "b", "c", "d"}) {
    world.send(kept(text));
    co_await world.pass(1s);
  }
  world.service->seen.clear();
  // Runs from second 4 to second 1204 and so holds the replays at 15, 315, 615 and 915. Each sends
  // one upload, and after its failure the next replay turns to another.
  co_await world.pass(20min);
  EXPECT_THAT(world.service->seen, ElementsAre("a", "b", "c", "d"));  // each has its turn

  world.service->usual.reset();
  // Only the replay at 1215 seconds falls into this time. Its first upload succeeds, so the other
  // three follow without waiting for replays of their own.
  co_await world.pass(5min);
  EXPECT_THAT(world.answers, testing::SizeIs(4));
}

ASYNC_TEST(ApiActor, RepeatsOnlyTheFirstAttemptOfAKeptUpload) {
  World world;
  world.service->usual = server_fault;
  Probe upload = kept("a");
  upload.config.retry_policy = Standard();
  world.send(upload);
  co_await world.pass(2min);
  // The first attempt is followed by the retries of its policy, which are over before the two
  // minutes are.
  EXPECT_GT(world.service->seen.size(), 3u);
  world.service->seen.clear();
  // Holds the replays at 315 and 615 seconds. Each makes a single attempt although the policy is
  // still Standard.
  co_await world.pass(10min);
  EXPECT_THAT(world.service->seen, ElementsAre("a", "a")) << "once with each replay";
}

ASYNC_TEST(ApiActor, SendsNothingMoreForARegistrationThatTheServiceHasRefused) {
  World world;
  world.service->usual = server_fault;
  for (const char* text : {"a", "b", "c"}) {
    world.send(kept(text));
    co_await world.pass(1s);
  }
  world.service->usual =
      std::unexpected(Permanent{ForceNoRetry{api_request::DetectedInvalidatedRegistration()}});
  world.service->seen.clear();
  // Holds the replay at 15 seconds. It sends "a", and the refusal of that one keeps "b" and "c"
  // from being sent.
  co_await world.pass(5min);
  co_await world.switch_to(2);
  // This belongs to registration 1 by default, so it is held back even though registration 2 is
  // now current.
  world.send({.text = "last report"});
  world.send({.text = "of another", .registration = 2});
  co_await world.pass(1s);
  EXPECT_THAT(world.service->seen, ElementsAre("a", "of another"));
  // The ones that were held back are answered as well, so no sender is left waiting.
  EXPECT_THAT(world.answers, testing::SizeIs(5));
}

ASYNC_TEST(ApiActor, KeepsNoUploadThatWasRefusedAndNoneForMoreThanADay) {
  World world;
  world.service->script = {std::unexpected(Permanent{ApiError{400, {}}})};
  world.service->usual = server_fault;
  world.send(kept("refused"));
  // The permanent error is answered at once, and the script is then empty, so "old" meets the
  // usual fault and is kept.
  co_await world.pass(1s);
  world.send(kept("old"));
  co_await world.pass(23h);
  EXPECT_THAT(world.answers, ElementsAre(HasSubstr("400")));
  // Takes "old" from about 23 hours to 25. Once it is given up, its reply is dropped, which the
  // sender sees as ChannelClosed.
  co_await world.pass(2h);
  EXPECT_THAT(world.answers, ElementsAre(HasSubstr("400"), "old: ChannelClosed"));
}

ASYNC_TEST(ApiActor, ANewUploadTakesTheKeptOneAlong) {
  World world;
  // "a" fails and is kept, "b" goes out as "a+b" and fails too, and "c" goes out as "a+b+c". All
  // this takes three seconds, so no replay plays a part.
  world.service->script = {server_fault, server_fault};
  for (const char* text : {"a", "b", "c"}) {
    world.send(kept(text, true));
    co_await world.pass(1s);
  }
  // Only the newest sender gets the answer to the joined upload; the replies of the earlier ones
  // are dropped.
  EXPECT_THAT(world.answers, ElementsAre("a: ChannelClosed", "b: ChannelClosed", R"(c: "a+b+c")"));
}

ASYNC_TEST(ApiActor, KeepsTwentyUploadsAndOnlyOfRegistrationsThatItStillHas) {
  World world;
  world.service->usual = server_fault;
  // One more than is kept, sent within 210 milliseconds and thus before the first replay. The
  // oldest has to make room.
  for (int number = 0; number < 21; ++number) {
    world.send(kept(std::to_string(number)));
    co_await world.pass(10ms);
  }
  EXPECT_THAT(world.answers, ElementsAre("0: ChannelClosed"));
  // The test stores no registration, so number 1 is unknown after the switch. The remaining twenty
  // uploads are dropped, which makes 21 answers.
  co_await world.switch_to(2);
  co_await world.pass(1s);
  EXPECT_THAT(world.answers, testing::SizeIs(21));
}

ASYNC_TEST(ApiActor, StopsAtPagesThatLeadNowhere) {
  // Each response names the same next page, so the service never brings the listing to an end
  // itself.
  const PageResponseInfo next{.per_page = 2, .page_id = PageId{.page = "next"}};
  const Probe listing{
      .text = "list",
      .config = {.page_query = PageQuery{.per_page = 2, .strategy = MaxItems{100}}}};
  // An empty page ends the listing with no items. With one item to a page it ends at the second,
  // which names itself as the next, far short of the 100 items allowed. A page that is no array is
  // an error.
  for (const auto& [page, expected] :
       {std::pair<json::Value, const char*>{json::Array(), "list: []"},
        {json::Array{1}, "list: [1,1]"},
        {json::Object(), "list: ExpectedArrayResponse"}}) {
    World world;
    world.service->usual = ApiResult{page, next};
    world.send(listing);
    co_await world.pass(1s);
    EXPECT_THAT(world.answers, ElementsAre(testing::StartsWith(expected)));
  }
}

ASYNC_TEST(ApiActor, BeforeAnUpdateItRefusesNewRequestsAndCancelsThoseThatLinger) {
  using api_client::CancelInFlightRequests;
  World world;
  // Nothing is in flight, so the answer does not wait for the grace period.
  EXPECT_EQ((co_await bus::ask(CancelInFlightRequests{5s})).value(), 0u);

  world.service->latency = 2s;
  world.send({.text = "quick"});
  co_await world.pass(1s);
  // "quick" has one second left. The answer must come as soon as it ends, since the question
  // allows only 2 seconds while the grace period lasts 5.
  EXPECT_EQ((co_await bus::ask(CancelInFlightRequests{5s}, 2s)).value(), 0u);

  world.service->latency = 1h;
  world.send(with(ConflictPolicy::Coalesce, "slow"));
  // Shares the attempt of "slow", yet counts as a request of its own when the cancelled ones are
  // added up.
  world.send(with(ConflictPolicy::Coalesce, "waiting"));
  co_await world.pass(1s);
  co_await bus::send_update(
      registration::PackageUpdateStateChanged{machine::PackageUpdateState::InProgress});
  // Spawned so that the test can go on while the reply is pending. The limit of 6 seconds leaves
  // room for the grace period of 5.
  auto cancel = async::spawn("cancel", bus::ask(CancelInFlightRequests{5s}, 6s));
  co_await world.pass(1s);
  EXPECT_THAT((co_await bus::ask(CancelInFlightRequests{1s})).error().to_text(),
              HasSubstr("already in progress"));
  // Even a critical request, which passes a rate limit, is refused during the update.
  world.send({.text = "late", .config = {.retry_policy = Critical()}});
  co_await world.pass(10s);

  EXPECT_EQ((co_await cancel.wait())->value(), 2u);
  EXPECT_THAT(world.answers, testing::UnorderedElementsAre(
                                 R"(quick: "quick")", "late: Skipped(PackageUpdateInProgress)",
                                 "slow: Cancelled", "waiting: Cancelled"));
}

ASYNC_TEST(ApiActor, NobodyWaitsForItOnceItHasEnded) {
  World world;
  world.service->script = {server_fault};
  world.send(kept("kept"));
  co_await world.pass(1s);
  // Applies to "running" alone. "kept" has already failed and waits for a replay, so the actor
  // ends with one request of each sort.
  world.service->latency = 1h;
  world.send({.text = "running"});
  co_await world.pass(1s);
  co_await world.bus.stop();
  // The client passes on the two closed replies only while time passes here.
  co_await world.pass(1s);
  EXPECT_THAT(world.answers,
              testing::UnorderedElementsAre("kept: ChannelClosed", "running: ChannelClosed"));
}

}  // namespace
}  // namespace actor_api
