/*
 * Drives the network extension actor from both sides. World plays the app through run_app, which
 * takes its results from a scripted queue, and the extension through FakeChannel, which queues the
 * actor's messages for the test and hands it replies and events. A test begins a cycle, takes the
 * messages in the order they were sent, answers them or stays silent, and then checks the
 * published state and when the app was run. Those times are compared exactly, so a changed delay
 * or deadline in PendingStart or Retirement shifts the expected lists.
 */
#include "actor_network_extension/network_extension_actor.h"

#include <deque>

#include "async/testing.h"
#include "bus/testing.h"
#include "extension_commands/provider_cycle.h"
#include "paths/paths.h"
#include "platform/temporary_root.h"
#include "vayl_db/migrations.h"
#include "vayl_stats/messages.h"

namespace actor_network_extension {
namespace {

using namespace std::chrono_literals;
using namespace extension_commands;
using namespace packet_tunnel_types;
using async::Task;
using connection_errors::PacketTunnelStartFailure;
using Result = NetworkExtensionRequestResult;
using Status = PacketTunnelStartStatus;
using Times = std::vector<double>;  // seconds since the test began
namespace wire = extension_channel;

// The reply sender is set only for a message that went through request(). For one that went
// through send() it stays empty, and World::answer would throw on its value().
struct Sent {
  wire::Request message;
  std::optional<async::OneshotSender<xpc::Dictionary>> reply = {};
};

class FakeChannel final : public Channel {
 public:
  FakeChannel(async::UnboundedSender<Sent> sent, async::Receiver<xpc_connection::Event> events)
      : sent_(std::move(sent)), events_(std::move(events)) {}

  void send(const wire::Request& message) override { sent_.send({message}); }
  PendingReply request(const wire::Request& message) override {
    auto reply = async::oneshot<xpc::Dictionary>();
    sent_.send({message, std::move(reply.sender)});
    return std::move(reply.receiver);
  }
  // World keeps the sender of each channel in connections, so a channel without events leaves the
  // actor waiting here instead of ending the stream.
  Task<xpc_connection::Event> next_event() override {
    co_return (co_await events_.receive()).value();
  }

 private:
  async::UnboundedSender<Sent> sent_;
  async::Receiver<xpc_connection::Event> events_;
};

// The actor between an app that answers from a script, and the test in the extension's place.
struct World {
  World() {
    paths::create_data_dir().value();
    vayl_db::run_migrations(paths::vayl_db_path()).value();
    bus.fake([this](vayl_stats::NetworkMonitorCommand command) {
      losses.push_back(command.stats.estimated_loss.value_or(-1));
    });
    // Both callbacks are bound to this World, so the actor must not run once the World is gone.
    bus.add<NetworkExtensionActor>(std::make_shared<Surroundings>(
        std::bind_front(&World::run_app, this), std::bind_front(&World::open, this)));
    bus.start();
  }

  // Counts from the World's construction, not from the start of a cycle, so tests with several
  // cycles see times that add up.
  double seconds() const { return std::chrono::duration<double>(async::now() - began).count(); }

  // Notes the time before it sleeps for app_takes, so starts and stops hold when each run began,
  // not when it ended. With outcomes {A, B} the runs return A, B, B and so on; the queue must
  // never be empty.
  Task<LifecycleResult> run_app(LifecycleOperation operation) {
    (operation.kind == LifecycleOperation::stopAndDisarmOnDemand ? stops : starts)
        .push_back(seconds());
    last_operation = operation;
    co_await async::sleep(app_takes);
    LifecycleResult result = outcomes.front();
    if (outcomes.size() > 1) outcomes.pop_front();
    co_return result;
  }

  OpenedChannel open() {
    // The exchange clears the flag, so only the first open throws and the actor can open a channel
    // when it is run again.
    if (std::exchange(breaks_the_actor, false)) throw std::runtime_error("broken");
    auto channel = async::unbounded_channel<xpc_connection::Event>();
    connections.push_back(std::move(channel.sender));
    // The channel gets a copy of the sender that is current now. A test that replaces sent
    // therefore hears only from channels opened afterwards.
    return std::make_unique<FakeChannel>(sent.sender, std::move(channel.receiver));
  }

