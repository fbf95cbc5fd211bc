#include "dragdrop/xdnd_target.h"

#include <gtest/gtest.h>

#include <future>

#include "capture/testing/x_server.h"
#include "clipboard/x_events.h"
#include "dragdrop/xdnd.h"

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
using Tree = XReply<xcb_query_tree_reply_t>;

TEST(XdndTarget, AsksFromWithinTheWindowThatIsDraggedOver) {
  const auto server = XServer::Virtual(64, 64);
  XdndTarget target;
  ASSERT_TRUE(target.Open());

  Xcb xcb;
  const auto connection = xcb.connect();
  const auto look = [&](xcb_window_t window) {
    return Tree(
        xcb_query_tree_reply(connection.get(), xcb_query_tree(connection.get(), window), nullptr));
  };
  const Tree windows = look(xcb.get_root_window());
  ASSERT_EQ(windows->children_len, 1);
  const xcb_window_t over = *xcb_query_tree_children(windows.get());
  const xcb_window_t source = xcb.create_window("source", 0, nullptr);
  xcb.set_selection_owner(source, xcb.intern_atom("XdndSelection", true), XCB_CURRENT_TIME);
  SendXdnd(xcb, over, "XdndEnter", {source, kXdndVersion << 24});
  SendXdnd(xcb, over, "XdndPosition", {source});
  auto list = std::async(std::launch::async, [&] { return target.Tick(); });

  const auto event = WaitForXEvent(xcb, Clock::now() + 10s);
  ASSERT_TRUE(event);
  ASSERT_EQ(XEventType(*event), XCB_SELECTION_REQUEST);
  const auto& request = reinterpret_cast<const xcb_selection_request_event_t&>(*event);
  EXPECT_EQ(look(request.requestor)->parent, over);
  xcb.change_property(XCB_PROP_MODE_REPLACE, request.requestor, request.property, request.target, 8,
                      9, "file:///a");
  SendSelectionNotify(xcb, request, request.property);
  EXPECT_EQ(list.get(), "file:///a");
}

}  // namespace
