/*
 * Shakes hands with the edge over a connected socket until an authentic response makes a session
 * or the time runs out. make_engine() checks the keys and builds the engine, send() tags and sends
 * each message, and the loop passes what arrives, with its tag removed, to the engine. The engine,
 * the socket and the tag of the winning response go to the caller together.
 */
#include "wireguard_tun/handshake_race.h"

#include <bit>

#include "async/time.h"
#include "error/try.h"
#include "events/log.h"
#include "platform/random.h"
#include "text/base64.h"
#include "wireguard_tun/affinity_tag.h"

namespace wireguard_tun {

namespace {

using namespace std::chrono_literals;
using glissade::EngineOutcome;
using glissade::PeerEngine;
using tunnel_protocol::EstablishmentResult;
using Failure = tunnel_protocol::ConnectionEstablishmentError;

EstablishmentResult<PeerEngine> make_engine(const RaceParameters& race) {
  auto secret_key = race.client_secret_key.reveal();
  // The sizes are checked first because first<32>() and load_le() below take their 32 bytes
  // without asking.
  if (secret_key.size() != 32) return std::unexpected(Failure{Failure::InvalidSecretKeyLength});
  auto public_key = text::from_base64(race.server_public_key);
  if (!public_key) return std::unexpected(Failure{Failure::InvalidPublicKeyEncoding});
  if (public_key->size() != 32) return std::unexpected(Failure{Failure::InvalidPublicKeyLength});

  std::uint8_t index[2];  // no more, since the tag takes the top byte of a session's
  platform::fill_random(index);
  auto engine = PeerEngine::create(
      {.private_key = glissade::Key(secret_key.first<32>()),
       .peer_public_key = glissade::load_le<glissade::PublicKey>(public_key->data()),
       .persistent_keepalive = 24s,
       .tunnel_index = glissade::load_le<std::uint16_t>(index)});
  if (!engine)
    return std::unexpected(
        Failure{Failure::FailedToInitializeTunnelKey, std::string(engine.error())});
  return *std::move(engine);
}

std::uint32_t first_tag(std::optional<std::uint32_t> cached) {
  if (cached) {
    // Swapped for the log alone; the tag is returned as it was cached. For 0x44332211 the log
    // shows 0x11223344, that is colo_id 4386 (0x1122) and metal_number 13124 (0x3344).
    std::uint32_t on_the_wire = std::byteswap(*cached);
    LOG_DEBUG("Using existing session affinity tag")
        .with("old_id", *cached)
        .with("id", "{ colo_id: " + std::to_string(on_the_wire >> 16) +
                        ", metal_number: " + std::to_string(on_the_wire & 0xffff) + " }");
  }
  LOG_DEBUG("Handshaking wireguard with session tag").with("affinity_tag", cached.value_or(0));
  return cached.value_or(0);
}

async::Task<EstablishmentResult<>> send(async::UdpSocket* socket, std::uint32_t tag,
                                        glissade::WritableBytes message) {
  // Changes the caller's buffer, so the message has to be plain, and at least eight bytes long.
  add_session_affinity_tag(tag, message.first<8>());
  auto sent = co_await socket->send(message);
  if (!sent) co_return std::unexpected(Failure{Failure::HandshakeSend, sent.error()});
  co_return {};
}

}  // namespace

async::Task<EstablishmentResult<WireguardHappyEyeballsData>> perform_happy_eyeballs_race(
    async::UdpSocket socket, RaceParameters race) {
  PeerEngine engine = CO_TRY(make_engine(race));
  std::array<std::uint8_t, 2048> in, out;
  CO_TRY(co_await send(&socket, first_tag(race.cached_tag),
                       engine.format_handshake_initiation(out, true).bytes));
  LOG_DEBUG("Sent handshake initiation to {}", race.peer);

  // One deadline for all that is received: noise after 1.5 s leaves 0.5 s, not another two.
  async::Instant deadline = async::after(2s);
  for (bool is_first = true; async::now() < deadline; is_first = false) {
    auto received = co_await async::timeout_at(deadline, socket.receive(in));
    // No value at all means that the deadline has passed; an error within the value is the
    // socket's, and ends the race at once.
    if (!received) break;
    if (!*received) co_return std::unexpected(Failure{Failure::HandshakeRecv, received->error()});
    if (is_first) LOG_DEBUG("Got response from {}", race.peer);
    if (is_first && race.on_response) race.on_response();

    auto datagram = std::span(in).first(**received);
    // first<8>() needs eight bytes, so anything shorter is dropped before the tag is read.
    if (datagram.size() < TaggedBytes::extent) continue;
    std::uint32_t tag = clear_session_affinity_tag(datagram.first<8>());
    // Noted before the engine sees the datagram, so that only a newly won cookie causes another
    // initiation. Otherwise each piece of noise after the cookie would send one and put off the
    // deadline.
    bool had_cookie = engine.has_cookie();
    EngineOutcome outcome = engine.decapsulate(std::nullopt, datagram, out);
    if (outcome.kind == EngineOutcome::SendTransport)
      co_return WireguardHappyEyeballsData{std::move(engine), tag, std::move(socket)};

    // An edge under load answers nothing but cookies until one comes back, to the server that gave
    // it.
    if (engine.has_cookie() && !had_cookie) outcome = engine.format_handshake_initiation(out, true);
    // Noise ends here and leaves the deadline as it was.
    if (outcome.kind != EngineOutcome::SendDatagram) continue;
    // Goes out under the tag that has just come, and so back to the server that answered.
    CO_TRY(co_await send(&socket, tag, outcome.bytes));
    deadline = async::after(2s);
  }
  co_return std::unexpected(Failure{Failure::TimedOut});
}

}  // namespace wireguard_tun
