/*
 * Turns metrics text into samples, one line at a time. parse() puts a line into rest_, and the
 * other methods take what they recognise from its front. Type comments fill a map of kinds, which
 * later samples look up, so a comment must come before its samples. The first method to fail
 * leaves its reason in problem_, and parse() returns that with the line number instead of any
 * samples.
 */
#include "metrics/exposition.h"

#include <charconv>
#include <map>

#include "text/ascii.h"

namespace metrics {

namespace {

// Counting the carriage return as a blank lets lines end in CR LF.
bool is_blank(char c) { return c == ' ' || c == '\t' || c == '\r'; }
bool is_name(char c) { return text::is_alphanumeric(c) || c == '_' || c == ':'; }

class Parser {
 public:
  std::expected<std::vector<Sample>, ExpositionError> parse(std::string_view text) {
    for (std::size_t line = 1; !text.empty(); ++line) {
      auto end = text.find('\n');
      rest_ = text.substr(0, end);
      // The last line may lack a line break; then find() gives npos and the whole text is used up.
      text.remove_prefix(end == text.npos ? text.size() : end + 1);

      skip_blanks();
      if (rest_.empty()) continue;
      if (!(take('#') ? comment() : sample()))
        return std::unexpected(ExpositionError{.problem = problem_, .line = line});
    }
    return std::move(samples_);
  }

 private:
  // Stores the reason and yields false, so that a caller can fail in one return statement. Only
  // the view is kept, so the text must outlive the parser, as literals do.
  bool fail(std::string_view problem) { return problem_ = problem, false; }

  bool take(char c) {
    if (!rest_.starts_with(c)) return false;
    rest_.remove_prefix(1);
    return true;
  }
  // The caller must know that the line is not empty, since front() of an empty view is undefined.
  char next() {
    char c = rest_.front();
    rest_.remove_prefix(1);
    return c;
  }
  std::string_view take_while(bool (*wanted)(char)) {
    std::size_t size = 0;
    while (size < rest_.size() && wanted(rest_[size])) ++size;
    auto taken = rest_.substr(0, size);
    rest_.remove_prefix(size);
    return taken;
  }
  void skip_blanks() { take_while(is_blank); }
  // Gives an empty view at the end of the line, which callers take as a missing word.
  std::string_view word() {
    skip_blanks();
    return take_while([](char c) { return !is_blank(c); });
  }

  // Reads a comment. Only those that tell a metric's kind matter.
  bool comment() {
    if (word() != "TYPE") return true;
    auto name = word();
    auto kind = word();
    if (name.empty() || kind.empty()) return fail("a type comment without a name and a type");
    // A later comment for the same name replaces the kind for the samples after it. A word not
    // listed here counts as untyped.
    kinds_.insert_or_assign(std::string(name), kind == "counter"     ? Kind::counter
                                               : kind == "gauge"     ? Kind::gauge
                                               : kind == "histogram" ? Kind::histogram
                                               : kind == "summary"   ? Kind::summary
                                                                     : Kind::untyped);
    return true;
  }

  bool sample() {
    Sample sample;
    sample.name = take_while(is_name);
    if (sample.name.empty()) return fail("no metric name");
    // Looked up now, so the sample keeps the kind known at this line.
    sample.kind = kind_of(sample.name);
    skip_blanks();
    if (take('{') && !labels(sample)) return false;
    if (!number(sample.value)) return fail("no value");
    // A timestamp may follow.
    if (double timestamp = 0; word_follows() && !number(timestamp)) return fail("no timestamp");
    if (word_follows()) return fail("text after the sample");
    samples_.push_back(std::move(sample));
    return true;
  }

  bool labels(Sample& sample) {
    for (;;) {
      skip_blanks();
      // Checked at the start of each round, which allows both {} and a comma after the last label.
      if (take('}')) return true;
      std::string name(take_while(is_name));
      skip_blanks();
      if (name.empty() || !take('=')) return fail("no label name");
      std::string value;
      skip_blanks();
      if (!quoted(value)) return fail("no label value");
      sample.labels.emplace_back(std::move(name), std::move(value));
      skip_blanks();
      // The brace is only looked at here; the next round takes it. Without this check, two labels
      // with no comma between them would pass.
      if (!take(',') && !rest_.starts_with('}')) return fail("labels without an end");
    }
  }

  bool quoted(std::string& value) {
    if (!take('"')) return false;
    while (!rest_.empty()) {
      char c = next();
      if (c == '"') return true;
      if (c == '\\') {
        if (rest_.empty()) return false;
        c = next();
        // Any other character after a backslash stands for itself, which covers the quote and the
        // backslash.
        if (c == 'n') c = '\n';
      }
      value += c;
    }
    return false;
  }

  bool number(double& value) {
    auto text = word();
    // std::from_chars refuses a leading plus but reads inf in any case, so this makes +Inf
    // readable.
    if (text.starts_with('+')) text.remove_prefix(1);
    auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    // The whole word must be used up: 1x fails, and so does an empty word.
    return error == std::errc() && end == text.data() + text.size();
  }

  bool word_follows() {
    skip_blanks();
    return !rest_.empty();
  }

  Kind kind_of(std::string_view name) const {
    // The full name goes first, so a metric whose own name ends in _sum keeps its own kind.
    if (auto found = kinds_.find(name); found != kinds_.end()) return found->second;
    for (std::string_view suffix : {"_bucket", "_sum", "_count"}) {
      if (!name.ends_with(suffix)) continue;
      // With rpc known as a summary, rpc_count is cut to rpc and found. A counter or gauge called
      // rpc would not match, as those have no such lines.
      auto found = kinds_.find(name.substr(0, name.size() - suffix.size()));
      if (found != kinds_.end() &&
          (found->second == Kind::histogram || found->second == Kind::summary)) {
        return found->second;
      }
    }
    return Kind::untyped;
  }

  std::string_view rest_;  // of the line
  std::string_view problem_;
  std::map<std::string, Kind, std::less<>> kinds_;
  std::vector<Sample> samples_;
};

}  // namespace

std::string ExpositionError::to_text() const {
  return std::string(problem) + " at line " + std::to_string(line);
}

std::expected<std::vector<Sample>, ExpositionError> parse_exposition(std::string_view text) {
  return Parser().parse(text);
}

}  // namespace metrics
