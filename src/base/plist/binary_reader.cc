/*
 * Turns the binary form of a property list into a Value. read() takes the sizes and positions from
 * the trailer at the end of the file. object() then finds an object's offset by its number, reads
 * the marker byte and passes on to the method for that type, and container() comes back to
 * object() for its references. They share one view, rest_, which object() sets to the bytes behind
 * the marker. A broken trailer fails the whole read, whereas a broken object becomes an Unreadable
 * in its place.
 */
#include <bit>
#include <chrono>
#include <cmath>
#include <optional>

#include "plist/readers.h"
#include "text/utf8.h"

namespace plist {
namespace {

constexpr std::size_t header_size = 8;
constexpr std::size_t trailer_size = 32;

std::uint64_t big_endian(std::string_view bytes) {
  std::uint64_t number = 0;
  for (char byte : bytes) number = number << 8 | static_cast<std::uint8_t>(byte);
  return number;
}

Value date(double seconds) {
  using namespace std::chrono;
  constexpr sys_seconds epoch = sys_days(year(2001) / January / 1);
  constexpr double ten_thousand_years = 3.2e11;
  // Written as a negation so that NaN, for which the comparison is false, is refused too. What
  // passes fits the integer that llround returns.
  if (!(std::abs(seconds) < ten_thousand_years)) return Unreadable{"a date out of range"};
  // Rounds down on both sides of the epoch: -0.5 becomes -1, the last second of the year 2000.
  return timing::DateTime(epoch + std::chrono::seconds(std::llround(std::floor(seconds))));
}

Value utf16(std::string_view bytes) {
  std::string text;
  while (!bytes.empty()) {
    auto unit = static_cast<char32_t>(big_endian(bytes.substr(0, 2)));
    bytes.remove_prefix(2);
    if (unit >= 0xd800 && unit < 0xe000) {
      // At the end of the text substr is empty and big_endian gives 0, which is no second half. A
      // lone first half is thus refused before remove_prefix could go too far.
      auto second = static_cast<char32_t>(big_endian(bytes.substr(0, 2)));
      if (unit >= 0xdc00 || second < 0xdc00 || second >= 0xe000) return Unreadable{"not UTF-16"};
      bytes.remove_prefix(2);
      // For d83d de00 this is 0x10000 + (0x3d << 10) + 0x200 = 0x1f600.
      unit = 0x10000 + ((unit - 0xd800) << 10) + (second - 0xdc00);
    }
    text::append_character(text, unit);
  }
  return text;
}

// The file is a heap of objects that name each other by number, and a table of where each begins.
// An object may stand in several places, or by mistake in itself: what is read of a file is limited
// by its size.
class BinaryReader {
 public:
  explicit BinaryReader(std::string_view bytes) : bytes_(bytes) {}

  std::expected<Value, Error> read() {
    if (bytes_.size() < header_size + trailer_size) return fail("the binary form is cut off");
    std::string_view trailer = bytes_.substr(bytes_.size() - trailer_size);
    // The header stays in, so that offsets, which count from the start of the file, can index this
    // view directly.
    objects_ = bytes_.substr(0, bytes_.size() - trailer_size);
    offset_size_ = static_cast<std::uint8_t>(trailer[6]);
    reference_size_ = static_cast<std::uint8_t>(trailer[7]);
    std::uint64_t count = big_endian(trailer.substr(8, 8));
    std::uint64_t top = big_endian(trailer.substr(16, 8));
    std::uint64_t table = big_endian(trailer.substr(24, 8));
    // The order matters: the sizes are checked before the division, and the place of the table
    // before the subtraction. Dividing the space, instead of multiplying the count, keeps a huge
    // count from overflowing.
    if (offset_size_ < 1 || offset_size_ > 8 || reference_size_ < 1 || reference_size_ > 8 ||
        table > objects_.size() || count > (objects_.size() - table) / offset_size_) {
      return fail("the binary form has no table of its objects");
    }
    offsets_ = objects_.substr(table, count * offset_size_);
    is_open_.resize(count);
    room_ = room_at_least + room_for_byte * bytes_.size();
    return object(top, 0);
  }

