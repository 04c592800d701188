/*
 * Turns filter texts into rules and judges events by them. Filter::parse() cuts the text at commas
 * and makes each piece a Directive or skips it; the constructor then sorts them so that the first
 * target that fits is the one that counts. interest() answers for a call site as a whole, wants()
 * for a single event with the spans around it. Both try the rules without spans first; rules for
 * spans can only add events, not take any away.
 */
#include "logger/filter.h"

#include <algorithm>
#include <ranges>

#include "text/ascii.h"
#include "text/trim.h"

namespace logger {

namespace {

// Cuts off what stands before `separator`, or everything. Braces protect what is inside them.
std::string_view cut(std::string_view& text, char separator) {
  // With ',' the text "a[b{x=1,y=2}],c" gives "a[b{x=1,y=2}]" and leaves "c", since the inner
  // comma is at depth 1. A brace that is not closed takes all the rest.
  std::size_t end = 0;
  for (int depth = 0; end < text.size() && (depth > 0 || text[end] != separator); ++end) {
    if (text[end] == '{') ++depth;
    if (text[end] == '}') --depth;
  }
  auto part = text.substr(0, end);
  text.remove_prefix(std::min(end + 1, text.size()));
  return part;
}

// Not set if the text is no level. For "off", the result is a filter that admits nothing.
std::optional<LevelFilter> parse_level(std::string_view text) {
  using enum events::Level;
  constexpr std::pair<std::string_view, LevelFilter> levels[] = {
      {"off", std::nullopt}, {"error", error}, {"warn", warn},
      {"info", info},        {"debug", debug}, {"trace", trace}};
  for (const auto& [name, level] : levels) {
    if (text::equal_ignoring_case(name, text)) return level;
  }
  return std::nullopt;
}

bool is_name(std::string_view text) {
  return std::ranges::all_of(text, [](char c) {
    return text::is_alphanumeric(c) || c == '_' || c == ':' || c == '-' || c == '.';
  });
}

// name{field=value,field}
bool parse_span(std::string_view text, Directive& directive) {
  directive.for_spans = true;
  auto brace = text.find('{');
  directive.span = text.substr(0, brace);
  if (!is_name(directive.span)) return false;
  if (brace == text.npos) return true;
  if (!text.ends_with('}')) return false;
  text.remove_suffix(1);
  text.remove_prefix(brace + 1);
  while (!text.empty()) {
    auto value = cut(text, ',');
    auto name = text::trim(cut(value, '='));
    if (name.empty() || !is_name(name)) return false;
    auto& field = directive.fields.emplace_back(std::string(name));
    // Without a value, as in "id" or "id=", the field only has to be there. A pair of quotes is
    // taken off, so id="" asks for an empty text.
    if (value = text::trim(value); !value.empty()) {
      if (value.size() > 1 && value.starts_with('"') && value.ends_with('"')) {
        value = value.substr(1, value.size() - 2);
      }
      field.value = value;
    }
  }
  return true;
}

std::optional<Directive> parse_directive(std::string_view text) {
  // A word that is a level counts as one for all targets; a target of that name needs a level, as
  // in "debug=trace".
  if (auto level = parse_level(text)) return Directive{.level = *level};
  Directive directive = {.level = events::Level::trace};
  auto bracket = text.find('[');
  // Fields have '=' as well, so the level is looked for after the last ']': in
  // "dns_log[query{id=7}]=debug" that is the second '=', not the one in id=7.
  auto equals = bracket == text.npos ? text.find('=') : text.find('=', text.rfind(']'));
  if (equals != text.npos) {
    auto level = parse_level(text::trim(text.substr(equals + 1)));
    if (!level) return std::nullopt;
    directive.level = *level;
    text = text::trim(text.substr(0, equals));
  }
  if (bracket != text.npos) {
    if (!text.ends_with(']')) return std::nullopt;
    if (!parse_span(text.substr(bracket + 1, text.size() - bracket - 2), directive)) {
      return std::nullopt;
    }
    text = text.substr(0, bracket);
  }
  if (!is_name(text) || (text.empty() && !directive.for_spans)) return std::nullopt;
  directive.target = text;
  return directive;
}

bool matches(const Directive& directive, const events::OpenSpan& span) {
  if (!span.site.target().starts_with(directive.target)) return false;
  if (!directive.span.empty() && directive.span != span.site.span_name) return false;
  return std::ranges::all_of(directive.fields, [&](const auto& field) {
    auto* value = span.fields.find(field.name);
    return value && (!field.value || value->to_text() == *field.value);
  });
}

}  // namespace

std::string Directive::to_text() const {
  std::string text = target;
  if (for_spans) {
    text += '[' + span;
    for (char separator = '{'; const auto& field : fields) {
      text += separator + field.name;
      if (field.value) text += '=' + *field.value;
      separator = ',';
    }
    text += fields.empty() ? "]" : "}]";
  }
  if (!text.empty()) text += '=';
  if (!level) return text + "off";
  // Setting this bit makes an ASCII capital small: 'I' (0x49) becomes 'i' (0x69).
  for (char c : events::to_text(*level)) text += static_cast<char>(c | 0x20);
  return text;
}

Filter::Filter(std::vector<Directive> directives) : directives_(std::move(directives)) {
  // Reversed first, because the stable sort keeps the order of targets of equal length: of
  // "dex=info,dex=trace" the second then comes first and wins.
  std::ranges::reverse(directives_);
  std::ranges::stable_sort(directives_, std::ranges::greater(),
                           [](const Directive& directive) { return directive.target.size(); });
}

Filter Filter::parse(std::string_view text) {
  std::vector<Directive> directives;
  while (!text.empty()) {
    if (auto directive = parse_directive(text::trim(cut(text, ',')))) {
      directives.push_back(std::move(*directive));
    }
  }
  return Filter(std::move(directives));
}

bool Filter::admits_by_target(const events::CallSite& site) const {
  auto target = site.target();
  for (const auto& directive : directives_) {
    if (!directive.for_spans && target.starts_with(directive.target)) {
      // The first match decides, even if it says no: with "debug,dex=off" an error from dex is not
      // admitted here, though the shorter rule would take it.
      return admits(directive.level, site.level);
    }
  }
  return false;
}

events::Interest Filter::interest(const events::CallSite& site) const {
  if (admits_by_target(site)) return events::Interest::always;
  for (const auto& directive : directives_) {
    if (!directive.for_spans) continue;
    // A span that a rule is about must open, whatever its level, or nothing is inside it.
    if (site.span_name && site.target().starts_with(directive.target) &&
        (directive.span.empty() || directive.span == site.span_name)) {
      return events::Interest::always;
    }
    // The site's target plays no part here, as an event of any target can happen inside the span;
    // wants() has to tell.
    if (admits(directive.level, site.level)) return events::Interest::ask;
  }
  return events::Interest::never;
}

bool Filter::wants(const events::CallSite& site, const events::OpenSpan* span) const {
  if (admits_by_target(site)) return true;
  // Goes from the innermost span outwards, so a rule about an outer span also covers what is
  // nested deeper. The level compared is that of the site asked about, not of the span around it.
  for (; span; span = span->parent()) {
    for (const auto& directive : directives_) {
      if (directive.for_spans && admits(directive.level, site.level) && matches(directive, *span)) {
        return true;
      }
    }
  }
  return false;
}

Filter noisy_target_filter(events::Level otherwise) {
  // The longer target is found first, so sendrel stays at info even when `otherwise` is trace.
  return Filter({{.level = otherwise}, {.target = "sendrel", .level = events::Level::info}});
}

std::string Filter::to_text() const {
  std::string text;
  for (const auto& directive : directives_) {
    if (!text.empty()) text += ',';
    text += directive.to_text();
  }
  return text;
}

}  // namespace logger
