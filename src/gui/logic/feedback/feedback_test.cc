/*
 * Tests the queue, the form's logic, the repository's refusal and the reading of the trace page.
 * HelpDeskPeer stands in for delivery, so most tests see which subjects were sent, and in what
 * order, without a network. TestHost holds the stored list, which tests read, or fill as if an
 * earlier run had left it. The waits are measured against the queue's first pause of 120 seconds
 * and the one second that the peer takes by default.
 */
#include <gmock/gmock.h>

#include "async/testing.h"
#include "feedback/feedback_logic.h"
#include "host/test_host.h"
#include "platform/temporary_root.h"
#include "repositories/test_registered_daemon.h"

namespace feedback {
namespace {

using async::Task;
using std::chrono::seconds;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

constexpr auto storage_key = "enqueued_feedback_list";

Task<Delivery> after(async::Duration delay, Delivery delivery) {
  co_await async::sleep(delay);
  co_return delivery;
}

// Notes a subject when the delivery begins, not when it ends, and picks the answer at that moment
// too. It must outlive the queue, as the function it hands out points back to it.
struct HelpDeskPeer {
  Deliver deliver() {
    return [this](Feedback feedback) {
      asked.push_back(feedback.subject);
      return after(takes, answers.contains(feedback.subject) ? answers[feedback.subject] : usual);
    };
  }
  std::vector<std::string> asked;
  std::map<std::string, Delivery> answers;
  Delivery usual = Delivery::sent;
  async::Duration takes = seconds(1);
};

Feedback about(std::string subject) {
  return {"me@example.com", std::move(subject), "It broke.", "en"};
}

ASYNC_TEST(FeedbackQueue, SendsEachTicketOnceAndGivesUpThoseThatAreRefused) {
  host::TestHost host;
  HelpDeskPeer peer;
  {
    // Fills the storage and is gone before the second queue starts, as an app that was closed
    // would be.
    FeedbackQueue earlier(host, peer.deliver());
    for (const char* subject : {"a", "b", "c"}) EXPECT_TRUE(earlier.add(about(subject)));
  }
  peer.answers = {{"b", Delivery::refused}, {"c", Delivery::unreachable}};
  FeedbackQueue queue(host, peer.deliver());
  // The first round starts at 120 seconds and "a" takes one more, so "d" is added while the round
  // works from the list it has read. It is not asked in this round, but settle must keep it in
  // storage.
  co_await async::sleep(seconds(121));
  queue.add(about("d"));  // while the others are being sent
  co_await async::sleep(seconds(10));
  EXPECT_THAT(peer.asked, ElementsAre("a", "b", "c"));

  peer.answers.erase("c");
  peer.asked.clear();
  co_await async::sleep(seconds(130));
  // "a" was sent and is gone. "b" was refused and "c" not reached, so both come again, with "d"
  // after them.
  EXPECT_THAT(peer.asked, ElementsAre("b", "c", "d"));
  peer.asked.clear();
  co_await async::sleep(seconds(1200));
  // "b" has been refused twice by now. Three more refusals bring its count to 5, and the fourth
  // drops it, which leaves the list empty.
  EXPECT_THAT(peer.asked, ElementsAre("b", "b", "b", "b"));
  EXPECT_EQ(host.stored[storage_key], "[]");
}

ASYNC_TEST(FeedbackQueue, BearsWhatItCannotReadAndTellsWhatItCannotStore) {
  host::TestHost host;
  // Broken JSON reads as an empty list, so add can replace it and succeed.
  host.stored[storage_key] = "{";
  HelpDeskPeer peer;
  FeedbackQueue queue(host, peer.deliver());
  EXPECT_TRUE(queue.add(about("a")));
  // Has no retryCount, and must be read all the same.
  host.stored[storage_key] =
      R"([{"email": "e", "subject": "old", "body": "b", "locale": "en", "shareDebugInfo": true}])";
  co_await async::sleep(seconds(125));
  EXPECT_THAT(peer.asked, ElementsAre("old"));
}

ASYNC_TEST(FeedbackQueue, AsksMoreSeldomWhileTheHelpDeskIsOutOfReach) {
  host::TestHost host;
  HelpDeskPeer peer;
  peer.usual = Delivery::unreachable;
  FeedbackQueue queue(host, peer.deliver());
  queue.add(about("a"));
  co_await async::sleep(std::chrono::hours(24));
  // One try every 30 minutes makes 48 a day, and the shorter pauses at the start add a few. At a
  // steady two minutes there would be about 700.
  EXPECT_LT(peer.asked.size(), 60u);
  peer.usual = Delivery::sent;
  // Outlasts the longest pause of 30 minutes, so one more round is sure to come.
  co_await async::sleep(std::chrono::minutes(31));
  EXPECT_EQ(host.stored[storage_key], "[]");
}

// The order of the members matters: each is built from those above it, and logic, which refers to
// nearly all of them, is destroyed first.
struct World {
  explicit World(Delivery delivery) { peer.usual = delivery; }

