#include "dns_server/server.h"

#include <algorithm>
#include <set>

#include "async/locks.h"
#include "async/select.h"
#include "async/task_set.h"
#include "async/udp_batch.h"
#include "dns/framing.h"
#include "events/log.h"
#include "ip/sockaddr.h"
#include "platform/datagrams.h"
#include "text/bytes.h"

namespace dns_server {
namespace {

using namespace std::chrono_literals;
using async::on;
using async::Task;
using dns::Message;
using dns::ResponseCode;
using Answers = std::vector<platform::AddressedDatagram>;

// A datagram that finds no place takes that of the oldest queries, whose clients ask again by
// themselves: names that nobody answers for would else hold up all others.
constexpr std::size_t most_datagram_queries = 1024;
// Beyond these, further queries and clients wait in the system's buffers.
constexpr std::size_t most_stream_queries = 32;
constexpr std::size_t most_connections = 1024;

constexpr std::size_t datagrams_in_a_call = 32;
constexpr auto pause_after_failure = 50ms;

// Other failures concern one client, or pass when descriptors or memory are free again.
bool is_fatal(std::error_code failure) {
  return failure == std::errc::bad_file_descriptor || failure == std::errc::not_a_socket ||
         failure == std::errc::invalid_argument || failure == std::errc::not_connected;
}

void log_unsent(const auto& failure) {
  LOG_TRACE("Failed to send response in handle_response").with("err", failure);
}

// The answer to what no handler is asked about.
std::optional<Message> refusal_of(const Message& query) {
  bool is_query = query.header.opcode == dns::Opcode::Query;
  if (is_query && (!query.edns || query.edns->version == 0)) return std::nullopt;
  Message refusal = query.reply(is_query ? ResponseCode::BadVers : ResponseCode::NotImp);
  if (query.edns) refusal.edns.emplace();
  return refusal;
}

enum class Transport { datagram, stream };

// Empty when there is nothing to send. Answering responses would let two servers talk for ever.
Task<std::string> respond(const Handler* handler, std::string bytes, Transport transport) {
  auto header = dns::Header::decode(bytes);
  if (!header || header->is_response) co_return "";

  Message response;
  std::size_t limit = dns::largest_message;
  if (auto query = Message::decode(bytes)) {
    if (transport == Transport::datagram) limit = query->max_payload();
    auto refusal = refusal_of(*query);
    response = refusal ? *std::move(refusal) : co_await (*handler)(*std::move(query));
  } else {
    response.header = *header;
    response = response.reply(ResponseCode::FormErr);
  }

  auto encoded = response.encode(limit);
  if (!encoded) log_unsent(encoded.error());
  co_return std::move(encoded).value_or("");
}

// Queries that arrived in one system call. They share a task, and the answers that are ready at the
// same time leave in one call too: for answers from a cache, those are most of the cost.
class Arrivals {
 public:
  Arrivals(const Handler& handler, std::span<async::ReceiveBatch::Datagram> datagrams) {
    queries_.reserve(datagrams.size());
    for (const auto& [bytes, sender] : datagrams) {
      auto work = respond(&handler, std::string(text::characters_of(bytes)), Transport::datagram);
      queries_.emplace_back(ip::Sockaddr(sender), async::PinnedTask(std::move(work)));
    }
  }

  bool are_answered() const {
    return std::ranges::none_of(queries_,
                                [](const Query& query) { return query.work.has_value(); });
  }

  // The answers that have become ready, as soon as a query has ended. They point into this.
  Task<Answers> next_answers() {
    std::vector<Query*> ended = co_await async::polled(
        [this](async::Waiter&, async::Context& context) { return poll(context); });
    Answers answers;
    answers.reserve(ended.size());
    for (Query* query : ended) {
      auto& [client, work, answer] = *query;
      answer = work->take();
      work.reset();
      if (!answer.empty()) answers.push_back({text::bytes_of(answer), client.get(), client.size});
    }
    co_return answers;
  }

 private:
  struct Query {
    ip::Sockaddr client;
    std::optional<async::PinnedTask<std::string>> work;  // empty when it has ended
    std::string answer = {};
  };

  std::optional<std::vector<Query*>> poll(async::Context& context) {
    std::vector<Query*> ended;
    for (Query& query : queries_)
      if (query.work && query.work->poll(context)) ended.push_back(&query);
    return ended.empty() ? std::nullopt : std::optional(std::move(ended));
  }

