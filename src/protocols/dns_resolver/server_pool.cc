#include "dns_resolver/server_pool.h"

#include <algorithm>
#include <list>

#include "async/polled.h"
#include "dns_resolver/link.h"
#include "error/try.h"

namespace dns_resolver {
namespace {

using namespace std::chrono_literals;
using async::Task;
using dns::Message;
using dns::ResponseCode;
using Kind = NetError::Kind;

// Slower than any good server, so that one that works is not left for one that nobody knows.
constexpr async::Duration unknown_delay = 500ms;
constexpr async::Duration failure_penalty = 1s;
constexpr async::Duration longest_delay = 30s;

// How long a negative answer that is not final waits for the servers that may know better. One that
// has been silent for some time is probably dead, and is waited for only now and then.
constexpr async::Duration patience_after_no = 500ms;
constexpr async::Duration silence_of_the_dead = 3s;
constexpr async::Duration between_waits_for_the_dead = 10s;

Result<Message> classify(Message response) {
  ResponseCode code = response.header.code;
  if (code != ResponseCode::NoError && code != ResponseCode::NxDomain) return std::unexpected(code);
  if (!response.answers.empty() || response.questions.empty()) return response;
  return std::unexpected(NoRecords{std::move(response.questions.front()), code,
                                   std::move(response.authorities),
                                   response.header.authentic_data});
}

// Ranks failures: if several servers fail, the failure that tells most is passed on.
int weight(const NetError& error) {
  // A server that has the name, without these records, knows it better than one that has not.
  if (const NoRecords* negative = error.no_records())
    return negative->code == ResponseCode::NoError ? 5 : 4;
  if (error.kind() == Kind::response_code) return 3;
  if (error.is_unreachable()) return 0;
  return error.kind() == Kind::timeout ? 1 : 2;
}

// Completes with the place of the first query whose task ends.
template <class T>
auto first_of(std::list<T>& asking) {
  using Place = typename std::list<T>::iterator;
  return async::polled([&asking](async::Waiter&, async::Context& context) -> std::optional<Place> {
    for (auto query = asking.begin(); query != asking.end(); ++query)
      if (query->task.poll(context)) return query;
    return std::nullopt;
  });
}

}  // namespace

class ServerPool::Server {
 public:
  struct Outcome {
    Result<Message> response;
    bool is_final;
  };

  Server(NameServer server, const std::shared_ptr<ConnectionProvider>& provider,
         async::Duration timeout)
      : trusted_(server.trust_negative_answers), link_(server, provider, timeout) {
    if (server.protocol != Protocol::udp) return;
    server.protocol = Protocol::tcp;
    tcp_.emplace(server, provider, timeout);
  }

  Task<Outcome> ask(Message query, async::Instant deadline) {
    async::Instant start = async::now();
    auto response = co_await exchange(std::move(query), deadline);
    if (response) {
      last_response_ = async::now();
      silent_since_ = async::never;
    }
    // SERVFAIL is mostly about the name. Updates that meet may lose one; the next makes up for it.
    bool works = response && response->header.code != ResponseCode::Refused;
    delay_ = works ? (3 * delay() + (async::now() - start)) / 4
                   : std::min(2 * delay() + failure_penalty, longest_delay);

    if (response) response = classify(*std::move(response));
    bool is_final = response || (trusted_ && response.error().no_records());
    co_return Outcome{std::move(response), is_final};
  }

  async::Duration delay() const { return delay_; }

  // Keeps a slow server from being asked first again, though another's answer ends its query early.
  void note_delay(async::Duration at_least) { delay_ = std::max(delay(), at_least); }
  bool has_answered_since(async::Instant time) const { return last_response_.load() >= time; }

  // Whether a negative answer of another server shall wait for this one's.
  bool is_worth_a_wait() const {
    const async::Instant now = async::now();
    return now - silence_of_the_dead < silent_since_.load() || now >= next_wait_.load();
  }
  void note_vain_wait() {
    async::Instant answering = async::never;
    silent_since_.compare_exchange_strong(answering, async::now());
    next_wait_ = async::after(between_waits_for_the_dead);
  }

