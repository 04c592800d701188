/*
 * Checks reading and writing of whole messages against bytes spelled out in hex, and then how
 * encode() behaves at its size limits. Spaces in the hex only group the fields, and bytes()
 * removes them before decoding. Most cases go through Message::decode() and compare fields or the
 * error; the last ones build a Message, encode it and read it back.
 */
#include "dns/message.h"

#include <gtest/gtest.h>

#include "text/bytes.h"
#include "text/hex.h"

namespace dns {
namespace {

Name name(std::string_view text) { return Name::from_text(text).value(); }

std::string bytes(std::string digits) {
  std::erase(digits, ' ');
  return std::string(text::characters_of(text::from_hex(digits).value()));
}

TEST(Message, ReadsAndWritesCompressedNamesAndUnknownTypes) {
  // The header takes 12 bytes, so www stands at 12 (c00c) and example at 16 (c010). The question
  // ends at 29, and 12 bytes of the first answer precede its data, which puts a.example. at 41
  // (c029).
  const std::string wire = bytes(
      "1234 81a0 0001 0003 0000 0001"
      "03777777 076578616d706c65 00 000f 0001"       // www.example. MX
      "c00c 0005 0001 0000003c 0004 0161 c010"       // CNAME a.example.
      "c029 000f 0001 0000003c 0006 000a 016d c029"  // MX 10 m.a.example.
      "c029 ff00 0001 0000003c 0002 c00c"            // only looks like a pointer
      "00 0029 1000 01 00 8000 0006 000a 0002 abcd");
  Message message = Message::decode(wire).value();

  EXPECT_TRUE(message.header.is_response && message.header.authentic_data);
  // The code is split: the header holds its low four bits, here 0, and the OPT record the upper
  // eight, here 01, which makes 1 * 16 + 0.
  EXPECT_EQ(message.header.code, ResponseCode::BadVers);
  ASSERT_EQ(message.answers.size(), 3u);
  EXPECT_EQ(message.answers[0].target(), name("a.example."));
  EXPECT_EQ(message.answers[1].target(), name("m.a.example."));
  EXPECT_EQ(message.answers[1].numbers(), std::vector<std::uint16_t>{10});
  EXPECT_EQ(message.answers[2].data, "\xc0\x0c");
  EXPECT_EQ(message.edns, (Edns{4096, 0, true, {{10, "\xab\xcd"}}}));
  // This holds only if the writer chooses the same pointers and leaves the data of type ff00
  // alone.
  EXPECT_EQ(message.encode(), wire);

  for (std::size_t size = 0; size < wire.size(); ++size)
    EXPECT_FALSE(Message::decode(wire.substr(0, size))) << size;
}

TEST(Message, WritesOutTheTargetOfAService) {
  // The data grows from 8 bytes to 9: three numbers take 6, and the pointer of 2 becomes the name
  // 01 61 00.
  auto message =
      Message::decode(bytes("0000 8000 0001 0001 0000 0000 0161 00 0021 0001"
                            "c00c 0021 0001 00000001 0008 0001 0002 0003 c00c"));
  EXPECT_TRUE(message.value().encode()->ends_with(bytes("0009 0001 0002 0003 0161 00")));
}

TEST(Message, RefusesHostileBytes) {
  const std::string question = "0000 0000 0001 0000 0000 0000";
  const std::string opt = "00 0029 0200 00000000 0000";
  std::string long_name;
  // 128 labels of two bytes make 256, one more than a name may have even before the root's byte.
  for (int i = 0; i < 128; ++i) long_name += "0161";
  for (const auto& [digits, error] : std::initializer_list<std::pair<std::string, WireError>>{
           {question + "c00c 0001 0001", WireError::bad_name},       // points to itself
           {question + "0161 c00c 0001 0001", WireError::bad_name},  // loops over a label
           {question + "c00e 00 0001 0001", WireError::bad_name},    // points forwards
           {question + "4100 0001 0001", WireError::bad_name},
           {question + long_name + "00 0001 0001", WireError::bad_name},
           {"0000 0000 ffff ffff ffff ffff", WireError::cut_short},
           {"0000 0000 0000 0001 0000 0000 00 0005 0001 00000000 0001 0161 00",
            WireError::bad_record_data},
           {"0000 0000 0000 0000 0000 0002" + opt + opt, WireError::bad_edns},
           {"0000 0000 0000 0001 0000 0000" + opt, WireError::bad_edns},
           {"0000 0000 0000 0000 0000 0001 00 0029 0200 00000000 0004 000a 0001",
            WireError::bad_edns}})
    EXPECT_EQ(Message::decode(bytes(digits)), std::unexpected(error)) << digits;
}

TEST(Message, ShedsAdditionalRecordsBeforeItIsTruncated) {
  Message message = Message::query({name("big.example."), RecordType::TXT}).reply();
  // The data takes 256 bytes with its length byte, so one such record fits into 512 bytes but two
  // never do, as the header needs room too.
  Record large = Record::of_texts(name("big.example."), 1, {std::string(255, 'x')});
  message.edns.emplace();
  message.answers = message.additionals = {large};

  Message shed = Message::decode(message.encode(512).value()).value();
  EXPECT_FALSE(shed.header.truncated);
  EXPECT_EQ(shed.answers, message.answers);
  EXPECT_TRUE(shed.additionals.empty());

  // Now the answers alone are too large, and shedding the additional records is not enough.
  message.answers.push_back(large);
  Message cut = Message::decode(message.encode(512).value()).value();
  EXPECT_TRUE(cut.header.truncated && cut.answers.empty() && cut.edns);
  EXPECT_EQ(cut.questions, message.questions);
}

TEST(Message, NamesBeyondTheReachOfPointersSurvive) {
  Message message;
  // Each record takes 1 + 10 + 256 = 267 bytes, so 70 of them end beyond 16384, the first offset a
  // pointer cannot express. The second far.example. therefore cannot point to the first.
  message.answers.assign(70, Record::of_texts(Name(), 1, {std::string(255, 'x')}));
  message.additionals.assign(2, Record::of_address(name("far.example."), 1, {192, 0, 2, 1}));
  EXPECT_EQ(Message::decode(message.encode().value()), message);
}

}  // namespace
}  // namespace dns