  std::vector<Query> queries_;
};

Task<> answer_arrivals(async::Descriptor* socket, Arrivals arrivals, async::Semaphore::Permit) {
  while (!arrivals.are_answered()) {
    const Answers answers = co_await arrivals.next_answers();
    for (std::span unsent = answers; !unsent.empty();) {
      auto sent = co_await socket->io(
          async::Direction::write, [&] { return platform::send_datagrams(socket->get(), unsent); });
      if (!sent) log_unsent(sent.error());
      unsent = unsent.subspan(sent.value_or(1));
    }
  }
}

// False when the connection is of no more use.
Task<bool> answer_in_stream(async::Mutex<async::ByteWriter*>* writer, const Handler* handler,
                            std::string query, async::Duration time_limit) {
  std::string response = co_await respond(handler, std::move(query), Transport::stream);
  if (response.empty()) co_return true;
  response = dns::framed(response);
  auto stream = co_await writer->lock();
  auto sent = (co_await async::timeout(time_limit, (*stream)->write_all(response)))
                  .value_or(std::unexpected(make_error_code(std::errc::timed_out)));
  if (!sent) log_unsent(sent.error());
  co_return sent.has_value();
}

// Empty when no more queries will come.
Task<std::optional<std::string>> next_query(async::ByteReader* stream, async::Duration time_limit) {
  auto query = co_await async::timeout(time_limit, dns::read_framed(stream));
  if (!query || !*query) co_return std::nullopt;
  co_return **std::move(query);
}

template <class F>
std::optional<F> only_if(bool wanted, F future) {
  return wanted ? std::optional<F>(std::move(future)) : std::nullopt;
}

}  // namespace

Task<std::error_code> serve_udp(async::UdpSocket socket, Handler handler) {
  async::ReceiveBatch batch(datagrams_in_a_call);
  async::Semaphore room(most_datagram_queries);
  async::TaskSet<> answering;
  std::set<std::uint64_t> oldest_first;  // the tasks' ids
  auto on_answered = [&](async::TaskSet<>::Ended ended) {
    oldest_first.erase(ended.id);
    return platform::Result<std::size_t>(0);
  };
  for (;;) {
    auto count = co_await async::select(
        on(answering.next(), on_answered),
        on(async::receive_batch(socket, batch), [](auto received) { return received; }));
    if (!count) {
      if (is_fatal(count.error())) co_return count.error();
      co_await async::sleep(pause_after_failure);
    } else if (*count > 0) {
      auto places = room.try_acquire(*count);
      while (!places) {
        answering.remove(oldest_first.extract(oldest_first.begin()).value());
        places = room.try_acquire(*count);
      }
      Arrivals arrivals(handler, batch.datagrams());
      oldest_first.insert(answering.spawn(
          "DNS queries",
          answer_arrivals(&socket.descriptor(), std::move(arrivals), *std::move(places))));
    }
  }
}

Task<std::error_code> serve_tcp(async::TcpListener listener, async::Duration time_limit,
                                Handler handler) {
  async::TaskSet<> connections;
  std::error_code failure;
  auto on_client = [&](platform::Result<async::TcpStream> client) {
    if (!client) return void(failure = client.error());
    auto stream = std::make_unique<async::TcpStream>(*std::move(client));
    connections.spawn("DNS client", serve_stream(std::move(stream), time_limit, handler));
  };
  while (!is_fatal(failure)) {
    if (std::exchange(failure, {})) co_await async::sleep(pause_after_failure);
    bool has_room = connections.size() < most_connections;
    co_await async::select(on(connections.next(), [](auto) {}),
                           on(only_if(has_room, listener.accept()), on_client));
  }
  co_return failure;
}

Task<> serve_stream(std::unique_ptr<async::ByteStream> stream, async::Duration time_limit,
                    Handler handler) {
  async::Mutex<async::ByteWriter*> writer(stream.get());
  async::TaskSet<bool> queries;
  bool usable = true;
  auto on_answered = [&](async::TaskSet<bool>::Ended ended) {
    usable = ended.outcome.value_or(false);
  };

  for (bool reading = true; usable && reading;) {
    async::PinnedTask next(next_query(stream.get(), time_limit));
    bool waiting = true;
    auto on_query = [&](std::optional<std::string> query) {
      waiting = false;
      reading = query.has_value();
      if (query)
        queries.spawn("DNS query", answer_in_stream(&writer, &handler, *query, time_limit));
    };
    while (usable && queries.size() >= most_stream_queries) on_answered(co_await queries.next());
    while (usable && waiting)
      co_await async::select(on(queries.next(), on_answered), on(next, on_query));
  }
  // A client that has ended its side still gets its answers.
  while (usable && !queries.empty()) on_answered(co_await queries.next());
}

}  // namespace dns_server
