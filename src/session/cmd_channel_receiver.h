#pragma once

#include <chrono>
#include <functional>
#include <memory>

#include "base/base_obj.h"
#include "base/base_thread.h"
#include "sessiontable/command_msg.h"
#include "transport/socket_stream_virtual.h"

/// A viewer sends something at least once a minute.
constexpr auto kSilenceLimit = std::chrono::seconds(60);

/// Reads a viewer's commands and answers its keep-alives. `handle` gets all others; its false ends
/// the reading, as does `stopped`. Returns why the viewer was lost, null when it was not.
const char* ReadCommands(socket_stream_virtual& stream, std::chrono::seconds silence_limit,
                         const std::function<bool()>& stopped,
                         const std::function<bool(CommandMsg&)>& handle);

/// Reads the viewer's commands, on a thread "CmdChReceiver".
///
/// Answers keep-alives itself. Every other command goes to the receivers of "ToEnvMgr" as
/// EVENT_CLIENT_COMMAND, synchronously. A lost or silent viewer is reported as "Exit"; one that
/// takes its leave ends the thread only.
class CCmdChannelReceiver : public CBaseObj, public CBaseThread {
 public:
  /// `stream` needs no tag of its own.
  CCmdChannelReceiver(CBaseObj* parent, std::shared_ptr<socket_stream_virtual> stream,
                      std::chrono::seconds silence_limit = kSilenceLimit);
  ~CCmdChannelReceiver() override;

 protected:
  void Run() override;

 private:
  const std::shared_ptr<socket_stream_virtual> stream_;
  const std::chrono::seconds silence_limit_;
};