  // Takes the oldest message that no one has taken yet. One of another type fails the test and
  // prints its variant index, but it is consumed and returned all the same.
  template <class Message>
  Task<Sent> expect() {
    Sent next = (co_await sent.receiver.receive()).value();
    EXPECT_TRUE(std::holds_alternative<Message>(next.message)) << next.message.index();
    co_return next;
  }
  template <class Message>
  Task<> answer(xpc::Dictionary reply) {
    (co_await expect<Message>()).reply.value().send(std::move(reply));
  }
  // Plays the two steps of PendingStart: an empty dictionary is enough for the probe, since only
  // the presence of a reply counts there, and the start then gets an encoded outcome. The active
  // cycle matters only when the outcome is neither Started nor SessionStopped.
  Task<> answer_start(StartAttemptOutcome outcome, ConnectCycleId active = {}) {
    co_await answer<wire::ProviderReady>({});
    co_await answer<wire::StartPacketTunnel>(
        wire::encode_reply(wire::StartAttempt{outcome, active}));
  }
  // Speaks on the newest connection. The cycle is a parameter so that a test can also report for
  // one that is not current.
  void report(ConnectCycleId of, wire::Report::Kind kind) {
    connections.back().send(xpc_connection::Message{wire::encode_report({of, kind}), {}});
  }

  Task<> begin() {
    co_await cycle.begin({.on_demand = true, .enforce_routes = true});
    co_await cycle.start({StartPayload::Tunnel, secret::Text("{}")});
  }
  // Brings a cycle to Connected and lets one more second pass. For the first cycle it ends at 1 s,
  // which the later time sums rely on.
  Task<> connect() {
    co_await begin();
    co_await answer_start(StartAttemptOutcome::Started);
    report(cycle.id(), wire::StateChanged{Connected{
                           .tunnel_interface = *PacketTunnelInterface::from_text("utun4")}});
    co_await expect<wire::SetDynamicTimeouts>();
    co_await async::sleep(1s);
  }
  Task<ProviderTeardown> stop(ConnectCycleId id) {
    auto reply = async::oneshot<ProviderTeardown>();
    co_await bus::send(StopTunnel{id, std::move(reply.sender)});
    co_return (co_await reply.receiver.receive()).value();
  }

  template <class State>
  bool is() const {
    auto state = cycle.senders().subscribe_state().value();
    return state && std::holds_alternative<State>(*state);
  }
  std::optional<Status> status() const { return cycle.senders().subscribe_start_status().value(); }

