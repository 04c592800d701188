/*
 * Parses, resolves, edits and writes URLs. Url::from_text and Url::resolve both go through Parser,
 * without and with a base. Its read cuts off fragment, scheme and query in that order, then lets
 * read_authority, read_relative or read_path fill the rest. Parts are stored escaped, so to_text
 * only joins them, while query_pairs unescapes what it returns. The scheme decides much of this:
 * web schemes require a host, take backslashes as slashes and have default ports.
 */
#include "url/url.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "text/ascii.h"
#include "text/number.h"
#include "url/escape.h"
#include "url/host.h"

namespace url {
namespace {

struct WebScheme {
  std::string_view name;
  std::uint16_t port;
};
// URLs with these schemes always have a host and take "\" for "/".
constexpr WebScheme web_schemes[] = {
    {"http", 80}, {"https", 443}, {"ws", 80}, {"wss", 443}, {"ftp", 21}};

const WebScheme* find_web_scheme(std::string_view name) {
  auto found = std::ranges::find(web_schemes, name, &WebScheme::name);
  return found != std::end(web_schemes) ? found : nullptr;
}

// Removes the blanks and line breaks that people leave around and inside a URL that they copy.
std::string clean(std::string_view text) {
  auto is_blank = [](char c) { return static_cast<unsigned char>(c) <= 0x20; };
  while (!text.empty() && is_blank(text.front())) text.remove_prefix(1);
  while (!text.empty() && is_blank(text.back())) text.remove_suffix(1);
  std::string cleaned(text);
  // Blanks inside stay and are escaped or refused later; only tabs and line breaks vanish, so a
  // URL broken over two lines is joined again.
  std::erase_if(cleaned, [](char c) { return c == '\t' || c == '\n' || c == '\r'; });
  return cleaned;
}

// Ends `text` before the first `mark` and gives what stands behind it.
std::optional<std::string_view> cut(std::string_view& text, char mark) {
  std::size_t at = text.find(mark);
  if (at == text.npos) return std::nullopt;
  // exchange gives the old view while `text` shrinks to what stands before the mark. A mark at the
  // very end gives an empty part, not none, so "a?" keeps an empty query and its "?".
  return std::exchange(text, text.substr(0, at)).substr(at + 1);
}

// Takes the scheme and its colon off `text`.
std::optional<std::string> take_scheme(std::string_view& text) {
  std::size_t colon = text.find(':');
  if (colon == text.npos || colon == 0 || !text::is_letter(text[0])) return std::nullopt;
  std::string_view scheme = text.substr(0, colon);
  auto belongs = [](char c) {
    return text::is_alphanumeric(c) || c == '+' || c == '-' || c == '.';
  };
  // This also turns down a colon that comes later in a relative text: in "a/b:c" the slash cannot
  // be part of a scheme.
  if (!std::ranges::all_of(scheme, belongs)) return std::nullopt;
  text.remove_prefix(colon + 1);
  return text::to_lower(scheme);
}

// "." and "..", also where a dot is escaped; 0 for other segments.
int dots_of(std::string_view segment) {
  int dots = 0;
  while (!segment.empty()) {
    bool is_escaped = text::equal_ignoring_case(segment.substr(0, 3), "%2e");
    if (!is_escaped && segment[0] != '.') return 0;
    segment.remove_prefix(is_escaped ? 3 : 1);
    ++dots;
  }
  // Three dots or more are an ordinary name.
  return dots <= 2 ? dots : 0;
}

}  // namespace

class Parser {
 public:
  // `base` says what the text is relative to, or is null.
  static std::expected<Url, SyntaxError> parse(std::string_view text, const Url* base) {
    Url url;
    Parser parser(url, base);
    if (auto error = parser.read(clean(text))) return std::unexpected(*error);
    return url;
  }

 private:
  using Error = std::optional<SyntaxError>;

  Parser(Url& url, const Url* base) : url_(url), base_(base) {}

