#include "http1/connection.h"

#include "http1/exchange.h"

namespace http1 {
namespace {

using Kind = http::Error::Kind;

std::unique_ptr<Transport> take_transport(Slot& slot) {
  std::lock_guard lock(slot.mutex);
  return std::move(slot.transport);
}

async::Task<http::Result<http::Response>> send_on(std::shared_ptr<Slot> slot,
                                                  http::Request request) {
  auto transport = take_transport(*slot);
  if (!transport)
    co_return std::unexpected(http::Error(Kind::canceled, "connection was not ready"));
  co_return co_await Exchange::run(
      std::make_unique<Exchange>(std::move(slot), std::move(transport)), std::move(request));
}

async::Task<http::Result<>> shut_down(std::shared_ptr<Slot> slot) {
  auto transport = take_transport(*slot);
  if (!transport) co_return {};
  {
    std::lock_guard lock(slot->mutex);
    slot->is_closed = true;
  }
  auto ended = co_await transport->stream().shutdown();
  if (!ended) co_return std::unexpected(http::Error(Kind::shutdown, ended.error()));
  co_return {};
}

}  // namespace

Connection::Connection(std::unique_ptr<async::ByteStream> stream, Options options)
    : slot_(std::make_shared<Slot>()) {
  slot_->transport = std::make_unique<Transport>(std::move(stream));
  slot_->options = options;
}

async::Task<http::Result<http::Response>> Connection::send(http::Request request) const {
  return send_on(slot_, std::move(request));
}

async::Task<http::Result<>> Connection::shutdown() const { return shut_down(slot_); }

bool Connection::is_idle() const {
  std::lock_guard lock(slot_->mutex);
  return slot_->transport != nullptr;
}

bool Connection::is_closed() const {
  std::lock_guard lock(slot_->mutex);
  return slot_->is_closed;
}

}  // namespace http1
