#include "pipe/pipe_messages.h"

#include <glib.h>

#include <memory>

#include "base/paths.h"

std::string PipeSocketName(PIPE_TYPE type) {
  if (!IsKivEdition()) {
    constexpr const char* kNames[kPipeCount] = {"QMFeature.sock", "QMAgent.sock", "QMChat.sock"};
    return kNames[type];
  }
  // Copies in different directories run side by side.
  if (type == PIPE_AGENT) return "";
  const std::unique_ptr<gchar, decltype(&g_free)> directory(
      g_compute_checksum_for_string(G_CHECKSUM_MD5, GetExeDir().c_str(), -1), g_free);
  return std::string(directory.get()) +
         (type == PIPE_GUI ? "/QMFeatureKIV.sock" : "/QMChatKIV.sock");
}
