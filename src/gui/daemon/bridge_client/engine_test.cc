/*
 * Tests the library at LIBRARY against a daemon that the test plays itself, over a socket under a
 * temporary root. Daemon takes one request at a time and answers as the test tells it. A call
 * therefore has to be started with begin() before answer() is awaited; awaiting the call first
 * would wait for a reply that nobody sends. Each async test holds its own EngineLib, which must be
 * gone before the next test loads one.
 */
#include <gmock/gmock.h>

#include <cstdlib>

#include "async/testing.h"
#include "bridge_client/engine_lib.h"
#include "bridge_client/functions.h"
#include "ipc_socket/framing.h"
#include "ipc_socket/ipc_socket.h"
#include "platform/paths.h"
#include "platform/temporary_root.h"
#include "settings/global_configuration.h"

namespace bridge_client {
namespace {

using async::Task;
using testing::HasSubstr;
using vayl_ipc::IpcResponse;
using vayl_ipc::IpcStatus;

// The library has its own idea of the root, which it forms once: all tests of this process share
// one.
const platform::TemporaryRoot& shared_root() {
  static platform::TemporaryRoot root;
  ::setenv("PLATFORM_ROOT", platform::root().c_str(), 1);
  return root;
}

// Sets the root first, so that the library finds PLATFORM_ROOT in place whenever it looks.
EngineLib load() {
  shared_root();
  return EngineLib::init_from(LIBRARY).value();
}

// The daemon's end of the socket.
class Daemon {
 public:
  static Task<Daemon> start() { co_return Daemon(ipc_socket::ipc_listener().value()); }

  // Answers one request, and gives it.
  Task<std::string> answer(IpcResponse response) {
    // The connection is accepted with the first request and kept for those that follow, until
    // die() drops it.
    if (!stream_) stream_ = ipc_socket::split_framed_duplex((co_await listener_.accept()).value());
    std::string frame(vayl_ipc::longest_message, 0);
    // The buffer is as long as the longest message, and is cut to what was read before it is
    // decoded.
    frame.resize((co_await stream_->reader.read_framed(frame)).value());
    auto request = vayl_ipc::IpcRequestWrapper::decode(frame).value();
    // The reply bears the id of its request, by which it belongs to that call and no other.
    co_await say({request.id, std::move(response)});
    co_return record::to_json(request.request);
  }
  Task<> say(vayl_ipc::IpcResponseWrapper message) {
    (co_await stream_->writer.write_framed(message.encode().value())).value();
  }
  void die() { stream_.reset(); }

 private:
  explicit Daemon(async::UnixListener listener) : listener_(std::move(listener)) {}

