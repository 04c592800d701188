/*
 * Turns a request under construction into a response, within one time limit. RequestBuilder
 * gathers the parts and keeps the first fault; its run() adds the default headers, fixes the
 * deadline and drives a Fetch under it. Fetch has two nested loops: run() goes from redirect to
 * redirect, and exchange() repeats attempts at one URL, on a pooled connection or a newly dialled
 * one. Options and pool live in one State, which builders and running requests hold too, so they
 * may outlive the client. A body that is still arriving is returned in a wrapper that keeps to the
 * same deadline.
 */
#include "http_client/client.h"

#include "error/try.h"
#include "http2/error.h"
#include "http_client/pool.h"

namespace http_client {

// The order of the members matters: the pool is built from the idle_timeout of `options`, which
// must be initialized by then, as `given` has been moved from.
struct Client::State {
  explicit State(Options given) : options(std::move(given)), pool(options.idle_timeout) {}

  const Options options;
  Pool pool;
};

namespace {

using Kind = Error::Kind;

// Counts the first attempt, so at most two repeats. The count starts anew for each redirect.
constexpr int most_attempts = 3;

// A body whose time is limited.
class TimedBody final : public http::BodySource {
 public:
  TimedBody(http::Body body, async::Instant deadline)
      : body_(std::move(body)), deadline_(deadline) {}

  async::Task<http::Result<http::Chunk>> next() override {
    // The time is looked at first, or a body that never pauses would never be late.
    if (async::now() < deadline_) {
      // Empty only if the deadline passes. A chunk or a failure of the inner body goes through
      // unchanged.
      if (auto chunk = co_await async::timeout_at(deadline_, body_.next())) co_return *chunk;
    }
    // Lets go of the exchange now, and not when the caller drops the response. The deadline has
    // passed for good, so further calls end here as well.
    body_ = {};
    co_return std::unexpected(http::Error(http::Error::Kind::body, http::TimedOut()));
  }
  http::HeaderMap take_trailers() override { return body_.trailers(); }

 private:
  http::Body body_;
  const async::Instant deadline_;
};

// Decides whether a failed attempt may be repeated without the risk of the server acting twice.
// `was_kept` says that the connection came from the pool.
bool may_send_again(const http::Error& failure, const http::Method& method, bool was_kept) {
  using enum http::Error::Kind;
  const auto* stream = failure.find<http2::Error>();
  // The server has not acted on these, so even a POST may go again.
  if (failure.kind() == canceled || (stream && stream->is_unprocessed())) return true;
  const bool has_died =
      failure.kind() == incomplete_message || failure.kind() == io || failure.kind() == body_write;
  const bool was_silent = stream && stream->kind == http2::Error::Kind::keep_alive;
  // A GET that meets a dead kept connection is repeated, a POST is not. The same GET on a new
  // connection is not repeated either, unless the failure is an unanswered keep-alive, which
  // counts on any connection.
  return ((has_died && was_kept) || was_silent) && method.is_idempotent();
}

// One request from its first connection to the head of its last response.
class Fetch {
 public:
  Fetch(Client::State& client, Request request) : client_(client), request_(std::move(request)) {}

  async::Task<Result<Response>> run() {
    const RedirectPolicy& policy = client_.options.redirects;
    for (unsigned hops = 0;; ++hops) {
      // Taken before exchange(), which moves the body out of the request. It is empty for a body
      // that cannot be copied, and follow_redirect() has to cope with that.
      std::optional<http::Body> body = request_.body.copy();
      Response response = CO_TRY(co_await exchange());
      if (!policy.follows) co_return response;
      // Origin and scheme are noted now, because follow_redirect() rewrites request_ for the next
      // hop and the checks below compare old with new.
      const auto origin = origin_of(request_.url).value_or("");
      const bool was_encrypted = request_.url.scheme() == "https";
      auto follows = follow_redirect(request_, response, std::move(body));
      if (!follows) co_return failure(Kind::redirect, follows.error());
      // False means that the response is no redirect to follow, and so is the final one.
      if (!*follows) co_return response;
      if (!policy.leaves_tls && was_encrypted && request_.url.scheme() != "https")
        co_return failure(Kind::redirect, "the redirect leads from https to http");
      // Not an error: the caller gets the redirect response itself and can decide whether to send
      // the body to the other origin.
      if (!policy.carries_body_to_others && request_.body.size() != 0 &&
          origin_of(request_.url).value_or("") != origin) {
        co_return response;
      }
      // Checked after a redirect was accepted: with a limit of 2, two are followed and the third
      // fails; with 0 the first one does.
      if (hops == policy.limit) co_return failure(Kind::redirect, "too many redirects");
    }
  }

