/*
 * Runs two connections against each other in one thread, with a clock that jumps from event to
 * event. In run_until, flush collects what an end may send, transmit applies the link conditions
 * and queues the datagram by arrival time, and arrive hands it over once the clock gets there;
 * admit creates the server when there is none. exchange, inject and deliver go around that queue.
 * Outgoing batches share buffer_, so a datagram has to be copied or delivered before the next
 * batch is written.
 */
#include "corvel/test_link.h"

#include <openssl/ssl.h>
#include <openssl/x509.h>

#include <stdexcept>

#include "corvel/state.h"
#include "error/try.h"
#include "text/bytes.h"

namespace corvel {
namespace {

void require(bool succeeded) {
  if (!succeeded) throw std::runtime_error("the test link could not be set up");
}

// Signatures of Ed25519 have one size, so packets have the same sizes in each run.
void use_new_certificate(SSL_CTX* context) {
  const std::array<std::uint8_t, 32> seed{};
  const bssl::UniquePtr<EVP_PKEY> key(
      EVP_PKEY_new_raw_private_key(EVP_PKEY_ED25519, nullptr, seed.data(), seed.size()));

  const bssl::UniquePtr<X509> owned(X509_new());
  X509* certificate = owned.get();
  X509_NAME* name = X509_get_subject_name(certificate);
  const Bytes host = text::bytes_of("server.example");
  // The certificate names itself as issuer and is signed with its own key. It is valid for an hour
  // either side of the real clock, not of now_. Ed25519 does its own hashing, hence the null
  // digest. The chain stops at the first call that fails.
  require(X509_NAME_add_entry_by_txt(name, "CN", MBSTRING_ASC, host.data(),
                                     static_cast<int>(host.size()), -1, 0) &&
          X509_set_issuer_name(certificate, name) &&
          X509_gmtime_adj(X509_getm_notBefore(certificate), -3600) &&
          X509_gmtime_adj(X509_getm_notAfter(certificate), 3600) &&
          X509_set_pubkey(certificate, key.get()) && X509_sign(certificate, key.get(), nullptr) &&
          SSL_CTX_use_certificate(context, certificate) &&
          SSL_CTX_use_PrivateKey(context, key.get()));
}

}  // namespace

Config test_config(bool is_server, std::uint32_t version) {
  const bssl::UniquePtr<SSL_CTX> context(SSL_CTX_new(TLS_method()));
  if (is_server) use_new_certificate(context.get());
  // Ed25519 has to be named, as BoringSSL does not accept it from a peer by default.
  const std::uint16_t algorithm = SSL_SIGN_ED25519;
  require(SSL_CTX_set_verify_algorithm_prefs(context.get(), &algorithm, 1));
  Config config = Config::with_boring_ssl_ctx_builder(version, context.get()).value();
  require(config.set_application_protos({"h3"}).has_value());
  config.set_max_idle_timeout(56'000);
  // Below the default link mtu of 1452, so datagrams of this size are not dropped for their
  // length.
  config.set_max_send_udp_payload_size(1350);
  config.set_initial_max_data(10'000'000);
  config.set_initial_max_stream_data_bidi_local(1'000'000);
  config.set_initial_max_stream_data_bidi_remote(1'000'000);
  config.set_initial_max_stream_data_uni(1'000'000);
  config.set_initial_max_streams_bidi(100);
  config.set_initial_max_streams_uni(100);
  config.enable_dgram(true, 1000, 1000);
  return config;
}

TestLink::TestLink(const Config& client, Config server, std::uint32_t seed)
    : server_config_(std::move(server)),
      client_(Connection::connect(client, "server.example", ConnectionId::random(), client_address,
                                  server_address)
                  .value()),
      random_(seed),
      buffer_(65536) {
  make_predictable(client_);
}

// The seed is drawn from random_, which also decides losses and jitter, so adding or moving a call
// changes what the network does afterwards.
void TestLink::make_predictable(Connection& connection) {
  ConnectionState::of(connection).packet_numbers.random = std::mt19937_64(random_());
}

bool TestLink::run_until(const std::function<bool()>& step, Duration limit) {
  const Instant end = now_ + limit;
  while (!step()) {
    flush(client_);
    if (server_) flush(*server_);

    const Instant arrival = under_way_.empty() ? never : under_way_.begin()->first;
    const Instant next =
        std::min({arrival, wake_time(client_), server_ ? wake_time(*server_) : never});
    // A timer already due leaves the clock where it is. An event beyond the limit, or none at all,
    // puts it on end for one last step.
    now_ = std::clamp(next, now_, end);
    if (next > end) return step();

    while (!under_way_.empty() && under_way_.begin()->first <= now_) {
      // The datagram leaves the queue before arrive sees it, because admit may add an answer to
      // the same queue. Arrivals are handled before timers that are due at the same instant.
      arrive(std::move(under_way_.extract(under_way_.begin()).mapped()));
    }
    client_.on_timeout_at(now_);
    if (server_) server_->on_timeout_at(now_);
  }
  return true;
}

void TestLink::run_for(Duration duration) {
  run_until([] { return false; }, duration);
}

bool TestLink::handshake() {
  return run_until(
      [&] {
        // run_until calls this step before its own flush, when replies to the last arrivals are
        // not yet under way. Without sending here, the queue could look empty too early.
        flush(client_);
        if (server_) flush(*server_);
        return ConnectionState::of(client_).handshake_confirmed && under_way_.empty();
      },
      std::chrono::seconds(600));
}

// Half a millisecond passes before each direction, client first, so the server's replies travel in
// the same call. Release times are not waited for, and the server must exist already.
void TestLink::exchange() {
  for (Connection* from : {&client_, &server()}) {
    now_ += std::chrono::microseconds(500);
    while (const auto out = from->send_batch(buffer_, now_)) {
      for (std::size_t i = 0; i < out->count(); ++i)
        std::ignore = deliver(from == &client_, segment(*out, i));
    }
  }
}

// A batch of 3000 bytes in segments of 1350 gives lengths 1350, 1350 and 300. The view points into
// buffer_.
WritableBytes TestLink::segment(const Outgoing& batch, std::size_t index) {
  const std::size_t offset = index * batch.segment_size;
  return WritableBytes(buffer_).subspan(offset, std::min(batch.segment_size, batch.size - offset));
}

Instant TestLink::wake_time(const Connection& connection) const {
  const auto release = connection.next_release_time();
  // A release time that has passed is ignored: flush has already sent what it could, and counting
  // it would hold the clock at now_ and keep run_until spinning.
  return std::min(connection.timeout_instant().value_or(never), release > now_ ? *release : never);
}

void TestLink::flush(Connection& from) {
  const bool to_server = !from.is_server();
  // An empty release time compares less than now_, so it means that sending may start at once.
  while (from.next_release_time() <= now_) {
    const auto out = from.send_batch(buffer_, now_);
    if (!out) return;
    for (std::size_t i = 0; i < out->count(); ++i) {
      const Bytes bytes = segment(*out, i);
      transmit({to_server, to_server ? mapped_address : out->to, {bytes.begin(), bytes.end()}},
               out->at);
    }
  }
}

bool TestLink::happens(double probability) {
  // A probability of zero draws no number, so unused conditions leave the random sequence alone.
  return probability > 0 &&
         static_cast<double>(random_()) < probability * static_cast<double>(random_.max());
}

void TestLink::transmit(Travelling datagram, Instant at) {
  if (filter && !filter(datagram.to_server, datagram.bytes)) return;
  if (datagram.bytes.size() > conditions.mtu || happens(conditions.loss)) return;
  if (conditions.bits_per_second > 0) {
    Instant& busy_until = busy_until_[datagram.to_server];
    if (busy_until > at + conditions.max_queueing) return;
    // Sending starts when the link is free and takes the time of the bits: 1350 bytes at
    // 10,000,000 bits per second are 1,080,000 ns.
    at = busy_until = std::max(at, busy_until) +
                      Duration(datagram.bytes.size() * 8'000'000'000 / conditions.bits_per_second);
  }
  if (happens(conditions.corruption)) {
    datagram.bytes[random_() % datagram.bytes.size()] ^=
        static_cast<std::uint8_t>(1 << random_() % 8);
  }
  auto arrival = [&] {
    return at + conditions.delay + conditions.jitter * (random_() % 1000) / 1000;
  };
  // Each copy draws its own jitter, so the two can arrive apart. With a jitter of 10 ms, a draw of
  // 250 adds 2.5 ms.
  if (happens(conditions.duplication)) under_way_.emplace(arrival(), datagram);
  under_way_.emplace(arrival(), std::move(datagram));
}

void TestLink::arrive(Travelling datagram) {
  if (!datagram.to_server) {
    // The comparison is made on arrival, so a change of mapped_address also loses datagrams that
    // are already under way to the old one.
    if (datagram.client_side == mapped_address) std::ignore = deliver(false, datagram.bytes);
  } else if (server_) {
    std::ignore = server_->recv(datagram.bytes, {datagram.client_side, server_address}, now_);
  } else {
    admit(std::move(datagram));
  }
}

// Plays the listener. The token of its Retry is the id that the client began with.
void TestLink::admit(Travelling datagram) {
  const auto header = Header::from_bytes(datagram.bytes, ConnectionId::max_size);
  if (!header || header->type != PacketType::Initial || datagram.bytes.size() < min_datagram_size)
    return;

  const bool negotiates = header->version != protocol_version;
  if (negotiates || (requires_retry && header->token.empty())) {
    Datagram answer(min_datagram_size);
    answer.resize((negotiates ? negotiate_version(*header, answer)
                              : retry(*header, ConnectionId::random(), header->dcid, answer))
                      .value());
    return transmit({false, datagram.client_side, std::move(answer)}, now_);
  }

  std::optional<RetryIds> ids;
  if (requires_retry) {
    // If the client began with id A and the Retry carried id B, this Initial has token A and
    // destination B. The server must go on under B, the id the client now addresses.
    ids = {ConnectionId::from_bytes(header->token).value(),
           ConnectionId::from_bytes(header->dcid).value()};
  }
  server_ = Connection::accept(server_config_, ids ? ids->retry_source_id : ConnectionId::random(),
                               server_address, datagram.client_side, ids)
                .value();
  make_predictable(*server_);
  std::ignore = server_->recv(datagram.bytes, {datagram.client_side, server_address}, now_);
  // If its first packet leaves the server closed, it is discarded, and a later Initial can create
  // a new one.
  if (server_->is_closed()) server_.reset();
}

Result<> TestLink::deliver(bool to_server, WritableBytes datagram) {
  return to_server ? server().recv(datagram, {mapped_address, server_address}, now_)
                   : client_.recv(datagram, {server_address, client_address}, now_);
}

// Builds header, payload and room for the tag, then protects the packet in place. The sender needs
// its 1-RTT key and the other end must exist.
Result<> TestLink::inject(Connection& from, Bytes payload) {
  ConnectionState& state = ConnectionState::of(from);
  PacketSpace& space = state.spaces[Epoch::Application];
  constexpr std::size_t number_size = 4;
  const Header header{.dcid = from.destination_id().bytes(), .key_phase = state.key_phases.phase()};
  Datagram packet(1 + header.dcid.size() + number_size);
  const std::size_t number_offset = TRY(header.to_bytes(packet, number_size));
  packet.insert(packet.end(), payload.begin(), payload.end());
  packet.resize(packet.size() + corvel_wire::tag_size);

  // The number comes from the connection's own sequence, so its later packets do not use it again
  // under the same key.
  space.largest_sent = state.packet_numbers.next();
  state.packet_numbers.on_packet_sent(0, false);
  TRY(space.seal.value().protect(packet, number_offset, *space.largest_sent));
  return deliver(!from.is_server(), packet);
}

Result<> TestLink::inject(Connection& from, const std::vector<corvel_wire::Frame>& frames) {
  std::size_t size = 0;
  for (const auto& frame : frames)
    size += TRY(corvel_wire::write_frame(frame, WritableBytes(buffer_).subspan(size)));
  return inject(from, Bytes(buffer_).first(size));
}

}  // namespace corvel
