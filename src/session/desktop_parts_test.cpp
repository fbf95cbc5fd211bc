#include "session/desktop_parts.h"

#include <xcb/xcb.h>

#include <cstdlib>

#include "session/testing/controller_fixture.h"

namespace {

std::pair<int, int> Pointer() {
  xcb_connection_t* x = xcb_connect(nullptr, nullptr);
  const xcb_window_t root = xcb_setup_roots_iterator(xcb_get_setup(x)).data->root;
  auto* reply = xcb_query_pointer_reply(x, xcb_query_pointer(x, root), nullptr);
  const std::pair<int, int> position(reply->root_x, reply->root_y);
  free(reply);
  xcb_disconnect(x);
  return position;
}

class DesktopPartsTest : public ControllerTest {
 protected:
  DesktopPartsTest() { Start({.parts = MakeDesktopParts()}); }

  /// The next picture, asked for as viewers do.
  static std::string ReceivePicture(const TestViewer& viewer) {
    viewer.Send(std::string("\0\0\x34\x12", 4), TLV_VIDEO1);
    std::string picture = viewer.Receive(TLV_VIDEO1, 10);
    ByteReader reader(picture.data(), picture.size());
    const size_t size = 4 + reader.U32Le();
    while (picture.size() < size) {
      const std::string more = viewer.Receive(TLV_VIDEO1, 10);
      if (more.empty()) return "";
      picture += more;
    }
    return picture.substr(4);
  }
};

TEST_F(DesktopPartsTest, ViewerSeesAndOperatesTheDesktop) {
  TestViewer viewer;
  ASSERT_TRUE(Open(viewer, {.features = 0x30}));
  Introduce(viewer);
  EXPECT_EQ(ReceivePicture(viewer).substr(0, 5), std::string("\0\0\0\1\x67", 5));
  EXPECT_GE(viewer.Receive(TLV_DATA_S2C).size(), 1460u);  // the monitors, or the host's settings

  std::string move;
  PutLe(move, 10, 4);
  PutLe(move, 0, 4);
  PutLe(move, 200 << 16 | 100, 4);
  viewer.Send(move, TLV_CONTROL);
  EXPECT_TRUE(Eventually([] { return Pointer() == std::pair(100, 200); }));
  controller_->DisconnectAll(DISCONNECT_BY_USER);
  EXPECT_TRUE(AllGone({&viewer}));
}

/// Two viewers at once, who vanish while parts are made, while they start, and in mid-picture.
TEST_F(DesktopPartsTest, ViewersVanishAtAnyMoment) {
  std::vector<std::thread> viewers;
  for (int i = 0; i < 2; ++i) {
    viewers.emplace_back([i] {
      for (int round = 0; round < 8; ++round) {
        TestViewer viewer;
        std::thread leaving([&viewer, pause = (round * 2 + i) * 25] {
          std::this_thread::sleep_for(std::chrono::milliseconds(pause));
          viewer.link->Close();
        });
        if (Open(viewer, {.features = 0x30})) {
          while (viewer.link->IsConnected()) ReceivePicture(viewer);
        }
        leaving.join();
      }
    });
  }
  for (auto& viewer : viewers) viewer.join();
  EXPECT_TRUE(controller_->Stop());
}

}  // namespace
