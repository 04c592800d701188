#pragma once

#include <QWidget>
#include <memory>

#include "state/events.h"
#include "state/state.h"

namespace components {

// Ends the following together with the widget.
inline void keep(QWidget* widget, state::Following following) {
  auto kept = std::make_shared<state::Following>(std::move(following));
  QObject::connect(widget, &QObject::destroyed, [kept] { *kept = {}; });
}

// Calls the function at once and then at each change, for as long as the widget exists:
//
//   follow(label, tunnel.state(), [label](const auto& state) { label->setText(...); });
template <class T, class Told>
void follow(QWidget* widget, const state::State<T>& state, Told told) {
  keep(widget, state.follow(std::move(told)));
}

// Calls the function at each event.
template <class T, class Told>
void follow(QWidget* widget, const state::Events<T>& events, Told told) {
  keep(widget, events.follow(std::move(told)));
}

}  // namespace components
