/*
 * Tests the decoder and the encoder through two helpers that turn blocks into text and back to
 * hex, so that the expected values can be read byte by byte. Both helpers take the codec from the
 * caller, because its table must live on from one block to the next. The cases cover malformed
 * input, the examples of the standard, the choice of what enters the table, size changes, and
 * blocks made by two other encoders.
 */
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
    // Each round offers `step` bytes more, starting at the first byte not yet consumed. The
    // default step is meant to take the block whole.
    end = std::min(end + step, block.size());
    auto input = std::span(block).first(end).subspan(begin);
    decoder.begin_fragment();
    auto field = decoder.next(input);
    for (; field && *field; field = decoder.next(input))
      fields.append((*field)->name).append("=").append((*field)->value).append(";");
    // What next() left over is the start of an unfinished representation, and is offered again
    // with the bytes that follow.
    begin = end - input.size();
    // NeedMore is normal at a cut, and a failure only when the block has no more bytes.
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
    // Names that the map refuses, such as those with a colon, become pseudo-headers. They are
    // written first, wherever they stood in `fields`, and are not marked sensitive.
    if (!headers.append(field.name, value)) pseudo_headers.push_back(field);
  }
  std::string block;
  encoder.encode(pseudo_headers, headers, block);
  return text::to_hex(text::bytes_of(block));
}

TEST(Decoder, RefusesWhatIsWrong) {
  // Each case starts with an empty dynamic table, whose first index is 62; so be (0x80 + 62) and
  // 7e (0x40 + 62) point at nothing. In the cases of 34 bytes, 3f 03 is 31 + 3. There a=b takes 1
  // + 1 + 32 = 34 and just fits, while a=cc takes 35.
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
  // 82, 86 and 84 are whole fields of the static table. 41 inserts a field under static name 1,
  // and 8c announces 12 Huffman-coded bytes.
  EXPECT_EQ(encode(encoder, {get, {":scheme", "http"}, {":path", "/"}, host}),
            "828684418cf1e3c2e5f23a6ba0ab90f4ff");
  // The host is now the newest entry, be (62).
  EXPECT_EQ(encode(encoder, {get, host, {"cache-control", "no-cache"}}), "82be5886a8eb10649cbf");
  // The cache-control field inserted by the last block has moved the host on by one, to bf (63).
  EXPECT_EQ(encode(encoder, {host, {"custom-key", "custom-value"}}),
            "bf408825a849e95ba97d7f8925a849e95bb8e8b4bf");
}

TEST(Encoder, KeepsSomeFieldsOutOfTheTable) {
  hpack::Encoder encoder;
  // With the name and the overhead, 3040 + 1 + 32 = 3073 bytes: one more than three quarters of
  // 4096.
  const std::string large(3040, 'a');
  // The second round must give the same bytes as the first; had anything been inserted, an index
  // would appear instead.
  for (int time = 0; time < 2; ++time) {
    EXPECT_EQ(encode(encoder, {{":path", "a"}, {"cookie", ""}}), "04811f0f1100");
    // 1f 08 is a never-indexed literal with name 15 + 8 = 23. The following 10 has name index 0,
    // so its name is spelled out.
    EXPECT_EQ(encode(encoder, {{"authorization", "a"}, {"a", "a"}}, true), "1f08811f10811f811f");
    EXPECT_TRUE(encode(encoder, {{"a", large}}).starts_with("00"));
  }
  // The first value is inserted; the second refers to its name as 0f 2f, that is 15 + 47 = 62, and
  // stays outside.
  EXPECT_EQ(encode(encoder, {{"a", "a"}, {"a", ""}}), "40811f811f0f2f00");
}

TEST(Encoder, AnnouncesTheSmallestAndTheLastTableSize) {
  hpack::Encoder encoder;
  // The size the table already has, so the next block announces nothing.
  encoder.set_max_table_size(4096);
  EXPECT_EQ(encode(encoder, {{"a", ""}}), "40811f00");
  for (std::size_t size : {100, 0, 4096}) encoder.set_max_table_size(size);
  // 20 sets the size to 0 and 3f e1 1f sets it to 4096. The passage through 0 emptied the table,
  // so the field has to be written out and inserted again.
  EXPECT_EQ(encode(encoder, {{"a", ""}}), "203fe11f40811f00");
  EXPECT_EQ(encode(encoder, {{"a", ""}}), "be");
}

