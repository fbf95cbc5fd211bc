#include "management/order_journal.h"

#include <fcntl.h>
#include <glib.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <fstream>
#include <sstream>

#include "base/logger.h"
#include "base/text.h"
#include "base/unique_fd.h"
#include "management/credentials.h"

namespace {

constexpr char kTag[] = "OneToMany";
constexpr size_t kKept = 200;  // orders; the back end does not repeat older ones

std::string Digest(const std::string& text) {
  char* digest = g_compute_checksum_for_data(
      G_CHECKSUM_SHA256, reinterpret_cast<const guchar*>(text.data()), text.size());
  std::string result = digest;
  g_free(digest);
  return result;
}

/// What the order does. Each delivery may have its credentials encrypted and its addresses signed
/// anew; files go by their checksums.
Json Content(Json order) {
  for (const char* member : {"password", "default_credential", "command_url", "upload_log"})
    order.erase(member);
  if (const auto files = order.find("files"); files != order.end() && files->is_array())
    for (Json& file : *files)
      if (file.is_object()) file.erase("file_url");
  return order;
}

bool WasRefused(const Json& report) {
  const int result = JsonToInt(JsonMember(report, "result"));
  return result == NO_CREDENTIAL || result == WRONG_PASSWORD || result == NO_VALID_CREDENTIAL;
}

bool WriteAll(const std::string& path, const std::string& text) {
  const UniqueFd file(
      open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_NOFOLLOW | O_CLOEXEC, 0600));
  return file && write(file.get(), text.data(), text.size()) == std::ssize(text) &&
         fsync(file.get()) == 0;
}

}  // namespace

OrderJournal::OrderJournal(std::string path) : path_(std::move(path)) {
  std::ostringstream text;
  text << std::ifstream(path_).rdbuf();
  const Json stored = ParseJson(text.str()).value_or(Json());
  if (!stored.is_array()) return;
  for (const Json& entry : stored)
    entries_.push_back({.report = JsonMember(entry, "report"),
                        .order = JsonToString(JsonMember(entry, "order")),
                        .delivered = JsonToBool(JsonMember(entry, "delivered"))});
}

OrderJournal::Entry* OrderJournal::Find(const Json& report) {
  auto found = std::find_if(entries_.begin(), entries_.end(), [&](const Entry& entry) {
    for (const char* member : {"action_kind", "action_id", "action_log_id"}) {
      if (JsonMember(entry.report, member) != JsonMember(report, member)) return false;
    }
    return true;
  });
  return found == entries_.end() ? nullptr : &*found;
}

bool OrderJournal::Begin(const Json& report, const Json& order) {
  const std::string digest = Digest(Content(order).dump());
  std::lock_guard lock(mutex_);
  if (Entry* entry = Find(report)) {
    const bool known = !entry->delivered || entry->order == digest;
    if (entry->in_work || (known && !WasRefused(entry->report))) return false;
    entries_.erase(entries_.begin() + (entry - entries_.data()));
  }
  if (entries_.size() >= kKept) {
    auto oldest = std::find_if(entries_.begin(), entries_.end(),
                               [](const Entry& entry) { return entry.delivered; });
    if (oldest != entries_.end()) entries_.erase(oldest);
  }
  entries_.push_back({.report = report, .order = digest, .in_work = true});
  if (Save()) return true;
  entries_.back().in_work = false;
  return false;
}

void OrderJournal::Update(const Json& report) {
  std::lock_guard lock(mutex_);
  if (Entry* entry = Find(report)) entry->report = report;
  Save();
}

void OrderJournal::End(const Json& report, bool delivered) {
  std::lock_guard lock(mutex_);
  if (Entry* entry = Find(report)) {
    entry->in_work = false;
    entry->delivered = delivered;
  }
  Save();
}

std::vector<Json> OrderJournal::TakeOpen() {
  std::lock_guard lock(mutex_);
  std::vector<Json> reports;
  for (Entry& entry : entries_) {
    if (entry.in_work || entry.delivered) continue;
    entry.in_work = true;
    reports.push_back(entry.report);
  }
  return reports;
}

/// The old file stays until the new one is complete.
bool OrderJournal::Save() {
  Json stored = Json::array();
  for (const Entry& entry : entries_)
    stored.push_back(
        {{"report", entry.report}, {"order", entry.order}, {"delivered", entry.delivered}});
  const std::string text = stored.dump(-1, ' ', false, Json::error_handler_t::replace);
  const std::string next = path_ + ".new";
  if (WriteAll(next, text) && rename(next.c_str(), path_.c_str()) == 0) return true;
  LogError(LOG_QMF, "[{}] Cannot write {}: {}", kTag, path_, ErrnoToString(errno));
  return false;
}
