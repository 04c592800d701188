#pragma once

#include "components/link.h"
#include "components/surface.h"

namespace components {

enum class BannerVariant { Default, Alert, Error };

// A notice on the home screen: an icon, a title, a message that scrolls when it is long, and
// buttons.
class Banner : public Surface {
 public:
  Banner(BannerVariant variant, const QString& title, const QString& message,
         const std::vector<QWidget*>& actions = {}, std::optional<artwork::Icon> icon = {});
};

}  // namespace components