 private:
  // A reference takes at least a byte in the file and 40 as a value; the rest is for shared texts.
  static constexpr std::size_t room_for_byte = 64;
  static constexpr std::size_t room_at_least = 64 << 10;

  static std::unexpected<Error> fail(const char* message) {
    return std::unexpected(Error{.message = message});
  }

  Value object(std::uint64_t number, int depth) {
    // is_open_ has one entry for each object, so its size is also the number of objects.
    if (number >= is_open_.size()) return Unreadable{"missing"};
    std::uint64_t at = big_endian(offsets_.substr(number * offset_size_, offset_size_));
    if (at < header_size || at >= objects_.size()) return Unreadable{"missing"};
    auto marker = static_cast<std::uint8_t>(objects_[at]);
    rest_ = objects_.substr(at + 1);

    std::uint64_t size = marker & 15;
    switch (marker >> 4) {
      case 0x0:
        if (marker == 0x08 || marker == 0x09) return marker == 0x09;
        break;
      case 0x1:
        return integer(size);
      case 0x2:
        if (size == 2) return real<float, std::uint32_t>();
        if (size == 3) return real<double, std::uint64_t>();
        break;
      case 0x3: {
        Value seconds = real<double, std::uint64_t>();
        const double* number_of_seconds = std::get_if<double>(&seconds);
        return number_of_seconds ? date(*number_of_seconds) : seconds;
      }
      case 0x8:
        // Other forms write it as a dictionary.
        if (depth == deepest_nesting) return nested_too_deeply;
        // A Uid takes size + 1 bytes, of which at most eight fit into the number.
        if (auto uid = take(size + 1); uid && size < 8) return Uid{big_endian(*uid)};
        break;
      case 0x4:
      case 0x5:
      case 0x6:
      case 0x7:
        return text_or_data(marker);
      case 0xa:
      case 0xd:
        return container(number, marker, depth);
      default:
        break;
    }
    return Unreadable{"of an unknown type"};
  }

  // The next bytes of the object.
  std::optional<std::string_view> take(std::uint64_t size) {
    if (size > rest_.size()) return std::nullopt;
    std::string_view taken = rest_.substr(0, size);
    rest_.remove_prefix(size);
    return taken;
  }

  Value integer(std::uint64_t size_exponent) {
    auto digits = size_exponent <= 4 ? take(1 << size_exponent) : std::nullopt;
    if (!digits) return Unreadable{"not an integer of 64 bits"};
    // The shorter forms have no sign: the single byte ff is 255.
    if (digits->size() < 8) return big_endian(*digits);
    // Eight bytes have a sign; natural numbers beyond their range are written with sixteen.
    std::uint64_t number = big_endian(digits->substr(digits->size() - 8));
    if (digits->size() == 16) {
      std::uint64_t high = big_endian(digits->substr(0, 8));
      if (high == 0) return number;
      // A negative number has a high half of ones only and a low half with its top bit set. Any
      // other high half means that 64 bits are not enough.
      if (high != ~std::uint64_t{0} || number >> 63 == 0) {
        return Unreadable{"not an integer of 64 bits"};
      }
    }
    if (number >> 63 == 0) return number;
    return static_cast<std::int64_t>(number);
  }

  template <class Real, class Bits>
  Value real() {
    // The bits are put together as an integer first, so the result does not depend on the byte
    // order of the machine.
    auto bits = take(sizeof(Bits));
    if (!bits) return Unreadable{"cut off"};
    return double{std::bit_cast<Real>(static_cast<Bits>(big_endian(*bits)))};
  }

