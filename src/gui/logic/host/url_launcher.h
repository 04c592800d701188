#pragma once

#include "host/host.h"

namespace host {

// Opens addresses for the user, of whatever origin: the network, a policy, or the app itself. Only
// web pages pass, and letters to support. Anything else could start any program.
class UrlLauncher {
 public:
  explicit UrlLauncher(Opener& opener) : opener_(opener) {}

  async::Task<bool> launch(std::string url);
  async::Task<bool> launch_support(std::string url);  // also "mailto:"

 private:
  async::Task<bool> open_if(bool is_allowed, std::string url);

  Opener& opener_;
};

// Whether the text is the address of a web page.
bool is_web_page(std::string_view url);

}  // namespace host
