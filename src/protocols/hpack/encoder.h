#pragma once

#include <span>

#include "hpack/table.h"
#include "http/headers.h"

namespace hpack {

// Writes the header blocks of one connection; the peer must get them in this order (RFC 7541).
// Every string is Huffman-coded. Fields enter the table unless they are sensitive, differ from
// request to request, or would take more than three quarters of it.
class Encoder {
 public:
  // The peer's SETTINGS_HEADER_TABLE_SIZE. Takes effect with the next block.
  void set_max_table_size(std::size_t size);

  // Appends one block.
  void encode(std::span<const Field> pseudo_headers, const http::HeaderMap& headers,
              std::string& out);

 private:
  void write_size_updates(std::string& out);
  // Returns the index that the name has afterwards, or 0.
  std::size_t write_field(Field field, bool is_sensitive, std::string& out);

  // Since the last block. The peer has to hear of the smallest size too (section 4.2).
  struct SizeChange {
    std::size_t smallest;
    std::size_t last;
  };

  Table table_;
  std::optional<SizeChange> size_change_;
};

}  // namespace hpack
