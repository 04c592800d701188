// The IPC actor and the configuration actor together, as a client sees them.

#include "actor_ipc/ipc_actor.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "actor_ipc/test_daemon.h"
#include "async/testing.h"
#include "connection_requests/requests.h"
#include "events/capture.h"
#include "fs/directory.h"
#include "fs/limit.h"
#include "platform/paths.h"
#include "privileged_collection/privileged_collection.h"
#include "registration/account.h"
#include "settings/global_configuration.h"
#include "settings/network_policy_settings.h"
#include "settings/queries.h"
#include "user_jobs/messages.h"
#include "vayl_ipc/answers.h"
#include "vayl_ipc/broadcast.h"

namespace actor_ipc {
namespace {

using namespace std::chrono_literals;
using daemon_status::DaemonStatus;

// Sends the same update over the bus that IpcActor handles in on_status_changed, so a test can
// change the status without a real connection behind it.
Task<bool> publish(DaemonStatus status) {
  return bus::send_update(daemon_status::StatusChanged{std::move(status)});
}
Task<bool> publish(machine::PowerStatus status) {
  return bus::send_update(network_info::PowerStatusChanged{status});
}

// Two statuses that differ in their reason alone, so a test that publishes both can tell which of
// them has arrived.
const DaemonStatus paused = daemon_status::Disconnected{daemon_status::Paused{}};
const DaemonStatus manual = daemon_status::Disconnected{daemon_status::Manual{}};

// A client, and the broadcasts that it has heard.
struct Listener {
  // Both callbacks turn what they get into text and put it into one channel, so statuses and
  // updates stay in the order in which they were heard. The callbacks hold `this`, so a Listener
  // has to stay where it was built: the tests construct it in place and do not move it.
  explicit Listener(vayl_ipc::AsyncIpcClient connected) : client(std::move(connected)) {
    client.set_status_callback([this](auto& status) { sender.send(to_debug(status)); });
    client.set_updates_callback([this](auto& update) { sender.send(to_debug(update)); });
  }
  // Waits without a limit for the oldest broadcast not yet taken. A test that expects silence has
  // to look at the size of the channel after a sleep, or put a timeout around this call.
  Task<std::string> next() { co_return (co_await heard.receiver.receive()).value(); }

