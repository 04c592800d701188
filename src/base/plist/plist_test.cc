/*
 * Sends lists in all three forms through parse() and compares the outcome as JSON, in which an
 * unreadable value shows as null. shown() converts the list, or gives the text of the error when
 * there is none, so that one comparison serves both outcomes. The cases cover complete lists,
 * single wrong values, errors with their position, and extreme nesting and sharing. The last one
 * builds a dictionary in memory and writes it as XML.
 */
#include "plist/plist.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "json/value.h"
#include "text/hex.h"

namespace plist {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

// The content of a list as JSON, or why it could not be read.
std::string shown(std::string_view bytes) {
  auto list = parse(bytes);
  return list ? json::Value(list->view().root()).to_json() : list.error().to_text();
}

std::string repeated(std::string_view text, int times) {
  std::string all;
  for (int i = 0; i < times; ++i) all += text;
  return all;
}

// Built from both ends of the bytes, since a binary list has zeros in it at which a C string would
// end.
std::string from_hex(std::string_view digits) {
  auto bytes = text::from_hex(digits).value();
  return {bytes.begin(), bytes.end()};
}

// The numbers lie at the edges: 9223372036854775808 is 2^63, the first that a signed integer of 64
// bits cannot hold, and 18446744073709551615 is 2^64 - 1, the last that an unsigned one can. The
// text of 20 characters is longer than the 14 that a marker byte can announce by itself.
constexpr std::string_view everything =
    R"({"a":[true,false,-1,255,9223372036854775808,18446744073709551615,1.5],"text":"Büro",)"
    R"("ascii":"xxxxxxxxxxxxxxxxxxxx","data":[1,255],"date":"2024-05-01T13:45:09Z","uid":7})";

TEST(PropertyList, IsReadFromXml) {
  // Small traps are spread over the list. The tag inside the comment must open nothing, and the >
  // in the quoted attribute must not end its tag. Integers may have blanks, a plus sign or
  // hexadecimal digits (0x1F is 31), and nan, for which JSON has no number, shows as null. The
  // base64 text AQL/ is broken by blanks and gives the bytes 1, 2 and 255.
  EXPECT_EQ(shown(R"(<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<!-- <dict> -->
<plist version="1.0">
<dict>
  <key>numbers</key> <array><integer> -9223372036854775808 </integer><integer>+0x1F</integer>
    <real>-1e3</real><real>nan</real></array>
  <key>texts</key> <array><string/><string> a&amp;b&#10;&#x20AC;<!-- c --><![CDATA[<&]]> </string></array>
  <key>data</key> <data> AQ
    L/ </data>
  <key>date</key> <date>2024-05-01T13:45:09Z</date>
  <key>truth</key> <array><true/><false></false></array>
  <key a=">">empty</key> <dict/>
</dict>
</plist>
)"),
            R"({"numbers":[-9223372036854775808,31,-1000.0,null],"texts":[""," a&b\n€<& "],)"
            R"("data":[1,2,255],"date":"2024-05-01T13:45:09Z","truth":[true,false],"empty":{}})");
}

TEST(PropertyList, IsReadFromTheBinaryForm) {
  std::string file = from_hex(
      "62706c6973743030d6010203040506070f101112135161547465787455617363696954646174615464617465"
      "53756964a708090a0b0c0d0e090813ffffffffffffffff10ff14000000000000000080000000000000001400"
      "00000000000000ffffffffffffffff233ff800000000000064004200fc0072006f5f10147878787878787878"
      "7878787878787878787878784201ff3341c5f13f7280000080070815171c22272c3038393a43455667707990"
      "939c000000000000010100000000000000140000000000000000000000000000009e");
  EXPECT_EQ(shown(file), everything);
  // Reads the file cut off at each length. The results are ignored, since it only matters that
  // each call returns: from 40 bytes on, the reader takes whatever 32 bytes come last for the
  // trailer.
  for (std::size_t size = 0; size < file.size(); ++size) shown(file.substr(0, size));
}

// Objects may stand in several places. Here each of a hundred arrays holds the next one twice, and
// the last holds the first.
TEST(PropertyList, InTheBinaryFormCannotExplode) {
  // Read without limits, array 0 would be visited once, array 1 twice and array 99 2^99 times.
  constexpr char count = 100;
  // These eight bytes are the header, so array 0 begins at offset 8 and array i at 8 + 3 * i.
  std::string file = "bplist00";
  for (char i = 0; i < count; ++i) {
    // The remainder leads from array 99 back to array 0, which closes the circle.
    char next = static_cast<char>((i + 1) % count);
    file += {'\xa2', next, next};
  }
  std::size_t table = file.size();
  // Offsets need two bytes, high byte first, because array 83 already begins at 257.
  for (int i = 0; i < count; ++i)
    file += {static_cast<char>((8 + 3 * i) >> 8), static_cast<char>(8 + 3 * i)};
  // The trailer: six bytes that the reader ignores, offsets of two bytes and references of one,
  // 0x64 = 100 objects, object 0 as the top, and seven of the eight bytes for the place of the
  // table.
  file += from_hex(
      "000000000000"
      "0201"
      "0000000000000064"
      "0000000000000000"
      "00000000000001");
  // Adds the eighth byte. The table begins at 8 + 300 = 0x134, of which the cast keeps 0x34; the
  // 01 before it is written out above, and the next check makes sure that it still fits.
  file += static_cast<char>(table);
  EXPECT_EQ(table, 0x134);
  auto list = parse(file);
  // The top array itself is readable, so parsing succeeds; the reader's limits show only as an
  // Unreadable further inside.
  ASSERT_TRUE(list);
  EXPECT_TRUE(first_unreadable(*list));
}

TEST(PropertyList, IsReadFromTheOldTextForm) {
  // \U20ac takes four hexadecimal digits and \101 three octal ones, which gives the euro sign and
  // an A. The comma before the closing bracket adds no element, and the last member needs no
  // semicolon.
  EXPECT_EQ(shown(R"(// preferences
{ name = "a \"b\"\n\U20ac\101"; /* two */ list = (a-1, 'b c', (), ); data = <01 fF>; last = {} })"),
            R"({"name":"a \"b\"\n€A","list":["a-1","b c",[]],"data":[1,255],"last":{}})");
}

