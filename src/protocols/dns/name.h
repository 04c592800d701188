#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "ip/address.h"

namespace dns {

enum class NameError : std::uint8_t {
  empty_label,
  label_too_long,
  name_too_long,
  malformed_label,
};
std::string_view to_text(NameError error);

// A domain name: labels of any bytes. It keeps the case of its letters, and comparisons ignore it.
// One that ends in a dot is fully qualified; names from messages always are.
class Name {
 public:
  Name() = default;  // the root

  // With the escapes "\." and "\046". Labels beyond ASCII are turned into their "xn--" form.
  static std::expected<Name, NameError> from_text(std::string_view text);
  std::string to_text() const;

  // Where the PTR record of an address stands: 1.2.0.192.in-addr.arpa.
  static Name reverse_of(const ip::Address& address);

  bool is_root() const { return labels_.empty(); }
  bool is_fully_qualified() const { return fully_qualified_; }
  std::size_t label_count() const;
  // Whether `name` is this one or lies below it, fully qualified or not.
  bool covers(const Name& name) const;

  Name lower_cased() const;
  Name fully_qualified() const;
  // This name's labels, then those of `suffix`.
  std::expected<Name, NameError> followed_by(const Name& suffix) const;

  // Each label behind its length, without the root's empty one.
  std::string_view labels() const { return labels_; }

  bool operator==(const Name& other) const;

 private:
  friend class Reader;
  std::expected<void, NameError> add_label(std::string_view label);

  std::string labels_;
  bool fully_qualified_ = true;
};

}  // namespace dns

template <>
struct std::hash<dns::Name> {
  std::size_t operator()(const dns::Name& name) const noexcept;
};
