/*
 * Plays the daemon at the other end of a socket pair to check how the client matches replies,
 * sorts errors, times out and tells broadcasts. Each test makes a Conversation, starts a request,
 * hears its frame to learn the random id, and replies with hand-written JSON under that id. Frames
 * are heard in the order they were sent, so a test has to hear an earlier request before it can
 * answer a later one.
 */
#include "vayl_ipc/client.h"

#include <gmock/gmock.h>

#include "async/testing.h"
#include "daemon_status/daemon_status.h"
#include "ipc_socket/framing.h"
#include "vayl_ipc/transient_update.h"

namespace vayl_ipc {
namespace {

using namespace std::chrono_literals;
using async::Task;

// A client, and the daemon's end of its socket for the test to play.
struct Conversation {
  Conversation() : Conversation(async::UnixStream::pair().value()) {}
  explicit Conversation(std::pair<async::UnixStream, async::UnixStream> ends)
      : client(std::move(ends.first)),
        daemon(ipc_socket::split_framed_duplex(std::move(ends.second))) {}

  // Takes the next request off the socket and gives its id, without a look at which request it is.
  // The buffer holds 1000 bytes, enough for the short requests of these tests.
  Task<uuid::Uuid> hear() {
    std::string buffer(1000, 0);
    buffer.resize((co_await daemon->reader.read_framed(buffer)).value());
    co_return IpcRequestWrapper::decode(buffer).value().id;
  }
  Task<> say(std::string frame) { (co_await daemon->writer.write_framed(frame)).value(); }
  Task<> reply(uuid::Uuid id, std::string response) {
    return say(R"({"id":")" + id.to_text() + R"(","response":)" + response + "}");
  }

  // The request must run as a task of its own, since it ends only after the reply that is sent
  // from here. Earlier requests must have been heard, or this would answer the wrong one.
  template <class R>
  Task<IpcResult<typename R::Answer>> answered_with(R request, std::string response) {
    auto asking = async::spawn("asking", client.send(request));
    co_await reply(co_await hear(), response);
    co_return (co_await asking.wait()).value();
  }

  AsyncIpcClient client;
  // Optional so that a test can hang up by resetting it.
  std::optional<ipc_socket::FramedDuplex> daemon;
};

// The second request is answered while the first still waits. Were replies matched by order, the
// first would get 2.
ASYNC_TEST(Client, MatchesRepliesThatOvertakeEachOther) {
  Conversation talk;
  auto first = async::spawn("first", talk.client.send(request::GetPauseEnd{}));
  auto first_id = co_await talk.hear();
  EXPECT_EQ(co_await talk.answered_with(request::GetOverrideEnd{}, R"({"uint":2})"), 2u);
  co_await talk.reply(first_id, R"({"uint":1})");
  EXPECT_EQ((co_await first.wait()).value(), 1u);
}

// The last three cases fail at different places: a bool is understood but is of the wrong kind,
// "[1]" is a string whose content is no list of hosts, and the unknown response cannot be decoded,
// yet its id still reaches the waiting request.
ASYNC_TEST(Client, TellsRefusalsAndNonsenseApart) {
  Conversation talk;
  for (auto [response, error] : std::initializer_list<std::pair<const char*, const char*>>{
           {R"({"ipc_status":"success"})", "UnexpectedStatus(Success)"},
           {R"({"ipc_status":"not_authorized"})", "UnexpectedStatus(NotAuthorized)"},
           {R"({"ipc_status":"timeout"})", "Timeout"},
           {R"({"bool":true})", "CriticalError"},
           {R"({"string":"[1]"})", "ParsingError"},
           {R"({"of_a_later_version":1})", "ParsingError"},
       }) {
    auto hosts = co_await talk.answered_with(request::GetExcludedHosts{}, response);
    EXPECT_THAT(to_debug(hosts.error()), testing::StartsWith(error));
  }
}

// The list is JSON inside a JSON string. An entry may be a pair or an object, and both may be
// mixed.
ASYNC_TEST(Client, ReadsListsInBothForms) {
  Conversation talk;
  auto hosts = co_await talk.answered_with(
      request::GetExcludedHosts{},
      R"({"string":"[[\"a\",\"x\"],{\"value\":\"b\",\"description\":\"\"}]"})");
  EXPECT_EQ(hosts, (std::vector<HostWithDescription>{{"a", "x"}, {"b"}}));
}

ASYNC_TEST(Client, GivesUpAfterItsTimeoutAndDropsTheLateReply) {
  Conversation talk;
  auto start = async::now();
  EXPECT_EQ((co_await talk.client.send(request::Reconnect{})).error(), IpcError(Timeout{}));
  EXPECT_EQ(async::now() - start, 35s);
  // The first request was sent before it gave up, so its frame is still to be heard. Its late
  // not_found must not reach the next request, which has another id and expects success.
  co_await talk.reply(co_await talk.hear(), R"({"ipc_status":"not_found"})");
  EXPECT_TRUE(co_await talk.answered_with(request::Reconnect{}, R"({"ipc_status":"success"})"));
}

ASYNC_TEST(Client, TellsBroadcastsInOrderAndThenTheLossOfTheDaemon) {
  // Declared before the client because the callbacks refer to it.
  std::vector<std::string> heard;
  Conversation talk;
  talk.client.set_status_callback([&](auto& status) { heard.push_back(to_debug(status)); });
  talk.client.set_updates_callback([&](auto& update) { heard.push_back(to_debug(update)); });
  talk.client.set_dns_log_callback([&](auto& entry) { heard.push_back(entry); });

  auto asking = async::spawn("asking", talk.client.send(request::Reconnect{}));
  // Makes sure that the request is already waiting when the daemon goes. It then ends with "IPC
  // responder dropped", while the one sent afterwards is refused at once.
  co_await talk.hear();
  co_await talk.say(R"({"response":{"status":{"Disconnected":"Paused"}}})");
  co_await talk.say(R"({"response":{"transient_update":"settings_updated"}})");
  co_await talk.say(R"({"response":{"d_n_s_log":"{}"}})");
  talk.daemon.reset();

  EXPECT_EQ((co_await asking.wait())->error(), IpcError(ChannelError{"IPC responder dropped"}));
  EXPECT_EQ((co_await talk.client.send(request::Reconnect{})).error(),
            IpcError(ChannelError{"IPC loop task is gone"}));
  EXPECT_THAT(heard,
              testing::ElementsAre("Disconnected(Paused)", "SettingsUpdated", "{}", "IpcError"));
}

}  // namespace
}  // namespace vayl_ipc
