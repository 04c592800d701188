// The Huffman code of header compression (RFC 7541, appendix B), which HPACK and QPACK share.

#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

namespace huffman {

std::size_t encoded_size(std::string_view text);

// `out` has room for encoded_size(text) bytes. Returns that number.
std::size_t encode(std::string_view text, std::span<std::uint8_t> out);

// Appends the text to `out`: at most 8/5 of the size of `code`. False if the code holds the
// end-of-string symbol, or ends with anything but up to seven bits that are set; what was appended
// then means nothing.
[[nodiscard]] bool decode(std::span<const std::uint8_t> code, std::string& out);

}  // namespace huffman
