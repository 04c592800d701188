/*
 * Checks that pages and support letters reach the desktop and that other addresses are refused,
 * both by the result and by what the desktop has recorded.
 */
#include "host/url_launcher.h"

#include <gmock/gmock.h>

#include "async/testing.h"
#include "host/test_host.h"

namespace host {
namespace {

ASYNC_TEST(UrlLauncher, OpensOnlyPagesAndLetters) {
  TestHost desktop;
  UrlLauncher launcher(desktop);
  EXPECT_TRUE(co_await launcher.launch("https://portal.example/?a"));
  EXPECT_TRUE(co_await launcher.launch_support("mailto:help@acme.example"));
  for (const char* url : {"file:///etc/passwd", "mailto:a@b.example", "smb://a/b", "a", "",
                          "javascript:alert(1)", "/bin/sh"})
    EXPECT_FALSE(co_await launcher.launch(url)) << url;
  // One from each of the two launches above; no refused address was passed on.
  EXPECT_EQ(desktop.opened.size(), 2u);
}

}  // namespace
}  // namespace host
