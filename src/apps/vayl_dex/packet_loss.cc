#include "vayl_dex/packet_loss.h"

#include <array>
#include <bitset>

#include "async/lookup.h"
#include "async/select.h"
#include "async/time.h"
#include "error/try.h"
#include "http/uri.h"

namespace vayl_dex {

namespace {

using namespace std::chrono_literals;

constexpr std::size_t datagrams = 1000;
constexpr auto pause = 5ms;
constexpr auto time_to_arrive = 1s;  // for the last ones

using Datagram = std::array<std::uint8_t, 100>;

Datagram numbered(std::size_t number) {
  Datagram datagram{};
  datagram[0] = static_cast<std::uint8_t>(number >> 8);
  datagram[1] = static_cast<std::uint8_t>(number);
  return datagram;
}

async::Task<error::Result<ip::SocketAddress>> find(std::string server) {
  auto parts = CO_TRY(http::Uri::from_text(server), "the TURN server has no valid name");
  if (!parts.port()) co_return std::unexpected("the TURN server has no port");
  std::string_view host = parts.host();
  if (host.starts_with('[')) host = host.substr(1, host.size() - 2);
  co_return CO_TRY(co_await async::lookup_host(std::string(host), *parts.port())).front();
}

}  // namespace

async::Task<error::Result<double>> measure_packet_loss(std::string server,
                                                       turn::Credentials credentials) {
  const ip::SocketAddress address = CO_TRY(co_await find(std::move(server)));
  auto sender = CO_TRY(co_await turn::Allocation::create(address, credentials));
  auto receiver = CO_TRY(co_await turn::Allocation::create(address, credentials));
  CO_TRY(co_await sender.permit(receiver.relayed_address().address));
  CO_TRY(co_await receiver.permit(sender.relayed_address().address));

  std::bitset<datagrams> arrived;
  std::optional<error::Error> failure;
  std::size_t sent = 0;
  async::Interval ticks(pause);
  async::Instant end = async::never;
  auto send_next = [&](async::Instant) {
    sender.try_send(receiver.relayed_address(), numbered(sent++));
    if (sent == datagrams) end = async::after(time_to_arrive);
  };
  auto on_datagram = [&](error::Result<turn::Bytes> datagram) {
    if (!datagram) {
      failure = datagram.error();
    } else if (datagram->size() == Datagram().size()) {
      const std::size_t number = (*datagram)[0] * 256u + (*datagram)[1];
      if (number < datagrams) arrived.set(number);
    }
  };
  while (!failure && !arrived.all() && async::now() < end) {
    co_await async::select(
        async::on(receiver.receive(), on_datagram),
        async::on(sent < datagrams ? std::optional(ticks.tick()) : std::nullopt, send_next),
        async::on(async::sleep_until(end), [] {}));
  }
  sender.release();
  receiver.release();
  if (failure) co_return std::unexpected(*std::move(failure));
  co_return 1 - static_cast<double>(arrived.count()) / datagrams;
}

}  // namespace vayl_dex
