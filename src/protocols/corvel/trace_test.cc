/*
 * Runs whole connections over a test link with a qlog sink on the client, and checks the text of
 * the events. The sink writes each event as a record into a Written that belongs to the fixture,
 * so the events can still be read after the connection has let go of its sink. The sink is
 * installed in the fixture's constructor, ahead of the handshake, which is why the first event can
 * be checked too. Tests look for fragments of the records, so they depend on the order of fields
 * within an event.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "corvel/test_link.h"
#include "qlog/streamer.h"

namespace corvel {
namespace {

using namespace std::chrono_literals;
using ::testing::AllOf;
using ::testing::Contains;
using ::testing::HasSubstr;
using ::testing::Not;

struct Written {
  std::vector<std::string> events;
  bool finished = false;
};

class MemorySink final : public qlog::QlogSink {
 public:
  explicit MemorySink(Written& written) : written_(written) {}

  qlog::Result start_log(const qlog::QlogSeq&) override { return {}; }
  qlog::Result add_event(const qlog::Event& event, json::Layout) override {
    qlog::RecordBuffer record;
    record.add(event);
    // The record's buffer ends with this call, so its text is copied.
    written_.events.emplace_back(record.view());
    return {};
  }
  qlog::Result add_json_event(const qlog::JsonEvent&, json::Layout) override { return {}; }
  qlog::Result finish_log() override {
    written_.finished = true;
    return {};
  }

 private:
  Written& written_;
};

class Traced : public ::testing::Test {
 protected:
  Traced() {
    // `extra` is qlog's least important level, so no event is filtered out.
    link_.client().set_qlog_sink_with_level(std::make_unique<MemorySink>(written_), "title",
                                            "description", qlog::Importance::extra, link_.now(),
                                            {});
  }

  static Config client_config() {
    Config config = test_config(false);
    // Without discovery there would be no mtu_updated event to find.
    config.pmtu_discovery = true;
    return config;
  }
  std::size_t count(std::string_view name) const {
    return std::ranges::count_if(written_.events,
                                 [&](const auto& event) { return event.contains(name); });
  }

  // Declared before the link and so destroyed after it, since a sink in the link may still write
  // here while it is torn down.
  Written written_;
  TestLink link_{client_config()};
};

TEST_F(Traced, TellsTheLifeOfAConnection) {
  Connection& client = link_.client();
  ASSERT_TRUE(link_.handshake());
  // Five bytes and the fin in one call, so the move into the transport is a single event with
  // fin_set.
  ASSERT_TRUE(client.stream_send(0, std::vector<std::uint8_t>(5), true));
  link_.run_for(1s);
  ASSERT_TRUE(client.initiate_key_update());
  ASSERT_TRUE(client.close(true, 256, "bye"));
  link_.run_for(1s);

  EXPECT_THAT(written_.events.front(),
              AllOf(HasSubstr("quic:parameters_set"), HasSubstr(R"("initiator":"local")")));
  const std::pair<std::string, std::string> expected[] = {
      {"quic:parameters_set", R"("initiator":"remote")"},
      {"quic:packet_sent", R"("stream_id":0,"offset":0,"fin":true)"},
      {"quic:packet_received", "handshake_done"},
      {"quic:stream_data_moved",
       R"("from":"application","to":"transport","additional_info":"fin_set")"},
      {"quic:recovery_metrics_updated", R"("min_rtt":20)"},
      {"quic:congestion_state_updated", "slow_start"},
      {"quic:mtu_updated", R"("old":1200,"new":1350)"},
      {"quic:key_updated", "local_update"},
  };
  for (const auto& [name, part] : expected)
    EXPECT_THAT(written_.events, Contains(AllOf(HasSubstr(name), HasSubstr(part))));
  // Ties the events to the connection's own counters: one event for each packet, none missing or
  // doubled.
  EXPECT_EQ(count("quic:packet_sent"), client.stats().packets_sent);
  EXPECT_EQ(count("quic:packet_received"), client.stats().packets_received);
  EXPECT_EQ(count("quic:congestion_state_updated"), 1);
  EXPECT_EQ(count("qz_lost_packets"), 1) << "only what changes is repeated";

  EXPECT_THAT(written_.events.back(),
              AllOf(HasSubstr("quic:connection_closed"), HasSubstr(R"("reason":"bye")")));
  EXPECT_TRUE(written_.finished);
  EXPECT_EQ(client.qlog_streamer(), nullptr);
}

TEST_F(Traced, TellsWhyAConnectionTimedOut) {
  ASSERT_TRUE(link_.handshake());
  link_.run_for(60s);
  EXPECT_THAT(written_.events.back(),
              AllOf(HasSubstr(R"("initiator":"local")"), HasSubstr("Idle timeout")));
}

TEST_F(Traced, TellsOfAHandshakeThatFailed) {
  // Nothing gets through, so the handshake cannot complete.
  link_.conditions.loss = 1;
  link_.run_for(60s);
  EXPECT_THAT(written_.events.back(), AllOf(HasSubstr(R"("initiator":"local")"),
                                            HasSubstr("Failed to establish connection")));
}

TEST_F(Traced, LeavesOutResetTokens) {
  ASSERT_TRUE(link_.handshake());
  // The server issues an ID with a token, which the client receives in a NEW_CONNECTION_ID frame
  // and logs.
  ASSERT_TRUE(link_.server().new_scid(ConnectionId::random(), {1}, false));
  link_.run_for(1s);
  EXPECT_THAT(written_.events,
              Contains(AllOf(HasSubstr("new_connection_id"), Not(HasSubstr("token")))));
}

}  // namespace
}  // namespace corvel
