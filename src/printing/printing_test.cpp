#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "base/test_dir.h"
#include "printing/finished_documents.h"
#include "printing/pdf_folder.h"

namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;

class PrintingTest : public testing::Test {
 protected:
  std::string Path(const std::string& name) { return directory_.path() + "/" + name; }
  void Append(const std::string& name, const std::string& text) {
    std::ofstream(Path(name), std::ios::app) << text;
  }
  TestDir directory_;
};

TEST_F(PrintingTest, TheFolderFollowsTheConfiguration) {
  Systemd::Session user;
  user.user = "root";
  user.home = directory_.path();
  const struct {
    std::string configuration, folder;
  } cases[] = {
      {"Out ${HOME}/PDF\n", user.home + "/PDF"},
      {"#Out /a\nOut /b/${USER}/${USER}\r\nOutput /c\n", "/b/root/root"},
      {"Out /a\n \tOUT\t  /b c\t\n", "/b c\t"},
      {"Out ${DESKTOP}", user.home + "/Desktop"},
      {"Label 1\nOut \n", "/var/spool/cups-pdf/root"},
      {"Out /plain", "/plain"},
      {"Out /x$LOGNAME/$(touch " + Path("run") + ")`id`\"\\",
       "/xroot/$(touch " + Path("run") + ")`id`\"\\"},
  };
  for (const auto& c : cases) {
    fs::remove(Path("conf"));
    Append("conf", c.configuration);
    EXPECT_EQ(FindPdfFolder(user, Path("conf")), c.folder);
  }
  EXPECT_FALSE(fs::exists(Path("run")));
  EXPECT_EQ(FindPdfFolder({}, Path("conf")), "");
  EXPECT_EQ(FindPdfFolder(user, Path("missing")), "/var/spool/cups-pdf/root");
}

TEST_F(PrintingTest, AJobsDocumentIsKnownByNumberOrTime) {
  const time_t now = time(nullptr);
  for (const char* name : {"a-job_12.pdf", "b-job_1.pdf", "c.txt"}) Append(name, "x");
  EXPECT_EQ(FindJobPdf(directory_.path(), 1, now), Path("b-job_1.pdf"));
  EXPECT_EQ(FindJobPdf(directory_.path(), 2, now), "");
  Append("plain.pdf", "x");
  EXPECT_EQ(FindJobPdf(directory_.path(), 2, now), Path("plain.pdf"));
  EXPECT_EQ(FindJobPdf(directory_.path(), 1, now - 10), "");
  EXPECT_EQ(FindJobPdf(Path("missing"), 1, now), "");
}

TEST_F(PrintingTest, TheLogIsReadOnAcrossRotations) {
  const std::string finished = "Mon  [STATUS] PDF creation successfully finished for ann\n";
  const auto created = [](const std::string& name) {
    return "Mon  [DEBUG] output filename created: " + name + "\n";
  };
  Append("log", created("/before") + finished);
  PrintLog log(Path("log")), later(Path("none"));
  EXPECT_THAT(log.Poll("/pdf"), ElementsAre());
  Append("log", created("/a b") + created("/c") + "PDF creation succ");
  EXPECT_THAT(log.Poll("/pdf"), ElementsAre());
  Append("log", "essfully finished\n" + finished + created("/home/ann/secret/d") + finished);
  EXPECT_THAT(log.Poll("/pdf"), ElementsAre("/pdf/c", "/pdf/d"));

  // Some lines repeat the title, which anybody may choose.
  for (const std::string& title : {created("/secret"), finished})
    Append("log", "Mon  [DEBUG] found title in ps code: " + title);
  Append("log", "output filename created: /secret\n" + finished);
  EXPECT_THAT(log.Poll("/pdf"), ElementsAre());

  Append("log", created("/e") + finished);
  fs::rename(Path("log"), Path("log.1"));
  EXPECT_THAT(log.Poll("/pdf"), ElementsAre("/pdf/e"));
  Append("log", created("/f") + finished);
  EXPECT_THAT(log.Poll("/pdf"), ElementsAre("/pdf/f"));

  EXPECT_FALSE(later.exists());
  Append("none", created("/first") + finished);
  EXPECT_TRUE(later.exists());
  EXPECT_THAT(later.Poll("/pdf"), ElementsAre("/pdf/first"));
}

}  // namespace
