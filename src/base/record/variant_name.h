#pragma once

#include <string_view>

#include "record/reader.h"

namespace record {

// A value that names a variant of an enumeration or union: a text, or an object (in TOML a table)
// with the name as its only key.
struct VariantName {
  const json::Node* name = nullptr;
  const json::Node* content = nullptr;  // null for a bare text
};

bool read_variant_name(Reader& reader, const json::Node& node, VariantName& variant);

// Whether the content of a variant that carries nothing is as empty as it must be.
bool read_nothing(Reader& reader, const VariantName& variant);

// The last word of a name as __PRETTY_FUNCTION__ gives it: `Daemon` of "... [value = app::Daemon]".
std::string_view last_word(std::string_view text);

template <class T>
const char* pretty_name() {
  return __PRETTY_FUNCTION__;
}

}  // namespace record
