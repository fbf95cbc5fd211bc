#pragma once

#include <memory>

#include "presence/backend_machine.h"
#include "presence/presence_links.h"
#include "session/control_manager.h"

/// What the local programs' requests reach. ServiceProcess fills it; all parts outlive all calls.
struct Parts {
  BackendMachine* backend = nullptr;
  std::shared_ptr<CControlManager> controller;

  // Null: this service doesn't have them.
  std::shared_ptr<PreSessionChannels> channels;
  std::shared_ptr<SoftwareUpdates> updates;
};
