/*
 * Asks the X server for the owner of the compositing manager's selection, in two round trips that
 * block. Where no answer can be had, the windows count as blended.
 */
#include "desktop_session/compositor.h"

#include <xcb/xcb.h>

#include <QGuiApplication>
#include <cstdlib>
#include <memory>

namespace desktop_session {

namespace {

template <class Reply>
std::unique_ptr<Reply, decltype(&std::free)> owned(Reply* reply) {
  return {reply, &std::free};
}

}  // namespace

bool blends_windows() {
  const auto* x11 = qGuiApp->nativeInterface<QNativeInterface::QX11Application>();
  xcb_connection_t* display = x11 ? x11->connection() : nullptr;
  if (!display) return true;  // Wayland always does
  // A compositor owns this selection while it runs.
  constexpr std::string_view name = "_NET_WM_CM_S0";
  // The 0 has the server create an atom that is not there yet; its selection then simply has no
  // owner.
  const auto selection = owned(xcb_intern_atom_reply(
      display, xcb_intern_atom(display, 0, name.size(), name.data()), nullptr));
  if (!selection) return true;
  const auto owner = owned(xcb_get_selection_owner_reply(
      display, xcb_get_selection_owner(display, selection->atom), nullptr));
  return !owner || owner->owner != XCB_NONE;
}

}  // namespace desktop_session
