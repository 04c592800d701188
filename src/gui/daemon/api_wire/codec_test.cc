/*
 * Checks the codec from three sides: fixed bytes for chosen values, round trips through both ends,
 * and the text of each refusal. encoded() and decoded() carry the tests, using an encoder and a
 * decoder that put JSON where the library would keep a record behind a handle. This way no store
 * of records is needed. The fixed bytes matter beside the round trips, which would still pass if
 * both ends changed their layout together.
 */
#include "api_wire/codec.h"

#include <gmock/gmock.h>

#include "vayl_ipc/ipc_error.h"

namespace api_wire {
namespace {

using daemon_status::DaemonStatus;
using registration::Invalidated;

// A record that would stay in the library is its JSON here.
struct TestEncoder : Encoder {
  template <class T>
  void write_handle(const T& record) {
    // The JSON goes out as a text, so it has a count in front and read_handle() can take it back
    // with read<std::string>().
    write(record::to_json(*json_type(handle_type<T>), &record, json::Layout::compact));
  }
};
struct TestDecoder : Decoder {
  using Decoder::Decoder;
  template <class T>
  T read_handle() {
    T record;
    record::ReadError error;
    // A failed expectation marks the test as failed but does not stop it, so the record is
    // returned even then.
    EXPECT_TRUE(record::read_json(*json_type(handle_type<T>), read<std::string>(), &record, error));
    return record;
  }
};

template <class T>
std::string encoded(const T& value) {
  TestEncoder encoder;
  encoder.write(value);
  return std::move(encoder).take();
}

template <class T>
T decoded(std::string_view bytes) {
  // The decoder only views the bytes, which must outlive it; a temporary argument lives until the
  // call of decoded() is over.
  TestDecoder decoder({reinterpret_cast<const std::uint8_t*>(bytes.data()), bytes.size()});
  auto value = decoder.read<T>();
  // Without this, a value that reads too few bytes would go unnoticed.
  decoder.end();
  return value;
}

// Each int is narrowed to a char, so 0xff becomes the single byte ff.
std::string bytes(std::initializer_list<int> numbers) { return {numbers.begin(), numbers.end()}; }

TEST(Codec, WritesTheLayoutsThatTheOtherEndReads) {
  EXPECT_EQ(encoded(std::optional<bool>()), bytes({0}));
  EXPECT_EQ(encoded(std::string("abc")), bytes({3, 0, 0, 0, 'a', 'b', 'c'}));
  EXPECT_EQ(encoded(DaemonStatus(daemon_status::Connected())), bytes({2, 0, 0, 0, 0, 0, 0, 0, 0}));
  // 403 is 0x193 and crosses with its low byte first, as 0x93, 1.
  EXPECT_EQ(encoded(vayl_ipc::IpcError::of(vayl_ipc::ApiFailure{403, {}})),
            bytes({3, 0, 0, 0, 2, 0, 0, 0, 1, 0x93, 1, 0}));
  // Invalidated is declared at index 1, but numbers_on_wire gives it 0, hence the leading zeros.
  EXPECT_EQ(encoded(registration::RegistrationMissingReason(Invalidated())), std::string(8, 0));
}

TEST(Codec, ReadsWhatItWrites) {
  auto check = [](const auto& value) {
    using T = std::remove_cvref_t<decltype(value)>;
    EXPECT_EQ(decoded<T>(encoded(value)), value);
  };
  // The conflict sits inside two unions, and its description takes the way through Form and
  // SharedText to the JSON of the test encoder.
  ip::Network lan(ip::Address(10, 0, 0, 0), 8);
  check(DaemonStatus(daemon_status::Unable{daemon_status::ConflictingNetwork{
      daemon_status::IncludedLan{.lan = lan, .rule = {lan, "office"}}}}));
  check(
      DaemonStatus(daemon_status::Unable{daemon_status::TLSInterceptionBlockingDOH{"https://a"}}));
  check(vayl_ipc::SuppressBroadcastMode(vayl_ipc::OnDemand{true}));
  check(vayl_ipc::SuppressBroadcastMode(vayl_ipc::WhileSuspended()));
  check(settings::GatewayID{std::string(64, 'x')});
  // Every code makes the trip, so number_on_wire() and status_code() have to stay inverses of each
  // other.
  for (int code = 0; code < vayl_ipc::IpcStatus::code_count; ++code)
    check(vayl_ipc::IpcStatus(static_cast<vayl_ipc::IpcStatus::Code>(code)));
}

TEST(Codec, RefusesWhatIsNone) {
  // The type_identity argument lets the call deduce T, which a lambda's template parameter could
  // otherwise get only through an explicit operator() call.
  auto refusal = []<class T>(std::type_identity<T>, std::string_view bytes) -> std::string {
    try {
      decoded<T>(bytes);
      return "none";
    } catch (const DecodeError& error) {
      return error.what();
    }
  };
  std::type_identity<std::string> text;
  std::type_identity<std::vector<std::string>> list;
  EXPECT_EQ(refusal(text, bytes({1, 0, 0, 0, 0xff})), "a text is not UTF-8");
  // The count of 1 takes the 'a', and the 'b' remains for end() to refuse.
  EXPECT_EQ(refusal(text, bytes({1, 0, 0, 0, 'a', 'b'})),
            "1 bytes are left over after the arguments");
  EXPECT_EQ(refusal(text, bytes({1, 0, 0})), "the arguments end too early");
  EXPECT_EQ(refusal(text, bytes({0xff, 0xff, 0xff, 0xff})), "none");  // a negative count is 0
  EXPECT_EQ(refusal(list, bytes({0xff, 0xff, 0xff, 0x7f, 0, 0, 0, 0})),
            "a list of 2147483647 elements does not fit its message");
  EXPECT_EQ(refusal(std::type_identity<settings::Families>(), bytes({3, 0, 0, 0})),
            "Families has no value 3");
  EXPECT_EQ(refusal(std::type_identity<DaemonStatus>(), bytes({0xff, 0xff, 0xff, 0xff})),
            "DaemonStatus has no value -1");
  EXPECT_EQ(refusal(std::type_identity<vayl_ipc::IpcStatus>(), bytes({25, 0, 0, 0})),
            "IpcStatus has no value 25");
  EXPECT_EQ(refusal(std::type_identity<vayl_ipc::IpcStatus>(), bytes({127, 0, 0, 0})),
            "IpcStatus has no value 127");
}

}  // namespace
}  // namespace api_wire