  Error read(std::string_view text) {
    // The fragment goes first because it may contain "?" and ":". Its "%" is not escaped, so
    // existing escapes stay.
    if (auto fragment = cut(text, '#')) url_.fragment_ = escape(*fragment, " \"<>`");
    auto scheme = take_scheme(text);
    if (!scheme && !base_) return SyntaxError::no_scheme;
    url_.scheme_ = scheme ? *scheme : base_->scheme_;
    is_web_ = find_web_scheme(url_.scheme_) != nullptr;
    if (auto query = cut(text, '?')) url_.query_ = escape(*query, is_web_ ? " \"#<>'" : " \"#<>");

    std::size_t slashes = 0;
    while (slashes < text.size() && is_slash(text[slashes]) && (is_web_ || slashes < 2)) ++slashes;
    // https:path is relative to a page of the same scheme.
    bool is_relative = !scheme || (is_web_ && base_ && base_->scheme_ == *scheme);
    if (slashes >= 2 || (is_web_ && !is_relative)) return read_authority(text.substr(slashes));
    if (is_relative) return read_relative(text);
    if (slashes == 1) {
      read_path(text);
    } else {
      // A path without a slash, as in mailto:somebody, is kept whole: it is not split into
      // segments, and dots mean nothing in it.
      url_.path_ = escape(text, "");
    }
    return {};
  }

  Error read_relative(std::string_view text) {
    bool has_path = !text.empty();
    if (!base_->host_ && !base_->path_.starts_with('/') && (has_path || url_.query_))
      return SyntaxError::no_scheme;  // nothing is relative to mailto:somebody
    // A reference that reaches this method names no host, so user, host and port come from the
    // base together.
    url_.username_ = base_->username_;
    url_.password_ = base_->password_;
    url_.host_ = base_->host_;
    url_.port_ = base_->port_;
    if (!has_path) {
      url_.path_ = base_->path_;
      // The query of the base survives only when the reference has neither path nor query: "#top"
      // keeps it and "?x=1" replaces it. The fragment of the base is never taken over.
      if (!url_.query_) url_.query_ = base_->query_;
    } else if (is_slash(text[0])) {
      read_path(text);
    } else {
      read_path(base_->path_.substr(0, base_->path_.rfind('/') + 1) + std::string(text));
    }
    return {};
  }

  Error read_authority(std::string_view text) {
    std::size_t end = std::min(text.find_first_of(is_web_ ? "/\\" : "/"), text.size());
    std::string_view host = text.substr(0, end);
    read_path(text.substr(end));

    // The last "@" counts, so one inside a password does no harm: a:b@c@host has the password b@c,
    // stored as b%40c.
    std::size_t at = host.rfind('@');
    if (at != host.npos) {
      constexpr std::string_view special = " \"#<>?^`{}/:;=@[\\]|";
      std::string_view username = host.substr(0, at);
      if (auto password = cut(username, ':')) url_.password_ = escape(*password, special);
      url_.username_ = escape(username, special);
      host.remove_prefix(at + 1);
    }
    // The colons of an IPv6 address are no port, so the search starts at the closing bracket. If
    // that is missing, no port is found and parse_host refuses the host.
    std::size_t colon =
        host.find(':', host.starts_with('[') ? std::min(host.find(']'), host.size()) : 0);
    if (colon != host.npos) {
      if (!read_port(host.substr(colon + 1))) return SyntaxError::port;
      host = host.substr(0, colon);
    }
    // An empty host may pass for schemes other than web ones, but not next to a user or a port,
    // which would belong to nothing.
    if (host.empty() && (at != host.npos || colon != host.npos)) return SyntaxError::no_host;
    auto parsed = parse_host(host, is_web_);
    if (!parsed) return parsed.error();
    url_.host_ = *std::move(parsed);
    return {};
  }

  bool read_port(std::string_view text) {
    // "host:" is taken as a host without a port.
    if (text.empty()) return true;
    auto port = text::parse_natural(text);
    if (!port || *port > UINT16_MAX) return false;
    const WebScheme* scheme = find_web_scheme(url_.scheme_);
    if (!scheme || scheme->port != *port) url_.port_ = static_cast<std::uint16_t>(*port);
    return true;
  }

  // `text` is empty or begins with a slash.
  void read_path(std::string_view text) {
    std::vector<std::string> segments;
    while (!text.empty()) {
      text.remove_prefix(1);
      std::size_t end = 0;
      while (end < text.size() && !is_slash(text[end])) ++end;
      std::string_view segment = text.substr(0, end);
      text.remove_prefix(end);
      int dots = dots_of(segment);
      // More ".." than there are segments stay at the root: /../a is /a.
      if (dots == 2 && !segments.empty()) segments.pop_back();
      if (dots == 0) {
        segments.push_back(escape(segment, " \"#<>?^`{}"));
      } else if (text.empty()) {
        // A dot segment at the end leaves a slash there: /a/b/.. is /a/ and not /a.
        segments.emplace_back();
      }
    }
    // A web URL has at least the path "/"; others may have none.
    if (segments.empty() && is_web_) segments.emplace_back();
    for (const std::string& segment : segments) url_.path_ += "/" + segment;
  }