// One value that is wrong must not cost the others.
TEST(PropertyList, IsReadAroundAValueThatCannotBe) {
  // Each value is wrong in its own way: 18446744073709551616 is 2^64, one more than fits, and the
  // empty entry leaves the key without a value. The key b behind it must be read all the same.
  for (std::string_view value : {
           "<integer>12a</integer>",
           "<integer>18446744073709551616</integer>",
           "<real>1,5</real>",
           "<date>yesterday</date>",
           "<data>!</data>",
           "<string>Blue <b>Team</b></string>",
           "<boolean>true</boolean>",
           "",
       }) {
    std::string text = "<plist><dict><key>a</key>" + std::string(value) +
                       "<key>b</key><string>good</string></dict></plist>";
    EXPECT_EQ(shown(text), R"({"a":null,"b":"good"})") << value;
  }
  // The first value has no key and lands under an empty name. The second key has a tag inside, so
  // its letters still name the member but the value is given up.
  EXPECT_EQ(shown("<dict><true/><key>R<b/>D</key><true/><key>b</key><true/></dict>"),
            R"({"":null,"RD":null,"b":true})");
}

TEST(PropertyList, ErrorsSayWhereTheTextStoppedBeingOne) {
  struct Case {
    std::string_view text, error;
  };
  for (auto [text, error] : {
           Case{"", "the text ends too early at line 1 column 1"},
           Case{"<plist>\n<dict><key>a</key><string>b",
                "the text ends too early at line 2 column 28"},
           Case{"<dict><key>a</key></array>", "an end tag does not fit"},
           Case{"<string>a</key>", "an end tag does not fit"},
           Case{"<array><string>?a=1&b=2</string></array>",
                "there is an unknown entity or a lone &"},
           Case{"<dict><key>R&D</key><true/></dict>", "there is an unknown entity or a lone &"},
           Case{"<array><string>&own;</string></array>", "there is an unknown entity"},
           Case{"<array><string>&#xd800;</string></array>", "there is an unknown entity"},
           Case{"<array><other>a & b</other></array>", "there is an unknown entity"},
           Case{"<array><other><a></b></other></array>", "an end tag does not fit"},
           Case{"<array><string>\xfc</string></array>", "the text is not UTF-8"},
           Case{"<dict>a</dict>", "there is text outside of a value at line 1 column 7"},
           Case{"<plist></plist>", "a value is missing"},
           Case{"<plist><true/><true/></plist>", "there is more than one value"},
           Case{"<true/> x", "something follows the property list at line 1 column 9"},
           Case{"<html><body></body></html>", "the value is of an unknown type"},
           Case{"<!-- ", "a comment or its like has no end"},
           Case{"<!DOCTYPE plist [ <!ENTITY a '>' ", "the document type has no end"},
           Case{"{ a = b", "expected ;"},
           Case{"{ \"a", "a text has no end"},
           Case{"a b", "something follows the property list"},
           Case{"bplist00", "the binary form is cut off"},
       }) {
    // Only the beginning is compared, so that an entry may leave out the position at the end of
    // the message.
    EXPECT_THAT(shown(text), StartsWith(error)) << text;
  }
}

