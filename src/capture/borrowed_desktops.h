#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>

#include "screencast/portal_messages.h"

/// What viewers have changed on the users' desktops, to be given back to each of them.
///
/// It stands in the settings file too, so that neither a crash nor a change of user loses it. The
/// owner guards it.
class BorrowedDesktops {
 public:
  struct Desktop {
    bool blank = false;
    std::string monitor;    // whose resolution a viewer may change
    std::string mode;       // the user's own: an id of the X server's, or PortalMode; empty: none
    uint32_t set_mode = 0;  // the viewer's; 0: not changed
    std::optional<PortalResolution> wish;  // of a viewer, until the screencast program is there

    bool resized() const { return set_mode != 0 && !mode.empty(); }
    bool changed() const { return blank || resized(); }
  };

  /// `present` is whom a note means that names nobody.
  void Load(int64_t present);
  /// False when the settings can't be written.
  bool Store() const;

  Desktop& Of(int64_t uid) { return desktops_[uid]; }
  bool AnyChanged() const;

 private:
  std::map<int64_t, Desktop> desktops_;  // by user id
};
