#pragma once

#include <atomic>
#include <mutex>

#include "async/spawn.h"
#include "http1/body_decoder.h"
#include "http1/response_parser.h"
#include "http1/transport.h"

namespace http1 {

// Where the transport of a connection waits between exchanges.
struct Slot {
  std::mutex mutex;
  std::unique_ptr<Transport> transport;  // null during an exchange, and when closed
  bool is_closed = false;
  // The members below are only for whoever holds the transport.
  Options options;
  std::optional<http::Version> peer_version;  // of the last response
};

// One request and its response, and then the source of the response's body. Holds the transport
// from start to end: it goes back into the slot if both messages were whole and allow it, and is
// closed in every other case.
class Exchange final : public http::BodySource {
 public:
  Exchange(std::shared_ptr<Slot> slot, std::unique_ptr<Transport> transport)
      : slot_(std::move(slot)), transport_(std::move(transport)) {}
  ~Exchange() override { end(); }

  static async::Task<http::Result<http::Response>> run(std::unique_ptr<Exchange> self,
                                                       http::Request request);

  async::Task<http::Result<http::Chunk>> next() override;
  http::HeaderMap take_trailers() override { return decoder_->take_trailers(); }

 private:
  async::Task<http::Result<>> check_idle();
  void speak_peers_version(http::RequestHead& head) const;
  async::Task<http::Result<>> write(std::string head, Framing framing, http::Body body);
  async::Task<http::Result<>> put(http::Chunk bytes);
  async::Task<http::Result<ParsedResponse>> read_head(http::Method method);
  async::Task<http::Result<ParsedResponse>> read_head_beside_upload(http::Method method);
  void end();

  std::shared_ptr<Slot> slot_;
  std::unique_ptr<Transport> transport_;  // null after the end
  bool keep_alive_ = false;
  std::atomic<bool> is_request_sent_ = false;
  std::optional<BodyDecoder> decoder_;  // once the head is there
  std::string last_data_;
  async::TaskHandle<http::Result<>> upload_;  // for a body that may not go out at once
};

}  // namespace http1
