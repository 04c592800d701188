#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace desktop_session {

// The one running process of the app in the user's session. The system starts a second one when the
// user opens the app again or follows a link of ours; that one only tells the first. For the thread
// of the user interface.
class AppInstance {
 public:
  AppInstance();
  ~AppInstance();

  std::function<void()> activated;                      // the user has opened the app again
  std::function<void(const std::string& link)> opened;  // the user has followed a link

  // False when another process is the app already; that one has been told of the links then.
  bool claim(const std::vector<std::string>& links);

 private:
  class Service;
  std::unique_ptr<Service> service_;
};

// Replaces this process by a new start of the installed program, of which an update may have
// brought another version; with one argument, or with none if that is null. `program` is the path
// by which this process was started. Returns only if that fails.
void start_anew(const char* program, const char* argument);

}  // namespace desktop_session
