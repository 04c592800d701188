#include "platform/users.h"

#include <pwd.h>

#include <mutex>

#include "platform/paths.h"

namespace platform {

namespace {

User to_user(const passwd& entry) {
  return {entry.pw_name, entry.pw_uid, entry.pw_gid, resolve(entry.pw_dir)};
}

// `query` is getpwnam_r or getpwuid_r, which want a buffer of a size that only trying tells.
template <class Key>
std::optional<User> look_up(int (*query)(Key, passwd*, char*, std::size_t, passwd**), Key key) {
  passwd entry;
  passwd* found = nullptr;
  std::vector<char> texts(1024);
  while (query(key, &entry, texts.data(), texts.size(), &found) == ERANGE) {
    texts.resize(texts.size() * 2);
  }
  return found ? std::optional(to_user(*found)) : std::nullopt;
}

}  // namespace

std::optional<User> find_user(const std::string& name) { return look_up(getpwnam_r, name.c_str()); }
std::optional<User> find_user(std::uint32_t id) { return look_up(getpwuid_r, id); }

std::vector<User> all_users() {
  static std::mutex one_walk_at_a_time;
  std::lock_guard lock(one_walk_at_a_time);
  std::vector<User> users;
  setpwent();
  while (const passwd* entry = getpwent()) users.push_back(to_user(*entry));
  endpwent();
  return users;
}

}  // namespace platform