  // Declared first, so it exists before the constructor body creates the data directory and goes
  // after the members below.
  platform::TemporaryRoot root;
  async::Instant began = async::now();
  std::deque<LifecycleResult> outcomes = {Outcome::completed};  // the last one stays
  async::Duration app_takes = 0s;
  Times starts, stops;
  std::optional<LifecycleOperation> last_operation;
  std::vector<float> losses;  // that the network monitor is told
  bool breaks_the_actor = false;
  async::UnboundedChannel<Sent> sent = async::unbounded_channel<Sent>();
  std::vector<async::UnboundedSender<xpc_connection::Event>> connections;
  ProviderCycle cycle;
  // Declared last, so it is destroyed first, while the queues and lists that the actor's callbacks
  // use still exist.
  bus::TestBus bus;
};

ASYNC_TEST(ConnectCycle, PassesOnOnlyWhatIsValidAndOfThisCycle) {
  World world;
  co_await world.connect();
  EXPECT_TRUE(world.is<Connected>());
  EXPECT_EQ(world.status(), Status{Status::Started});
  EXPECT_EQ(world.last_operation,
            (LifecycleOperation{LifecycleOperation::startAndArmOnDemand, true}));

  // Three messages that must change nothing: a state of a foreign cycle, statistics that are not
  // JSON, and an empty dictionary. The valid address after them shows that the actor still reads
  // the channel.
  world.report(ConnectCycleId::random(), wire::StateChanged{Disconnected{}});
  world.report(world.cycle.id(), wire::StatsReported{"{]"});
  world.connections.back().send(xpc_connection::Message{});
  world.report(world.cycle.id(), wire::SourceAddressChanged{ip::Address(10, 0, 0, 7)});
  co_await async::sleep(1s);
  EXPECT_TRUE(world.is<Connected>());
  EXPECT_TRUE(world.losses.empty());
  EXPECT_FALSE(world.cycle.senders().subscribe_telemetry().value());
  EXPECT_EQ(world.cycle.senders().subscribe_source_address().value(), ip::Address(10, 0, 0, 7));
  vayl_stats::VaylStats stats{.bytes_sent = 3000,
                              .estimated_loss = 0,
                              .protocol = vayl_stats::TunnelConnectionProtocol::Http3};
  world.report(world.cycle.id(), wire::StatsReported{record::to_json(stats)});
  stats.bytes_sent = 4000;
  stats.estimated_loss = 0.125;
  world.report(world.cycle.id(), wire::StatsReported{record::to_json(stats)});
  co_await async::sleep(1s);
  // The second loss covers only the bytes since the first report: 0.125 * 4000 - 0 * 3000 = 500
  // lost out of 4000 - 3000 = 1000 sent, which is 0.5 and not the overall 0.125.
  EXPECT_EQ(world.losses, (std::vector<float>{0, 0.5})) << "the losses of late count";

  world.connections.back().send(xpc_connection::Interrupted{});
  co_await async::sleep(1s);
  EXPECT_TRUE(world.is<Disconnected>());
  EXPECT_EQ(co_await bus::ask(FlushNetworkExtensionQlog{world.cycle.id()}), Result::Unanswered);
}

ASYNC_TEST(ConnectCycle, LooksForAProviderThatIsNotThereAndHasItStartedAgain) {
  World world;
  co_await world.begin();
  Times probes;
  while (probes.size() < 6) {
    co_await world.expect<wire::ProviderReady>();
    probes.push_back(world.seconds());
    // The connection ends instead of a reply, as when no such service exists, so each probe fails
    // at once and the backoff alone sets the pace.
    world.connections.back().send(xpc_connection::Invalidated{});
  }
  // The pauses are 0.5, 1, 2, 4 and then 5 s, where the cap replaces 8.
  EXPECT_EQ(probes, (Times{0, 0.5, 1.5, 3.5, 7.5, 12.5}));
  // The ready deadline runs from the first probe and is not moved by the failed ones. It passes at
  // 10 s, and the app is run again 1 s later.
  EXPECT_EQ(world.starts, (Times{0, 11}));
  EXPECT_FALSE(world.is<Disconnected>());
}

ASYNC_TEST(ConnectCycle, FailsWhenFiveRestartsBringNoProvider) {
  World world;
  co_await world.begin();
  co_await async::sleep(300s);
  // The deadlines pass at 10, 20, 30, 40 and 50 s, and the restarts follow them by 1, 2, 4, 8 and
  // 10 s. No seventh run comes in the 300 s.
  EXPECT_EQ(world.starts, (Times{0, 11, 22, 34, 48, 60}));
  EXPECT_EQ(world.status(), Status{Status::Failed});
}

ASYNC_TEST(ConnectCycle, StopsTheTunnelOfAnEarlierDaemon) {
  World world;
  co_await world.begin();
  // A different active cycle makes PendingStart return session_taken, so the actor has to stop
  // that tunnel before it starts the configuration again.
  co_await world.answer_start(StartAttemptOutcome::AttemptActive, ConnectCycleId::random());
  co_await world.expect<wire::StopPacketTunnel>();
  co_await world.answer_start(StartAttemptOutcome::Started);
  co_await async::sleep(5s);
  EXPECT_EQ(world.connections.size(), 2u);
  EXPECT_EQ(world.starts, (Times{0, 1}));
}

ASYNC_TEST(ConnectCycle, StartsAgainWhenTheInterfaceWasMissingThoughThatNewsOvertakesTheAnswer) {
  World world;
  co_await world.begin();
  co_await world.answer<wire::ProviderReady>({});
  Sent start = co_await world.expect<wire::StartPacketTunnel>();
  // The failure is sent before the reply to the start, so the "started" that follows is out of
  // date. Were it believed, nothing would probe again. The first pause of 0.5 s was used up when
  // the probe was answered, so the next probe comes after 1 s, within the 2 s allowed.
  world.report(world.cycle.id(),
               wire::StateChanged{Failed{PacketTunnelFailureReason::TunnelInterfaceMissing}});
  start.reply->send(wire::encode_reply(wire::StartAttempt{StartAttemptOutcome::Started}));
  EXPECT_TRUE(co_await async::timeout(2s, world.expect<wire::ProviderReady>()));
  EXPECT_FALSE(world.is<Failed>());
}

ASYNC_TEST(ConnectCycle, BoundsItsWaitsForASilentProvider) {
  World world;
  co_await world.connect();
  EXPECT_EQ((co_await world.stop(ConnectCycleId::random())).error(),
            UnconfirmedTeardown::Superseded);
  auto flushing =
      async::spawn("flush", bus::ask(FlushNetworkExtensionQlog{world.cycle.id()}, bus::no_timeout));
  // Lets the spawned flush reach the actor before the stop is sent.
  co_await async::sleep(1s);
  EXPECT_EQ((co_await world.stop(world.cycle.id())).error(), UnconfirmedTeardown::TimedOut);
  // The connect took 1 s and the sleep another, which leaves 7 s for the stops. The flush goes on
  // after the stop has timed out and ends 32 s after the connect did.
  EXPECT_EQ(world.seconds(), 9);
  EXPECT_EQ((co_await flushing.wait()).value(), Result::Unanswered);
  EXPECT_EQ(world.seconds(), 33);
}

ASYNC_TEST(ConnectCycle, GivesUpAnExtensionThatHangsAndHasItStoppedBeforeTheNext) {
  World world;
  co_await world.connect();
  // Ten answered checks end at 150 s, so they come 15 s apart. From here on the test answers none.
  for (int i = 0; i < 10; ++i) co_await world.answer<wire::ProviderReady>({});
  EXPECT_EQ(world.seconds(), 150);
  EXPECT_TRUE(world.is<Connected>());
  co_await async::sleep(26s);
  EXPECT_TRUE(world.is<Disconnected>());
  EXPECT_EQ((co_await world.stop(world.cycle.id())).error(), UnconfirmedTeardown::TimedOut);
  // The cycle is already disconnected, so this stop times out without a further wait.
  EXPECT_EQ(world.seconds(), 176);

  // A slow app makes the order visible: the stop begins at 176 s and takes 5 s, so the start at
  // 181 s has waited for its end.
  world.app_takes = 5s;
  world.cycle = {};
  co_await world.begin();
  co_await async::sleep(10s);
  EXPECT_EQ(world.stops, (Times{176}));
  EXPECT_EQ(world.starts, (Times{0, 181}));
}

ASYNC_TEST(ConnectCycle, StopsAnExtensionThatNeverSaysThatItListens) {
  World world;
  co_await world.begin();
  co_await async::sleep(25s);
  EXPECT_EQ(world.starts, (Times{0, 11, 22}));
  // The first missed deadline, at 10 s, only brings a restart. The second, at 20 s, counts as a
  // hang and brings a stop before the start at 22 s.
  EXPECT_EQ(world.stops, (Times{20}));
}

// The daemon can carry the tunnel itself.
ASYNC_TEST(ConnectCycle, IsGivenUpWhenTheExtensionCrashesAgainAndAgain) {
  World world;
  // The long pauses show that crashes more than a minute apart, in different cycles, still count
  // together.
  for (const auto pause : {80s, 80s, 5s}) {
    co_await world.connect();
    world.connections.back().send(xpc_connection::Invalidated{});
    co_await async::sleep(pause);
    EXPECT_TRUE(world.is<Disconnected>());
    world.cycle = {};
  }
  co_await world.begin();
  co_await async::sleep(1s);
  CO_ASSERT(world.status() == Status{Status::Failed});
  // The fourth cycle fails without running the app, so the count stays at three.
  EXPECT_EQ(world.starts.size(), 3u);
  std::ignore = co_await world.stop(world.cycle.id());

  // Drops whatever the earlier cycles left unread, so that the next expect sees only new messages.
  world.sent = async::unbounded_channel<Sent>();
  world.cycle = {};
  co_await world.begin();
  // After the stop, three more crashes are allowed, this time within a single cycle. The status
  // stays Started until the third.
  for (int i = 0; i < 3; ++i) {
    co_await async::sleep(1ms);
    EXPECT_EQ(world.status(), Status{Status::Started});
    co_await world.answer_start(StartAttemptOutcome::Started);
    co_await async::sleep(1s);
    world.connections.back().send(xpc_connection::Invalidated{});
  }
  co_await async::sleep(1ms);
  EXPECT_EQ(world.status(), Status{Status::Failed});
}

ASYNC_TEST(ConnectCycle, IsGivenUpWhenTheExtensionCanNeverSetUpItsTunnel) {
  World world;
  for (int i = 0; i < 3; ++i) {
    co_await world.begin();
    co_await world.answer_start(StartAttemptOutcome::Started);
    world.report(world.cycle.id(),
                 wire::StateChanged{Failed{PacketTunnelFailureReason::SetupFailed}});
    co_await async::sleep(5s);
    EXPECT_TRUE(world.is<Failed>());
    // The two reports differ: the state tells that the tunnel failed, while the start status still
    // tells that the app started the configuration. Only the fourth cycle is refused by status.
    EXPECT_EQ(world.status(), Status{Status::Started});
    world.connections.back().send(xpc_connection::Invalidated{});
    co_await async::sleep(1s);
    world.cycle = {};
  }
  co_await world.begin();
  co_await async::sleep(1s);
  EXPECT_EQ(world.status(), Status{Status::Failed});
}

ASYNC_TEST(ConnectCycle, IsFailedAndRetiredWhenTheActorBreaks) {
  World world;
  world.breaks_the_actor = true;
  co_await world.begin();
  co_await async::sleep(60s);
  EXPECT_TRUE(world.is<Disconnected>());
  EXPECT_EQ(world.stops.size(), 1u);
}

ASYNC_TEST(HeadlessStart, RepeatsOnlyWhatMayPass) {
  using Setup = daemon_status::PacketTunnelSetup;
  struct Case {
    LifecycleResult result;
    PacketTunnelStartFailure failure;
    Times starts = {0};
  };
  // An unclear result or a timeout is retried after 1, 2 and 4 s, hence 0, 1, 3, 7. A result that
  // needs the user or a reboot ends the start after one run and names its failure.
  const std::vector<Case> cases = {
      {Outcome::indeterminate, {}, {0, 1, 3, 7}},
      {std::unexpected(HeadlessLifecycleError{HeadlessLifecycleError::TimedOut}), {}, {0, 1, 3, 7}},
      {Outcome::vpnConfigurationApprovalRequired,
       {PacketTunnelStartFailure::SetupRequired, Setup::VpnConfigurationApproval}},
      {Outcome::willCompleteAfterReboot, {PacketTunnelStartFailure::AwaitingSystem}}};
  for (const Case& expected : cases) {
    World world;
    world.outcomes = {expected.result};
    co_await world.begin();
    // Long enough for a fifth run to show up if there were one.
    co_await async::sleep(100s);
    EXPECT_EQ(world.starts, expected.starts);
    EXPECT_EQ(world.status(), (Status{Status::Failed, expected.failure}));
    co_await world.bus.stop();
  }
}

ASYNC_TEST(Retirement, IsRememberedUntilTheNextCycle) {
  World world;
  world.app_takes = 1s;
  // The first call starts a sweep at 0 s; the other two set the same flag and so bring one more
  // sweep, at 1 s. Waiters are answered only after that one, at 2 s.
  for (int i = 0; i < 3; ++i) co_await retire_packet_tunnel();
  EXPECT_TRUE(co_await await_packet_tunnel_retirement());
  EXPECT_EQ(world.seconds(), 2);
  // Finds the record and runs nothing. The begin at 10 s clears the record, so the next call
  // sweeps again.
  co_await retire_packet_tunnel();
  co_await async::sleep(8s);
  co_await world.cycle.begin({});
  co_await retire_packet_tunnel();
  co_await async::sleep(8s);
  EXPECT_EQ(world.stops, (Times{0, 1, 10}));
}

ASYNC_TEST(Retirement, RunsOnceAfterACycleThatEndedTheLast) {
  World world;
  world.app_takes = 2s;
  for (int i = 0; i < 2; ++i) co_await retire_packet_tunnel();
  co_await async::sleep(1s);
  // Drops the sweep begun at 0 s together with the repeat it owed. Had the repeat survived, a
  // third stop would show at 3 s.
  co_await world.cycle.begin({});
  co_await retire_packet_tunnel();
  EXPECT_TRUE(co_await await_packet_tunnel_retirement());
  EXPECT_EQ(world.stops, (Times{0, 1}));
}

ASYNC_TEST(Retirement, IsNotTriedAgainWithoutTheApp) {
  World world;
  world.outcomes = {std::unexpected(HeadlessLifecycleError{HeadlessLifecycleError::NotInstalled})};
  co_await retire_packet_tunnel();
  EXPECT_TRUE(co_await await_packet_tunnel_retirement());
  // Far longer than the 300 s after which a failed retirement is run again.
  co_await async::sleep(1h);
  EXPECT_EQ(world.stops, (Times{0}));
}

ASYNC_TEST(Retirement, StaysOwedUntilACycleBegins) {
  World world;
  world.outcomes = {
      std::unexpected(HeadlessLifecycleError{HeadlessLifecycleError::ArgumentsRejected}),
      Outcome::disarmPersistedButDisconnectUnconfirmed};
  co_await retire_packet_tunnel();
  co_await async::sleep(400s);
  EXPECT_TRUE(co_await await_packet_tunnel_retirement());
  co_await world.cycle.begin({});
  co_await async::sleep(1000s);
  // Rejected arguments end the first sweep after one run, so the rerun comes at 300 s. That one
  // retries after 1, 2, 4, 8 and 16 s, up to 331 s. The next would be due at 631 s, but the cycle
  // begun at 400 s cancels it.
  EXPECT_EQ(world.stops, (Times{0, 300, 301, 303, 307, 315, 331}));
}

}  // namespace
}  // namespace actor_network_extension
