/*
 * Compares the exact text of log records with what is expected. Each test puts a header or an
 * event through a RecordBuffer. record_of() takes off the framing and leaves the JSON as it was
 * written, so its callers check the output byte for byte. brief() goes through record_of(), parses
 * the text and keeps just the name and the data, which the tests of event data compare.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "json/value.h"
#include "qlog/http3_events.h"
#include "qlog/quic_connection_events.h"
#include "qlog/quic_recovery_events.h"
#include "qlog/quic_stream_events.h"
#include "qlog/sink.h"
#include "text/number.h"

namespace qlog {
namespace {

using namespace std::chrono_literals;

// Takes the arguments of any RecordBuffer::add(), layout included. The view is the byte 0x1E, the
// JSON and a line feed, so the text starts at 1 and is two bytes shorter than the buffer.
std::string record_of(const auto&... item) {
  RecordBuffer buffer;
  buffer.add(item...);
  EXPECT_TRUE(buffer.view().starts_with('\x1e') && buffer.view().ends_with('\n'));
  return std::string(buffer.view().substr(1, buffer.size() - 2));
}

// "<name> <data>"
std::string brief(EventData data) {
  json::Value event = json::Value::parse(record_of(Event{.data = data})).value();
  return *event.find("name")->as_string() + " " + event.find("data")->to_json();
}

TEST(Records, Header) {
  timing::WallTime wall = std::chrono::sys_days(2024y / 3 / 5) + 7h + 8min + 9s;
  EXPECT_EQ(
      record_of(QlogSeq{
          .title = "t",
          .trace = TraceSeq::of_connection("t", "d", VantagePointType::client, wall + 120ms)}),
      R"({"file_schema":"urn:ietf:params:qlog:file:sequential","serialization_format":"JSON-SEQ",)"
      R"("title":"t","trace":{"title":"t","description":"d","common_fields":{"reference_time":)"
      R"({"clock_type":"monotonic","epoch":"unknown",)"
      R"("wall_clock_time":"2024-03-05T07:08:09.120000000Z"}},"vantage_point":{"type":"client"},)"
      R"("event_schemas":["urn:ietf:params:qlog:events:quic-12",)"
      R"("urn:ietf:params:qlog:events:http3-12"]}})");
  EXPECT_EQ(ReferenceTime::new_monotonic(wall).wall_clock_time, "2024-03-05T07:08:09Z");
}

TEST(Records, TimesHaveTheirShortestForm) {
  LogInfo nothing;
  // As a double, 0.1 + 0.2 is 0.30000000000000004 and needs 17 digits.
  std::vector<double> times = {0, 1e-7, 0.1 + 0.2, 1e12, 1e300, 999'999'999'999.999};
  // Steps of 1 up to 50, then of about 2%, go from one microsecond to nearly 1e9 ms in few rounds.
  for (u64 micros = 1; micros < 1'000'000'000'000; micros += micros / 50 + 1)
    times.push_back(static_cast<double>(micros) / 1e3);
  for (double time : times) {
    std::string expected = R"({"time":)";
    text::append_real(expected, time);
    ASSERT_EQ(record_of(Event{time, nothing}), expected + R"(,"name":"loglevel:info","data":{}})");
  }
  EXPECT_TRUE(record_of(Event{NAN, nothing}).starts_with(R"({"time":null,)"));
}

TEST(Records, Envelope) {
  // The text under "a" holds a quote, a comma, a colon and a brace, which must not be taken for
  // structure in either layout. The keys are given as b, a and expected as a, b.
  json::Object extra{{"b", json::Array{}}, {"a", "x\",:{"}};
  quic::MtuUpdated data{.new_ = 1200, .done = false};
  Event event{1.5, data, &extra, "g", TimeFormat::relative_to_epoch};
  std::string compact = record_of(event);
  EXPECT_EQ(compact, R"({"time":1.5,"name":"quic:mtu_updated","data":{"new":1200,"done":false},)"
                     R"("a":"x\",:{","b":[],"group_id":"g","time_format":"relative_to_epoch"})");
  // Pretty output has to equal the compact record parsed and written again, so both layouts carry
  // the same content.
  EXPECT_EQ(record_of(event, json::Layout::pretty),
            json::Value::parse(compact)->to_json(json::Layout::pretty));
  EXPECT_EQ(record_of(JsonEvent{0, "qz:own", json::Value(7)}),
            R"({"time":0.0,"name":"qz:own","data":7})");
}

TEST(Records, Packets) {
  using namespace quic;
  const u8 id[] = {0x00, 0xab, 0x0f};
  const AckRange ranges[] = {{0, 4}, {6, 6}};
  QuicFrames frames;
  EXPECT_EQ(
      brief(PacketReceived{.header = PacketHeader::with_type(PacketType::one_rtt, 7, 1, id, id),
                           .frames = &frames}),
      R"(quic:packet_received {"header":{"packet_type":"1RTT","packet_number":7},"frames":[]})");

  frames.add(frame::Ack{.ack_delay = 0.025f, .acked_ranges = ranges});
  frames.add(frame::Ping{});
  // A double would round this number, so it must stay an integer through both writing and parsing.
  frames.add(frame::Datagram{RawInfo{.payload_length = UINT64_MAX}});
  // The byte 0xFF is not valid UTF-8 and is expected as U+FFFD, the line feed as an escape.
  frames.add(frame::ConnectionClose{
      .error_space = ErrorSpace::transport, .error = TransportError::unknown, .reason = "a\xff\n"});
  EXPECT_EQ(
      brief(
          PacketSent{.header = PacketHeader::with_type(PacketType::initial, 0, 255, id, List<u8>()),
                     .frames = &frames}),
      R"(quic:packet_sent {"header":{"packet_type":"initial","packet_number":0,"version":"ff",)"
      R"("scil":3,"dcil":0,"scid":"00ab0f","dcid":""},"frames":[)"
      R"({"frame_type":"ack","ack_delay":0.025,"acked_ranges":[[0,4],[6]]},{"frame_type":"ping"},)"
      R"({"frame_type":"datagram","raw":{"payload_length":18446744073709551615}},)"
      R"({"frame_type":"connection_close","error_space":"transport","error":"unknown",)"
      "\"reason\":\"a\uFFFD\\n\"}]}");
}

TEST(Records, OtherEvents) {
  EXPECT_EQ(brief(quic::ParametersSet{}), R"(quic:parameters_set {"unknown_parameters":[]})");
  EXPECT_EQ(brief(quic::ConnectionStarted{}),
            R"(quic:connection_started {"local":{},"remote":{}})");
  EXPECT_EQ(brief(quic::ConnectionClosed{.connection_error = quic::CryptoError::prefix}),
            R"(quic:connection_closed {"connection_error":"prefix"})");
  // The delimiter x is needed because ECT(0)" contains the )" that would end a plain raw string.
  EXPECT_EQ(brief(quic::UdpDatagramsSent{{.ecn = quic::Ecn::ect0}}),
            R"x(quic:datagrams_sent {"ecn":"ECT(0)"})x");
  EXPECT_EQ(
      brief(quic::RecoveryMetricsUpdated{.qz_lost_bytes = {{9, 2}}, .min_rtt = 25.0f}),
      R"(quic:recovery_metrics_updated {"qz_lost_bytes":{"total":9,"delta":2},"min_rtt":25.0})");
  const http3::HttpHeader headers[] = {{.name = ":status", .value = "200"}};
  EXPECT_EQ(brief(http3::FrameParsed{{4, 3, http3::frame::Headers{headers}}}),
            R"(http3:frame_parsed {"stream_id":4,"length":3,"frame":{"frame_type":"headers",)"
            R"("headers":[{"name":":status","value":"200"}]}})");
}

}  // namespace
}  // namespace qlog
