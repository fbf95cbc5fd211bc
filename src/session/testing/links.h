#pragma once

#include <functional>

#include "presence/testing/test_backend.h"
#include "session/controller_links.h"

/// What TestLinks is made of; a base class, since it must exist first.
struct TestCloud {
  TestBackend backend;
  TestCommandLink relay;
};

/// Session control's links to a back end and a relay in memory. Channels come up at once.
class TestLinks : public TestCloud, public ControllerLinks {
 public:
  TestLinks() : ControllerLinks(backend, relay) {}

  bool CreateChannel(const RelayInfo&, std::function<bool()> on_setup) override {
    setup = std::move(on_setup);
    return channel_starts && setup();
  }
  bool LaunchChat() override { return false; }
  void RestartService() override { ++restarts; }

  bool channel_starts = true;
  std::function<bool()> setup;  // of the last channel
  int restarts = 0;
};
