#include <map>

#include "async/channel.h"
#include "async/oneshot.h"
#include "async/select.h"
#include "async/semaphore.h"
#include "async/spawn.h"
#include "dns/framing.h"
#include "dns_resolver/transports.h"
#include "error/try.h"

namespace dns_resolver {
namespace {

using async::Task;
using dns::Message;

// So many that the names for which the server itself has to wait do not hold up others.
constexpr std::size_t most_active_queries = 1024;

// Queries follow each other without waiting, and responses find theirs by the id (RFC 7766, 6.2.1).
// One task owns the stream; it ends with the first failure, and all queries with it.
class StreamConnection final : public Connection {
 public:
  explicit StreamConnection(std::unique_ptr<async::ByteStream> stream)
      : task_(async::spawn("DNS connection", run(std::move(stream)))) {}

  Task<Result<Message>> send(Message query, async::Instant deadline) override {
    auto place = co_await async::timeout_at(deadline, places_.acquire());
    if (!place) co_return std::unexpected(NetError::Kind::busy);
    co_return co_await until(deadline, exchange(std::move(query)));
  }

  bool is_closed() const override { return failure().has_value(); }

 private:
  // A query's id, which is its own for as long as it waits.
  class Ticket {
   public:
    Ticket(StreamConnection& owner, async::OneshotSender<std::string> reply) : owner_(owner) {
      std::lock_guard lock(owner_.mutex_);
      while (owner_.waiting_.contains(id)) id = random_u16();
      if (!owner_.failure_) owner_.waiting_.emplace(id, std::move(reply));
    }
    Ticket(const Ticket&) = delete;
    ~Ticket() {
      std::lock_guard lock(owner_.mutex_);
      owner_.waiting_.erase(id);
    }

    std::uint16_t id = random_u16();

   private:
    StreamConnection& owner_;
  };

  Task<Result<Message>> exchange(Message query) {
    auto [reply, replied] = async::oneshot<std::string>();
    Ticket ticket(*this, std::move(reply));
    query.header.id = ticket.id;
    std::string frame = dns::framed(CO_TRY(encode_query(query)));
    std::ignore = co_await outgoing_.sender.send(std::move(frame));
    auto response = co_await replied.receive();
    if (!response) co_return std::unexpected(*failure());
    co_return decode_response(query, *response);
  }

  Task<> run(std::unique_ptr<async::ByteStream> stream) {
    auto pass_on = [](platform::Result<> ended) { return ended.error(); };
    std::error_code failure = co_await async::select(async::on(read(stream.get()), pass_on),
                                                     async::on(write(stream.get()), pass_on));
    outgoing_.receiver.close();
    std::lock_guard lock(mutex_);
    failure_ = failure;
    waiting_.clear();
  }

  // The two loops end only with a failure.
  Task<platform::Result<>> read(async::ByteReader* stream) {
    for (;;) {
      std::string response = CO_TRY(co_await dns::read_framed(stream));
      auto header = dns::Header::decode(response);
      if (!header) co_return std::unexpected(error::IoKind::invalid_data);
      std::lock_guard lock(mutex_);
      if (auto query = waiting_.find(header->id); query != waiting_.end())
        query->second.send(std::move(response));
    }
  }
  Task<platform::Result<>> write(async::ByteWriter* stream) {
    for (;;) {
      auto frame = co_await outgoing_.receiver.receive();
      CO_TRY(co_await stream->write_all(*frame));
    }
  }

  std::optional<NetError> failure() const {
    std::lock_guard lock(mutex_);
    return failure_;
  }

  async::Semaphore places_{most_active_queries};
  decltype(async::channel<std::string>(0)) outgoing_ =
      async::channel<std::string>(most_active_queries);

  mutable std::mutex mutex_;
  std::map<std::uint16_t, async::OneshotSender<std::string>> waiting_;
  std::optional<NetError> failure_;

  async::TaskHandle<> task_;
};

}  // namespace

std::shared_ptr<Connection> stream_connection(std::unique_ptr<async::ByteStream> stream) {
  return std::make_shared<StreamConnection>(std::move(stream));
}

}  // namespace dns_resolver
