#include "actor_structured_log/structured_log_actor.h"

#include <gmock/gmock.h>

#include "api_client/testing.h"
#include "api_uploads/reports.h"
#include "async/testing.h"
#include "registration/test_registered.h"

namespace actor_structured_log {
namespace {

using namespace std::chrono_literals;
using api_client::FakeApi;
using api_uploads::StructuredLogsRequest;
using registration::registered;
using registration::RegistrationChanged;
using registration::RegistrationState;

class World {
 public:
  explicit World(const RegistrationState& state) {
    bus_.add<StructuredLogActor>(async::watch(state).receiver, std::move(channel_.receiver));
    bus_.start();
  }

  async::Task<> log(int first, int last) {
    for (int number = first; number <= last; ++number) co_await channel_.sender.send(number);
  }
  void log_now(int number) { channel_.sender.try_send(number); }

  // The registration to which the next batch goes, and its records.
  async::Task<std::string> next_batch() {
    auto call = co_await api_.next();
    auto request = call.request.as<StructuredLogsRequest>();
    call.answer("null");
    co_return std::to_string(request->session_ctx.reg_id.value.bytes[0]) + ": " +
        json::Value(request->logs).to_json();
  }

 private:
  async::Channel<json::Value> channel_ = async::channel<json::Value>(100);
  bus::TestBus bus_;
  FakeApi api_{bus_};
};

ASYNC_TEST(StructuredLogs, LeaveTenSecondsAfterTheFirstOrWhenThereAreAHundred) {
  World world(registered(1));
  const auto began = async::now();
  co_await world.log(1, 1);
  co_await async::sleep(9s);
  co_await world.log(2, 2);
  EXPECT_EQ(co_await world.next_batch(), "1: [1,2]");
  EXPECT_EQ(async::now() - began, 10s);

  co_await world.log(1, 100);
  EXPECT_THAT(co_await world.next_batch(), testing::EndsWith(",99,100]"));
  EXPECT_EQ(async::now() - began, 10s);
}

ASYNC_TEST(StructuredLogs, GoToTheOrganisationUnderWhichTheyWereLogged) {
  World world(registration::Missing{});
  co_await world.log(1, 150);
  co_await async::sleep(1s);
  co_await bus::send_update(RegistrationChanged{registered(1)});
  co_await async::sleep(1s);
  world.log_now(200);
  co_await bus::send_update(RegistrationChanged{registered(2)});
  EXPECT_EQ(co_await world.next_batch(), "1: [200]");
  co_await async::sleep(1s);
  world.log_now(300);
  EXPECT_EQ(co_await world.next_batch(), "2: [300]");
}

ASYNC_TEST(StructuredLogs, LeaveBeforeTheDaemonEnds) {
  World world(registered(1));
  EXPECT_TRUE(co_await bus::ask(FlushStructuredLogs{}));
  world.log_now(1);
  auto flush = async::spawn("flush", bus::ask(FlushStructuredLogs{}));
  EXPECT_EQ(co_await world.next_batch(), "1: [1]");
  auto flushed = co_await flush.wait();
  EXPECT_TRUE(flushed && *flushed);
}

}  // namespace
}  // namespace actor_structured_log
