#pragma once

#include <functional>

#include "datachannel/data_ch_process.h"
#include "presession/pre_session_channel.h"

/// A viewer chats with the desktop user. Each line is an item file, in both directions.
class PreSessionChat : public PreSessionChannel {
 public:
  /// Shows a line of the viewer in the chat window; false when there is none.
  using ShowLine = std::function<bool(const std::string& session_id, const std::string& user,
                                      const std::string& text)>;

  PreSessionChat(const Stream& connection, const Json& viewer, bool rmm, ShowLine show_line);

  void Run() override;
  /// Sends a line of the desktop user.
  bool SendMessage(const std::string& text);

 private:
  bool OnItem(const std::string& path);

  const ShowLine show_line_;
  const Stream received_;
  const std::shared_ptr<CDataCHProcess> items_;
};
