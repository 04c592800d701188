/*
 * Opens the UDP or TCP socket of one connection attempt and returns it with its local address.
 * Both transports share bind_and_configure(), which binds to the preferred source if it can, falls
 * back to any address and then lets the configurator act, all before connecting. Each step that
 * fails ends the attempt with a failure of its own kind, so the caller can tell binding,
 * configuring and connecting apart. Only the preferred source and the receive buffer are optional:
 * trouble with them is logged and the attempt goes on.
 */
#include "edge_dialer/sockets.h"

#include "error/try.h"
#include "events/log.h"
#include "record/describe.h"
#include "sockets/tcp.h"
#include "sockets/udp.h"

namespace edge_dialer {

DESCRIBE_RECORD(TcpKeepaliveConfig) {
  record.field("time", time);
  record.field("interval", interval);
  record.field("retries", retries);
}

namespace {

using tunnel_protocol::EstablishmentResult;
using Failure = tunnel_protocol::ConnectionEstablishmentError;

// Wraps the error of any layer in a failure of the given kind. The void case is apart because
// there is no value to move out.
template <class T, class E>
EstablishmentResult<T> or_fail(Failure::Kind kind, std::expected<T, E> outcome) {
  if (!outcome) return std::unexpected(Failure{kind, error::IoError(std::move(outcome).error())});
  if constexpr (std::is_void_v<T>) {
    return {};
  } else {
    return *std::move(outcome);
  }
}

// A socket has one address family, so a v4 source cannot serve a v6 destination. Such a source is
// ignored, as if none had been given.
std::optional<ip::SocketAddress> usable_source(const SocketPlan& plan) {
  const auto& source = plan.preferred_source;
  if (!source || source->address.is_v6() == plan.destination.address.is_v6()) return source;
  LOG_DEBUG("Preferred source address could not be used as it did not match the destination family")
      .with("preferred_source", *source)
      .with("destination", plan.destination);
  return std::nullopt;
}

// `open_at` takes the local address and returns a bound socket or an error; it may be called
// twice. The result type is taken from what it returns, so one body serves both transports.
template <class Open>
auto bind_and_configure(const SocketPlan& plan, std::string_view transport, Open open_at)
    -> EstablishmentResult<typename std::invoke_result_t<Open, ip::SocketAddress>::value_type> {
  ip::SocketAddress any;
  // The fallback needs the destination's family too, or connecting would fail.
  if (plan.destination.address.is_v6()) any.address = ip::Address(0, 0, 0, 0, 0, 0, 0, 0);

  auto source = usable_source(plan);
  auto preferred = open_at(source.value_or(any));
  // The preferred address may have left the device or be in use, which is no reason to give up.
  if (source && !preferred) {
    LOG_WARN("Failed to bind to preferred {} socket", transport)
        .with("err", error::IoError(preferred.error()))
        .with("preferred_addr", *source);
  }
  // The second try happens only after a preferred source has failed. Without one, the first try
  // already used any address, and its error is final.
  auto socket =
      TRY(or_fail(Failure::SocketBind, source && !preferred ? open_at(any) : std::move(preferred)));
  // Has to come before connecting, when the first packets may leave. An error here returns early
  // and drops the socket, so none goes on unconfigured.
  if (const auto& configurator = plan.configurator)
    TRY(or_fail(Failure::SocketConfigure,
                configurator->configure_socket(socket.descriptor().get())));
  return socket;
}

platform::Result<async::UdpSocket> bind_udp(const ip::SocketAddress& local) {
  auto socket = TRY(async::UdpSocket::open(local.address));
  TRY(socket.bind(local));
  return socket;
}

platform::Result<async::TcpSocket> bind_tcp(const ip::SocketAddress& local,
                                            const TcpKeepaliveConfig& keepalive) {
  // The system counts whole seconds, and refuses none.
  auto seconds = [](std::chrono::nanoseconds time) {
    // Rounds down but to no less than one: 2.9 s becomes 2 s, and 400 ms becomes 1 s.
    return std::max(std::chrono::floor<std::chrono::seconds>(time), std::chrono::seconds(1));
  };
  // The connection timeout is rounded from the exact sum, not added up from the rounded parts. The
  // defaults give 3 s + 5 * 2 s = 13 s.
  return sockets::TcpSocketBuilder{.bind_address = local,
                                   .no_delay = true,
                                   .reuse_address = true,
                                   .keepalive_time = seconds(keepalive.time),
                                   .keepalive_interval = seconds(keepalive.interval),
                                   .keepalive_retries = keepalive.retries,
                                   .connection_timeout = seconds(keepalive.tcp_timeout())}
      .create_and_bind();
}

EstablishmentResult<ip::SocketAddress> local_address_of(const async::Descriptor& socket) {
  return or_fail(Failure::LocalAddress, async::local_address(socket));
}

}  // namespace

EstablishmentResult<Connected<async::UdpSocket>> connect_udp_socket(const SocketPlan& plan) {
  auto socket = TRY(bind_and_configure(plan, "UDP", bind_udp));
  // For UDP this sends nothing: it fixes the peer and lets the system choose the source address by
  // its routes. The local address is therefore read afterwards; before, a socket bound to any
  // address would show only the wildcard.
  TRY(or_fail(Failure::Connect, socket.connect(plan.destination)));
  auto local = TRY(local_address_of(socket.descriptor()));
  return Connected<async::UdpSocket>{std::move(socket), local};
}

// A buffer of another size is a wish, not a condition: if the system refuses, the socket stays
// usable and the failure is only logged.
void set_receive_buffer(async::UdpSocket& socket, settings::TunnelReceiveBuffer buffer) {
  if (buffer.is_os_default()) return;
  if (auto set = sockets::set_receive_buffer_size(socket, int(buffer.bytes())); !set)
    LOG_WARN("Couldn't set the tunnel UDP socket's receive buffer")
        .with("error", error::IoError(set.error()).to_debug())
        .with("buffer", buffer);
}

// The plan is taken by value because the coroutine uses it across a wait, when a caller's
// reference might be gone.
async::Task<EstablishmentResult<Connected<async::TcpStream>>> connect_tcp_socket(
    SocketPlan plan, std::optional<TcpKeepaliveConfig> given) {
  // The caller's keep-alive goes first, then the configurator's, then the defaults of the struct;
  // the configurator may have none either.
  if (!given && plan.configurator) given = plan.configurator->tcp_keepalive();
  TcpKeepaliveConfig keepalive = given.value_or(TcpKeepaliveConfig{});
  LOG_DEBUG("Creating and binding TCP socket with keepalive config")
      .with("keepalive", keepalive)
      .with("tcp_timeout", keepalive.tcp_timeout());

  // Keep-alive is set as the socket is created, so it is in place before the connection exists.
  // The lambda may borrow `keepalive`, as it is not used beyond this call.
  auto socket = CO_TRY(bind_and_configure(
      plan, "TCP", [&](const ip::SocketAddress& local) { return bind_tcp(local, keepalive); }));
  auto local = CO_TRY(local_address_of(socket.descriptor()));
  auto stream = co_await std::move(socket).connect(plan.destination);
  co_return Connected<async::TcpStream>{CO_TRY(or_fail(Failure::Connect, std::move(stream))),
                                        local};
}

}  // namespace edge_dialer
