#include "dex_runner/collect_http.h"

#include <gmock/gmock.h>

#include "async/task_set.h"
#include "async/tcp.h"
#include "async/testing.h"
#include "events/capture.h"
#include "tls/test_server.h"

namespace dex_runner {
namespace {

using api_dex::HttpGetAnswer;
using api_dex::HttpGetError;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

// Notes each request, and answers it as the test wants.
class Site {
 public:
  using Answer = std::function<std::string(std::string_view path)>;

  explicit Site(Answer answer, ip::Address address = {127, 0, 0, 1}) : answer_(std::move(answer)) {
    auto listener = async::TcpListener::bind({address, 0}).value();
    address_ = async::local_address(listener.descriptor()).value();
    tasks_.spawn("site", serve(std::move(listener)));
  }

  std::string url(std::string_view path) const { return "http://" + host() + std::string(path); }
  std::string host() const { return address_.to_text(); }
  std::vector<std::string> requests;

 private:
  static bool is_whole(std::string_view request) {
    std::size_t end = request.find("\r\n\r\n");
    if (end == std::string_view::npos) return false;
    return !request.contains("content-length: 4\r\n") || request.size() == end + 8;
  }

  async::Task<> serve(async::TcpListener listener) {
    while (true) {
      auto client = co_await listener.accept();
      std::string request;
      std::array<std::uint8_t, 4096> buffer;
      while (!is_whole(request)) {
        auto size = co_await client->read(buffer);
        if (!size || *size == 0) break;
        request.append(buffer.begin(), buffer.begin() + static_cast<std::ptrdiff_t>(*size));
      }
      std::string path = request.substr(0, request.rfind(" HTTP/1.1\r\n"));
      requests.push_back(request);
      std::ignore = co_await client->write_all(answer_(path.substr(path.find(' ') + 1)));
      std::ignore = co_await client->shutdown();
    }
  }

