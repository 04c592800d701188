// The client against nginx, which shows what reached it, and against a help desk that hangs.

#include "help_desk/help_desk.h"

#include <gmock/gmock.h>

#include "async/runtime.h"
#include "fs/temporary_file.h"
#include "http_client/test_servers.h"

namespace help_desk {
namespace {

using async::Task;
using testing::HasSubstr;

// The quotes in the subject and the line break in the body are there to be escaped in the JSON.
Ticket ticket() {
  return {.email = "ada@example.test",
          .subject = "No \"network\"",
          .comment = {"It fails.\nAlways.", {{"token-1"}}},
          .fields = {{Field::platform, "macOS"}, {Field::has_archive, "true"}}};
}

// Compares the whole text, so the order of the keys counts too, as do the numbers that the fields
// turn into.
TEST(Ticket, NamesItsRequesterByTheAddressAndMentionsUploadsWhenTold) {
  Ticket one = ticket();
  EXPECT_EQ(
      one.to_json(),
      R"({"request":{"requester":{"name":"ada@example.test","email":"ada@example.test"},)"
      R"("subject":"No \"network\"","comment":{"body":"It fails.\nAlways.","uploads":["token-1"]},)"
      R"("custom_fields":[{"id":900000000002,"value":"macOS"},{"id":900000000017,"value":"true"}]}})");
  // An optional that holds an empty list is written as [], whereas an unset one leaves the key out
  // altogether.
  one.comment.uploads.emplace();
  EXPECT_THAT(one.to_json(), HasSubstr(R"("uploads":[])"));
  one.comment.uploads.reset();
  EXPECT_THAT(one.to_json(), HasSubstr(R"("comment":{"body":"It fails.\nAlways."})"));
}

// The uploads' names choose the answer.
const std::string routes = R"(
    client_max_body_size 0;
    location = /api/v2/requests.json { return 422 "no $http_content_type, request $connection_requests"; }
    location = /api/v2/uploads.json {  # reads the whole body before anybody answers
      proxy_pass https://$server_addr:$server_port/taken?$args;
    }
    location = /taken {
      if ($arg_filename = "no+token") { return 200 '{"upload": {"size": 1}}'; }
      if ($arg_filename = "refused") { return 507 "full"; }
      return 201 '{"upload": {"token": "$request_method $http_content_type $content_length", "n": 1}}';
    })";

// A file of `size` bytes, ready to be read from its start.
fs::File file_of(std::size_t size) {
  auto file = fs::TemporaryFile::create("/tmp").value();
  EXPECT_TRUE(file.file().write_all(std::string(size, 'x')));
  // Opened anew, because the handle that wrote stands at the end of the file. The new descriptor
  // also does not depend on `file`, which goes away on return.
  return fs::open_nofollow(file.path()).value();
}

TEST(HelpDesk, TakesFilesAndTickets) {
  async::Runtime runtime({.threads = 2});
  runtime.block_on([]() static -> Task<> {
    const http_client::TestSite site;
    auto server = co_await http_client::TestWebServer::nginx(&site, "ssl", routes);
    const HelpDesk desk(site.config(), "https://" + server.address().to_text());

    // The callback refers to this vector, which is read only after the upload has been awaited.
    std::vector<std::uint64_t> sent;
    // One byte more than two full pieces of 128 KiB, so the last piece is a single byte: 131072,
    // 262144, 262145.
    auto token = co_await desk.upload("logs.zip", file_of((256 << 10) + 1),
                                      [&sent](std::uint64_t bytes) { sent.push_back(bytes); });
    // The server builds the token from the request it got. The 262145 at its end is the
    // Content-Length, so the size of the file was announced in advance.
    EXPECT_EQ(token, "POST application/binary 262145");
    // Running totals, not sizes of pieces. The end of the body adds zero bytes and must not repeat
    // the last total.
    EXPECT_THAT(sent, testing::ElementsAre(128 << 10, 256 << 10, (256 << 10) + 1));

    auto refused = co_await desk.upload("refused", file_of(9));
    EXPECT_EQ(refused.error().kind, Failure::Kind::refused);
    EXPECT_EQ(refused.error().to_text(), "507 Insufficient Storage");
    EXPECT_EQ(refused.error().answer, "full");
    // The blank in the name arrives as a plus sign, which is what the route compares with. The
    // answer is a success with JSON, but it has no token.
    auto foreign = co_await desk.upload("no token", file_of(9));
    EXPECT_EQ(foreign.error().kind, Failure::Kind::foreign_answer);

    auto created = co_await desk.create(ticket());
    // The route refuses every ticket in order to show the request in its text. A count above 1
    // would mean that the connection of an upload was used again.
    EXPECT_EQ(created.error().answer, "no application/json, request 1");  // of a new connection
    // Its configuration comes from another TestSite, so it does not accept this server, and the
    // failure has to be one without a status.
    const HelpDesk stranger(tls::ClientConfig(http_client::TestSite().config()),
                            "https://" + server.address().to_text());
    EXPECT_EQ((co_await stranger.create(ticket())).error().kind, Failure::Kind::unreachable);
  }());
}

TEST(HelpDesk, GivesUpOnAnUploadThatDoesNotGetOn) {
  // With the test clock, the two minutes pass without real waiting.
  async::Runtime runtime({.test_clock = true});
  runtime.block_on([]() static -> Task<> {
    // Port 0 lets the system choose a free one. Nobody accepts or answers, so only the watcher of
    // the meter can end the upload.
    auto silent = async::TcpListener::bind({ip::Address(127, 0, 0, 1), 0}).value();
    const HelpDesk desk(http_client::TestSite().config(),
                        "http://" + async::local_address(silent.descriptor())->to_text());
    const auto begun = async::now();
    auto token = co_await desk.upload("logs.zip", file_of(9));
    EXPECT_EQ(token.error().to_text(), "operation timed out");
    // At least, not exactly: the silence is counted from the last piece handed out, which is later
    // than `begun`.
    EXPECT_GE(async::now() - begun, std::chrono::minutes(2));
  }());
}

}  // namespace
}  // namespace help_desk
