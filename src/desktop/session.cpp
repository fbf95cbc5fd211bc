#include "desktop/session.h"

#include <pwd.h>
#include <systemd/sd-login.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <mutex>

#include "base/logger.h"
#include "base/owned.h"
#include "base/text.h"

namespace Systemd {
namespace {

template <typename T>
using Allocated = Owned<T, free>;

/// Takes over a null-terminated list of texts.
std::vector<std::string> TakeTexts(char** list) {
  std::vector<std::string> texts;
  Allocated<char*> owner(list);
  for (char** text = list; text && *text; ++text) {
    texts.emplace_back(*text);
    free(*text);
  }
  return texts;
}

std::string SessionText(int (*query)(const char*, char**), const std::string& id) {
  char* text = nullptr;
  if (query(id.c_str(), &text) < 0 || !text) return "";
  Allocated<char> owner(text);
  return text;
}

/// The session is looked for every second: a reason is logged when it is a new one.
void Complain(const std::string& reason) {
  static std::mutex mutex;
  static std::string& last = *new std::string;
  std::lock_guard lock(mutex);
  if (reason == last) return;
  last = reason;
  if (!reason.empty()) LogError(LOG_OBJ, "[Systemd] {}", reason);
}

void FillUser(uint32_t uid, Session* session) {
  session->uid = uid;
  session->user.clear();
  long size = sysconf(_SC_GETPW_R_SIZE_MAX);
  std::string buffer(size > 0 ? size : 16384, '\0');
  passwd entry{}, *found = nullptr;
  if (getpwuid_r(uid, &entry, buffer.data(), buffer.size(), &found) || !found) return;
  session->user = entry.pw_name;
  session->gid = entry.pw_gid;
  session->home = entry.pw_dir;
}

}  // namespace

std::vector<std::string> GetSeats() {
  char** seats = nullptr;
  if (sd_get_seats(&seats) < 0) return {};
  return TakeTexts(seats);
}

std::vector<uint32_t> GetUids() {
  uid_t* uids = nullptr;
  int count = sd_get_uids(&uids);
  Allocated<uid_t> owner(uids);
  if (count > 0 && uids) return {uids, uids + count};
  LogError(LOG_OBJ, "[Systemd] No UIDs found");
  return {};
}

std::vector<std::string> GetSessions() {
  char** sessions = nullptr;
  if (sd_get_sessions(&sessions) >= 0 && sessions) return TakeTexts(sessions);
  LogError(LOG_OBJ, "[Systemd] No session found");
  return {};
}

void GetSessionInfo(const std::string& id, Session* session) {
  if (id.empty() || !session) return;
  session->id = id;
  session->seat = SessionText(sd_session_get_seat, id);
  session->display = SessionText(sd_session_get_display, id);
  session->service = SessionText(sd_session_get_service, id);
  session->desktop = SessionText(sd_session_get_desktop, id);
  session->state = SessionText(sd_session_get_state, id);
  session->active = sd_session_is_active(id.c_str()) > 0;
  session->session_class = SessionText(sd_session_get_class, id);
  session->session_type = SessionText(sd_session_get_type, id);
}

bool FindActiveSession(uint32_t* uid, Session* session) {
  std::vector<std::string> seats = GetSeats();
  std::string reason = seats.empty() ? "No seats found!" : "";
  for (const std::string& seat : seats) {
    char* id = nullptr;
    uid_t owner = 0;
    int result = sd_seat_get_active(seat.c_str(), &id, &owner);
    Allocated<char> id_owner(id);
    if (result >= 0 && id && *id) {
      Complain(reason);
      if (uid) *uid = owner;
      if (session) {
        FillUser(owner, session);
        GetSessionInfo(id, session);
      }
      return true;
    }
    reason += fmt::format("sd_seat_get_active({}) failed: {}; ", seat, ErrnoToString(-result));
  }
  if (!seats.empty()) reason += "No active session found in all seats!";
  Complain(reason);
  return false;
}

Session FindSessionOf(uint32_t uid) {
  Session session;
  FillUser(uid, &session);
  char* id = nullptr;
  if (sd_uid_get_display(uid, &id) < 0 || !id) return session;
  Allocated<char> owner(id);
  GetSessionInfo(id, &session);
  return session;
}

}  // namespace Systemd
