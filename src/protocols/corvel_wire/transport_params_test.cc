/*
 * Checks the wire form of transport parameters as hex digits. The helpers wrap encode and decode,
 * and the tests cover the defaults, a full round trip, the limits of each number and the budget
 * for unknown parameters.
 */
#include "corvel_wire/transport_params.h"

#include <gtest/gtest.h>

#include "text/hex.h"

namespace corvel_wire {
namespace {

std::string encode(const TransportParams& params, bool is_server) {
  std::array<std::uint8_t, 256> room;
  return text::to_hex(Bytes(room).first(params.encode(is_server, room).value()));
}

Result<TransportParams> decode(std::string_view digits, bool is_server = false,
                               std::optional<std::size_t> budget = {}) {
  return TransportParams::decode(text::from_hex(digits).value(), is_server, budget);
}

TEST(TransportParams, TheDefaultsAreThreeParameters) {
  // Id 03 has four bytes, where 8000fff7 is the varint for 65527; 0a holds 3 and 0b holds 0x19,
  // which is 25.
  EXPECT_EQ(encode({}, true), "03048000fff70a01030b0119");
}

TEST(TransportParams, AllSurviveTheWire) {
  // The values follow the order of the fields and mostly differ, so that swapped fields show. Both
  // acknowledgement parameters are 0, which would come back as 3 and 25 if they were left out.
  const TransportParams params{ConnectionId::random(),
                               1,
                               ResetToken{2},
                               1300,
                               4,
                               5,
                               6,
                               7,
                               8,
                               9,
                               0,
                               0,
                               true,
                               14,
                               ConnectionId(),
                               ConnectionId::random(),
                               65536,
                               {}};
  EXPECT_EQ(decode(encode(params, true)), params);

  EXPECT_EQ(decode(encode(params, true), true), fail(Error::InvalidTransportParam));
  const auto of_a_client = decode(encode(params, false), true).value();
  EXPECT_FALSE(of_a_client.stateless_reset_token || of_a_client.retry_source_connection_id);
}

TEST(TransportParams, ValuesAreHeldToTheirLimits) {
  // The upper two bits of a varint give its length: 44b0 is 1200 in two bytes, and d0 with seven
  // zero bytes is 2^60 in eight.
  const std::pair<std::string_view, std::string_view> last_good_and_first_bad[] = {
      {"030244b0", "030244af"},
      {"0808d000000000000000", "0808d000000000000001"},
      {"0908d000000000000000", "0908d000000000000001"},
      {"0a0114", "0a0115"},
      {"0b027fff", "0b0480004000"},
      {"0e0102", "0e0101"},
      {"3b00", "3b003b00"},  // twice
  };
  for (auto [good, bad] : last_good_and_first_bad) {
    EXPECT_TRUE(decode(good)) << good;
    EXPECT_EQ(decode(bad), fail(Error::InvalidTransportParam)) << bad;
  }
  // Here 21 bytes are too many for a connection id, and below 15 are one too few for a token.
  EXPECT_EQ(decode("0f15" + std::string(42, '0')), fail(Error::InvalidTransportParam));
  EXPECT_EQ(decode("020f" + std::string(30, '0')), fail(Error::BufferTooShort));
}

TEST(TransportParams, UnknownOnesAreKeptWithinTheBudget) {
  // The first parameter has 11 bytes and costs 19 of the 20, so the second, which costs 8 though
  // it is empty, no longer fits.
  const std::string unknown = "3b0b" + std::string(22, '1') + "3c00";
  EXPECT_TRUE(decode(unknown)->unknown_params.empty());
  EXPECT_EQ(decode(unknown, false, 20)->unknown_params,
            (std::vector<UnknownTransportParameter>{{0x3b, std::vector<std::uint8_t>(11, 0x11)}}));
}

}  // namespace
}  // namespace corvel_wire