  async::UnixListener listener_;
  std::optional<ipc_socket::FramedDuplex> stream_;
};

template <class T>
async::TaskHandle<T> begin(Task<T> call) {
  return async::spawn("call", std::move(call));
}

// First, while this process has no library.
TEST(Engine, TakesNoLibraryButThatOfItsBundle) {
  // The loaded table stays for the rest of the process, so this throw can be seen only before some
  // test has called load().
  EXPECT_THROW(client_version(), EngineError);
  auto engine = EngineLib::init();
  ASSERT_FALSE(engine);
  EXPECT_THAT(engine.error().to_text(), HasSubstr("/../Frameworks/libapp_bridge.dylib"));
}

ASYNC_TEST_ON_THREADS(Engine, CallsTheDaemonAndFollowsItsStatus) {
  auto engine = load();
  // No listener has been made yet, and the system's refusal comes back as text in the result, not
  // as an exception.
  EXPECT_THAT((co_await open_ipc_session({})).error(), HasSubstr("No such file"));

  auto daemon = co_await Daemon::start();
  auto opening = begin(open_ipc_session({}));
  // Opening a session sends one request of its own, so it does not finish until this is answered.
  co_await daemon.answer(IpcStatus::Success);
  auto session = (co_await opening.wait()).value().value();

  auto connecting = begin(set_always_on(session.client, true));
  EXPECT_EQ(co_await daemon.answer(IpcStatus::Success), R"({"set_always_on":true})");
  EXPECT_TRUE((co_await connecting.wait()).value());

  // Statuses are values, wherever their addresses have been.
  daemon_status::DaemonStatus status = daemon_status::Connected{
      .network_health = daemon_status::NetworkDegraded{.loss_percent = 2, .rtt_ms = 80},
      .edge_connection_source_ip = ip::Address(192, 0, 2, 7)};
  // The empty id marks a message that answers no request: it goes to the session's streams, a
  // status to one and an update to the other.
  co_await daemon.say({{}, status});
  EXPECT_EQ(co_await session.statuses.receive(), status);
  co_await daemon.say({{}, vayl_ipc::TransientUpdate(vayl_ipc::update::GuildReauthComplete{"a"})});
  EXPECT_EQ(co_await session.updates.receive(), vayl_ipc::update::GuildReauthComplete{"a"});

  // The outer value() is the outcome of the task, the inner error() what the daemon said. A
  // refusal is thus an ordinary result and throws nothing.
  auto refused = begin(add_excluded_host(session.client, {"example.org", "the wiki"}));
  co_await daemon.answer(IpcStatus(vayl_ipc::AdminOverrideFailure{vayl_ipc::InvalidCode{30}}));
  EXPECT_EQ((co_await refused.wait()).value().error(),
            vayl_ipc::IpcError::of(vayl_ipc::AdminOverrideFailure{vayl_ipc::InvalidCode{30}}));

  // Drops the daemon's end of the stream. The client hears of it as a last update, and the
  // reconnect that follows fails with a ChannelError in its result.
  daemon.die();
  EXPECT_EQ(co_await session.updates.receive(), vayl_ipc::update::IpcError());
  auto lost = co_await reconnect(session.client);
  EXPECT_TRUE(std::holds_alternative<vayl_ipc::ChannelError>(lost.error()));
}

ASYNC_TEST_ON_THREADS(Engine, RecordsCrossWholeAndLeaveNothingBehind) {
  auto engine = load();
  auto daemon = co_await Daemon::start();
  auto opening = begin(open_ipc_session({}));
  co_await daemon.answer(IpcStatus::Success);
  auto session = (co_await opening.wait()).value().value();

  vayl_ipc::IpNetWithDescription range{ip::Network(ip::Address(192, 0, 2, 10), 24), "lab"};
  auto adding = begin(add_excluded_ip(session.client, range));
  EXPECT_EQ(co_await daemon.answer(IpcStatus::Success),
            R"({"add_excluded_i_p":["192.0.2.10/24","lab"]})");
  EXPECT_TRUE((co_await adding.wait()).value());
  EXPECT_EQ(canonical_ip_net(range), "192.0.2.0/24");

  registration::RegistrationInfo info{
      .managed = true,
      .account = registration::VaylAccount::Team{.organization = "a"},
      .alternate_networks = {{{.name = "office"}}}};
  auto asking = begin(get_registration_info(session.client));
  co_await daemon.answer(std::optional(info));
  EXPECT_EQ((co_await asking.wait()).value(), info);

  auto configuration = std::make_shared<const settings::GlobalConfiguration>();
  auto asking_settings = begin(get_app_settings(session.client));
  co_await daemon.answer(configuration);
  EXPECT_EQ((co_await asking_settings.wait()).value(), api_wire::AppSettings::of(*configuration));

  daemon_status::DaemonStatus status = daemon_status::Disconnected{
      daemon_status::SettingsChanged{.current = configuration, .previous = configuration}};
  // The status that comes back was decoded anew and cannot hold the same pointers, so the
  // comparison has to look at what the configurations contain.
  co_await daemon.say({{}, status});
  EXPECT_EQ(co_await session.statuses.receive(), status);

  // Nobody waits for the registration that comes now.
  auto abandoned = begin(get_registration_info(session.client));
  auto answering = begin(daemon.answer(std::optional(info)));
  // Gives the request time to go out before its handle is dropped. If it never went, answer()
  // would have nothing to read and the wait for it would not end.
  co_await async::sleep(std::chrono::milliseconds(5));
  abandoned = {};
  std::ignore = co_await answering.wait();
  // The next request on the same client must get its own answer, 3, and not the registration that
  // nobody took.
  auto after_it = begin(get_seconds_until_pause_end(session.client));
  co_await daemon.answer(std::uint64_t{3});
  EXPECT_EQ((co_await after_it.wait()).value(), 3u);

  // A record kept by any of the calls above, the abandoned one included, would make this more than
  // 1.
  EXPECT_EQ(library().live_records(), 1);  // the client
}

ASYNC_TEST_ON_THREADS(Engine, TellsWhatIsWrongWithACall) {
  auto engine = load();
  // The first EngineLib still lives, so the ports are connected and init_from() returns an error
  // without loading anything.
  EXPECT_FALSE(EngineLib::init_from(LIBRARY));  // twice
  EXPECT_EQ(normalize_domain(" Example.ORG. "), "example.org");
  EXPECT_EQ((co_await create_ip_net_with_description("x", {})).error(),
            "invalid IP address syntax");
  try {
    // This failure is the library's and not part of the result, so it is thrown out of co_await.
    // ADD_FAILURE() is reached only if nothing was thrown.
    co_await retrieve_log_filepath();
    ADD_FAILURE();
  } catch (const EngineError& error) {
    EXPECT_STREQ(error.what(), "not implemented");
  }
}

}  // namespace
}  // namespace bridge_client