  // How many bytes, characters or elements follow.
  std::optional<std::uint64_t> count(std::uint8_t marker) {
    // Up to 14 the count stands in the marker itself. 15 announces an integer of 1, 2, 4 or 8
    // bytes with a marker of its own: 5f 10 14 begins a text of 20 characters.
    if ((marker & 15) != 15) return marker & 15;
    auto size = take(1);
    if (!size || (*size)[0] < 0x10 || (*size)[0] > 0x13) return std::nullopt;
    auto digits = take(1 << ((*size)[0] & 15));
    return digits ? std::optional(big_endian(*digits)) : std::nullopt;
  }

  Value text_or_data(std::uint8_t marker) {
    auto size = count(marker);
    bool is_utf16 = marker >> 4 == 0x6;
    // Has to come before the doubling below, which could overflow for a count that was not yet
    // compared with the file.
    if (!size || *size > rest_.size()) return Unreadable{"cut off"};
    auto bytes = take(is_utf16 ? *size * 2 : *size);
    if (!bytes) return Unreadable{"cut off"};
    if (!use_room(bytes->size())) return too_large;
    if (marker >> 4 == 0x4) return Data(bytes->begin(), bytes->end());
    return is_utf16 ? utf16(*bytes) : text_value(std::string(*bytes));
  }

  Value container(std::uint64_t number, std::uint8_t marker, int depth) {
    bool is_dictionary = marker >> 4 == 0xd;
    std::uint64_t references_of_each = is_dictionary ? 2 : 1;
    auto size = count(marker);
    if (!size || *size > rest_.size() / (reference_size_ * references_of_each)) {
      return Unreadable{"cut off"};
    }
    if (depth == deepest_nesting) return nested_too_deeply;
    // Only the objects around this one are open. One that stands twice side by side is simply read
    // twice, while one that leads back to itself ends here.
    if (is_open_[number]) return Unreadable{"a part of itself"};
    // Charged before the elements are read and never given back, which limits the sum over all
    // repetitions of a shared object as well as the reserve below.
    if (!use_room(*size * (is_dictionary ? sizeof(Member) : sizeof(Value)))) return too_large;

    // Kept aside because reading an element sets rest_ to the bytes of that element.
    std::string_view references = rest_;
    auto at = [&](std::uint64_t index) {
      return object(big_endian(references.substr(index * reference_size_, reference_size_)),
                    depth + 1);
    };
    is_open_[number] = true;
    Value read;
    if (is_dictionary) {
      auto& members = read.emplace<Dictionary>();
      for (std::uint64_t i = 0; i < *size; ++i) {
        Value key = at(i);
        // The references of all keys come first, then those of the values: among three members,
        // key 0 belongs to reference 3.
        Value value = at(*size + i);
        auto* name = std::get_if<std::string>(&key);
        // Without a text as its key the member stays in the list under an empty name, so that the
        // loss can be seen.
        members.add(name ? std::move(*name) : "",
                    name ? std::move(value) : Unreadable{"without a key"});
      }
    } else {
      auto& elements = read.emplace<Array>();
      elements.reserve(*size);
      for (std::uint64_t i = 0; i < *size; ++i) elements.push_back(at(i));
    }
    // Nothing returns between setting this mark and clearing it; a mark left behind would make
    // later uses of the object unreadable.
    is_open_[number] = false;
    return read;
  }

  // Whether so many more bytes of memory may be taken.
  bool use_room(std::uint64_t size) {
    if (size > room_) return false;
    room_ -= size;
    return true;
  }

  static constexpr Unreadable too_large{"too large"};

  // These are views of the caller's bytes, which must live as long as the reader. Texts and data
  // are copied into the values.
  std::string_view bytes_;
  std::string_view objects_;
  std::string_view offsets_;
  std::string_view rest_;  // of the current object
  std::size_t offset_size_ = 0;
  std::size_t reference_size_ = 0;
  std::uint64_t room_ = 0;
  std::vector<bool> is_open_;  // by number: the object is being read
};

}  // namespace

// The header is stepped over here and not examined; parse() has looked at its first letters
// before.
std::expected<Value, Error> parse_binary(std::string_view bytes) {
  return BinaryReader(bytes).read();
}

}  // namespace plist
