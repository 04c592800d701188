#include <sstream>

#include "async/child.h"
#include "async/testing.h"
#include "hpack/decoder.h"
#include "hpack/encoder.h"
#include "text/bytes.h"
#include "text/hex.h"

namespace {

// "name=value;" for each field, then the failure. The block arrives in fragments of `step` bytes.
std::string decode(hpack::Decoder& decoder, std::string_view hex, std::size_t step = 1 << 20) {
  const std::vector<std::uint8_t> block = text::from_hex(hex).value();
  std::string fields;
  std::size_t begin = 0;
  for (std::size_t end = 0; end < block.size();) {
    end = std::min(end + step, block.size());
    auto input = std::span(block).first(end).subspan(begin);
    decoder.begin_fragment();
    auto field = decoder.next(input);
    for (; field && *field; field = decoder.next(input))
      fields.append((*field)->name).append("=").append((*field)->value).append(";");
    begin = end - input.size();
    if (!field && (field.error() != hpack::DecoderError::NeedMore || end == block.size()))
      return fields.append(to_text(field.error()));
  }
  return fields;
}

std::string encode(hpack::Encoder& encoder, std::vector<hpack::Field> fields,
                   bool is_sensitive = false) {
  std::vector<hpack::Field> pseudo_headers;
  http::HeaderMap headers;
  for (auto field : fields) {
    auto value = http::HeaderValue::from_bytes(field.value).value();
    if (is_sensitive) value.set_sensitive();
    if (!headers.append(field.name, value)) pseudo_headers.push_back(field);
  }
  std::string block;
  encoder.encode(pseudo_headers, headers, block);
  return text::to_hex(text::bytes_of(block));
}

TEST(Decoder, RefusesWhatIsWrong) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"203fe11f82", ":method=GET;"},
      {"3fe21f", "InvalidMaxDynamicSize"},
      {"8220", ":method=GET;InvalidMaxDynamicSize"},
      {"80", "InvalidTableIndex"},
      {"be", "InvalidTableIndex"},
      {"7e00", "InvalidTableIndex"},
      {"ffffffff7f", "InvalidTableIndex"},
      {"ffffffffff", "IntegerOverflow"},
      {"ffff", "NeedMore"},
      {"4001610262", "NeedMore"},
      {"04821fff", "InvalidHuffmanCode"},
      {"00014100", "InvalidUtf8"},
      {"000000", "InvalidUtf8"},
      {"000161010a", "InvalidUtf8"},
      {"0803303939", "InvalidStatusCode"},
      {"00023a7800", "InvalidPseudoheader"},
      // In a table of 34 bytes: the new entry evicts the one that gave it its name.
      {"3f0340016101627e0163bebf", "a=b;a=c;a=c;InvalidTableIndex"},
      // One that is too large empties the table.
      {"3f0340016101627e026363be", "a=b;a=cc;InvalidTableIndex"},
  };
  for (auto [block, outcome] : cases) {
    hpack::Decoder decoder;
    EXPECT_EQ(decode(decoder, block), outcome) << block;
  }
}

TEST(Encoder, WritesTheExamplesOfTheStandard) {  // RFC 7541, appendix C.4
  hpack::Encoder encoder;
  const hpack::Field get{":method", "GET"}, host{":authority", "www.example.com"};
  EXPECT_EQ(encode(encoder, {get, {":scheme", "http"}, {":path", "/"}, host}),
            "828684418cf1e3c2e5f23a6ba0ab90f4ff");
  EXPECT_EQ(encode(encoder, {get, host, {"cache-control", "no-cache"}}), "82be5886a8eb10649cbf");
  EXPECT_EQ(encode(encoder, {host, {"custom-key", "custom-value"}}),
            "bf408825a849e95ba97d7f8925a849e95bb8e8b4bf");
}

TEST(Encoder, KeepsSomeFieldsOutOfTheTable) {
  hpack::Encoder encoder;
  const std::string large(3040, 'a');
  for (int time = 0; time < 2; ++time) {
    EXPECT_EQ(encode(encoder, {{":path", "a"}, {"cookie", ""}}), "04811f0f1100");
    EXPECT_EQ(encode(encoder, {{"authorization", "a"}, {"a", "a"}}, true), "1f08811f10811f811f");
    EXPECT_TRUE(encode(encoder, {{"a", large}}).starts_with("00"));
  }
  EXPECT_EQ(encode(encoder, {{"a", "a"}, {"a", ""}}), "40811f811f0f2f00");
}

TEST(Encoder, AnnouncesTheSmallestAndTheLastTableSize) {
  hpack::Encoder encoder;
  encoder.set_max_table_size(4096);
  EXPECT_EQ(encode(encoder, {{"a", ""}}), "40811f00");
  for (std::size_t size : {100, 0, 4096}) encoder.set_max_table_size(size);
  EXPECT_EQ(encode(encoder, {{"a", ""}}), "203fe11f40811f00");
  EXPECT_EQ(encode(encoder, {{"a", ""}}), "be");
}

// Lines of: a block, a space, its fields.
constexpr const char* other_encoder = R"(
import hpack, random
random.seed(7)
encoder = hpack.Encoder()
def word(letters, most): return ''.join(random.choices(letters, k=random.randint(1, most)))
for _ in range(300):
    if random.random() < 0.1: encoder.header_table_size = random.choice([0, 64, 300, 4096])
    fields = [(random.choice(['etag', 'via', word('ab-', 2)]),
               random.choice([word('xy', 1), word('aZ0 {~\\|"', 200)]), random.random() < 0.1)
              for _ in range(random.randint(1, 9))]
    block = encoder.encode(fields, huffman=random.random() < 0.5)
    print(block.hex(), ''.join(f'{name}={value};' for name, value, _ in fields))
)";

ASYNC_TEST_ON_THREADS(Decoder, ReadsTheBlocksOfAnotherEncoder) {
  auto python = async::Child::start({.program = "/usr/bin/python3",
                                     .arguments = {"-c", other_encoder},
                                     .output = async::Child::Stream::pipe,
                                     .error = async::Child::Stream::inherited})
                    .value();
  std::istringstream lines((co_await python.output.read_to_end(1 << 24)).value());
  hpack::Decoder whole, bytewise;
  int count = 0;
  for (std::string block, fields; std::getline(lines, block, ' ') && std::getline(lines, fields);
       ++count) {
    EXPECT_EQ(decode(whole, block), fields);
    EXPECT_EQ(decode(bytewise, block, 1), fields);
  }
  EXPECT_EQ(count, 300);
}

}  // namespace
