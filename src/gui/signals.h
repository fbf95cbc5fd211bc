#pragma once

#include <glib-object.h>

#include <functional>
#include <utility>

namespace gui_internal {

template <typename Result, typename... Arguments>
void Connect(gpointer object, const char* signal, std::function<Result(Arguments...)> handler) {
  using Handler = std::function<Result(Arguments...)>;
  auto call = +[](Arguments... arguments, gpointer data) -> Result {
    return (*static_cast<Handler*>(data))(arguments...);
  };
  g_signal_connect_data(
      object, signal, G_CALLBACK(call), new Handler(std::move(handler)),
      [](gpointer data, GClosure*) { delete static_cast<Handler*>(data); }, GConnectFlags{});
}

}  // namespace gui_internal

/// Calls a lambda, with exactly the parameters of the signal, whenever the object emits it. It
/// lives as long as the object.
template <typename Handler>
void On(gpointer object, const char* signal, Handler handler) {
  gui_internal::Connect(object, signal, std::function(std::move(handler)));
}