TEST(Decoder, ReadsTheExamplesOfTheStandard) {  // appendix C.5: a table of 256 bytes overflows
  const std::string common = "cache-control=private;date=Mon, 21 Oct 2013 20:13:2";
  const std::string location = " GMT;location=https://www.example.com;";
  hpack::Decoder decoder;
  // 3f e1 01 sets the table to 31 + 97 + 128 = 256 bytes. The four fields then take 42 + 52 + 65 +
  // 63 = 222.
  EXPECT_EQ(decode(decoder,
                   "3fe101"
                   "4803333032580770726976617465611d4d6f6e2c203231204f637420323031332032303a31333a"
                   "323120474d546e1768747470733a2f2f7777772e6578616d706c652e636f6d"),
            ":status=302;" + common + "1" + location);
  // The new status needs 42 bytes, and 264 are too many, so the oldest entry, status 302, is
  // evicted. The other three are then at 65, 64 and 63.
  EXPECT_EQ(decode(decoder, "4803333037c1c0bf"), ":status=307;" + common + "1" + location);
  // Index 66 is where status 302 would be, had it not been evicted.
  EXPECT_EQ(decode(decoder, "c2"), "InvalidTableIndex");
}

// Lines of: a block, a space, its fields. The argument names the encoder.
constexpr const char* other_encoders = R"(
import ctypes, hpack, random, sys
from hpack.table import HeaderTable

class Python:
    encoder = hpack.Encoder()
    def resize(self, size): self.encoder.header_table_size = size
    def encode(self, fields): return self.encoder.encode(fields, huffman=random.random() < 0.5)

class Nghttp2:
    class Field(ctypes.Structure):
        _fields_ = [('name', ctypes.c_char_p), ('value', ctypes.c_char_p),
                    ('name_size', ctypes.c_size_t), ('value_size', ctypes.c_size_t),
                    ('never_indexed', ctypes.c_uint8)]
    library, encoder = ctypes.CDLL('libnghttp2.so.14'), ctypes.c_void_p()
    library.nghttp2_hd_deflate_new(ctypes.byref(encoder), ctypes.c_size_t(4096))
    def resize(self, size):
        self.library.nghttp2_hd_deflate_change_table_size(self.encoder, ctypes.c_size_t(size))
    def encode(self, fields):
        array = (self.Field * len(fields))(*[(n, v, len(n), len(v), s) for n, v, s in fields])
        out = ctypes.create_string_buffer(1 << 16)
        size = self.library.nghttp2_hd_deflate_hd(self.encoder, out, ctypes.c_size_t(len(out)),
                                                  array, ctypes.c_size_t(len(fields)))
        return out.raw[:size]

def word(letters, most): return bytes(random.choices(letters, k=random.randint(1, most)))
def field():
    name, value = random.choice(HeaderTable.STATIC_TABLE)
    if not name.startswith(b':') and random.random() < 0.8:
        name = random.choice([name, b'via', word(b'ab-', 2)])
        value = random.choice([b'', word(b'xy', 1), word(b'aeiou 012', 200),
                               word([9, *range(32, 127), *range(128, 256)], 200)])
    return name, value, random.random() < 0.1

random.seed(7)
encoder = globals()[sys.argv[1]]()
for _ in range(300):
    while random.random() < 0.1: encoder.resize(random.choice([0, 64, 300, 4096, 4096]))
    fields = [field() for _ in range(random.randint(1, 9))]
    text = b''.join(name + b'=' + value + b';' for name, value, _ in fields)
    sys.stdout.buffer.write(encoder.encode(fields).hex().encode() + b' ' + text + b'\n')
)";

ASYNC_TEST_ON_THREADS(Decoder, ReadsTheBlocksOfOtherEncoders) {
  for (const char* encoder : {"Python", "Nghttp2"}) {
    SCOPED_TRACE(encoder);
    auto python = async::Child::start({.program = "/usr/bin/python3",
                                       .arguments = {"-c", other_encoders, encoder},
                                       .output = async::Child::Stream::pipe,
                                       .error = async::Child::Stream::inherited})
                      .value();
    std::istringstream lines((co_await python.output.read_to_end(1 << 24)).value());
    // Both live through all the blocks of one encoder, so a table that goes astray shows in later
    // blocks. The second gets one byte at a time, which cuts every representation wherever it can
    // be cut.
    hpack::Decoder whole, bytewise;
    int count = 0;
    // The block is hex and ends at the first space. The fields may hold spaces, but the script
    // puts no newline in them, so the rest of the line is theirs.
    for (std::string block, fields; std::getline(lines, block, ' ') && std::getline(lines, fields);
         ++count) {
      CO_ASSERT(decode(whole, block) == fields);
      CO_ASSERT(decode(bytewise, block, 1) == fields);
    }
    // Without this, a script that fails early would pass, as the loop would simply end with its
    // output.
    EXPECT_EQ(count, 300);
  }
}

}  // namespace