  // After run() was dropped. A connection that is silent may lead into a network that has gone,
  // and would fail every later request too.
  Error time_out() {
    client_.pool.forget(origin_);
    // is_sent_ is not reset between hops, so a time-out while connecting for a redirect counts as
    // `request`: something had been sent by then.
    return {is_sent_ ? Kind::request : Kind::connect, request_.url, http::TimedOut()};
  }

 private:
  std::unexpected<Error> failure(Kind kind, error::Error cause) const {
    return std::unexpected(Error(kind, request_.url, std::move(cause)));
  }

  // Gets one response for the present URL. Failures that no repeat can mend leave through CO_TRY;
  // those of the connection are judged by may_send_again().
  async::Task<Result<Response>> exchange() {
    auto origin = origin_of(request_.url);
    if (!origin) co_return failure(Kind::builder, origin.error());
    origin_ = *origin;
    for (int attempt = 1;; ++attempt) {
      // A stream cannot be sent twice, so it is not risked on a connection that may have died.
      std::optional<http::Body> spare = request_.body.copy();
      std::optional<Connection> connection;
      // Only the first attempt uses the pool. A repeat always dials, or it might meet a second
      // connection that has died.
      if (spare && attempt == 1) connection = client_.pool.take(origin_);
      const bool was_kept = connection.has_value();
      if (!was_kept) connection = CO_TRY(co_await connect());

      is_sent_ = true;
      auto response = CO_TRY(co_await send_on(*connection));
      if (response) co_return Response{*std::move(response), request_.url, connection->remote};
      if (!spare || attempt == most_attempts ||
          !may_send_again(response.error(), request_.method, was_kept)) {
        co_return failure(Kind::request, response.error());
      }
      // send_on() has moved the body away; the copy takes its place, and the next round copies it
      // again.
      request_.body = *std::move(spare);
    }
  }

  async::Task<Result<Connection>> connect() {
    auto connection = co_await dial(&client_.options, request_.url);
    if (!connection) co_return failure(Kind::connect, connection.error());
    // HTTP/2 carries many requests at once, so the connection is shared from the start. One of
    // HTTP/1.1 enters the pool in send_on(), after its response.
    if (std::holds_alternative<http2::Connection>(connection->protocol))
      client_.pool.put(origin_, *connection);
    co_return *std::move(connection);
  }

  // The inner failure is the connection's, and may be worth another attempt.
  async::Task<Result<http::Result<http::Response>>> send_on(Connection connection) {
    const auto* multiplexed = std::get_if<http2::Connection>(&connection.protocol);
    auto wire =
        for_the_wire(request_, multiplexed ? http::Version::http_2 : http::Version::http_1_1);
    if (!wire) co_return failure(Kind::builder, wire.error());
    wire->body = std::move(request_.body);
    if (multiplexed) co_return co_await multiplexed->send(*std::move(wire));
    auto response =
        co_await std::get<http1::Connection>(connection.protocol).send(*std::move(wire));
    // Only after success: a connection that failed must not be met by a later request.
    if (response) client_.pool.put(origin_, std::move(connection));
    co_return std::move(response);
  }

