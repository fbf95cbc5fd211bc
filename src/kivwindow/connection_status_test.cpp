#include "kivwindow/connection_status.h"

#include <gtest/gtest.h>

TEST(ConnectionStatus, TellsWhatCountsMost) {
  struct Case {
    const char* name;
    Situation now;
    const char* text;
    bool waiting;
  };
  const bool on = true, off = false;
  for (const Case& c :
       {Case{"start", {off, off, off}, "Connecting to Quillmere servers...", true},
        Case{"no code yet", {on, on, off}, "Connecting to Quillmere servers...", true},
        Case{"ready", {on, on, on}, "Ready for connection", false},
        Case{"cut after the last viewer",
             {off, on, on},
             "Failed to connect to Quillmere servers.\nPlease check your network connection.",
             false},
        Case{"cut while accessed", {off, on, on, on}, "This computer is being accessed now", false},
        Case{"refused", {on, on, off, off, "No licence"}, "No licence", true},
        Case{"refused while accessed",
             {on, on, off, on, "No licence"},
             "This computer is being accessed now",
             true}}) {
    SCOPED_TRACE(c.name);
    const ConnectionStatus status = Describe(c.now);
    EXPECT_EQ(status.text, c.text);
    EXPECT_EQ(status.waiting, c.waiting);
  }
}
