/*
 * Adapts a datagram flow to batched sends and receives that fail with IoErrors, and strips context
 * ids from what arrives. A poll returns nothing while the flow is not ready. A bad context id is
 * reported at once if its batch holds nothing good, otherwise by the next poll, before the flow is
 * asked again.
 */
#include "http3/datagram_socket.h"

#include "events/log.h"

namespace http3 {

using error::IoError;
using error::IoKind;

void DatagramSocket::set_mode(DatagramStreamMode mode) {
  mode_ = mode;
  bool with_context_id = mode == DatagramStreamMode::WithContextId;
  flow_.send_with_context_id(with_context_id);
  LOG_DEBUG("upgraded H3Body: flow_id={}, mode={}", flow_.audit_stats().stream_id / 4,
            with_context_id ? "WithContextId" : "Legacy");
}

std::optional<error::IoResult<>> DatagramSocket::poll_receive(DatagramBatch& batch,
                                                              async::Waiter& waiter,
                                                              async::Context& context) {
  if (!complaint_) {
    auto received = flow_.poll_receive(batch, waiter, context);
    if (!received) return std::nullopt;
    if (!*received) return std::unexpected(IoError(IoKind::broken_pipe, "connection closed"));
    if (mode_ == DatagramStreamMode::WithContextId) remove_context_ids(batch);
    if (!batch.empty()) return error::IoResult<>();
  }
  batch.clear();
  return std::unexpected(IoError(IoKind::other, std::exchange(complaint_, nullptr)));
}

void DatagramSocket::remove_context_ids(DatagramBatch& batch) {
  // Backwards, so that an erase does not disturb the indices still to be visited. Of several bad
  // datagrams the frontmost decides the complaint, as it is written last.
  for (std::size_t i = batch.size(); i-- > 0;) {
    octets::ByteReader in(batch[i]);
    auto context_id = in.get_varint();
    if (context_id == 0u) {
      // The id may take more than one byte: 0x40 0x00 also reads as 0, and then 2 bytes go.
      batch.remove_prefix(i, in.off());
    } else {
      complaint_ = context_id ? "context id should be 0" : "could not read context ID";
      batch.erase(i);
    }
  }
}

std::optional<error::IoResult<>> DatagramSocket::poll_send(DatagramBatch& batch,
                                                           async::Waiter& waiter,
                                                           async::Context& context) {
  auto sent = flow_.poll_send(batch, waiter, context);
  if (!sent) return std::nullopt;
  if (!*sent)
    return std::unexpected(IoError(IoKind::other, corvel_async::BodyWriteError::NoStreamState));
  return error::IoResult<>();
}

}  // namespace http3
