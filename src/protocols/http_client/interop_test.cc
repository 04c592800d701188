// The client against nginx and nghttpd.

#include <gmock/gmock.h>

#include "async/join.h"
#include "async/testing.h"
#include "http2/connection.h"
#include "http_client/client.h"
#include "http_client/file_body.h"
#include "http_client/test_servers.h"

namespace http_client {
namespace {

using async::Task;
using http::Method;
using testing::EndsWith;

// What the tests rely on: $connection is the serial number of the connection, so equal answers
// from /who mean a reused one. The sub_filter of /chunked makes nginx drop the length, and
// HTTP/1.1 then gets chunks. With absolute_redirect off, Location is a bare path and stays at its
// origin. Each step of /hop/ takes one x off, so the count of x's is the count of redirects.
const std::string routes = R"(
    client_max_body_size 0; ssl_verify_client optional;
    location = /who { return 200 "$connection $server_protocol $ssl_client_s_dn"; }
    location = /echo { return 200 "$request_method $http_authorization|$http_x_token|$http_accept"; }
    location = /chunked { alias large; sub_filter_types *; sub_filter absent x; }
    location /up/ { dav_methods PUT; create_full_put_path on; }
    location = /small { client_max_body_size 1k; dav_methods PUT; }
    location = /301 { absolute_redirect off; return 301 /echo; }
    location = /303 { absolute_redirect off; return 303 /echo; }
    location = /307 { absolute_redirect off; return 307 /echo; }
    location = /away { return 302 $scheme://other.test/back; }
    location = /back { return 302 $scheme://site.test/echo; }
    location = /plain { return 302 http://site.test/echo; }
    location = /file { return 302 file:///etc/passwd; }
    location ~ ^/hop/x(x*)$ { absolute_redirect off; return 302 /hop/$1; }
    location = /hop/ { return 200 there; })";

// Both names lead to the one server without a lookup, yet they are two origins to the client. That
// is what lets /away and /back test a change of origin.
Client client_of(const TestSite& site, const TestWebServer& server, bool with_certificate = false) {
  return Client(
      {.tls = site.config(with_certificate),
       .pinned = {{"site.test", {server.address()}}, {"other.test", {server.address()}}}});
}

// The body of a 200, else the status or the failure.
Task<std::string> fetch(RequestBuilder request, http::Body body = {}) {
  auto response = co_await std::move(request).send(std::move(body));
  if (!response) co_return response.error().to_text();
  // Read before the status is looked at, so that the page of an error is used up too and an HTTP/1
  // connection can serve the next request. The limit is 64 MiB; a longer body gives the text of a
  // failure.
  auto bytes = co_await response->bytes(1 << 26);
  if (!bytes) co_return bytes.error().to_text();
  co_return response->status == 200 ? *bytes : response->status.to_debug();
}

// Opens the file anew on each call, since a body takes only what is left of its file.
http::Body large_file(const TestSite& site) {
  return file_body(fs::open_nofollow(site.file("large")).value());
}

// The parameter holds the options of nginx's listen directive. Tests are plain function pointers:
// a coroutine keeps its parameters, but not the captures of its lambda, so all that a test needs
// comes as an argument.
struct Nginx : testing::TestWithParam<const char*> {
  void run(Task<> (*test)(const TestSite*, Client, std::string)) {
    async::Runtime runtime({.threads = 4});
    runtime.block_on(with_server(test));
  }
  // The site and the server live in this frame until the test has ended, which keeps the pointer
  // given to the test valid. The site is declared first because the server is given its address,
  // and so it also goes last.
  Task<> with_server(Task<> (*test)(const TestSite*, Client, std::string)) {
    const TestSite site;
    const std::string listen = GetParam();
    auto server = co_await TestWebServer::nginx(&site, listen, routes);
    co_await test(&site, client_of(site, server),
                  listen.empty() ? "http://site.test" : "https://site.test");
  }
};
// HTTP/1.1 in the clear, HTTP/1.1 over TLS, and HTTP/2 chosen in the TLS handshake.
INSTANTIATE_TEST_SUITE_P(, Nginx, testing::Values("", "ssl", "ssl http2"));

TEST_P(Nginx, DownloadsOnOneConnection) {
  run([](const TestSite* site, Client client, std::string origin) static -> Task<> {
    const std::string who = co_await fetch(client.get(origin + "/who"));
    // Only the run whose parameter names http2 may report that protocol; the other two must not.
    EXPECT_EQ(who.contains("HTTP/2.0"), std::string_view(GetParam()).contains("http2")) << who;
    // Compared inside EXPECT_TRUE, so a mismatch does not print two whole bodies.
    EXPECT_TRUE(co_await fetch(client.get(origin + "/large")) == site->large);
    EXPECT_TRUE(co_await fetch(client.get(origin + "/chunked")) == site->large);
    // The answer to HEAD may announce a length, but no body follows. A client that waited for one
    // would hang here.
    EXPECT_EQ(co_await fetch(client.request(Method::head(), origin + "/large")), "");
    EXPECT_EQ(co_await fetch(client.get(origin + "/missing")), "404");
    // The same $connection as at the start: neither the chunks, the bodiless answer nor the 404
    // has cost the connection.
    EXPECT_EQ(co_await fetch(client.get(origin + "/who")), who);
  });
}

TEST_P(Nginx, Uploads) {
  run([](const TestSite* site, Client client, std::string origin) static -> Task<> {
    // 201 means that the file is new, so each upload needs a path of its own.
    EXPECT_EQ(co_await fetch(client.request(Method::put(), origin + "/up/a"), large_file(*site)),
              "201");
    EXPECT_EQ(co_await fetch(client.request(Method::put(), origin + "/up/b"), site->large), "201");
    EXPECT_TRUE(fs::read_to_string_nofollow(site->file("up/a")) == site->large);
    EXPECT_TRUE(fs::read_to_string_nofollow(site->file("up/b")) == site->large);
    // nginx can refuse by the announced length, before it has read the body. The client must then
    // hand out that answer and not a failure to write.
    EXPECT_EQ(co_await fetch(client.request(Method::put(), origin + "/small"), site->large), "413");
  });
}

TEST_P(Nginx, FollowsRedirects) {
  run([](const TestSite* site, Client client, std::string origin) static -> Task<> {
    auto post = [&](std::string path) {
      return client.request(Method::post(), origin + path)
          .header("authorization", "a")
          .header("x-token", "t");
    };
    const std::string body = "body";
    // A POST becomes a GET after 301 and 303. The origin is the same, so both credentials go
    // along; the accept header is the client's default.
    EXPECT_EQ(co_await fetch(post("/301"), body), "GET a|t|*/*");
    EXPECT_EQ(co_await fetch(post("/303"), body), "GET a|t|*/*");
    EXPECT_EQ(co_await fetch(post("/307"), body), "POST a|t|*/*");
    // Unlike the string above, a body from a file cannot be sent twice, so the redirect itself is
    // the answer.
    EXPECT_EQ(
        co_await fetch(post("/307"), file_body(fs::open_nofollow(site->file("page")).value())),
        "307");
    // Goes to other.test and back to site.test. The credentials are dropped at the first step and
    // are still gone at the end.
    EXPECT_EQ(co_await fetch(post("/away")), "GET ||*/*");
    EXPECT_THAT(co_await fetch(post("/file")), EndsWith("URL scheme is not allowed"));
    // Ten x's are ten redirects, just the default limit; the eleventh below is one too many.
    EXPECT_EQ(co_await fetch(post("/hop/xxxxxxxxxx")), "there");
    EXPECT_THAT(co_await fetch(post("/hop/xxxxxxxxxxx")), EndsWith("too many redirects"));
    // Puts a user and a password before the host. The %40 is unescaped first, so what gets encoded
    // is "me:p@ss".
    origin.insert(origin.find("site"), "me:p%40ss@");
    EXPECT_EQ(co_await fetch(client.get(origin + "/echo")), "GET Basic bWU6cEBzcw==||*/*");
  });
}

ASYNC_TEST_ON_THREADS(NginxTls, ChecksBothCertificates) {
  const TestSite site;
  auto server = co_await TestWebServer::nginx(&site, "ssl http2", routes);
  EXPECT_THAT(co_await fetch(client_of(site, server, true).get("https://site.test/who")),
              EndsWith("CN=device"));
  // The URL holds the address itself, so nothing is pinned. The answer ends in a space because
  // this client shows no certificate and the subject after it is empty.
  EXPECT_THAT(co_await fetch(Client({.tls = site.config(), .offer_http2 = false})
                                 .get("https://" + server.address().to_text() + "/who")),
              EndsWith("HTTP/1.1 "));

  // The name leads to a server that does answer, so only the certificate can make the connection
  // fail.
  const Client client({.tls = site.config(), .pinned = {{"stranger.test", {server.address()}}}});
  auto response = co_await client.get("https://stranger.test/").send();
  CO_ASSERT(!response);
  EXPECT_TRUE(response.error().is_connect());
  EXPECT_TRUE(find_certificate_error(response.error()));
}

ASYNC_TEST_ON_THREADS(NginxTls, IsNotLeftWhereTheAnswerMustBeEncrypted) {
  const TestSite site;
  auto server = co_await TestWebServer::nginx(&site, "ssl", routes);
  const Client client({.tls = site.config(),
                       .redirects = {.leaves_tls = false},
                       .pinned = {{"site.test", {server.address()}}}});
  EXPECT_THAT(co_await fetch(client.get("https://site.test/plain")),
              EndsWith("the redirect leads from https to http"));
  // This redirect is a bare path and stays on https, so the policy lets it pass.
  EXPECT_EQ(co_await fetch(client.get("https://site.test/303")), "GET ||*/*");
}

// nginx ends a connection after three requests, and each round sends four at once, so every round
// needs more than one. POST is not idempotent: it may be repeated only if the GOAWAY shows that
// the server did not process it.
ASYNC_TEST_ON_THREADS(NginxTls, GoesOnAfterEachGoAway) {
  const TestSite site;
  auto server = co_await TestWebServer::nginx(&site, "ssl http2", "keepalive_requests 3;" + routes);
  const Client client = client_of(site, server);
  for (int round = 0; round < 5; ++round) {
    std::vector<Task<std::string>> requests;
    for (int i = 0; i < 4; ++i)
      requests.push_back(fetch(client.request(Method::post(), "https://site.test/echo")));
    EXPECT_THAT(co_await async::join_all(std::move(requests)), testing::Each("POST ||*/*"));
  }
}

ASYNC_TEST_ON_THREADS(Nghttpd, ServesManyStreamsThroughFewSlots) {
  const TestSite site;
  // Seven streams at a time make most of the 500 requests wait. An entry for x-number takes 8 + 1
  // + 32 = 41 bytes in the header table, so at most two fit into 100, and the nine values keep
  // pushing each other out.
  std::vector<std::string> options = {"--max-concurrent-streams=7", "--header-table-size=100",
                                      "--echo-upload"};
  auto server = co_await TestWebServer::nghttpd(&site, options);
  const Client client = client_of(site, server);
  EXPECT_EQ(co_await fetch(client.get("https://site.test/page")), site.page);
  std::vector<async::TaskHandle<std::string>> requests;
  for (int i = 0; i < 500; ++i) {
    auto post = client.request(Method::post(), "https://site.test/")
                    .header("x-number", std::to_string(i % 9) + " ");  // malformed if it is sent so
    // Each body is the request's own number, so an answer that reached the wrong stream shows up
    // below.
    requests.push_back(async::spawn("request", fetch(std::move(post), std::to_string(i))));
  }
  for (int i = 0; auto& request : requests)
    EXPECT_EQ((co_await request.wait()).value(), std::to_string(i++));
}

// Goes past the client and its pool, so that a test can choose the HTTP/2 settings. Both sides
// speak HTTP/2 from the first byte, without TLS or an upgrade.
Task<http2::Connection> connect(ip::SocketAddress server, http2::Config config) {
  auto tcp = co_await async::TcpStream::connect(server);
  co_return http2::Connection::start(std::make_unique<async::TcpStream>(std::move(tcp).value()),
                                     config);
}

ASYNC_TEST_ON_THREADS(Nghttpd, EchoesThroughSmallWindowsWithPadding) {
  const TestSite site;
  std::vector<std::string> options = {"--no-tls", "--window-bits=10", "--padding=255",
                                      "--echo-upload", "--trailer=sum: 1"};
  auto server = co_await TestWebServer::nghttpd(&site, options);
  // Padding counts against the windows too. With up to 255 bytes of it in a frame and 300 in the
  // stream's window, the transfer stalls unless padding is given back like data. The server's own
  // window is 2^10 - 1 = 1023 bytes.
  auto connection = co_await connect(
      server.address(), {.initial_connection_window = 65535, .initial_stream_window = 300});
  // The first answer also tells us the server's window.
  for (const std::string& body : {site.page, site.large.substr(0, 100'000)}) {
    auto request = http::Request::create(Method::post(), "http://site.test/").value();
    request.body = body;
    auto response = (co_await connection.send(std::move(request))).value();
    EXPECT_TRUE((co_await response.body.read_to_end(1 << 20)).value() == body);
    // Trailers come after the last of the body, so they are looked at only once it has been read
    // to its end.
    EXPECT_EQ(response.body.trailers().first("sum"), "1");
  }
}

ASYNC_TEST_ON_THREADS(Nghttpd, ItsGoAwayIsWhyTheConnectionEnded) {
  const TestSite site;
  auto server = co_await TestWebServer::nghttpd(&site, std::vector<std::string>(1, "--no-tls"));
  auto connection =
      co_await connect(server.address(), {.max_frame_size = 1000});  // less than is allowed
  // No request is sent: the settings alone make the server give up. The error must carry the
  // reason from its GOAWAY, not just say that the stream ended.
  auto closed = co_await connection.closed();
  CO_ASSERT(!closed);
  EXPECT_THAT(closed.error().to_text(),
              testing::StartsWith("http2 error: connection error received: unspecific protocol"));
}

}  // namespace
}  // namespace http_client
