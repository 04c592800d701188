#pragma once

#include <string_view>

#include "json/document.h"

namespace toml {

// Reads a TOML text, which must outlive the document, into the form that records are read from:
//   record::from_document<Settings>(toml::parse(text))
// A date-time becomes an object with one member that no record knows. The parser recurses with the
// depth of nested tables: it is for texts that we ship, not for what comes from outside.
json::Document parse(std::string_view text);

}  // namespace toml
