#pragma once

#include <memory>

#include "relay/command_link.h"
#include "relay/relay_backend.h"
#include "relay/relay_times.h"

/// The standing link to the relay, on which viewers ask for channels and the back end pushes
/// notifications.
///
/// A link serves one request and is then replaced at once; a lost one is replaced after a random
/// delay. All decisions are made on one thread, "RELAY_CMD_0"; what links report is bound to the
/// link it came from, so that nothing that an old link left behind touches its successor.
class RelayCommand : public CommandLink {
 public:
  explicit RelayCommand(std::shared_ptr<RelayBackend> backend, const RelayTimes& times = {});
  /// Stops, and waits for the thread.
  ~RelayCommand() override;

  void Reconnect() override;
  void Stop(bool restart) override;
  RelayInfo GetRelayInfo() const override;
  std::vector<std::string> RelayKeys() const override;
  bool ShutdownRelay() override;

 private:
  class Core;
  const std::shared_ptr<Core> core_;
};
