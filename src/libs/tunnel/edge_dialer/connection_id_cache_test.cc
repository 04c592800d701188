/*
 * Checks how a connection id is masked with bytes that it carries itself, and what the cache
 * returns for a key after records, tag updates, refreshes and a change of local addresses. The two
 * kinds of metadata behave differently: a QUIC id is used up by one lookup, while a routing tag
 * can be read repeatedly until it is too old.
 */
#include "edge_dialer/connection_id_cache.h"

#include "async/testing.h"
#include "async/time.h"

namespace edge_dialer {
namespace {

using namespace std::chrono_literals;

const auto key = *ConnectionIdCache::Key::from_text("a2V5");
const auto other_key = *ConnectionIdCache::Key::from_text("b3RoZXI=");
const EdgeConnectionTuple addresses{{{192, 168, 1, 2}, 50000}, {{192, 0, 2, 40}, 443}};

CachedConnectionId at_server(std::uint16_t number) {
  return {DcidMetadata{{1, number}, addresses.local}, addresses};
}

TEST(QzConnectionId, IsMaskedWithItsOwnRandomBytes) {
  // Bytes 1 to 4 hold the two numbers XORed with bytes 9 to 12, whose values here equal their
  // positions: 0x12 ^ 9 decodes to 0x12.
  QzConnectionId::Bytes bytes = {1, 0x12 ^ 9, 0x34 ^ 10, 0x56 ^ 11, 0x78 ^ 12, 0, 0,
                                 0, 0,        9,         10,        11,        12};
  QzConnectionId id{0x1234, 0x5678};
  EXPECT_EQ(QzConnectionId::try_from(bytes), id);
  EXPECT_EQ(QzConnectionId::try_from(id.into_connection_id()), id);
  EXPECT_NE(id.into_connection_id(), id.into_connection_id());

  EXPECT_EQ(QzConnectionId::try_from(std::span(bytes).first(19)).error().to_debug(),
            "InvalidLength(19)");
  bytes[0] = 2;
  EXPECT_EQ(QzConnectionId::try_from(bytes).error().to_debug(), "BadVersion(2)");
}

ASYNC_TEST(ConnectionIdCache, GivesAQuicIdOutOnce) {
  ConnectionIdCache cache;
  cache.record(key, at_server(1));
  EXPECT_FALSE(cache.get(other_key));
  EXPECT_EQ(cache.get(key), at_server(1));
  cache.record(key, at_server(1));
  EXPECT_FALSE(cache.get(key)) << "the same id has no second use";

  // The refused lookup does not block the id for good: recorded once more, it is given out again.
  cache.record(key, at_server(1));
  EXPECT_TRUE(cache.get(key));
  cache.record(key, at_server(2));
  EXPECT_EQ(cache.get(key), at_server(2));
  co_return;
}

ASYNC_TEST(ConnectionIdCache, KeepsATagForThirtySecondsAfterItsLastRefresh) {
  ConnectionIdCache cache;
  cache.update_id(key, RoutingTag{1});
  EXPECT_FALSE(cache.get(key));

  cache.record(key, {RoutingTag{1}, addresses});
  co_await async::sleep(30s);
  EXPECT_TRUE(cache.get(key));
  // Changes the tag alone; the addresses recorded above stay.
  cache.update_id(key, RoutingTag{2});
  co_await async::sleep(1h);
  cache.refresh(key);  // as at the end of a long connection
  co_await async::sleep(29s);
  // 29 s and 2 s make 31 s since the refresh. Neither refreshing another key nor the three lookups
  // may extend the limit.
  cache.refresh(other_key);
  for (int use = 0; use < 3; ++use)
    EXPECT_EQ(cache.get(key), (CachedConnectionId{RoutingTag{2}, addresses}));
  co_await async::sleep(2s);
  EXPECT_FALSE(cache.get(key));
}

ASYNC_TEST(ConnectionIdCache, KeepsTheSourceOnlyWhereThatIsStillTheUplinks) {
  const std::vector<ip::Address> same{{192, 168, 1, 2}}, others{{192, 168, 7, 2}};
  ConnectionIdCache cache;
  for (CachedConnectionId connection :
       {CachedConnectionId{RoutingTag{1}, addresses}, at_server(1)}) {
    cache.record(key, connection);
    cache.keep_source_if_among(same);
    EXPECT_EQ(cache.get(key), connection);
  }
  cache.record(key, at_server(2));
  // An id bound to a lost source address is dropped whole, whereas a tag survives with its
  // addresses emptied.
  cache.keep_source_if_among(others);
  EXPECT_FALSE(cache.get(key));
  cache.record(key, {RoutingTag{1}, addresses});
  cache.keep_source_if_among(others);
  EXPECT_EQ(cache.get(key), (CachedConnectionId{RoutingTag{1}, {}}));
  co_return;
}

}  // namespace
}  // namespace edge_dialer
