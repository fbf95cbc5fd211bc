#pragma once

#include <sys/types.h>

#include <cstdint>
#include <memory>
#include <string>

/// A real X server for the length of a test, on a free display that DISPLAY names meanwhile.
/// It ends with this object, and also when the test dies.
class XServer {
 public:
  /// Xvfb: one fixed screen without mode changes.
  static std::unique_ptr<XServer> Virtual(int width, int height, int depth = 24);
  /// Xorg with the dummy driver: `monitors` (1 or 2) of 1920x1080 side by side, "DUMMY0" and
  /// "DUMMY1", with real modes and gamma. Root only.
  static std::unique_ptr<XServer> Dummy(int monitors, int depth = 24);
  ~XServer();
  XServer(const XServer&) = delete;
  XServer& operator=(const XServer&) = delete;

  const std::string& display() const { return display_; }
  /// Fills a part of the screen, 0xRRGGBB, and waits until it is done.
  void Paint(int x, int y, int width, int height, uint32_t colour);
  /// Makes the whole screen grey as a driver does that tells nobody; with Xvfb only.
  void PaintUntold(uint8_t grey);
  /// Kills the server at once, as a crash would.
  void Kill();
  /// Stops answering, as a server does whose graphics card hangs.
  void Freeze();

 private:
  XServer(std::string program, std::string arguments);

  std::string directory_;  // of its configuration and log
  std::string display_;
  pid_t pid_ = -1;
};
