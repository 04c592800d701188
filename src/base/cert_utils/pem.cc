/*
 * Wraps DER in PEM text and finds such sections again in a longer text. PemReader::next() moves a
 * view forward line by line and hands out sections that still point into the caller's text.
 * Nothing is decoded until PemSection::decode() is called, so a caller can pass over sections by
 * label.
 */
#include "cert_utils/pem.h"

#include <algorithm>

#include "secret/base64.h"
#include "text/base64.h"

namespace cert_utils {
namespace {

constexpr std::string_view begin_mark = "-----BEGIN ";
constexpr std::string_view end_mark = "-----END ";
constexpr std::string_view closing_mark = "-----";

constexpr bool is_blank(char c) { return c == ' ' || c == '\t' || c == '\r' || c == '\n'; }

std::string_view first_line(std::string_view text) { return text.substr(0, text.find('\n')); }

void skip_line(std::string_view& text) {
  // The last line may lack its line break: for "ab" the minimum of 3 and 2 keeps the view within
  // its bounds.
  text.remove_prefix(std::min(first_line(text).size() + 1, text.size()));
}

// The label of a line that begins or ends a section. Errors show it: where a section has lost its
// line breaks, it must not hold what follows.
std::optional<std::string_view> label_of(std::string_view line, std::string_view mark) {
  while (!line.empty() && is_blank(line.back())) line.remove_suffix(1);
  if (!line.starts_with(mark)) return std::nullopt;
  line.remove_prefix(mark.size());
  if (!line.ends_with(closing_mark)) return std::nullopt;
  // "-----BEGIN X-----QUJD-----END X-----" on one line gives "X", cut at the first closing mark.
  return line.substr(0, line.find(closing_mark));
}

}  // namespace

std::string der_to_pem(std::string_view label, std::span<const std::uint8_t> der) {
  constexpr std::size_t line_size = 64;
  std::string base64 = text::to_base64(der);
  std::string pem = std::string(begin_mark) + std::string(label) + "-----\n";
  // 48 bytes make 64 digits and one line, 49 make 68 digits and two lines; empty content makes
  // none.
  for (std::size_t at = 0; at < base64.size(); at += line_size)
    pem += base64.substr(at, line_size) + "\n";
  return pem + std::string(end_mark) + std::string(label) + "-----\n";
}

std::expected<secret::Bytes, std::string> PemSection::decode() const {
  // Counting first gives the buffer its exact size, so the digits of what may be a private key go
  // straight into secret storage.
  secret::Bytes digits(
      static_cast<std::size_t>(std::ranges::count_if(base64, std::not_fn(is_blank))));
  std::ranges::copy_if(base64, digits.reveal().begin(), std::not_fn(is_blank));
  auto der = secret::from_base64(secret::Text(std::move(digits)));
  if (!der) return std::unexpected(std::string(text::to_text(der.error())));
  return *std::move(der);
}

std::optional<std::expected<PemSection, std::string>> PemReader::next() {
  while (!rest_.empty()) {
    auto label = label_of(first_line(rest_), begin_mark);
    skip_line(rest_);
    if (!label) continue;

    std::string_view content = rest_;
    // A new begin line also stops the search. It stays in `rest_`, so the next call starts with
    // that section.
    while (!rest_.empty() && !label_of(first_line(rest_), begin_mark)) {
      auto end = label_of(first_line(rest_), end_mark);
      // Measured before the end line is skipped: what `rest_` has lost since `content` was taken
      // is the lines between the marks.
      PemSection section{*label, content.substr(0, content.size() - rest_.size())};
      if (end) skip_line(rest_);
      if (end == label) return section;
      // An end with another label is consumed and makes the section an error.
      if (end) break;
      skip_line(rest_);
    }
    return std::unexpected("section \"" + std::string(*label) + "\" has no end");
  }
  return std::nullopt;
}

}  // namespace cert_utils