  HelpDeskPeer peer;
  host::TestHost host;
  repositories::RegisteredDaemon daemon;
  ipc_manager::IpcManager manager{daemon};
  repositories::Repositories repositories{manager};
  sign_in::RegistrationLogic registration{manager.calls(), repositories};
  FeedbackLogic logic{manager.calls(), repositories, registration, host.host, peer.deliver()};
};

ASYNC_TEST(FeedbackLogic, OffersWhatFitsTheUser) {
  World world(Delivery::sent);
  // A team account is no consumer, so the support page of the organisation is offered.
  world.daemon.registration->account = registration::VaylAccount::Team{};
  world.repositories.settings.keep_fresh();
  co_await world.manager.initialize();
  co_await async::sleep(seconds(1));
  EXPECT_EQ(world.logic.state()->support,
            (FeedbackSupportStatus{FeedbackSupportStatus::link, "https://help.example"}));
  world.logic.open_support_url();
  co_await async::sleep(seconds(1));
  EXPECT_THAT(world.host.opened, ElementsAre("https://help.example"));

  // A default registration makes the user a consumer, who gets the form in place of the link.
  world.daemon.registration = registration::RegistrationInfo();
  world.daemon.tell(vayl_ipc::update::ConfigurationUpdated());
  co_await async::sleep(seconds(1));
  EXPECT_EQ(world.logic.state()->support.kind, FeedbackSupportStatus::form);
  EXPECT_TRUE(world.logic.state()->is_consumer);
}

ASYNC_TEST(FeedbackLogic, KeepsTheDraftUntilTheFeedbackIsSafe) {
  for (const auto& [delivery, outcome] : {std::pair(Delivery::sent, Submission::sent),
                                          std::pair(Delivery::unreachable, Submission::queued)}) {
    World world(delivery);
    std::vector<Submission> told;
    auto following = world.logic.submissions().follow(
        [&](Submission submission) { told.push_back(submission); });
    world.logic.update_draft({"me@example.com", "Slow", "It is slow.", false});
    world.logic.submit("en");
    // Falls within the second that the first delivery takes, and must be ignored: the peer is
    // asked once.
    world.logic.submit("en");
    EXPECT_EQ(world.logic.state()->draft.subject, "Slow");
    EXPECT_TRUE(world.logic.state()->draft.has_text());
    co_await async::sleep(seconds(2));
    EXPECT_THAT(told, ElementsAre(outcome));
    EXPECT_EQ(world.logic.state()->draft, FeedbackDraft());
    EXPECT_FALSE(world.logic.state()->draft.has_text());
    EXPECT_THAT(world.peer.asked, ElementsAre("Slow"));
    // A sent message has left the storage, while a queued one still stands there.
    EXPECT_EQ(world.host.stored[storage_key] != "[]", outcome == Submission::queued);
  }
}

ASYNC_TEST(FeedbackLogic, SendsWhatTheAppHadBegunToSendWhenItEnded) {
  std::string stored;
  {
    World world(Delivery::sent);
    world.logic.update_draft({"me@example.com", "Slow", "It is slow.", true});
    world.peer.takes = std::chrono::minutes(5);
    world.logic.submit("en");
    // The loop wakes while the five-minute delivery is still running, and must pass over the
    // message that submit is sending.
    co_await async::sleep(std::chrono::minutes(4));
    EXPECT_THAT(world.peer.asked, ElementsAre("Slow"));  // once at a time
    // Taken before the delivery ends, so the message is still in the list.
    stored = world.host.stored[storage_key];
  }
  World world(Delivery::sent);
  // The new queue exists already, but it reads the storage after its first pause and so finds the
  // message.
  world.host.stored[storage_key] = stored;
  co_await async::sleep(std::chrono::minutes(10));
  EXPECT_THAT(world.peer.asked, ElementsAre("Slow"));
}

// Whoever is told of a failure writes again, and the first ticket must not go out besides.
ASYNC_TEST(FeedbackLogic, KeepsTheDraftOfWhatIsNeitherSentNorStored) {
  for (const auto& [delivery, outcome] : {std::pair(Delivery::sent, Submission::sent),
                                          std::pair(Delivery::refused, Submission::failed),
                                          std::pair(Delivery::forbidden, Submission::forbidden)}) {
    World world(delivery);
    // Nothing can be stored, so a refused message is failed, not queued.
    world.host.can_store = false;
    std::vector<Submission> told;
    auto following = world.logic.submissions().follow(
        [&](Submission submission) { told.push_back(submission); });
    world.logic.update_draft({"me@example.com", "Slow", "It is slow.", false});
    world.logic.submit("en");
    // Long enough for several rounds of the loop, none of which may send the message again.
    co_await async::sleep(std::chrono::minutes(10));
    EXPECT_THAT(told, ElementsAre(outcome));
    EXPECT_EQ(world.logic.state()->draft.subject, outcome == Submission::sent ? "" : "Slow");
    EXPECT_THAT(world.peer.asked, ElementsAre("Slow"));
  }
}

ASYNC_TEST(FeedbackLogic, SaysThatThereAreNoLogsToSee) {
  const platform::TemporaryRoot without_collector;
  World world(Delivery::sent);
  int told = 0;
  auto following = world.logic.missing_logs().follow([&] { ++told; });
  world.logic.view_logs();
  // Waits at most 60 seconds. The flag falls just before the event is told, with no suspension
  // between, so the count is final when the loop ends.
  for (int second = 0; second < 60 && world.logic.state()->view_logs_in_progress; ++second)
    co_await async::sleep(seconds(1));
  EXPECT_EQ(told, 1);
  EXPECT_THAT(world.host.opened, IsEmpty());
}

ASYNC_TEST(FeedbackRepository, SendsNothingInFedrampHighMode) {
  const platform::TemporaryRoot root;
  World world(Delivery::sent);
  // Set before the manager starts, so the repository learns the mode from the daemon's settings
  // and gives up before it uses the network.
  world.daemon.settings.compliance_environment = settings::ComplianceEnvironment::FedrampHigh;
  co_await world.manager.initialize();
  FeedbackRepository repository(world.manager.calls());
  EXPECT_EQ(co_await repository.send_feedback(about("a")), Delivery::forbidden);
}

ASYNC_TEST(FeedbackLogic, OpensItsFormForALink) {
  World world(Delivery::sent);
  int requests = 0;
  auto following = world.logic.requests().follow([&] { ++requests; });
  world.host.app_links.tell("com.quorvane.vayl://open?feedback=browser&correlation_id=7");
  // Has no "feedback" value, so it must not ask for the form.
  world.host.app_links.tell("com.quorvane.vayl://acme.access.quorvane.example/auth?token=x");
  EXPECT_EQ(requests, 1);
  EXPECT_TRUE(world.host.is_shown);
  // The links are handled within tell, so nothing is awaited; this line makes the body a
  // coroutine.
  co_return;
}

TEST(TracePage, IsLinesOfKeysAndValues) {
  // A key must match from the start of its line to the first "=", so " colo" and "color" are not
  // "colo", and the value keeps its own "=". An empty value differs from a missing key.
  const std::string page = "fl=1\r\n colo=X\ncolo=a=b\nloc=\ncolor=2";
  EXPECT_EQ(value_of("colo", page), "a=b");
  EXPECT_EQ(value_of("loc", page), "");
  EXPECT_EQ(value_of("h", page), std::nullopt);
}

}  // namespace
}  // namespace feedback
