#include "base/within.h"

#include <map>
#include <mutex>
#include <set>

namespace {

constexpr size_t kMostOfOneUser = 8;

struct GivenUpCalls {
  std::mutex mutex;  // guards what follows
  std::map<uid_t, std::multiset<std::string>> of_user;
  unsigned ended = 0;
};
GivenUpCalls& Calls() {
  static auto* calls = new GivenUpCalls;  // some never end
  return *calls;
}

}  // namespace

GivenUpCall::GivenUpCall(uid_t user, std::string what) : user_(user), what_(std::move(what)) {
  std::lock_guard lock(Calls().mutex);
  Calls().of_user[user_].insert(what_);
}

GivenUpCall::~GivenUpCall() {
  std::lock_guard lock(Calls().mutex);
  auto& of_user = Calls().of_user;
  auto& calls = of_user[user_];
  calls.erase(calls.find(what_));
  if (calls.empty()) of_user.erase(user_);
  ++Calls().ended;
}

bool GivenUpCall::Hangs(uid_t user, const std::string& what) {
  std::lock_guard lock(Calls().mutex);
  const auto calls = Calls().of_user.find(user);
  return calls != Calls().of_user.end() &&
         (calls->second.size() >= kMostOfOneUser || calls->second.contains(what));
}

unsigned GivenUpCall::CountEnded() {
  std::lock_guard lock(Calls().mutex);
  return Calls().ended;
}