TEST(PropertyList, LeavesOutWhatIsNestedTooDeeply) {
  // Enough levels that a reader which called itself for each of them could run out of stack.
  constexpr int depth = 100'000;
  std::string xml = "<dict><key>a</key>" + repeated("<array>", depth) +
                    repeated("</array>", depth) + "<key>b</key><true/></dict>";
  // The null stands for the first array beyond the limit, inside those that were still read. That
  // b follows shows that the reader found the matching end of what it left out.
  EXPECT_THAT(shown(xml), HasSubstr(R"([null]]]]])"));
  EXPECT_THAT(shown(xml), HasSubstr(R"(,"b":true})"));

  // The same demand on the old text form, where skip() has to count its way through the brackets.
  std::string old = "{a = " + repeated("(", depth) + repeated(")", depth) + "; b = c;}";
  EXPECT_THAT(shown(old), HasSubstr(R"(,"b":"c"})"));
}

TEST(PropertyList, DoesNotExpandEntities) {
  // The document type has a comment with ]> and a lone quote in it, neither of which may end it
  // early. Texts that use an entity declared there become null, whether it stands for other
  // entities or for a file, and the plain text beside them is kept.
  EXPECT_EQ(shown(R"(<!DOCTYPE plist [
  <!ENTITY a "aaaaaaaaaa"> <!-- ]> ' --> <!ENTITY b "&a;&a;&a;&a;&a;&a;&a;&a;">
  <!ENTITY file SYSTEM "file:///etc/passwd"> ]>
<array><string>&b;</string><string>&file;</string><string>c</string></array>)"),
            R"([null,null,"c"])");
}

TEST(PropertyList, IsWrittenAsXml) {
  Dictionary job;
  job.set("Label", std::string("a<b>&c"));
  job.set("RunAtLoad", false);
  // Setting a key again replaces its value: the output below has it once, with the later value.
  job.set("RunAtLoad", true);
  // The bytes 1 and 255 come out as Af8= in base64.
  job.set("Arguments", Array{Value(Data{1, 255}), Value(std::uint64_t{5})});
  EXPECT_EQ(to_xml(job), R"(<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0">
<dict>
	<key>Label</key>
	<string>a&lt;b&gt;&amp;c</string>
	<key>RunAtLoad</key>
	<true/>
	<key>Arguments</key>
	<array>
		<data>Af8=</data>
		<integer>5</integer>
	</array>
</dict>
</plist>
)");
  // A single unreadable value makes the whole writing fail, and its reason becomes part of the
  // message.
  job.set("Label", Unreadable{"not UTF-8"});
  EXPECT_EQ(to_xml(job).error().message, "a value is not UTF-8");
}

}  // namespace
}  // namespace plist
