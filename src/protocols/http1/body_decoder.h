#pragma once

#include <string>

#include "error/io_error.h"
#include "http/body.h"
#include "http1/framing.h"

namespace http1 {

// Finds the body of a response in the bytes that follow its head. No I/O, and no copies of data.
//
//   chunked:  start > size > [blanks] > [extension] > size_lf > data > data_cr > data_lf > start
//             after size 0:  end_cr > [trailer > trailer_lf > end_cr]... > end_lf > done
//   else:     data > done
class BodyDecoder {
 public:
  BodyDecoder(Framing framing, std::size_t max_headers);

  // Takes bytes from the front of `input`, and returns those of them that are data. None: the
  // input is used up or the body has ended.
  error::IoResult<http::Chunk> decode(http::Chunk& input);
  // The peer has closed the connection.
  error::IoResult<> finish();

  Framing::Kind kind() const { return kind_; }
  bool is_done() const { return state_ == State::done; }
  http::HeaderMap take_trailers() { return std::move(trailers_); }

 private:
  enum class State : std::uint8_t {
    start,
    size,
    blanks,
    extension,
    size_lf,
    data,
    data_cr,
    data_lf,
    end_cr,
    trailer,
    trailer_lf,
    end_lf,
    done,
  };
  using Next = error::IoResult<State>;

  Next step(char byte);
  Next in_size(char byte);
  Next in_trailers(char byte);
  Next end_trailers();

  const Framing::Kind kind_;
  const std::size_t max_headers_;
  State state_;
  std::uint64_t left_;                // of the body or of the chunk
  std::size_t size_line_length_ = 0;  // without the extension
  std::size_t extension_size_ = 0;    // of all chunks together
  std::size_t trailer_count_ = 0;
  std::string trailer_lines_;
  http::HeaderMap trailers_;
};

}  // namespace http1
