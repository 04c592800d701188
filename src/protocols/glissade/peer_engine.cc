#include "glissade/peer_engine.h"

#include <algorithm>
#include <stdexcept>

#include "async/time.h"
#include "events/log.h"
#include "platform/random.h"

namespace glissade {

namespace {

constexpr const char* noise = "glissade::noise";
constexpr std::uint64_t handshakes_in_a_second = 10;
// How many packets may have been under way when the peer said that it is gone.
constexpr std::uint64_t responder_gone_window = 100;

enum class Padding : bool { none, random };

// Padding makes a message longer, but less than twice as long.
EngineOutcome send(Bytes message, WritableBytes out, Padding padding) {
  if (out.size() < message.size()) throw std::length_error("The scratch buffer is too small");
  std::ranges::copy(message, out.begin());
  std::size_t size = message.size();
  if (std::size_t end = std::min(2 * size, out.size());
      padding == Padding::random && end > size + 1) {
    std::uint8_t dice[4];
    platform::fill_random(dice);
    size += 1 + load_le<std::uint32_t>(dice) % (end - size - 1);
    platform::fill_random(out.first(size).subspan(message.size()));
  }
  return {EngineOutcome::SendDatagram, out.first(size)};
}

// The packet without the padding that other implementations add.
EngineOutcome packet_in(WritableBytes plain) {
  if (plain.size() < 20) return {};
  auto length_at = [plain](std::size_t at) { return std::size_t(plain[at] << 8 | plain[at + 1]); };
  bool is_v4 = plain[0] >> 4 == 4;
  if (!is_v4 && plain[0] >> 4 != 6) return {};
  std::size_t size = is_v4 ? length_at(2) : length_at(4) + 40;
  if (size > plain.size()) return {};
  return {is_v4 ? EngineOutcome::DeliverIpv4 : EngineOutcome::DeliverIpv6, plain.first(size)};
}

}  // namespace

std::expected<PeerEngine, std::string_view> PeerEngine::create(const Parameters& parameters) {
  auto handshake = Handshake::create(parameters.private_key, parameters.peer_public_key,
                                     parameters.tunnel_index << 8, parameters.preshared_key);
  if (!handshake) return std::unexpected("Invalid parameters");
  return PeerEngine(*std::move(handshake), parameters);
}

PeerEngine::PeerEngine(Handshake handshake, const Parameters& parameters)
    : handshake_(std::move(handshake)),
      started_at_(async::continuous_now()),
      rate_limiter_(public_key_of(parameters.private_key), handshakes_in_a_second, started_at_),
      keepalive_interval_(parameters.persistent_keepalive) {}

EngineOutcome PeerEngine::format_handshake_initiation(WritableBytes out, bool force_resend) {
  bool is_under_way = handshake_.awaiting_response_since().has_value();
  if (is_under_way && !force_resend) return {};
  if (handshake_.is_expired()) clear_timers();
  auto initiation = handshake_.format_handshake_initiation(async::continuous_now());
  LOG_DEBUG_TO(noise, "Sending handshake_initiation");
  if (!is_under_way) timers_.handshake_started = timers_.now;
  timers_.on_packet_sent();
  return send(bytes_of(initiation), out, Padding::random);
}

EngineOutcome PeerEngine::encapsulate(Bytes packet, WritableBytes out) {
  auto& session = slot_of(current_).session;
  if (!session || session->responder_gone) return format_handshake_initiation(out, false);
  timers_.on_packet_sent();
  if (!packet.empty()) timers_.last_data_sent = timers_.now;
  bytes_sent_ += packet.size();
  return {EngineOutcome::SendTransport, session->format_packet_data(packet, out)};
}

EngineOutcome PeerEngine::decapsulate(const std::optional<ip::Address>& source,
                                      WritableBytes datagram, WritableBytes out) {
  auto type = type_of(datagram);
  if (!type) return {};
  switch (*type) {
    case MessageType::TransportData:
      return on_transport_data(datagram);
    case MessageType::CookieReply:
      on_cookie_reply(load_le<CookieReply>(datagram.data()));
      return {};
    case MessageType::ResponderGone:
      on_responder_gone(load_le<TransportHeader>(datagram.data()));
      return {};
    case MessageType::HandshakeInitiation:
    case MessageType::HandshakeResponse:
      break;
  }

  bool is_initiation = type == MessageType::HandshakeInitiation;
  auto message =
      datagram.first(is_initiation ? sizeof(HandshakeInitiation) : sizeof(HandshakeResponse));
  if (auto verified = rate_limiter_.verify_packet(source, message, async::continuous_now());
      !verified) {
    const auto& reply = verified.error().reply;
    return reply ? send(bytes_of(*reply), out, Padding::none) : EngineOutcome();
  }
  return is_initiation ? on_initiation(datagram, out)
                       : on_response(load_le<HandshakeResponse>(message.data()), out);
}

// The new session sends once the peer has used it.
EngineOutcome PeerEngine::on_initiation(Bytes datagram, WritableBytes out) {
  auto initiation = load_le<HandshakeInitiation>(datagram.data());
  LOG_DEBUG_TO(noise, "Received handshake_initiation").with("remote_idx", initiation.sender);
  auto answer = handshake_.receive_handshake_initialization(initiation);
  if (!answer) return {};
  const auto& [response, session] = *answer;
  install(session, false);
  timers_.on_packet_sent();
  LOG_DEBUG_TO(noise, "Sending handshake_response").with("local_idx", response.sender);
  return send(bytes_of(response), out,
              datagram.size() > sizeof initiation ? Padding::random : Padding::none);
}

EngineOutcome PeerEngine::on_response(const HandshakeResponse& response, WritableBytes out) {
  LOG_DEBUG_TO(noise, "Received handshake_response")
      .with("local_idx", response.receiver)
      .with("remote_idx", response.sender);
  auto session = handshake_.receive_handshake_response(response, async::continuous_now());
  if (!session) return {};
  WritableBytes keepalive = session->format_packet_data({}, out);
  install(*session, true);
  set_current_session(session->receiving_index());
  LOG_DEBUG_TO(noise, "Sending keepalive");
  return {EngineOutcome::SendTransport, keepalive};
}

void PeerEngine::on_cookie_reply(const CookieReply& reply) {
  LOG_DEBUG_TO(noise, "Received cookie_reply").with("local_idx", reply.receiver);
  if (!handshake_.receive_cookie_reply(reply)) return;
  timers_.on_packet_received();
  timers_.cookie_received = timers_.now;
  LOG_DEBUG_TO(noise, "Did set cookie");
}

EngineOutcome PeerEngine::on_transport_data(WritableBytes datagram) {
  std::uint32_t index = load_le<TransportHeader>(datagram.data()).receiver;
  auto& session = slot_of(index).session;
  if (!session) {
    LOG_TRACE_TO(noise, "No current session available").with("remote_idx", index);
    return {};
  }
  auto plain = session->receive_packet_data(datagram);
  if (!plain) return {};
  set_current_session(index);
  timers_.on_packet_received();

  EngineOutcome packet = packet_in(*plain);
  if (packet.kind != EngineOutcome::Idle) timers_.last_data_received = timers_.now;
  bytes_received_ += packet.bytes.size();
  return packet;
}

// The message is not authenticated: its sender shows that it has seen one of our last packets.
void PeerEngine::on_responder_gone(const TransportHeader& message) {
  auto& session = slot_of(current_).session;
  if (!session) return;
  std::uint64_t next = session->next_sending_counter();
  if (message.receiver != session->sending_index()) {
    LOG_DEBUG_TO(noise, "Incorrect sender index for responder gone packet")
        .with("packet_index", message.receiver)
        .with("session_index", session->sending_index());
  } else if (next < message.counter || next - message.counter > responder_gone_window) {
    LOG_DEBUG_TO(noise, "Incorrect counter for responder gone packet")
        .with("packet_counter", message.counter)
        .with("session_counter", next);
  } else if (!std::exchange(session->responder_gone, true)) {
    LOG_DEBUG_TO(noise, "Received valid responder-gone").with("local_idx", message.receiver);
  }
}

void PeerEngine::install(const Session& session, bool we_initiated) {
  slot_of(session.receiving_index()) = {session, timers_.now};
  timers_.on_packet_received();
  timers_.session_established = timers_.now;
  we_initiated_ = we_initiated;
}

void PeerEngine::set_current_session(std::uint32_t index) {
  if (index == current_) return;
  const Slot& current = slot_of(current_);
  if (current.session && slot_of(index).established < current.established) return;
  current_ = index;
  LOG_DEBUG_TO(noise, "New session").with("session", index).with("index", index >> 8);
}

PeerEngine::Stats PeerEngine::stats() const {
  Stats stats = {.bytes_sent = bytes_sent_,
                 .bytes_received = bytes_received_,
                 .handshake_rtt_ms = handshake_.last_rtt_ms()};
  if (slots_[current_ % slots_.size()].session) {
    stats.time_since_handshake =
        async::continuous_now() - started_at_ - timers_.session_established;
  }
  // Each session weighs a third of the one after it.
  float weight = 9, weights = 0, losses = 0;
  for (std::uint32_t age = 0; age < slots_.size(); ++age) {
    const auto& session = slots_[(current_ - age) % slots_.size()].session;
    if (!session) continue;
    losses += session->loss() * weight;
    weights += weight;
    weight /= 3;
  }
  if (weights > 0) stats.estimated_loss = losses / weights;
  return stats;
}

}  // namespace glissade
