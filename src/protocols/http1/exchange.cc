#include "http1/exchange.h"

#include <fmt/format.h>

#include "async/join.h"
#include "async/select.h"
#include "error/try.h"
#include "http/field_syntax.h"
#include "http1/request_writer.h"
#include "text/bytes.h"

namespace http1 {
namespace {

using http::Error;
using Kind = Error::Kind;

// Fits into the buffer of any socket, so writing it cannot wait for a server that is answering.
constexpr std::size_t small_body = 8192;

std::unexpected<Error> failure(Kind kind, error::Error cause) {
  return std::unexpected(Error(kind, std::move(cause)));
}

bool asks_to_close(const http::HeaderMap& headers) {
  for (const http::HeaderValue& value : headers.values("connection")) {
    if (http::lists(value.bytes(), "close")) return true;
  }
  return false;
}

}  // namespace

async::Task<http::Result<http::Response>> Exchange::run(std::unique_ptr<Exchange> self,
                                                        http::Request request) {
  if (self->slot_->peer_version) CO_TRY(co_await self->check_idle());
  self->speak_peers_version(request);
  const Framing framing = frame_request(request, request.body.size());
  const auto bytes = request.body.in_memory();
  auto writing =
      self->write(encode_head(request, self->slot_->options), framing, std::move(request.body));

  ParsedResponse parsed;
  if (bytes && bytes->size() <= small_body) {
    CO_TRY(co_await std::move(writing));
    parsed = CO_TRY(co_await self->read_head(request.method));
  } else {
    self->upload_ = async::spawn("HTTP/1 upload", std::move(writing));
    parsed = CO_TRY(co_await self->read_head_beside_upload(request.method));
  }
  self->slot_->peer_version = parsed.head.version;
  self->slot_->options.accept_http09_responses = false;
  self->keep_alive_ = parsed.keep_alive && !asks_to_close(request.headers);
  self->decoder_.emplace(parsed.framing, self->slot_->options.max_headers);

  http::Response response{std::move(parsed.head), {}, nullptr};
  if (parsed.is_upgrade) {
    self->upload_ = {};
    response.upgraded = std::move(*self->transport_).release();
  } else if (!parsed.framing.is_empty()) {
    std::optional<std::uint64_t> size;
    if (parsed.framing.kind == Framing::Kind::length) size = parsed.framing.length;
    response.body = http::Body(std::move(self), size);
  }
  co_return response;
}

// Nobody has read the connection since the last response; the server may have closed it.
async::Task<http::Result<>> Exchange::check_idle() {
  auto count = co_await async::poll_once(transport_->fill());
  if (!transport_->unread.empty())
    co_return failure(Kind::canceled, Error(Kind::unexpected_message));
  if (count) co_return failure(Kind::canceled, "connection closed");
  co_return {};
}

void Exchange::speak_peers_version(http::RequestHead& head) const {
  if (slot_->peer_version != http::Version::http_1_0) return;
  if (head.version == http::Version::http_1_1 && !head.headers.contains("connection"))
    std::ignore = head.headers.set("connection", "keep-alive");
  head.version = http::Version::http_1_0;
}

async::Task<http::Result<>> Exchange::write(std::string head, Framing framing, http::Body body) {
  const bool is_chunked = framing.kind == Framing::Kind::chunked;
  const bool is_in_memory = body.in_memory().has_value();
  http::AnnouncedLength length(is_chunked ? std::nullopt : std::optional(framing.length));
  std::string out = std::move(head);
  for (bool has_ended = false; !has_ended;) {
    auto chunk = co_await body.next();
    if (!chunk) co_return failure(Kind::user_body, chunk.error());
    CO_TRY(length.count(*chunk));
    has_ended = chunk->empty();

    if (is_chunked) out += fmt::format("{:X}\r\n", chunk->size());
    if (chunk->size() > small_body) {  // not worth a copy
      CO_TRY(co_await put(text::bytes_of(out)));
      CO_TRY(co_await put(*chunk));
      out.clear();
    } else {
      out += text::characters_of(*chunk);
    }
    if (is_chunked) out += "\r\n";
    if (is_in_memory && !has_ended) continue;
    CO_TRY(co_await put(text::bytes_of(out)));
    out.clear();
  }
  is_request_sent_ = true;
  co_return {};
}

async::Task<http::Result<>> Exchange::put(http::Chunk bytes) {
  auto written = co_await transport_->stream().write_all(bytes);
  if (!written) co_return failure(Kind::body_write, written.error());
  co_return {};
}

async::Task<http::Result<ParsedResponse>> Exchange::read_head(http::Method method) {
  const Options& options = slot_->options;
  std::size_t examined = 0;
  std::size_t interim_size = 0;
  for (;;) {
    const std::string_view bytes = text::characters_of(transport_->unread);
    if (!bytes.empty() && (examined == 0 || may_end_head(bytes, examined))) {
      if (auto parsed = CO_TRY(parse_response(bytes, method, options))) {
        transport_->unread = transport_->unread.subspan(parsed->head.head_size);
        if (!parsed->is_interim()) co_return *std::move(parsed);
        interim_size += parsed->head.head_size;
        examined = 0;
        continue;
      }
    }
    if (interim_size + bytes.size() >= options.max_head_size)
      co_return std::unexpected(Kind::too_large);
    examined = bytes.size();
    auto count = co_await transport_->fill();
    if (!count) co_return failure(Kind::io, count.error());
    if (*count == 0) co_return std::unexpected(Kind::incomplete_message);
  }
}

async::Task<http::Result<ParsedResponse>> Exchange::read_head_beside_upload(http::Method method) {
  async::PinnedTask reading(read_head(std::move(method)));
  std::optional<http::Result<ParsedResponse>> parsed;
  http::Result<> uploaded;
  co_await async::select(async::on(reading, [&](auto outcome) { parsed = std::move(outcome); }),
                         async::on(upload_.wait(), [&](auto outcome) {
                           uploaded =
                               outcome ? *outcome : failure(Kind::user_body, outcome.error());
                         }));
  if (parsed) co_return *std::move(parsed);
  // A server that refuses a body says why and hangs up: its answer counts, not the broken pipe.
  if (!uploaded && uploaded.error().kind() != Kind::body_write)
    co_return std::unexpected(uploaded.error());
  parsed = co_await reading;
  if (!*parsed && !uploaded) co_return std::unexpected(uploaded.error());
  co_return *std::move(parsed);
}

async::Task<http::Result<http::Chunk>> Exchange::next() {
  while (transport_) {
    auto data = decoder_->decode(transport_->unread);
    if (!data) {
      end();
      co_return failure(Kind::body, data.error());
    }
    if (decoder_->is_done()) {
      // The next exchange may use the transport's buffer before the reader is done with this.
      last_data_ = text::characters_of(*data);
      end();
      co_return text::bytes_of(last_data_);
    }
    if (!data->empty()) co_return *data;

    auto count = co_await transport_->fill();
    error::IoResult<> progress;
    if (!count) progress = std::unexpected(count.error());
    if (count == 0) progress = decoder_->finish();
    if (!progress) {
      end();
      co_return failure(Kind::body, progress.error());
    }
  }
  co_return http::Chunk();
}

void Exchange::end() {
  upload_ = {};
  std::unique_ptr<Transport> transport = std::move(transport_);
  if (!transport) return;
  const bool is_reusable = keep_alive_ && is_request_sent_ && decoder_->is_done() &&
                           decoder_->kind() != Framing::Kind::until_close;
  std::lock_guard lock(slot_->mutex);
  if (is_reusable) slot_->transport = std::move(transport);
  slot_->is_closed = !is_reusable;
}

}  // namespace http1
