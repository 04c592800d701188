// A component that is built on tasks: a front that others call from any thread, and a run loop that
// alone touches the state.

#include <variant>

#include "async/channel.h"
#include "async/oneshot.h"
#include "async/select.h"
#include "async/testing.h"

namespace async {
namespace {

using namespace std::chrono_literals;

// Counts failures per host and forgets them after an hour without news.
class FailureCounter {
 public:
  // Delegates so that the two ends of one channel can go to different members, the sender to
  // messages_ and the receiver to loop_.
  FailureCounter() : FailureCounter(unbounded_channel<Message>()) {}

  void report(std::string host) { messages_.send(Failure{std::move(host)}); }
  Task<int> count(std::string host) {
    auto [sender, reply] = oneshot<int>();
    messages_.send(Question{std::move(host), std::move(sender)});
    // The reply is empty if the question was destroyed unanswered; that counts as no failures.
    co_return (co_await reply.receive()).value_or(0);
  }

 private:
  struct Failure {
    std::string host;
  };
  struct Question {
    std::string host;
    OneshotSender<int> reply;
  };
  using Message = std::variant<Failure, Question>;

  class RunLoop {
   public:
    explicit RunLoop(Receiver<Message> messages) : messages_(std::move(messages)) {}

    Task<> run() {
      while (!stopped_) {
        // Each round waits anew for whichever comes first, a message or the deadline, so a
        // deadline that on_message() has moved takes effect in the next round.
        co_await select(on(messages_.receive(), [this](auto message) { on_message(message); }),
                        on(sleep_until(forget_at_), [this] { on_silence(); }));
      }
    }

   private:
    void on_message(std::optional<Message>& message) {
      // An empty message means that no more will come; run() sees the flag at its next check.
      if (!message) {
        stopped_ = true;
      } else if (auto* failure = std::get_if<Failure>(&*message)) {
        ++counts_[failure->host];
        forget_at_ = after(1h);
      } else {
        auto& question = std::get<Question>(*message);
        // An unknown host gets an entry of zero here. Questions leave forget_at_ alone, so asking
        // does not keep old counts alive.
        question.reply.send(counts_[question.host]);
      }
    }
    void on_silence() {
      counts_.clear();
      // Without this the deadline would stay in the past, and every further round would find it
      // due at once.
      forget_at_ = never;
    }

    Receiver<Message> messages_;
    std::map<std::string, int> counts_;
    Instant forget_at_ = never;
    bool stopped_ = false;
  };

  explicit FailureCounter(UnboundedChannel<Message> channel)
      : messages_(std::move(channel.sender)), loop_(std::move(channel.receiver)) {}

  UnboundedSender<Message> messages_;
  RunLoop loop_;
  // Initialised last as well, since run() needs a constructed loop_.
  TaskHandle<> task_ = spawn("failure counter", loop_.run());  // last: stops before the rest goes
};

ASYNC_TEST(RunLoop, AnswersFromItsStateAndForgetsInTime) {
  FailureCounter counter;
  counter.report("edge");
  counter.report("edge");
  EXPECT_EQ(co_await counter.count("edge"), 2);
  EXPECT_EQ(co_await counter.count("api"), 0);

  // The report at 59min moves the deadline to 1h59min. At 1h58min "edge" therefore still has its
  // 2, and one minute later everything is forgotten.
  co_await sleep(59min);
  counter.report("api");
  co_await sleep(59min);
  EXPECT_EQ(co_await counter.count("edge"), 2);
  co_await sleep(1min);
  EXPECT_EQ(co_await counter.count("edge"), 0);
}

}  // namespace
}  // namespace async