  // The order of the fields matters. `sender` is copied from `heard`, and `client` comes last so
  // that it is destroyed first, while the channel that its callbacks write to still exists.
  async::UnboundedChannel<std::string> heard = async::unbounded_channel<std::string>();
  async::UnboundedSender<std::string> sender = heard.sender;
  vayl_ipc::AsyncIpcClient client;
};

ASYNC_TEST(IpcActor, BeginsWithTheStatusOfTheConnectionAndFollowsIt) {
  TestDaemon daemon;
  // Nothing is published before the first request below, so this fake is where the test gets its
  // first status from.
  daemon.bus.fake([](daemon_status::GetDaemonStatus) { return paused; });
  co_await daemon.start();
  Listener gui(co_await daemon.connect());
  EXPECT_EQ(co_await gui.client.send(request::GetDaemonStatus{}), paused);
  // One broadcast is already on its way before `manual` is published. It is taken out here, or the
  // next call would return it instead of the change.
  co_await gui.next();

  co_await publish(manual);
  EXPECT_EQ(co_await gui.next(), "Disconnected(Manual)");
  EXPECT_EQ(co_await gui.client.send(request::GetDaemonStatus{}), manual);
}

// The status is published once, yet it has to be heard twice: a change of network repeats the same
// text, although the status has stayed equal. With the timeout a missing repeat fails the test
// instead of hanging it.
ASYNC_TEST(IpcActor, TellsAnewThatATrustedNetworkDisconnects) {
  TestDaemon daemon;
  co_await daemon.start();
  Listener gui(co_await daemon.connect());
  co_await publish(daemon_status::Disconnected{daemon_status::DisabledForNetwork{}});
  const std::string told = co_await gui.next();
  co_await bus::send_update(network_info::NetworkInfoChanged{});  // to another one
  EXPECT_EQ(co_await async::timeout(10s, gui.next()), told);
}

ASYNC_TEST(IpcActor, TellsOneClientWhatAnotherDid) {
  TestDaemon daemon;
  co_await daemon.start();
  Listener gui(co_await daemon.connect());
  auto cli = co_await daemon.connect();

  EXPECT_TRUE(co_await cli.send(request::SetAlwaysOn{true}));
  EXPECT_EQ(co_await gui.next(), "SettingsUpdated");
  EXPECT_TRUE(co_await cli.send(request::RequestGuiEnrollment{"https://acme.example"}));
  EXPECT_EQ(co_await gui.next(), R"(EnrollGuildRequested { auth_url: "https://acme.example" })");
  // Of 512,000 characters, the frame length that the hostile clients below go up to and one
  // beyond, 511,900 leave just 100 for all that is wrapped around the address. The sender has to
  // be told of the failure.
  EXPECT_FALSE(co_await cli.send(request::RequestGuiEnrollment{std::string(511'900, 'x')}));
}

// Three clients see the same six updates. `all` hears both statuses, `none` hears nothing, and
// `awake` hears one: the two statuses fall between Suspend and Wakeup, and of those held back only
// the newest, Manual, is delivered.
ASYNC_TEST(IpcActor, HoldsBroadcastsBackAsEachClientWishes) {
  using enum machine::PowerStatus;
  TestDaemon daemon;
  co_await daemon.start();
  Listener all(co_await daemon.connect());
  Listener none(co_await daemon.connect());
  Listener awake(co_await daemon.connect());
  EXPECT_TRUE(co_await none.client.send(request::SetSuppressBroadcast{{vayl_ipc::OnDemand{true}}}));
  EXPECT_TRUE(
      co_await awake.client.send(request::SetSuppressBroadcast{{vayl_ipc::WhileSuspended{}}}));

  co_await publish(Wakeup);
  co_await publish(Suspend);
  co_await publish(paused);
  co_await publish(manual);
  co_await publish(WillWakeup);
  co_await publish(Wakeup);
  // The size of a channel does not wait for anything, so the broadcasts get time to arrive before
  // they are counted.
  co_await async::sleep(1s);

  EXPECT_EQ(all.heard.receiver.size(), 2u);
  EXPECT_EQ(none.heard.receiver.size(), 0u);
  EXPECT_EQ(awake.heard.receiver.size(), 1u);
  EXPECT_EQ(co_await awake.next(), "Disconnected(Manual)");
}

// Reads one frame: first its length, which is checked against the longest message, then exactly
// that many bytes into a string already sized for them. If it is cancelled halfway the place in
// the stream is lost, so no further read may follow a timeout.
Task<std::string> read_next(ipc_socket::FramedRead* reader) {
  std::string text((co_await reader->next_length(vayl_ipc::longest_message)).value(), '\0');
  EXPECT_TRUE(co_await reader->read_framed(text));
  co_return text;
}

ASYNC_TEST(IpcActor, TellsWhoeverHasFallenBehindWhatIsTrueNow) {
  TestDaemon daemon;
  co_await daemon.start();
  // A bare connection instead of a Listener, so that nothing is read from it until the loop at the
  // end.
  auto [reader, writer] =
      ipc_socket::split_framed_duplex((co_await ipc_socket::ipc_connect()).value());
  co_await daemon.connect();  // the one before is known by then
  const std::string long_text(8000, 'x');
  // 200 notices of 8,000 characters make 1.6 million, sent while the reader takes nothing. The two
  // statuses come after them, when the client is already far behind.
  for (int i = 0; i < 200; ++i)
    co_await bus::send(vayl_ipc::BroadcastTransientUpdate{
        vayl_ipc::update::ClientNotification{"notice", long_text, ""}});
  co_await publish(paused);
  co_await publish(manual);
  co_await async::sleep(1s);

  std::string newest_status;
  // Reads until a second passes without a frame and keeps the last status seen. Notices may be
  // missing and so may Paused; what counts is that the last status is Manual, the one that is
  // still true.
  while (auto next = co_await async::timeout(1s, read_next(&reader)))
    if (next->contains("Disconnected")) newest_status = *std::move(next);
  EXPECT_THAT(newest_status, testing::HasSubstr("Manual"));
}

// As the app, which then asks for broadcasts.
Task<bool> hears_of_sign_in(TestDaemon* daemon) {
  // Each call is a new client that leaves on return, so nothing heard earlier counts. The result
  // is true for a broadcast of whatever kind, so it speaks of the sign-in only as long as the test
  // causes no others.
  Listener app(co_await daemon->connect());
  EXPECT_TRUE(co_await app.client.send(request::SetSuppressBroadcast{{vayl_ipc::OnDemand{false}}}));
  co_await async::sleep(1s);
  co_return app.heard.receiver.size() > 0;
}

ASYNC_TEST(IpcActor, TellsLaterClientsThatASignInIsDue) {
  using namespace vayl_ipc::update;
  TestDaemon daemon;
  co_await daemon.start();
  // Shows that a new client hears nothing by itself, without which the later results of true would
  // prove nothing.
  EXPECT_FALSE(co_await hears_of_sign_in(&daemon));
  Listener app(co_await daemon.connect());
  co_await bus::send(vayl_ipc::BroadcastTransientUpdate{GuildReauth()});
  // Turns the broadcasts off and on again for a client that was connected when the sign-in became
  // due. Asking for them again must not tell it a second time, so the count below stays at 1.
  for (const bool is_asleep : {true, false})
    EXPECT_TRUE(
        co_await app.client.send(request::SetSuppressBroadcast{{vayl_ipc::OnDemand{is_asleep}}}));
  co_await async::sleep(1s);
  EXPECT_EQ(app.heard.receiver.size(), 1u);  // once is enough
  EXPECT_TRUE(co_await hears_of_sign_in(&daemon));
  co_await bus::send(vayl_ipc::BroadcastTransientUpdate{GuildReauthComplete()});  // it has failed
  EXPECT_TRUE(co_await hears_of_sign_in(&daemon));
  // Completion with the name of an organization ends the matter, whereas the one above without a
  // name left the sign-in due for later clients.
  co_await bus::send(vayl_ipc::BroadcastTransientUpdate{GuildReauthComplete{"acme.example"}});
  EXPECT_FALSE(co_await hears_of_sign_in(&daemon));
}

ASYNC_TEST(IpcActor, TellsWhenAClientThatHasASpeedTestIsGone) {
  TestDaemon daemon;
  int gone = 0;
  daemon.bus.fake([](user_jobs::GetSpeedTestResult) { return user_jobs::SpeedTestLocalState(); });
  daemon.bus.fake([&](user_jobs::ClientGone) { ++gone; });
  co_await daemon.start();
  // This client leaves at once without having asked for a speed test. Its departure must not be
  // reported, which the count of 0 below confirms along with the client that is still connected.
  co_await daemon.connect();
  {
    // The block ends the life of this client and so closes its connection. Because it has asked
    // for results, `gone` goes from 0 to 1.
    auto client = co_await daemon.connect();
    EXPECT_TRUE(co_await client.send(request::GetSpeedTestResults{}));
    co_await async::sleep(1s);
    EXPECT_EQ(gone, 0);
  }
  co_await async::sleep(1s);
  EXPECT_EQ(gone, 1);
}

ASYNC_TEST(IpcActor, RefusesTheThirtyThirdRequestInFlight) {
  // Holding the replies keeps the requests in flight. The vector is declared before the daemon so
  // that it outlives the fake that refers to it.
  std::vector<bus::Reply<network_info::GetPowerState>> unanswered;
  TestDaemon daemon;
  daemon.bus.fake([&](network_info::GetPowerState, bus::Reply<network_info::GetPowerState> reply) {
    unanswered.push_back(std::move(reply));
  });
  co_await daemon.start();
  auto client = co_await daemon.connect();

  async::TaskSet<vayl_ipc::IpcResult<machine::WakeState>> asking;
  for (int i = 0; i < 33; ++i) asking.spawn("asking", client.send(request::GetPowerState{}));
  // 32 of the 33 requests wait for a reply that is being held, so the first outcome to come back
  // has to be the refusal of the one too many.
  EXPECT_EQ(refusal(*(co_await asking.next()).outcome), IpcStatus::RateLimited);
  // A second client gets its answer meanwhile: the first has used up its own places, not those of
  // others.
  EXPECT_TRUE(co_await (co_await daemon.connect()).send(request::GetPauseEnd{}));

  // Lets all admitted requests reach the fake first. One that came after the loop would find
  // nobody to answer it.
  co_await async::sleep(1s);
  for (auto& reply : unanswered) reply.send(machine::WakeState::Awake);
  while (!asking.empty()) EXPECT_EQ(*(co_await asking.next()).outcome, machine::WakeState::Awake);
  // The replies have freed the places again, so the same client is served as before.
  EXPECT_TRUE(co_await client.send(request::GetPauseEnd{}));
}

ASYNC_TEST(IpcActor, LeavesTheSwitchWhereTheClientHasPutItLast) {
  using connection_requests::GetVaylMetalInfo;
  // The reply stored here is never sent, so the first request has to finish without it, and does
  // so after the second.
  std::optional<bus::Reply<GetVaylMetalInfo>> unanswered;
  TestDaemon daemon;
  daemon.bus.fake([&](GetVaylMetalInfo, bus::Reply<GetVaylMetalInfo> reply) {
    if (unanswered) {
      reply.send(std::nullopt);
    } else {
      unanswered = std::move(reply);  // so that the first request takes longer than the second
    }
  });
  co_await daemon.start();
  auto client = co_await daemon.connect();
  auto connecting = async::spawn("connecting", client.send(request::SetAlwaysOn{true}));
  // Gives the first request time to get as far as the fake, so that the order of the two is
  // certain.
  co_await async::sleep(1ms);
  EXPECT_TRUE(co_await client.send(request::SetAlwaysOn{false}));
  EXPECT_TRUE((co_await connecting.wait()).value());
  // Both requests succeed, but the late one must not write its `true` over the `false` that the
  // client asked for after it.
  EXPECT_FALSE(daemon.reach->configuration.settings.configuration().value()->always_on);
}

ASYNC_TEST(IpcActor, SaysSoWhenAnAnswerIsTooLong) {
  TestDaemon daemon;
  // An address of more than 600,000 characters is part of the settings, so an answer that contains
  // them exceeds the longest message. The client is to get ResponseTooLong in its place and keep
  // its connection.
  co_await daemon.start("<key>support_url</key><string>https://help.example/" +
                        std::string(600'000, 'x') + "</string>");
  auto client = co_await daemon.connect();
  EXPECT_EQ(refusal(co_await client.send(request::GetAppSettings{})), IpcStatus::ResponseTooLong);
  EXPECT_TRUE(co_await client.send(request::GetDaemonStatus{}));

  auto settings = daemon.reach->configuration.settings.configuration().value();
  // This status carries the settings twice, and with them the long address. Neither the broadcast
  // nor the later question about the status may cost the client its connection; the status still
  // arrives with its reason.
  co_await publish(daemon_status::Disconnected{daemon_status::SettingsChanged{settings, settings}});
  EXPECT_TRUE(co_await client.send(request::GetPauseEnd{}));
  EXPECT_EQ((co_await client.send(request::GetDaemonStatus{}))->reason().to_text(),
            "Settings Changed");
}

ASYNC_TEST(IpcActor, OutlivesAHandlerThatFails) {
  TestDaemon daemon;
  // Throws inside the handler of a request. The client has to receive CriticalError, and the same
  // connection has to answer the next request.
  daemon.dump_tasks = []() -> std::string { throw std::runtime_error("no dump"); };
  co_await daemon.start();
  auto client = co_await daemon.connect();
  if (::geteuid() == 0) {
    EXPECT_EQ((co_await client.send(request::DumpTaskState{})).error(),
              vayl_ipc::IpcError(vayl_ipc::CriticalError{}));
  }
  EXPECT_EQ(refusal(co_await client.send(request::GetUninstallProtectionStatus{})),
            IpcStatus::NotSupported);
}

ASYNC_TEST(IpcActor, IsFoundAgainAfterSomebodyHasClearedTheFolderOfTheSocket) {
  TestDaemon daemon;
  co_await daemon.start();
  auto before = co_await daemon.connect();
  const std::string path = ipc_socket::ipc_socket_path();
  std::filesystem::remove(path);
  EXPECT_FALSE(co_await vayl_ipc::AsyncIpcClient::connect());
  // The socket is looked after every 10 seconds, so 11 seconds contain at least one check.
  co_await async::sleep(11s);
  EXPECT_TRUE(co_await (co_await daemon.connect()).send(request::GetPauseEnd{}));

  // The second case is harder: the path is not empty but holds an ordinary file, which has to give
  // way to a new socket.
  std::filesystem::remove(path);
  EXPECT_TRUE(co_await fs::async_::write(path, "of somebody else"));
  co_await async::sleep(11s);
  EXPECT_TRUE(co_await (co_await daemon.connect()).send(request::GetPauseEnd{}));
  // This client connected before the first removal. Replacing the listener twice has left its
  // connection alone.
  EXPECT_TRUE(co_await before.send(request::GetPauseEnd{}));
}

ASYNC_TEST(IpcActor, PausesWhileItHasNoDescriptorForAClient) {
  TestDaemon daemon;
  co_await daemon.start();
  co_await daemon.connect();
  co_await async::sleep(1s);
  events::Capture log("actor_ipc");

  // Not yet accepted, as this task has not waited since.
  auto waiting = (co_await vayl_ipc::AsyncIpcClient::connect()).value();
  // Only the soft limit goes to 0. The hard limit stays, so the old value can be restored, and
  // descriptors that are already open go on working.
  const auto limit = fs::OpenFdLimit::current().value();
  CO_ASSERT((fs::OpenFdLimit{0, limit.hard}.enforce()));
  // Ten refusals in 950 ms fit one attempt at once and one after every further 100 ms: at 0, 100,
  // and so on up to 900.
  co_await async::sleep(950ms);
  CO_ASSERT(limit.enforce());

  EXPECT_THAT(log.lines(),
              testing::Contains(testing::HasSubstr("IPC: connection refused")).Times(10));
  // The client that was waiting is accepted once descriptors are available, without having to
  // connect again.
  EXPECT_TRUE(co_await waiting.send(request::GetPauseEnd{}));
}

// ---- Clients that mean harm ----

std::string frame(std::string_view text, std::uint64_t length) {
  // A frame is 8 bytes of length in the byte order of the machine, then the text. The length is
  // passed separately so that a test can announce more or less than it sends.
  return std::string(reinterpret_cast<const char*>(&length), 8) + std::string(text);
}
std::string frame_of(vayl_ipc::IpcRequest request) {
  auto text = record::to_json(vayl_ipc::IpcRequestWrapper{uuid::Uuid::random(), request});
  return frame(text, text.size());
}

Task<async::UnixStream> connect_and_write(std::string bytes) {
  auto stream = (co_await ipc_socket::ipc_connect()).value();
  // The daemon may close the connection before everything is written, so a failure here is
  // ignored. A caller that drops the returned stream hangs up at once.
  std::ignore = co_await stream.write_all(bytes);
  co_return stream;
}

// Returns all that the daemon sends before it closes the connection.
Task<std::string> last_words(async::UnixStream stream) {
  // Reads at most 1 MiB. A connection that ends with an error counts as one that ended without a
  // word.
  co_return (co_await stream.read_to_end(1 << 20)).value_or("");
}

ASYNC_TEST(HostileClients, LoseTheirConnectionWithoutAReply) {
  TestDaemon daemon;
  co_await daemon.start();
  auto honest = co_await daemon.connect();
  // Lengths of zero, one over 512,000 and the largest possible; text that is not JSON or not
  // UTF-8; a frame that is never completed; and 400,000 open brackets, which would take a
  // recursive parser that deep.
  for (const std::string& bytes :
       {frame("", 0), frame("garbage", 7), frame("\xff\xfe", 2), frame("{", 512'001),
        frame("{", ~0ull), frame("{", 512'000), frame(std::string(400'000, '['), 400'000)}) {
    // A valid request follows the bad frame. If the daemon skipped the frame and read on, its
    // answer would show up in the last words.
    auto hostile = co_await connect_and_write(bytes + frame_of(request::GetPauseEnd{}));
    EXPECT_TRUE(co_await honest.send(request::GetPauseEnd{}));
    // A connection that stays open runs into the timeout, which is not equal to an empty text and
    // so fails as well.
    EXPECT_EQ(co_await async::timeout(10s, last_words(std::move(hostile))), "");
  }
}

ASYNC_TEST(HostileClients, CannotKeepTheLargeBuffersFromOthers) {
  TestDaemon daemon;
  co_await daemon.start();
  std::vector<async::UnixStream> hostile;
  // Each of the 40 announces 512,000 bytes and sends one, about 20 MB in all if the space were set
  // aside. The vector keeps the connections open.
  for (int i = 0; i < 40; ++i) hostile.push_back(co_await connect_and_write(frame("{", 512'000)));

  auto honest = co_await daemon.connect();
  auto start = async::now();
  EXPECT_TRUE(co_await honest.send(request::GetPauseEnd{}));
  // The token of a user who is in many groups.
  EXPECT_EQ(refusal(co_await honest.send(
                request::GuildRegistration{secret::Text(std::string(12'000, 'x'))})),
            IpcStatus::InvalidJWT);
  // Equal times mean that neither answer had to wait for a timer, such as one that gives up on the
  // hostile clients. InvalidJWT shows that the token of 12,000 characters was read and judged. The
  // request of 40,000 below may take longer but has to succeed.
  EXPECT_EQ(async::now(), start);
  EXPECT_TRUE(
      co_await honest.send(request::AddExcludedHost{{"a.example", std::string(40'000, 'x')}}));
}

ASYNC_TEST(HostileClients, ThatNeverReadAreNoLongerRead) {
  TestDaemon daemon;
  co_await daemon.start();
  auto hostile = co_await connect_and_write("");
  std::string hundred;
  for (int i = 0; i < 100; ++i) hundred += frame_of(request::GetAppSettings{});
  int written = 0;
  // The client writes without reading any answers. Once the daemon stops reading, a write gets
  // stuck, the timeout of a minute ends the loop, and fewer than 100,000 requests have been taken.
  while (written < 100'000 && co_await async::timeout(1min, hostile.write_all(hundred)))
    written += 100;
  EXPECT_LT(written, 100'000);

  Listener honest(co_await daemon.connect());
  EXPECT_TRUE(co_await honest.client.send(request::SetAlwaysOn{true}));
  EXPECT_EQ(co_await honest.next(), "SettingsUpdated");
}

ASYNC_TEST(HostileClients, ThatLeaveAtOnceStillHaveTheirRequestCarriedOut) {
  TestDaemon daemon;
  co_await daemon.start();
  Listener gui(co_await daemon.connect());
  // The returned stream is dropped in the same statement, so the client is gone by the time its
  // request is handled. The broadcast to the other client proves that it was carried out.
  co_await connect_and_write(frame_of(request::SetDisableWiFi{true}));
  EXPECT_EQ(co_await async::timeout(10s, gui.next()), "SettingsUpdated");
}

ASYNC_TEST(HostileClients, LeaveNoMoreThanAFewRequestsBehind) {
  TestDaemon daemon;
  int carried_out = 0;
  daemon.bus.fake([&](network_info::GetPowerState) {
    ++carried_out;
    return machine::WakeState::Awake;
  });
  co_await daemon.start();
  std::string many;
  for (int i = 0; i < 1000; ++i) many += frame_of(request::GetPowerState{});
  co_await connect_and_write(many);
  co_await async::sleep(1min);
  // Of 1,000 requests left behind at least one is carried out, as above, but no more than 100: the
  // daemon does not work through the rest for a client that has gone.
  EXPECT_GE(carried_out, 1);
  EXPECT_LE(carried_out, 100);
}

// The system tells the user who has connected.
Task<vayl_ipc::AsyncIpcClient> connect_as(std::uint32_t user) {
  // The effective user belongs to the whole process, the daemon in it included, so root is
  // restored as soon as the connection exists. The connection goes on counting as that of `user`.
  // Only root can do this.
  EXPECT_EQ(::seteuid(user), 0);
  auto client = co_await vayl_ipc::AsyncIpcClient::connect();
  EXPECT_EQ(::seteuid(0), 0);
  co_return std::move(client).value();
}

Task<> reconnect_again_and_again() {
  TestDaemon daemon;
  int reconnects = 0;
  daemon.bus.fake([&](connection_requests::Reconnect) {
    ++reconnects;
    return IpcStatus::Success;
  });
  co_await daemon.start();
  auto hostile = co_await connect_as(65534);
  // Of these 20 at most 10 reach the fake, and the one after them is refused. Root is not held up
  // by that, and after a minute the user may reconnect again.
  for (int i = 0; i < 20; ++i) std::ignore = co_await hostile.send(request::Reconnect{});
  EXPECT_EQ(refusal(co_await hostile.send(request::Reconnect{})), IpcStatus::RateLimited);
  EXPECT_LE(reconnects, 10);
  EXPECT_TRUE(co_await (co_await daemon.connect()).send(request::Reconnect{}));
  co_await async::sleep(1min);
  EXPECT_TRUE(co_await hostile.send(request::Reconnect{}));
}

Task<> change_settings_again_and_again() {
  TestDaemon daemon;
  co_await daemon.start("<key>organization</key><string>acme</string>");
  const auto& manager = daemon.reach->configuration.settings;
  EXPECT_TRUE(
      co_await manager.update_api(settings::NetworkPolicySettings{.allow_mode_switch = true}));
  auto settings = manager.configuration();
  auto hostile = co_await connect_as(65534);
  auto switch_mode = [](vayl_ipc::AsyncIpcClient& client, int i) {
    using vayl_ipc::OperationMode;
    // Alternates between the modes, even numbers for DnsOverHttps and odd ones for Vayl, so that
    // every request that is admitted really changes something.
    return client.send(request::SetMode{i % 2 ? OperationMode::Vayl : OperationMode::DnsOverHttps});
  };
  int restarts = 0;
  for (int i = 0; i < 20; ++i) {
    // Keeps the settings from before the request. If it is refused they are the same afterwards,
    // and the comparison adds nothing.
    const auto before = settings.value();
    std::ignore = co_await switch_mode(hostile, i);
    restarts += settings::requires_restart(*before, *settings.value());
  }
  // Between 6 and 10 restarts out of 20 attempts: enough for a person who changes their mind, too
  // few to keep the connection down.
  EXPECT_GT(restarts, 5);
  EXPECT_LE(restarts, 10);
  EXPECT_EQ(refusal(co_await switch_mode(hostile, 0)), IpcStatus::RateLimited);
  EXPECT_TRUE(co_await hostile.send(request::SetDisableConnectivityChecks{true}))
      << "needs no restart";
  auto root = co_await daemon.connect();
  for (int i = 0; i < 20; ++i) EXPECT_TRUE(co_await switch_mode(root, i));
  co_await async::sleep(1min);
  EXPECT_TRUE(co_await switch_mode(hostile, 0));
  EXPECT_TRUE(co_await switch_mode(hostile, 1));
}

TEST(HostileClients, CannotKeepTheConnectionFromStaying) {
  // GTEST_SKIP contains a plain `return`, which a coroutine may not have. The check therefore
  // stands in an ordinary test, which then runs the coroutines, each on its own runtime and clock.
  if (::geteuid() != 0) GTEST_SKIP() << "only root can become another user";
  async::Runtime({.test_clock = true}).block_on(reconnect_again_and_again());
  async::Runtime({.test_clock = true}).block_on(change_settings_again_and_again());
}

Task<> listen_to_the_names_of_others() {
  TestDaemon daemon;
  co_await daemon.start();
  auto root = co_await daemon.connect();
  auto hostile = co_await connect_as(65534);
  int heard_by_root = 0, heard_by_others = 0;
  root.set_dns_log_callback([&](const std::string&) { ++heard_by_root; });
  hostile.set_dns_log_callback([&](const std::string&) { ++heard_by_others; });
  EXPECT_TRUE(co_await hostile.send(request::SetEnableDnsLogs{true}));
  // The actor subscribes to the log only while it is wanted, so the request needs time to take
  // effect before an entry is sent.
  co_await async::sleep(1s);
  daemon.reach->dns_log.send({.query = {"A", "illness.example."}});
  co_await async::sleep(1s);
  // Root hearing the entry proves that it was handed out, so the 0 for the other user is not mere
  // silence.
  EXPECT_EQ(heard_by_root, 1);
  EXPECT_EQ(heard_by_others, 0);
}

TEST(HostileClients, DoNotHearWhichNamesTheOthersAskFor) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root can become another user";
  async::Runtime({.test_clock = true}).block_on(listen_to_the_names_of_others());
}

// The app of whoever is asked comes to the front.
Task<> have_the_apps_of_others_ask() {
  TestDaemon daemon;
  co_await daemon.start();
  Listener root(co_await daemon.connect());
  Listener own(co_await connect_as(65534));
  Listener other(co_await connect_as(65533));
  // The same user as `own` but a connection of its own. Its request reaches `own` and neither of
  // the other users, while the one from root below also reaches `other`.
  auto hostile = co_await connect_as(65534);
  EXPECT_TRUE(co_await hostile.send(request::RequestGuiEnrollment{"https://acme.example"}));
  co_await async::sleep(1s);
  EXPECT_EQ(own.heard.receiver.size(), 1u);
  EXPECT_EQ(other.heard.receiver.size(), 0u);
  EXPECT_EQ(root.heard.receiver.size(), 0u);
  EXPECT_TRUE(co_await root.client.send(request::RequestGuiEnrollment{"https://acme.example"}));
  co_await async::sleep(1s);
  EXPECT_EQ(other.heard.receiver.size(), 1u);
}

TEST(HostileClients, AskOnlyTheirOwnUserToEnrol) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root can become another user";
  async::Runtime({.test_clock = true}).block_on(have_the_apps_of_others_ask());
}

template <class R>
Task<IpcStatus> ask(vayl_ipc::AsyncIpcClient* client, R request) {
  // Reduces answers of different types to a status, so that requests of every kind fit the one
  // function type Ask.
  co_return refusal(co_await client->send(std::move(request)));
}

using Ask = std::function<Task<IpcStatus>(vayl_ipc::AsyncIpcClient*)>;

template <class... R>
std::vector<Ask> all_of(R... requests) {
  // Makes one function for each request, with its own copy of it, so that it can be called again
  // in every round.
  return {[requests](auto* client) { return ask(client, requests); }...};
}

Task<> have_the_device_ask_the_service_again_and_again(std::vector<Ask> kinds) {
  TestDaemon daemon;
  co_await daemon.start();
  auto hostile = co_await connect_as(65534);
  int admitted = 0;
  // The first list makes 60 attempts, the second 30, and 10 to 25 may pass. The kinds share one
  // allowance: with ten for each, the first list would get all 60 through. Whatever is not
  // RateLimited counts as admitted, even if it fails for another reason.
  for (int i = 0; i < 10; ++i)
    for (const Ask& one : kinds) admitted += co_await one(&hostile) != IpcStatus::RateLimited;
  EXPECT_GE(admitted, 10);
  EXPECT_LE(admitted, 25);
  auto root = co_await daemon.connect();
  EXPECT_NE(co_await kinds.front()(&root), IpcStatus::RateLimited);
}

TEST(HostileClients, CannotHaveTheDeviceFloodTheService) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root can become another user";
  using namespace request;
  const secret::Text token("none");
  for (const auto& kinds :
       {all_of(RefreshRegistration{}, UploadStats{}, GetDevices{}, ListTargets{},
               MeshDns{mesh_dns::List()}, DebugRequestSsoToken{}),
        all_of(NewRegistration{}, GuildRegistration{token}, VaylConnectorRegistration{token})})
    async::Runtime({.test_clock = true})
        .block_on(have_the_device_ask_the_service_again_and_again(kinds));
}

// On macOS the owner of /dev/console is the person logged in at the screen. A plain file given to
// `user` stands in for it, and changing the owner takes root.
void sit_at_mac(std::uint32_t user) {
  const std::string console = platform::resolve("/dev/console");
  ASSERT_TRUE(fs::create_dir_all_safe(platform::resolve("/dev")));
  ASSERT_TRUE(fs::create_file_nofollow(console));
  ASSERT_EQ(::chown(console.c_str(), user, user), 0);
}

// The app of everybody who is logged in is asked for tokens, and shows that a sign-in is due.
Task<> answer_for_the_person_at_the_mac() {
  constexpr std::uint32_t nobody = 65534, person = 501;
  TestDaemon daemon;
  int reports = 0;
  daemon.bus.fake(
      [&](vayl_ipc::Forwarded<request::ReportSsoToken, bus::ActorRequest::ReportSsoToken>)
          -> IpcResponse {
        ++reports;
        return IpcStatus::Success;
      });
  co_await daemon.start();
  sit_at_mac(person);
  Listener own(co_await connect_as(person));
  Listener other(co_await connect_as(nobody));
  const request::ReportSsoToken no_account{
      {uuid::Uuid::random(), vayl_ipc::SsoTokenFailure{vayl_ipc::SsoTokenError::NoAccount}}};
  // Refused before it is passed on, as the count of reports stays at 0. The same request from the
  // person at the Mac raises it to 1.
  EXPECT_EQ(refusal(co_await other.client.send(no_account)), IpcStatus::NotAuthorized);
  EXPECT_EQ(reports, 0);
  EXPECT_TRUE(co_await own.client.send(no_account));
  EXPECT_EQ(reports, 1);

  const request::NotifyGuildReauthComplete complete{{"acme.access.quorvane.example"}};
  // Anybody may send this one, but from `nobody` it reaches that user's clients alone, giving 1
  // and 0. From the person at the Mac it reaches both, giving 2 and 1.
  EXPECT_TRUE(co_await other.client.send(complete));
  co_await async::sleep(1s);
  EXPECT_EQ(other.heard.receiver.size(), 1u);
  EXPECT_EQ(own.heard.receiver.size(), 0u);
  EXPECT_TRUE(co_await own.client.send(complete));
  co_await async::sleep(1s);
  EXPECT_EQ(other.heard.receiver.size(), 2u);
  EXPECT_EQ(own.heard.receiver.size(), 1u);
}

TEST(HostileClients, DoNotAnswerForThePersonAtTheMac) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root can become another user";
  async::Runtime({.test_clock = true}).block_on(answer_for_the_person_at_the_mac());
}

Task<> switch_the_network_off() {
  constexpr std::uint32_t nobody = 65534, person = 501;
  TestDaemon daemon;
  co_await daemon.start();
  sit_at_mac(person);

  auto client = co_await connect_as(nobody);
  auto turn_off = [&] {
    return client.send(request::SetInterfaceState{{"en0", vayl_ipc::InterfaceState::Down}});
  };
  EXPECT_EQ(refusal(co_await turn_off()), IpcStatus::NotAuthorized);
  // As the daemon runs a collector. There is no tool here that switches anything.
  using namespace privileged_collection;
  // Names this process as the collector and `nobody` as its user, which is the user that `client`
  // connects as.
  const Requester collector{static_cast<std::uint32_t>(::getpid()), {nobody}};
  const OnBehalf somebody_at_the_mac(collector, Scope::of({person}));
  // The failure is the proof here: the request has passed the check of who may ask, and fails only
  // at the missing tool. With the scope of user 502 below it is turned away before that.
  EXPECT_EQ(refusal(co_await turn_off()), IpcStatus::FailedToSetInterfaceState);
  const OnBehalf somebody_elsewhere(collector, Scope::of({person + 1}));
  EXPECT_EQ(refusal(co_await turn_off()), IpcStatus::NotAuthorized);
}

TEST(HostileClients, CutTheOthersOffOnlyFromTheMacItself) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root can become another user";
  async::Runtime({.threads = 2}).block_on(switch_the_network_off());
}

ASYNC_TEST(HostileClients, ThatReadNothingDoNotFillTheLog) {
  TestDaemon daemon;
  co_await daemon.start();
  // The variable keeps the connection open while nothing reads from it, so its queue of broadcasts
  // fills up.
  auto silent = co_await connect_and_write("");
  auto honest = co_await daemon.connect();
  events::Capture log("actor_ipc");
  for (int i = 0; i < 300; ++i)
    EXPECT_TRUE(co_await honest.send(request::RequestGuiEnrollment{std::string(8000, 'x')}));
  const auto lines = log.lines();
  const auto complaints = std::ranges::count_if(
      lines, [](const std::string& line) { return line.contains("broadcast queue full"); });
  // At least one complaint shows that the queue did overflow. A line for each broadcast that did
  // not fit could come to hundreds for these 300, so 20 is the bound.
  EXPECT_GE(complaints, 1);
  EXPECT_LE(complaints, 20);
}

}  // namespace
}  // namespace actor_ipc
