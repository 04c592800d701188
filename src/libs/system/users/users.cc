/*
 * Lists the computer's accounts in the form the rest of the program uses, with names cut down for
 * file names and paths derived from the home directory. It also reads user IDs from text.
 */
#include "users/users.h"

#include <locale.h>
#include <wctype.h>

#include <filesystem>

#include "events/log.h"
#include "platform/users.h"
#include "text/number.h"
#include "text/utf8.h"

namespace users {
namespace {

bool is_alphanumeric(char32_t character) {
  // A fixed Unicode locale, so that the answer does not depend on the locale of the process. Made
  // once and kept.
  static const locale_t unicode = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
  return iswalnum_l(character, unicode) != 0;
}

}  // namespace

std::optional<UserId> UserId::from_string(std::string_view text) {
  // Takes off one sign only; with "++1" the second is left for the parser, which refuses it.
  if (text.starts_with('+')) text.remove_prefix(1);
  auto number = text::parse_natural(text);
  // Checked before the cast, which would turn 4294967296 into 0, the ID of root.
  if (!number || *number > UINT32_MAX) return std::nullopt;
  return UserId{static_cast<std::uint32_t>(*number)};
}

std::string User::qz_log_dir() const {
  return std::filesystem::path(home_dir) / "Library/Logs/Quorvane";
}

std::string sanitized_name(std::string_view name) {
  std::string kept;
  while (std::size_t size = name.empty() ? 0 : text::character_size(name)) {
    std::string_view character = name.substr(0, size);
    name.remove_prefix(size);
    if (character == "-" || character == "_" || is_alphanumeric(text::code_point(character)))
      kept += character;
  }
  return kept;
}

std::string_view to_text(ActiveUserQueryError error) {
  return error == ActiveUserQueryError::ActiveUserQuery
             ? "Failed to query for active user's ID"
             : "This feature is not implemented for this operating system";
}

std::vector<User> get_all_users() {
  std::vector<User> users;
  for (const platform::User& account : platform::all_users()) {
    // Comes before sanitized_name, which walks the name as UTF-8. One bad name costs only its own
    // account.
    if (!text::is_utf8(account.name)) {
      LOG_ERROR("Username string is not properly encoded as UTF-8.").with("uid", account.id);
      continue;
    }
    users.push_back(
        {.name = account.name,
         .sanitized_name = sanitized_name(account.name),
         .home_dir = account.home,
         .app_support_dir = std::filesystem::path(account.home) / "Library/Application Support",
         .uid = {account.id}});
  }
  return users;
}

}  // namespace users
