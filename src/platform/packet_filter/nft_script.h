// Rules of the Mac's packet filter in the language of nftables.

#pragma once

#include "packet_filter/control.h"

namespace packet_filter {

// A state is a mark on the connection: this many marks, from the first on, are one anchor's.
inline constexpr std::uint32_t marks_of_anchor = 256;

// A set begins to work a moment after the rules of its own transaction do, and until then they let
// pass what it should hold back. So sets are loaded in a transaction before that of the rules. A
// set's name depends on its contents, and each stands on one line.
struct NftScript {
  std::string sets;
  std::string rules;  // each on a line of its own that begins with "add rule"
};

// Makes `table` hold just these rules, in one transaction once the sets are there.
Result<NftScript> nft_script(const std::string& table, std::span<const Rule> rules,
                             std::uint32_t first_mark);

// Creates the sets of `wanted` that `existing` lacks.
std::string add_new_sets(const std::string& wanted, const std::string& existing);
// Removes the sets of `existing` that `wanted` lacks, once no rule uses them.
std::string remove_old_sets(const std::string& wanted, const std::string& existing);

// Whether a name can stand in a script and be nothing but a name there.
bool is_plain_name(std::string_view name);

}  // namespace packet_filter
