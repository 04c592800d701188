#pragma once

#include <cstddef>

namespace http1 {

struct Options {
  // Limits of a response.
  std::size_t max_head_size = 8192 + 100 * 4096;  // with the interim ones before it
  std::size_t max_headers = 100;                  // trailers stay below it

  bool title_case_names = false;  // "Content-Length" is sent in place of "content-length"
  bool keep_header_case = false;  // fills ResponseHead::spellings

  // The options below allow what the standard forbids and some servers send.
  bool accept_http09_responses = false;
  bool accept_spaces_after_header_name = false;
  bool accept_obsolete_line_folding = false;
  bool accept_extra_spaces_in_status_line = false;
  bool skip_invalid_header_lines = false;
};

}  // namespace http1