  // Not owned. The builder in RequestBuilder::run() holds the State for as long as the Fetch
  // exists.
  Client::State& client_;
  Request request_;
  // The key in the pool, kept as a member because time_out() needs it after the task of run() is
  // gone.
  std::string origin_;
  bool is_sent_ = false;  // perhaps only in part
};

// A name that the request has set keeps its own values and gets none of the defaults. The test
// comes once for each name, before its values, so a default with two values is added whole.
void add_defaults(const http::HeaderMap& defaults, http::HeaderMap& headers) {
  for (const auto& [name, values] : defaults) {
    if (headers.contains(name)) continue;
    for (const http::HeaderValue& value : values) std::ignore = headers.append(name, value);
  }
  if (!headers.contains("accept")) std::ignore = headers.set("accept", "*/*");
}

}  // namespace

Client::Client(Options options) : state_(std::make_shared<State>(std::move(options))) {}

RequestBuilder Client::request(http::Method method, std::string_view url) const {
  auto parsed = url::Url::from_text(url);
  // The builder goes on with an empty URL and the fault, so a chain of calls needs no check before
  // send().
  if (!parsed) return request(std::move(method), url::Url()).refuse(parsed.error());
  return request(std::move(method), *std::move(parsed));
}

RequestBuilder Client::request(http::Method method, url::Url url) const {
  return {state_, std::move(method), std::move(url)};
}

RequestBuilder Client::get(std::string_view url) const { return request(http::Method::get(), url); }

void Client::forget_connections() const { state_->pool.forget_all(); }

// ---- RequestBuilder ----

RequestBuilder::RequestBuilder(std::shared_ptr<Client::State> client, http::Method method,
                               url::Url url)
    : client_(std::move(client)),
      request_{.method = std::move(method), .url = std::move(url)},
      timeout_(client_->options.timeout) {}

RequestBuilder RequestBuilder::header(std::string_view name, std::string_view value) && {
  auto added = request_.headers.append(name, value);
  return added ? std::move(*this) : std::move(*this).refuse(added.error());
}

RequestBuilder RequestBuilder::headers(const http::HeaderMap& headers) && {
  for (const auto& [name, values] : headers) {
    for (const http::HeaderValue& value : values) {
      if (auto added = request_.headers.append(name, value); !added)
        return std::move(*this).refuse(added.error());
    }
  }
  return std::move(*this);
}

RequestBuilder RequestBuilder::timeout(async::Duration limit) && {
  timeout_ = limit;
  return std::move(*this);
}

RequestBuilder RequestBuilder::refuse(error::Error why) && {
  // Later faults are often consequences of the first, so they do not replace it.
  if (!fault_) fault_ = std::move(why);
  return std::move(*this);
}

async::Task<Result<Response>> RequestBuilder::send(http::Body body) && {
  request_.body = std::move(body);
  // The builder is usually a temporary. Moving it into a parameter of the static coroutine lets
  // the task own everything that it uses.
  return run(std::move(*this));
}

async::Task<Result<Response>> RequestBuilder::run(RequestBuilder built) {
  if (built.fault_)
    co_return std::unexpected(Error(Kind::builder, built.request_.url, *built.fault_));
  add_defaults(built.client_->options.default_headers, built.request_.headers);
  // Fixed once, before connecting, so all redirects, attempts and the body share a single limit.
  const async::Instant deadline = async::after(built.timeout_);
  // Outside the timed task, so that time_out() can still ask it how far the request got.
  Fetch fetch(*built.client_, std::move(built.request_));
  auto response = co_await async::timeout_at(deadline, fetch.run());
  if (!response) co_return std::unexpected(fetch.time_out());
  // A body in memory has arrived whole and cannot be late, and without a deadline there is nothing
  // to watch.
  if (*response && deadline != async::never && !(*response)->body.in_memory()) {
    http::Body& body = (*response)->body;
    // Read before the body is moved from in the next statement.
    const auto size = body.size();
    body = http::Body(std::make_unique<TimedBody>(std::move(body), deadline), size);
  }
  co_return *std::move(response);
}

// Leaves out the query and the values of headers, which may hold credentials. Headers a and b are
// shown as "[a, b]".
std::string RequestBuilder::to_debug() const {
  std::string text = request_.method.to_text() + " " + origin_of(request_.url).value_or("") +
                     request_.url.path() + " [";
  for (const http::Header& header : request_.headers)
    text.append(text.ends_with('[') ? "" : ", ").append(header.name);
  return text + "]";
}

}  // namespace http_client
