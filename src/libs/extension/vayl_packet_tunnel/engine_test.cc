/*
 * Drives the engine through its C-style functions and checks result codes, callbacks and the
 * system log against one another. The fixture passes itself as the context of each callback, so
 * failure reasons, context releases and destroy results land in one ordered list, and a test can
 * compare the whole sequence. Settings documents come back through a second callback that
 * overwrites a string. Tests vary a single accepted document by replacing one fragment of it. The
 * last two tests skip the handle and exercise callback delivery and the mapping from errors to
 * failure reasons directly.
 */
#include "vayl_packet_tunnel/engine.h"

#include <gmock/gmock.h>

#include <fstream>
#include <future>

#include "platform/paths.h"
#include "platform/temporary_root.h"
#include "vayl_packet_tunnel/callbacks.h"
#include "vayl_packet_tunnel/test_document.h"
#include "vayl_packet_tunnel/tunnel_error.h"

namespace vayl_packet_tunnel {
namespace {

using namespace packet_tunnel_types;
using enum FfiResult;
using testing::ElementsAre;
using testing::HasSubstr;

const std::uint8_t* bytes(const std::string& text) {
  return reinterpret_cast<const std::uint8_t*>(text.data());
}

class Engine : public testing::Test {
 protected:
  // The body runs before the members are destroyed, so the callbacks that destroy() triggers can
  // still write to `heard`. A test that has already destroyed its handle merely gets an error
  // here, which is ignored.
  ~Engine() override { destroy(handle); }

  static void note(void* context, std::string what) {
    static_cast<Engine*>(context)->heard.push_back(std::move(what));
  }
  static void keep(void* context, const std::uint8_t* document, std::size_t length) {
    static_cast<Engine*>(context)->settings.assign(document, document + length);
  }

  // The callback table is a local that is gone when this returns, while its functions are expected
  // to be called later, so the engine must not hold on to the pointer. `handle` is written on
  // success and keeps its old value when a second init is refused.
  FfiResult init(const std::string& document = test_document()) {
    PacketTunnelCallbacks table{
        .context = this,
        .on_failed = [](void* self, auto reason) { note(self, to_debug(reason)); },
        .release = [](void* self) { note(self, "release"); }};
    return vayl_packet_tunnel_init(bytes(document), document.size(), &table, &handle);
  }
  // Takes the handle as a parameter so that a test can also pass one that is out of date. The
  // completion is noted in the same list as the callbacks, which makes their relative order
  // testable.
  FfiResult destroy(PacketTunnelHandle which) {
    return vayl_packet_tunnel_destroy(
        which, [](void* self, auto release) { note(self, to_debug(release)); }, this);
  }
  FfiResult begin_update(const std::string& document) {
    return vayl_packet_tunnel_begin_network_settings_update(handle, bytes(document),
                                                            document.size(), keep, this);
  }
  // Relies on `keep` having run before the call returns, as `settings` is read right after it.
  std::string settings_in_force() {
    EXPECT_EQ(vayl_packet_tunnel_network_settings_json(handle, keep, this), Success);
    return settings;
  }
  static std::string system_log() {
    std::ifstream file(platform::resolve("/var/log/system.log"));
    return {std::istreambuf_iterator<char>(file), {}};
  }

