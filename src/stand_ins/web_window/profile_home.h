#pragma once

#include <QTemporaryDir>

namespace web_window {

// The home folder of this process, which goes with it. The browser keeps its files there, and finds
// the certificates that the Mac trusts beside the public ones: those below PLATFORM_ROOT. Make it
// before the QApplication.
class ProfileHome {
 public:
  ProfileHome();

 private:
  QTemporaryDir folder_;
};

}  // namespace web_window