 private:
  Task<Result<Message>> exchange(Message query, async::Instant deadline) {
    Message response = CO_TRY(co_await link_.send(query, deadline));
    if (!response.header.truncated || !tcp_) co_return response;
    co_return co_await tcp_->send(std::move(query), deadline);
  }

  const bool trusted_;
  Link link_;
  std::optional<Link> tcp_;  // beside UDP
  std::atomic<async::Duration> delay_ = unknown_delay;
  std::atomic<async::Instant> last_response_ = async::Instant::min();
  std::atomic<async::Instant> silent_since_ = async::never;  // as long as it answers
  std::atomic<async::Instant> next_wait_ = async::never;
};

class ServerPool::Servers {
  struct Asking {
    Server* server;
    async::PinnedTask<Server::Outcome> task;
  };

 public:
  Servers(const std::vector<NameServer>& servers, const ResolverOptions& options,
          const std::shared_ptr<ConnectionProvider>& provider)
      : options_(options) {
    for (const NameServer& server : servers) all_.emplace_back(server, provider, options.timeout);
  }

  static Task<Result<Message>> send(std::shared_ptr<Servers> self, Message query) {
    for (unsigned retries = self->options_.retries;; --retries) {
      auto response = co_await self->attempt(query);
      if (response || response.error().response_code() || retries == 0) co_return response;
    }
  }

 private:
  std::vector<Server*> fastest_first() {
    std::vector<std::pair<async::Duration, Server*>> timed;
    for (Server& server : all_) timed.emplace_back(server.delay(), &server);
    std::ranges::stable_sort(timed, {}, &decltype(timed)::value_type::first);
    std::vector<Server*> order;
    for (auto [delay, server] : timed) order.push_back(server);
    return order;
  }

  // After a negative answer that is not final, the other servers are all asked at once, and have
  // only a moment left.
  Task<Result<Message>> attempt(Message query) {
    const async::Instant start = async::now(), deadline = async::after(options_.timeout);
    async::Instant patient_until = async::never;
    async::Instant next_at = when_to_ask_the_next();
    std::size_t most_at_once = std::max(options_.parallel_servers, 1u);
    const std::vector<Server*> order = fastest_first();
    auto next = order.begin();
    std::list<Asking> asking;
    NetError failure = Kind::no_connections;
    for (;;) {
      for (; next != order.end() && asking.size() < most_at_once; ++next)
        asking.emplace_back(*next, async::PinnedTask((*next)->ask(query, deadline)));
      if (asking.empty()) break;
      if (failure.no_records() &&
          std::ranges::none_of(asking, &Server::is_worth_a_wait, &Asking::server))
        break;

      auto ended = co_await async::timeout_at(std::min(patient_until, next_at), first_of(asking));
      if (!ended && async::now() >= patient_until) {
        for (const Asking& silent : asking) silent.server->note_vain_wait();
        break;
      }
      if (!ended) {
        // A server that answers others meanwhile is only slow with this name.
        bool are_silent = std::ranges::none_of(
            asking, [&](const Asking& slow) { return slow.server->has_answered_since(start); });
        if (are_silent) {
          for (const Asking& silent : asking) silent.server->note_delay(async::now() - start);
          ++most_at_once;
        }
        next_at = when_to_ask_the_next();
        continue;
      }

      auto [response, is_final] = (*ended)->task.take();
      asking.erase(*ended);
      if (is_final) co_return std::move(response);
      if (weight(response.error()) >= weight(failure)) failure = response.error();
      if (failure.no_records() && patient_until == async::never) {
        patient_until = async::after(patience_after_no);
        most_at_once = order.size();
      }
      if (async::now() >= deadline) next = order.end();
    }
    co_return std::unexpected(std::move(failure));
  }

  async::Instant when_to_ask_the_next() const {
    return options_.next_server_after ? async::after(*options_.next_server_after) : async::never;
  }

  const ResolverOptions options_;
  std::list<Server> all_;
};

ServerPool::ServerPool(const std::vector<NameServer>& servers, const ResolverOptions& options,
                       const std::shared_ptr<ConnectionProvider>& provider)
    : servers_(std::make_shared<Servers>(servers, options, provider)) {}

Task<Result<Message>> ServerPool::send(Message query) const {
  return Servers::send(servers_, std::move(query));
}

}  // namespace dns_resolver
