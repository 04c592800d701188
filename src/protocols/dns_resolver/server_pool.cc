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
  if (error.kind() == Kind::no_records) return 4;
  if (error.kind() == Kind::response_code) return 3;
  if (error.is_unreachable()) return 0;
  return error.kind() == Kind::timeout ? 1 : 2;
}

// Completes with the place of the first task that ends.
template <class T>
auto first_of(std::list<async::PinnedTask<T>>& tasks) {
  using Place = typename std::list<async::PinnedTask<T>>::iterator;
  return async::polled([&tasks](async::Waiter&, async::Context& context) -> std::optional<Place> {
    for (auto task = tasks.begin(); task != tasks.end(); ++task)
      if (task->poll(context)) return task;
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
    // SERVFAIL is mostly about the name. Updates that meet may lose one; the next makes up for it.
    bool works = response && response->header.code != ResponseCode::Refused;
    delay_ = works ? (3 * delay() + (async::now() - start)) / 4
                   : std::min(2 * delay() + failure_penalty, longest_delay);

    if (response) response = classify(*std::move(response));
    bool is_final = response || (trusted_ && response.error().no_records());
    co_return Outcome{std::move(response), is_final};
  }

  async::Duration delay() const { return delay_; }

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
};

class ServerPool::Servers {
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

  Task<Result<Message>> attempt(Message query) {
    const async::Instant deadline = async::after(options_.timeout);
    const std::vector<Server*> order = fastest_first();
    auto next = order.begin();
    std::list<async::PinnedTask<Server::Outcome>> asking;
    NetError failure = Kind::no_connections;
    for (;;) {
      while (next != order.end() && asking.size() < std::max(options_.parallel_servers, 1u))
        asking.emplace_back((*next++)->ask(query, deadline));
      if (asking.empty()) break;

      auto ended = co_await first_of(asking);
      auto [response, is_final] = ended->take();
      asking.erase(ended);
      if (is_final) co_return std::move(response);
      if (weight(response.error()) >= weight(failure)) failure = response.error();
      if (async::now() >= deadline) next = order.end();
    }
    co_return std::unexpected(std::move(failure));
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
