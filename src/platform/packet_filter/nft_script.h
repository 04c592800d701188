// Rules of the Mac's packet filter in the language of nftables.

#pragma once

#include "packet_filter/control.h"

namespace packet_filter {

// A state is a mark on the connection: this many marks, from the first on, are one anchor's.
inline constexpr std::uint32_t marks_of_anchor = 256;

// Makes `table` hold just these rules, in one transaction. Each rule of the result stands on a line
// of its own that begins with "add rule".
Result<std::string> nft_script(const std::string& table, std::span<const Rule> rules,
                               std::uint32_t first_mark);

// Whether a name can stand in a script and be nothing but a name there.
bool is_plain_name(std::string_view name);

}  // namespace packet_filter