  bool is_slash(char c) const { return c == '/' || (is_web_ && c == '\\'); }

  Url& url_;
  const Url* base_;
  bool is_web_ = false;
};

std::string_view to_text(SyntaxError error) {
  switch (error) {
    case SyntaxError::no_scheme:
      return "URL does not begin with a scheme";
    case SyntaxError::no_host:
      return "URL has no host";
    case SyntaxError::host:
      return "URL has a host with characters that no host has";
    case SyntaxError::address:
      return "URL has an invalid IP address";
    case SyntaxError::port:
      return "URL has an invalid port";
  }
  return "";
}

std::expected<Url, SyntaxError> Url::from_text(std::string_view text) {
  return Parser::parse(text, nullptr);
}

std::expected<Url, SyntaxError> Url::resolve(std::string_view reference) const {
  return Parser::parse(reference, this);
}

void Url::append_query(std::string_view key, std::string_view value) {
  auto encode = [](std::string_view text) {
    // Here "%", "&", "=" and "+" are escaped, since they would otherwise read as escapes,
    // separators or blanks. A blank passes through escape unchanged and only then becomes "+".
    std::string encoded = escape(text, "!\"#$%&'()+,/:;<=>?@[\\]^`{|}~");
    std::ranges::replace(encoded, ' ', '+');
    return encoded;
  };
  std::string& query = query_ ? *query_ : query_.emplace();
  if (!query.empty()) query += '&';
  query += encode(key) + '=' + encode(value);
}

std::vector<std::pair<std::string, std::string>> Url::query_pairs() const {
  std::string query = query_.value_or("");
  // This comes before unescaping, so that "%2B" still ends up as a plus and not as a blank.
  std::ranges::replace(query, '+', ' ');
  std::vector<std::pair<std::string, std::string>> pairs;
  for (std::string_view rest = query; !rest.empty();) {
    const std::string_view pair = rest.substr(0, rest.find('&'));
    // The last pair has no "&" behind it, hence the limit to what is left.
    rest.remove_prefix(std::min(rest.size(), pair.size() + 1));
    if (pair.empty()) continue;
    const std::size_t sign = pair.find('=');
    // A key without "=" gets an empty value, and a further "=" belongs to the value: a=b=c is a
    // and b=c.
    pairs.emplace_back(unescape(pair.substr(0, sign)),
                       sign == pair.npos ? "" : unescape(pair.substr(sign + 1)));
  }
  return pairs;
}

std::string Url::to_text() const {
  std::string text = scheme_ + ":";
  if (host_) {
    text += "//" + username_;
    // A password may stand without a user, and then the "@" is still written: "//:secret@host".
    if (!password_.empty()) text += ":" + password_;
    if (!username_.empty() || !password_.empty()) text += "@";
    text += *host_;
    if (port_) text += ":" + std::to_string(*port_);
  } else if (path_.starts_with("//")) {
    text += "/.";  // or the path would read as a host
  }
  text += path_;
  if (query_) text += "?" + *query_;
  if (fragment_) text += "#" + *fragment_;
  return text;
}

std::optional<ip::Address> Url::address() const {
  if (!host_) return std::nullopt;
  std::string_view text = *host_;
  // An IPv6 host is stored with its brackets, which are no part of the address.
  if (text.starts_with('[')) text = text.substr(1, text.size() - 2);
  auto address = ip::Address::from_text(text);
  return address ? std::optional(*address) : std::nullopt;
}

std::optional<std::string_view> Url::domain() const {
  if (!host_ || host_->empty() || address()) return std::nullopt;
  return *host_;
}

std::optional<std::uint16_t> Url::port_or_default() const {
  const WebScheme* scheme = find_web_scheme(scheme_);
  // A port that is stored wins; without one, schemes that are not in the table give none.
  return port_ || !scheme ? port_ : scheme->port;
}

}  // namespace url
