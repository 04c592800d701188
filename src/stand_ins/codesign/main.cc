// Signs a program as the install step puts it in place:
//
//   codesign --identifier com.example.tool --team TEAM FILE

#include <fmt/format.h>

#include <cstdio>
#include <string_view>

#include "platform/code_signature.h"

int main(int argc, char** argv) {
  using std::string_view_literals::operator""sv;
  if (argc != 6 || argv[1] != "--identifier"sv || argv[3] != "--team"sv) {
    fmt::print(stderr, "usage: codesign --identifier ID --team TEAM FILE\n");
    return 2;
  }
  if (auto done = platform::sign_file(argv[5], argv[2], argv[4]); !done) {
    fmt::print(stderr, "codesign: {}: {}\n", argv[5], done.error().message());
    return 1;
  }
}