  // Declared first, so it is set up before the other members and torn down after them.
  platform::TemporaryRoot root;
  PacketTunnelHandle handle = 0;
  std::vector<std::string> heard;
  std::string settings;
};

// Each case breaks one fragment, and replacement hits its first occurrence: "Wireguard" changes
// the protocol but not the key type, which is spelled in lower case, so the two disagree. Turning
// "AAA=" into "AAAA" keeps the base64 valid but makes the last group three bytes instead of two,
// so the length check is what fails. 65536 is one more than 16 bits can hold and is refused while
// parsing, hence the different result code.
TEST_F(Engine, SaysWhyItRefusesADocumentAndGivesTheContextBack) {
  struct {
    std::string_view from, to;
    FfiResult result;
    std::string line;
  } cases[] = {
      {"1280", "65536", InvalidParameter, "could not deserialize tunnel registration error="},
      {R"({"v4":"127.0.0.1:9","v6":"[::1]:9"})", "", ConfigError, "no edge endpoints"},
      {R"("192.0.2.10")", "", ConfigError, "always_included_ips is empty"},
      {"AAAA", "!AAA", ConfigError, "client public key is not valid base64"},
      {"c2VjcmV0", "c2VjcmV0!", ConfigError, "client secret key is not valid base64"},
      {"Wireguard", "MasqueH2", ConfigError,
       "transport protocol disagrees with registration key type protocol_tunnel_type=Masque "
       "key_tunnel_type=Wireguard"},
      {"AAA=", "AAAA", ConfigError, "client public key length does not match protocol"},
  };
  for (const auto& [from, to, result, line] : cases) {
    EXPECT_EQ(init(test_document(from, to)), result) << line;
    // Emptying the list for each case proves that every refusal gives the context back exactly
    // once and reports no failure through the callback.
    EXPECT_THAT(std::exchange(heard, {}), ElementsAre("release"));
    EXPECT_THAT(system_log(), HasSubstr("Error [com.quorvane.vayl.PacketTunnel:EngineBridge] "
                                        "[vayl_packet_tunnel::config] Rejecting config: " +
                                        line));
  }
  // Runs after all the cases, so it covers the one with the malformed secret key, whose text still
  // contains this string.
  EXPECT_THAT(system_log(), Not(HasSubstr("c2VjcmV0")));
  EXPECT_EQ(vayl_packet_tunnel_init(nullptr, 0, nullptr, &handle), InvalidParameter);
}

// A new successful init replaces the lifecycle before it, while a refused one changes nothing. The
// expected list reads in order: the first context is released by the second init, destroying the
// stale handle yields "Unconfirmed", and destroying the live one yields "Released" and then its
// context's release. It is "Released" at once because this lifecycle was never started.
TEST_F(Engine, AHandleEndsWithItsLifecycle) {
  ASSERT_EQ(init(), Success);
  PacketTunnelHandle first = handle;
  EXPECT_EQ(init("{}"), InvalidParameter);
  EXPECT_EQ(vayl_packet_tunnel_set_qlog_enabled(first, true), Success) << "a failed init leaves it";
  // Drops the release that the refused init has just reported for its own context.
  heard.clear();

  ASSERT_EQ(init(), Success);
  // The refused init in between has used up no handle number.
  EXPECT_EQ(handle, first + 1);
  EXPECT_EQ(vayl_packet_tunnel_set_qlog_enabled(first, true), NotInitialized);
  EXPECT_EQ(destroy(first), NotInitialized);
  EXPECT_EQ(destroy(handle), Success);
  EXPECT_THAT(heard, ElementsAre("release", "Unconfirmed", "Released", "release"));
  EXPECT_EQ(vayl_packet_tunnel_commit_network_settings_update(handle), NotInitialized);
}

// The first name is well formed, but the test expects no descriptor of this process to belong to
// it, so the search fails and the callback hears of it. The second is malformed and refused
// without a callback, which is why the list holds one entry.
TEST_F(Engine, StartsOnlyOnADeviceOfItsProcess) {
  ASSERT_EQ(init(), Success);
  auto interface = *PacketTunnelInterface::from_text("utun9");
  EXPECT_EQ(vayl_packet_tunnel_start(handle, interface), NoTunnelInterface);
  interface.bytes.back() = 'x';
  EXPECT_EQ(vayl_packet_tunnel_start(handle, interface), InvalidParameter);
  EXPECT_THAT(heard, ElementsAre("TunnelInterfaceMissing"));
}

TEST_F(Engine, StagesOneUpdateOfRoutesUntilItIsCommittedOrDiscarded) {
  ASSERT_EQ(init(), Success);
  std::string at_first = settings_in_force();
  // Only the split routes differ from the first document, so this counts as the same connection
  // and may be staged.
  std::string update = test_document(R"("include":[])", R"("exclude":["10.0.0.0/8"])");
  EXPECT_EQ(begin_update(update), Success);
  EXPECT_EQ(begin_update(test_document()), UpdateAlreadyStaged);
  // An update is still staged here, yet the answer is ConfigError: the comparison with the running
  // connection comes before the check for a staged update. The MTU is part of that connection.
  EXPECT_EQ(begin_update(test_document("1280", "1300")), ConfigError);
  EXPECT_EQ(vayl_packet_tunnel_discard_network_settings_update(handle), Success);
  EXPECT_EQ(vayl_packet_tunnel_commit_network_settings_update(handle), NoStagedUpdate);

  EXPECT_EQ(begin_update(update), Success);
  // A staged update stays invisible to readers until it is committed.
  EXPECT_EQ(settings_in_force(), at_first);
  EXPECT_EQ(vayl_packet_tunnel_commit_network_settings_update(handle), Success);
  EXPECT_THAT(settings_in_force(), HasSubstr(R"({"exclude":{"v4":[{"addr":"10.0.0.0")"));
}

// The callback waits for deliveries from inside its own delivery, which must return at once
// instead of deadlocking. The test's thread then waits for that same delivery and must see it
// finished, 50 ms later, with the counter at 1.
TEST(CallbackState, WaitsForTheDeliveriesOfOtherThreadsOnly) {
  struct Provider {
    CallbackState* callbacks = nullptr;
    std::promise<void> is_called;
    // Atomic because the engine thread increments it while the test's thread reads it.
    std::atomic<int> returned = 0;
  } provider;
  CallbackState callbacks({.context = &provider, .on_connecting = [](void* context) {
                             auto& self = *static_cast<Provider*>(context);
                             self.callbacks->wait_for_deliveries();
                             self.is_called.set_value();
                             std::this_thread::sleep_for(std::chrono::milliseconds(50));
                             ++self.returned;
                           }});
  // The two objects need each other's address, so this link is closed afterwards, but before the
  // thread below can trigger the callback.
  provider.callbacks = &callbacks;
  // Declared after the objects it uses, so it is joined before they are destroyed.
  std::jthread engine([&] { callbacks.notify_state_change(Connecting{}); });
  provider.is_called.get_future().wait();
  callbacks.wait_for_deliveries();
  EXPECT_EQ(provider.returned, 1);
  // This one must not be delivered. A second delivery would raise the counter and also make
  // set_value throw, as the promise is already fulfilled.
  callbacks.notify_state_change(Connecting{});
  EXPECT_EQ(provider.returned, 1);
}

// The same cause can count differently depending on when it strikes. A timeout while connecting is
// a failure with its own reason, but a timeout of an established session is an ordinary end
// without one. A path MTU that is too low is the reverse: a general ConnectFailed at first, a
// specific reason later.
TEST(TunnelError, OnlySomeEndsOfATunnelAreFailures) {
  using Cause = tunnel_protocol::TunnelConnectionError;
  using Reason = PacketTunnelFailureReason;
  std::pair<TunnelError, std::optional<Reason>> cases[] = {
      {{TunnelError::ConnectFailed, Cause{Cause::TimedOut}}, Reason::Timeout},
      {{TunnelError::ConnectFailed, Cause{Cause::Ipv6PathMtuTooLow}}, Reason::ConnectFailed},
      {{TunnelError::SessionEnded, Cause{Cause::VnetRejected}}, Reason::VnetRejected},
      {{TunnelError::SessionEnded, Cause{Cause::Ipv6PathMtuTooLow}}, Reason::Ipv6PathMtuTooLow},
      {{TunnelError::SessionEnded, Cause{Cause::TimedOut}}, std::nullopt},
      {{TunnelError::ConfigError}, Reason::SetupFailed},
      {{TunnelError::Stopped}, std::nullopt},
  };
  for (const auto& [end, reason] : cases) EXPECT_EQ(end.failure_reason(), reason) << end.to_text();
}

}  // namespace
}  // namespace vayl_packet_tunnel
