#include <gtest/gtest.h>
#include <signal.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <xcb/xcb.h>

#include <filesystem>
#include <fstream>
#include <thread>
#include <vector>

#include "base/process.h"
#include "desktop/screen_lock.h"
#include "desktop/x_connect.h"

namespace {

/// Programs that stand in for those of the desktop: each writes down its arguments and then
/// does what the test says.
class CommandTest : public testing::Test {
 protected:
  CommandTest() {
    std::filesystem::create_directory(directory_);
    SetProcessEnv("PATH", directory_ + ":" + GetProcessEnv("PATH").value_or(""));
  }
  ~CommandTest() override { std::filesystem::remove_all(directory_); }

  void Install(const std::string& name, const std::string& script) {
    std::string path = directory_ + "/" + name;
    std::ofstream(path) << "#!/bin/sh\nprintf '%s|' \"$@\" >> " << directory_ << "/calls\n"
                        << "echo >> " << directory_ << "/calls\n"
                        << script << "\n";
    std::filesystem::permissions(path, std::filesystem::perms::owner_all);
  }
  std::vector<std::string> Calls() {
    std::vector<std::string> calls;
    std::ifstream file(directory_ + "/calls");
    for (std::string line; std::getline(file, line);) calls.push_back(line);
    return calls;
  }