  Answer answer_;
  ip::SocketAddress address_;
  async::TaskSet<> tasks_;
};

std::string response(std::string_view head, std::string_view body = "") {
  return "HTTP/1.1 " + std::string(head) + "\r\nContent-Length: " + std::to_string(body.size()) +
         "\r\n\r\n" + std::string(body);
}
std::string redirect_to(std::string_view location) {
  return response("302 Found\r\nLocation: " + std::string(location));
}

CollectHttpParams get(std::string_view url) {
  return {.url = http::Uri::from_text(url).value(), .follow_redirects = true};
}
std::string failure_of(const HttpTestResult& result) {
  auto* error = std::get_if<HttpGetError>(&result.test.response);
  return error ? error->error_message : "none";
}

ASYNC_TEST_ON_THREADS(HttpTest, KeepsSecretsFromOtherSites) {
  Site other([](auto) { return response("200 OK", "there"); });
  Site site([&](std::string_view path) {
    return path == "/a/b?q" ? redirect_to("../c") : redirect_to(other.url("/d?token=7"));
  });
  CollectHttpParams params = get(site.url("/a/b?q"));
  params.method = http::Method::post();
  params.request_body = secret::Text("b0dy");
  params.include_response_body = true;
  std::ignore = params.headers.append("x-key", "k1");
  std::ignore = params.headers.append("x-key", "k2");

  events::Capture log("dex");
  auto result = co_await run_http_get_test(params);
  auto* answer = std::get_if<HttpGetAnswer>(&result.test.response);
  CO_ASSERT(answer);
  EXPECT_EQ(answer->status_code, 200);
  EXPECT_EQ(answer->body->value, "there");
  EXPECT_EQ(answer->header_bytes, std::string("content-length5").size());
  EXPECT_TRUE(answer->redirect_start && answer->redirect_end);
  EXPECT_LE(answer->domain_lookup_start.elapsed, answer->connect_start.elapsed);
  EXPECT_LE(answer->request_start.elapsed, answer->response_start.elapsed);
  EXPECT_EQ(result.test.request.url, site.url("/a/b?q"));
  EXPECT_FALSE(result.tunneled);

  CO_ASSERT(site.requests.size() == 2 && other.requests.size() == 1);
  EXPECT_THAT(site.requests[0], StartsWith("POST /a/b?q HTTP/1.1\r\nhost: " + site.host()));
  EXPECT_THAT(site.requests[1], AllOf(StartsWith("POST /c HTTP/1.1"), HasSubstr("x-key: k1\r\n"),
                                      HasSubstr("x-key: k2\r\n")));
  EXPECT_THAT(other.requests[0], AllOf(StartsWith("POST /d?token=7 "), Not(HasSubstr("x-key")),
                                       Not(HasSubstr("b0dy")), HasSubstr("quorvane-dex/")));
  for (const std::string& line : log.lines()) EXPECT_THAT(line, Not(HasSubstr("token")));
}

ASYNC_TEST_ON_THREADS(HttpTest, IsNotLedToServersOfThisComputer) {
  Site own([](auto) { return response("200 OK"); });
  Site site(
      [&](std::string_view path) {
        const std::string port = own.host().substr(own.host().find(':'));
        return redirect_to(path == "/" ? own.url("/admin") : "http://[::ffff:127.0.0.1]" + port);
      },
      {127, 0, 0, 2});
  for (const char* path : {"/", "/mapped"}) {
    EXPECT_EQ(failure_of(co_await run_http_get_test(get(site.url(path)))),
              "Redirect to a local address refused");
  }
  EXPECT_TRUE(own.requests.empty());
}

ASYNC_TEST_ON_THREADS(HttpTest, FollowsTenRedirects) {
  Site site([](std::string_view path) {
    int left = std::stoi(std::string(path.substr(1)));
    return left == 0 ? response("404 Not Found") : redirect_to("/" + std::to_string(left - 1));
  });
  auto found = co_await run_http_get_test(get(site.url("/10")));
  CO_ASSERT(failure_of(found) == "none");
  EXPECT_EQ(std::get<HttpGetAnswer>(found.test.response).status_code, 404);
  EXPECT_EQ(failure_of(co_await run_http_get_test(get(site.url("/11")))),
            "Too many redirects (max 10)");

  CollectHttpParams params = get(site.url("/1"));
  params.follow_redirects = false;
  auto first = co_await run_http_get_test(params);
  EXPECT_EQ(std::get<HttpGetAnswer>(first.test.response).status_code, 302);
}

ASYNC_TEST_ON_THREADS(HttpTest, CutsLongBodiesAndSaysWhatFailed) {
  Site site([](std::string_view path) {
    if (path == "/long") return response("200 OK", std::string(2'000'000, 'x'));
    if (path == "/binary") return response("200 OK\r\nX-Odd: caf\xe9\r\nX-Key: k", "caf\xe9");
    return redirect_to(path == "/bad" ? "http://user:pw@[x/?token=7" : "caf\xe9");
  });
  for (auto [path, size, has_text] :
       {std::tuple("/long", 1'048'576u, true), std::tuple("/binary", 4u, false)}) {
    CollectHttpParams params = get(site.url(path));
    params.include_response_body = params.include_response_headers = true;
    auto result = co_await run_http_get_test(params);
    CO_ASSERT(failure_of(result) == "none");
    EXPECT_TRUE(record::try_to_json(result.test));  // whatever bytes the site has sent
    const auto& answer = std::get<HttpGetAnswer>(result.test.response);
    EXPECT_EQ(answer.body_bytes, size);
    EXPECT_EQ(answer.body.has_value(), has_text);
  }
  EXPECT_EQ(failure_of(co_await run_http_get_test(get(site.url("/letters")))),
            "Redirect location header missing or invalid");
  EXPECT_THAT(failure_of(co_await run_http_get_test(get(site.url("/bad")))),
              StartsWith("failed to resolve redirect url, location: http://[x/: "));
  EXPECT_THAT(failure_of(co_await run_http_get_test(get("http://127.0.0.1:1/"))),
              StartsWith("TCP connection failed: "));
  EXPECT_THAT(
      failure_of(co_await run_http_get_test(get("http://" + std::string(64, 'a') + ".example/"))),
      StartsWith("DNS lookup failed: "));
}

ASYNC_TEST_ON_THREADS(HttpTest, TrustsStrangersOnlyWhenAsked) {
  tls::TestAuthority authority;
  authority.issue("server", "IP:127.0.0.1");
  tls::TestService service(authority, "server", [](tls::Stream client) static -> async::Task<> {
    std::array<std::uint8_t, 4096> buffer;
    std::ignore = co_await client.read(buffer);
    std::ignore = co_await client.write_all(response("200 OK"));
    std::ignore = co_await client.shutdown();
  });
  // Without a scheme, the target is encrypted.
  CollectHttpParams params = get(service.address().to_text());
  EXPECT_THAT(failure_of(co_await run_http_get_test(params)),
              StartsWith("TLS handshake failed: Failed to initiate tls: "));
  params.allow_untrusted_certs = true;
  EXPECT_EQ(failure_of(co_await run_http_get_test(params)), "none");
}

}  // namespace
}  // namespace dex_runner
