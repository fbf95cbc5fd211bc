#pragma once

#include "desktop/session.h"

/// Locks the screen by the first way that works: the desktop's screen saver,
/// xdg-screensaver, the display manager. Like all functions here it runs commands and
/// blocks until they have ended; a session that nobody is logged in to gives false.
bool LockScreen(const Systemd::Session& session);
bool ScreenSaverLock(const Systemd::Session& session);
bool XdgScreenSaverLock(const Systemd::Session& session);
bool LightDmLock(const Systemd::Session& session);

/// What logind, the desktop's screen saver and xscreensaver say of the session.
bool GetSessionIdleHint(const Systemd::Session& session);
bool GetSessionLockedHint(const Systemd::Session& session);
bool GetSessionScreenSaverActive(const Systemd::Session& session);
/// Of GNOME's alone, without starting others that are installed.
bool GetGnomeScreenSaverActive(const Systemd::Session& session);
bool GetXScreenSaverLocked(const Systemd::Session& session);