  const std::string directory_ = testing::TempDir() + "/desktop" + std::to_string(getpid());
  Systemd::Session session_{.id = "c1",
                            .seat = "seat0",
                            .display = ":1; touch hacked",
                            .xauthority = "/home/o'neil/.Xauthority",
                            .user = "ann",
                            .dbus_session_bus_address = "unix:path=/bus",
                            .active = true,
                            .session_class = "user"};
};

TEST_F(CommandTest, LocksByTheFirstWayThatWorks) {
  Install("runuser", "case \"$*\" in *org.kde.*) exit 0;; esac; exit 1");
  EXPECT_TRUE(LockScreen(session_));
  auto calls = Calls();
  ASSERT_EQ(calls.size(), 3u);
  EXPECT_EQ(calls[2],
            "-u|ann|--|/usr/bin/env|DISPLAY=:1; touch hacked|XAUTHORITY=/home/o'neil/.Xauthority|"
            "DBUS_SESSION_BUS_ADDRESS=unix:path=/bus|dbus-send|--session|--reply-timeout=3000|"
            "--print-reply=literal|--type=method_call|--dest=org.kde.ScreenSaver|"
            "/org/kde/ScreenSaver|org.kde.ScreenSaver.Lock|");
}

TEST_F(CommandTest, FallsBackToTheDisplayManager) {
  Install("runuser", "exit 1");
  Install("xdg-screensaver", "exit 1");
  Install("dm-tool", "test \"$XDG_SEAT_PATH\" = /org/freedesktop/DisplayManager/Seat0");
  EXPECT_TRUE(LockScreen(session_));
  EXPECT_EQ(Calls().back(), "lock|");
}

TEST_F(CommandTest, AsksWhetherTheScreenIsIdleOrLocked) {
  Install("loginctl", "echo IdleHint=yes; echo LockedHint=no");
  Install("runuser", "case \"$*\" in *mate*GetActive|*-time) echo 'boolean true, locked';; esac");
  EXPECT_TRUE(GetSessionIdleHint(session_));
  EXPECT_FALSE(GetSessionLockedHint(session_));
  EXPECT_TRUE(GetSessionScreenSaverActive(session_));
  EXPECT_TRUE(GetXScreenSaverLocked(session_));
}

TEST_F(CommandTest, LeavesTheLoginScreenAlone) {
  Install("runuser", "");
  Install("loginctl", "echo IdleHint=yes");
  session_.session_class = "greeter";
  EXPECT_FALSE(LockScreen(session_));
  EXPECT_FALSE(GetSessionIdleHint(session_));
  EXPECT_FALSE(GetSessionScreenSaverActive(session_));
  EXPECT_TRUE(Calls().empty());
}

/// A display whose server takes connections and says nothing.
TEST(ConnectX, GivesUpASilentServer) {
  const int number = 7000 + getpid() % 1000;
  sockaddr_un address = {.sun_family = AF_UNIX};
  snprintf(address.sun_path, sizeof(address.sun_path), "/tmp/.X11-unix/X%d", number);
  std::filesystem::create_directories("/tmp/.X11-unix");
  const UniqueFd server(socket(AF_UNIX, SOCK_STREAM, 0));
  ASSERT_EQ(bind(server.get(), reinterpret_cast<sockaddr*>(&address), sizeof(address)), 0);
  ASSERT_EQ(listen(server.get(), 0), 0);

  SetProcessEnv("DISPLAY", ":" + std::to_string(number));
  const std::string key = testing::TempDir() + "/key" + std::to_string(getpid());
  std::ofstream(key).close();
  std::filesystem::resize_file(key, uint64_t{1} << 40);  // nobody should read all of it
  SetProcessEnv("XAUTHORITY", key);
  std::vector<std::thread> clients;  // more than the server's queue takes
  for (int i = 0; i < 3; ++i)
    clients.emplace_back([] {
      xcb_connection_t* connection = ConnectX(nullptr);
      EXPECT_NE(xcb_connection_has_error(connection), 0);
      xcb_disconnect(connection);
    });
  GetProcessEnv("DISPLAY");  // nobody keeps the environment locked
  for (std::thread& client : clients) client.join();
  std::filesystem::remove(address.sun_path);
  std::filesystem::remove(key);
}

/// What that user listens on, by the display's path or by the abstract address of the same name.
UniqueFd ListenAs(uid_t user, const std::string& path, bool abstract) {
  sockaddr_un address = {.sun_family = AF_UNIX};
  path.copy(address.sun_path + abstract, path.size());
  const auto size = static_cast<socklen_t>(offsetof(sockaddr_un, sun_path) + 1 + path.size());
  UniqueFd server(socket(AF_UNIX, SOCK_STREAM, 0));
  EXPECT_EQ(bind(server.get(), reinterpret_cast<sockaddr*>(&address), size), 0);
  if (!abstract) chmod(path.c_str(), 0777);
  EXPECT_EQ(seteuid(user), 0);
  EXPECT_EQ(listen(server.get(), 1), 0);
  EXPECT_EQ(seteuid(0), 0);
  return server;
}

TEST(ConnectX, BelievesAnotherAccountsDisplayOnlyByItsPathAndWithoutRoot) {
  constexpr uid_t kNobody = 0, kOwner = 1234, kUser = 1235, kThief = 1236;
  const std::string number = std::to_string(7000 + getpid() % 1000);
  const std::string path = "/tmp/.X11-unix/X" + number;
  std::filesystem::create_directories("/tmp/.X11-unix");
  const struct {
    uid_t abstract, path, client;
    bool believed;
  } cases[] = {{kNobody, kOwner, kUser, true},
               {kOwner, kNobody, kUser, false},
               {kNobody, kOwner, 0, false},
               {kOwner, kOwner, kUser, true},
               {kOwner, kThief, kUser, false}};
  for (const auto& c : cases) {
    std::vector<UniqueFd> servers;
    if (c.abstract != kNobody) servers.push_back(ListenAs(c.abstract, path, true));
    if (c.path != kNobody) servers.push_back(ListenAs(c.path, path, false));
    const pid_t client = fork();
    if (client == 0) {
      if (setuid(c.client) != 0) _exit(1);
      SetDisplayLimits({.server = kUser});
      ConnectX((":" + number).c_str());
      _exit(0);
    }
    bool believed = false;
    for (const UniqueFd& server : servers) {
      char greeting;
      const UniqueFd connection(accept(server.get(), nullptr, nullptr));
      believed |= read(connection.get(), &greeting, 1) == 1;
    }
    EXPECT_EQ(believed, c.believed) << c.abstract << " " << c.path << " " << c.client;
    kill(client, SIGKILL);
    waitpid(client, nullptr, 0);
    std::filesystem::remove(path);
  }
}

}  // namespace
