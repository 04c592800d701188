#pragma once

#include <deque>
#include <unordered_map>

#include "corvel_async/application.h"
#include "corvel_async/stream_ctx.h"

namespace corvel_async {

// The HTTP/3 client on one connection. It lives in the connection's task; others reach it through
// the mailbox (H3Controller) and the exchanges of their requests. However it ends, every request
// is answered.
class H3Driver final : public QuicApplication, corvel::DatagramReceiver {
 public:
  H3Driver(corvel_h3::Config config, std::shared_ptr<Mailbox> mailbox)
      : config_(std::move(config)), mailbox_(std::move(mailbox)) {}
  ~H3Driver() override { fail_pending_requests(SendRequestError()); }

  error::Result<> on_conn_established(corvel::Connection& connection) override;
  error::Result<> process_reads() override;
  error::Result<> process_writes() override;
  void on_sent() override;
  void on_conn_close(const error::Result<>& result) override;
  async::Notify& work_arrived() override { return mailbox_->arrived; }
  DatagramDropStats dgram_drops() const override { return drops_; }

 private:
  using Result = std::expected<void, H3ConnectionError>;
  using NewClientRequest = Mailbox::NewClientRequest;

  void poll_events();
  void on_event(corvel_h3::Event event);
  void on_goaway(std::uint64_t first_unprocessed);
  void on_datagram(corvel::WritableBytes payload) override;

  Result carry_out(NewClientRequest& request);
  Result carry_out(Mailbox::Attend attend);
  Result carry_out(Mailbox::GoAway);
  Result carry_out(Mailbox::QuicCommand& command);
  // False while there is no room for it.
  std::expected<bool, H3ConnectionError> start_request(const NewClientRequest& request);
  Result on_request_refused(const NewClientRequest& request, corvel_h3::Error error);
  void queue_blocked_request(NewClientRequest request);
  Result start_blocked_requests();

  // Calls the function if the stream is known, and forgets it if it is done then.
  void with_stream(std::uint64_t id, auto function);
  void fail_pending_requests(const SendRequestError& why);

  corvel_h3::Config config_;
  std::shared_ptr<Mailbox> mailbox_;
  std::vector<Mailbox::Command> commands_;  // taken from it and not yet carried out
  corvel::Connection* quic_ = nullptr;
  std::optional<corvel_h3::Connection> h3_;

  std::unordered_map<std::uint64_t, StreamCtx> streams_;
  std::unordered_map<std::uint64_t, StreamCtx*> flows_;
  std::vector<std::uint64_t> flows_to_announce_;
  DatagramDropStats drops_;
  bool malformed_datagram_ = false;
  bool events_due_ = false;  // reading a body has uncovered what follows it

  std::deque<NewClientRequest> blocked_requests_;
  std::uint64_t next_request_id_ = 0;
  std::uint64_t highest_stream_id_ = 0;
};

}  // namespace corvel_async
