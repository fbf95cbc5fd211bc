#include "session/farewell.h"

#include <future>
#include <system_error>

#include "base/logger.h"
#include "sessiontable/command_msg.h"

void SayFarewell(const std::vector<StreamPtr>& viewers, int reason) {
  const CommandMsg farewell = {.type = CMD_DISCONNECT, .wparam = static_cast<uint32_t>(reason)};
  std::vector<std::future<void>> told;
  try {
    for (const StreamPtr& viewer : viewers) {
      told.push_back(std::async(std::launch::async, [&farewell, &viewer] {
        viewer->send_tlv(TLV_CMD_S2C, &farewell, sizeof farewell);
      }));
    }
  } catch (const std::system_error& error) {  // no thread to be had
    LogError(LOG_QMF, "[Control] Viewers leave without a word: {}", error.what());
  }
  const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(2);
  for (const auto& sender : told) sender.wait_until(deadline);
  for (const StreamPtr& viewer : viewers) viewer->close();  // wakes those who still send
}
