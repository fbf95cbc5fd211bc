// Speed of files over a relay connection on loopback, beside curl, which fetches and sends the same
// files over the same TLS.

#include <fcntl.h>
#include <fmt/format.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <openssl/ssl.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <cstdio>
#include <deque>
#include <functional>
#include <future>
#include <string>
#include <thread>
#include <vector>

#include "base/byte_reader.h"
#include "base/process.h"
#include "base/test_dir.h"
#include "relay/relay_connection.h"
#include "relay/testing/test_relay.h"
#include "transfer/cloud_file_stream_send_handler.h"
#include "transfer/cloud_file_task_manager.h"
#include "transfer/ftc_record_reader.h"

namespace {

using std::chrono::steady_clock;

constexpr size_t kPiece = 1 << 20;
constexpr size_t kViewerWrite = 1 << 16;
constexpr size_t kViewerFrame = (1 << 16) - kTlvHeaderSize;  // fills its TLS records
constexpr int kRounds = 3;

struct Files {
  const char* name;
  int count;
  size_t size;
  size_t block_size;
};
constexpr Files kLarge{"files-large", 1, size_t{1} << 30, 2147484};
constexpr Files kSmall{"files-small", 1000, 10000, 204800};

double Seconds(const std::function<void()>& work) {
  const auto start = steady_clock::now();
  work();
  return std::chrono::duration<double>(steady_clock::now() - start).count();
}

void Require(bool condition, const char* what) {
  if (condition) return;
  fmt::print(stderr, "{} failed\n", what);
  exit(1);
}

/// The next link, without waiting for more to send.
RelayPeer Accept(TestRelay& relay) {
  RelayPeer peer = relay.Accept();
  const int on = 1;
  setsockopt(peer.fd(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
  return peer;
}

/// A file transfer channel of the host, served as the service does it.
class Host {
 public:
  explicit Host(const std::shared_ptr<RelayConnection>& connection)
      : stream_(std::make_shared<socket_stream_virtual>(TLV_FILE, connection, true)),
        sender_(stream_),
        transfers_(
            {.user = [] { return UserAccount::Find(geteuid()); },
             .answer = [this](int, FtcText json,
                              FileBlock data) { sender_.Push(std::move(json), std::move(data)); },
             .finished = nullptr,
             .desktop_upload = nullptr}),
        reader_([this] {
          stream_->Admit();
          FtcRecordReader reader(stream_);
          while (sender_.WaitForRoom() && reader.Read() == FtcRecordReader::Result::Record)
            transfers_.AddAction(1, 1, reader.json(), reader.data());
        }) {}
  ~Host() {
    stream_->close();
    reader_.join();
  }

 private:
  const std::shared_ptr<socket_stream_virtual> stream_;
  CCloudFileStreamSendHandler sender_;
  CCloudFileTaskManager transfers_;
  std::thread reader_;
};

/// The viewer's end, which has several requests on their way.
class Viewer {
 public:
  explicit Viewer(RelayPeer peer) : peer_(std::move(peer)) {}

  void Send(const std::string& json, std::string_view data = {}) {
    std::string payload;
    PutLe(payload, json.size(), 4);
    PutLe(payload, data.size(), 4);
    payload += json;
    do {
      const size_t piece = std::min(data.size(), kViewerFrame - payload.size());
      payload += data.substr(0, piece);
      data.remove_prefix(piece);
      const std::string frame = Frame(TLV_FILE, payload);
      size_t written = 0;
      Require(SSL_write_ex(peer_.session().get(), frame.data(), frame.size(), &written) == 1,
              "sending");
      payload.clear();
    } while (!data.empty());
  }
  /// The next answer; its data goes into the file.
  std::string Receive(int file = -1, off_t offset = 0) {
    const std::string header = Take(8);
    ByteReader lengths(header.data(), header.size());
    const std::string json = Take(lengths.U32Le());
    // The frames are short: written one by one they would measure this viewer, not the host.
    for (size_t left = lengths.U32Le(); left > 0;) {
      const std::string piece = Take(std::min(left, kViewerWrite));
      Require(
          pwrite(file, piece.data(), piece.size(), offset) == static_cast<ssize_t>(piece.size()),
          "writing");
      offset += static_cast<off_t>(piece.size());
      left -= piece.size();
    }
    Require(json.find("error") == json.npos, json.c_str());
    return json;
  }

 private:
  std::string Take(size_t size) {
    std::string bytes;
    bytes.reserve(size);
    while (bytes.size() < size) bytes += Payload(size - bytes.size());
    return bytes;
  }
  /// Some of the next frame's payload.
  std::string_view Payload(size_t most) {
    if (frame_left_ == 0) {
      std::string header;
      while (header.size() < kTlvHeaderSize) header += Raw(kTlvHeaderSize - header.size());
      frame_left_ = static_cast<uint8_t>(header[2]) | size_t{static_cast<uint8_t>(header[3])} << 8;
    }
    const std::string_view piece = Raw(std::min(most, frame_left_));
    frame_left_ -= piece.size();
    return piece;
  }
  std::string_view Raw(size_t most) {
    if (rest_.empty()) {
      size_t got = 0;
      Require(SSL_read_ex(peer_.session().get(), buffer_.data(), buffer_.size(), &got) == 1,
              "receiving");
      rest_ = {buffer_.data(), got};
    }
    const std::string_view piece = rest_.substr(0, most);
    rest_.remove_prefix(piece.size());
    return piece;
  }

  RelayPeer peer_;
  std::vector<char> buffer_ = std::vector<char>(65536);
  std::string_view rest_;
  size_t frame_left_ = 0;
};

std::string Request(const char* name, int file) {
  return fmt::format(R"({{"request":"{}","fileID":"{}")", name, file);
}
std::string Begin(const char* name, int file, const std::string& path) {
  return fmt::format(R"({},"fileName":"{}","fullPath":"{}")", Request(name, file), file, path);
}
std::string Block(const char* name, int file, size_t block) {
  return fmt::format(R"({},"blockID":"{}"}})", Request(name, file), block);
}
size_t Blocks(const Files& files) { return (files.size + files.block_size - 1) / files.block_size; }

/// Asks for everything, with `kAhead` answers outstanding; `step` sends one request.
template <typename Ask, typename Take>
void Pipeline(size_t count, size_t ahead, Ask ask, Take take) {
  for (size_t asked = 0, taken = 0; taken < count; ++taken) {
    for (; asked < count && asked < taken + ahead; ++asked) ask(asked);
    take(taken);
  }
}

void Download(Viewer& viewer, const Files& files, const std::string& from, const std::string& to) {
  const size_t blocks = Blocks(files);
  // For each file: its description, its blocks and its end.
  const size_t steps = blocks + 2;
  int file = -1;
  Pipeline(
      files.count * steps, files.count > 1 ? 48 : 4,
      [&](size_t step) {
        const int number = static_cast<int>(step / steps);
        const size_t part = step % steps;
        viewer.Send(part == 0 ? Begin("downloadFile", number, from + std::to_string(number)) + "}"
                    : part <= blocks ? Block("downloadBlock", number, part - 1)
                                     : Request("closeFile", number) + "}");
      },
      [&](size_t step) {
        const size_t part = step % steps;
        if (part == 0)
          file = open((to + std::to_string(step / steps)).c_str(), O_WRONLY | O_CREAT, 0600);
        viewer.Receive(file, static_cast<off_t>((part - 1) * files.block_size));
        if (part > blocks) close(file);
      });
}

void Upload(Viewer& viewer, const Files& files, const std::string& from, const std::string& to) {
  const size_t blocks = Blocks(files);
  const size_t steps = blocks + 2;
  std::string data;
  Pipeline(
      files.count * steps, files.count > 1 ? 48 : 4,
      [&](size_t step) {
        const int number = static_cast<int>(step / steps);
        const size_t part = step % steps;
        if (part == 0)
          return viewer.Send(fmt::format(R"({},"fileSize":{},"blockSize":{}}})",
                                         Begin("uploadFile", number, to + std::to_string(number)),
                                         files.size, files.block_size));
        if (part > blocks) return viewer.Send(Request("closeFile", number) + "}");
        const size_t offset = (part - 1) * files.block_size;
        data.resize(std::min(files.block_size, files.size - offset));
        const UniqueFd file(open((from + std::to_string(number)).c_str(), O_RDONLY));
        Require(pread(file.get(), data.data(), data.size(), static_cast<off_t>(offset)) ==
                    static_cast<ssize_t>(data.size()),
                "reading");
        viewer.Send(Block("uploadBlock", number, part - 1), data);
      },
      [&](size_t) { viewer.Receive(); });
}

/// Serves curl one connection: GET and PUT of files below `directory`.
void ServeCurl(RelayPeer peer, const std::string& directory) {
  SSL* session = peer.session().get();
  std::vector<char> buffer(65536);
  size_t got = 0, written = 0;
  while (true) {
    std::string header;
    while (header.find("\r\n\r\n") == header.npos) {
      if (SSL_read_ex(session, buffer.data(), 1, &got) != 1) return;
      header += buffer[0];
    }
    const size_t name = header.find('/');
    const std::string path = directory + header.substr(name, header.find(' ', name) - name);
    if (header.starts_with("GET")) {
      const UniqueFd file(open(path.c_str(), O_RDONLY));
      struct stat status{};
      fstat(file.get(), &status);
      const std::string answer =
          fmt::format("HTTP/1.1 200 OK\r\nContent-Length: {}\r\n\r\n", status.st_size);
      SSL_write_ex(session, answer.data(), answer.size(), &written);
      for (ssize_t size; (size = read(file.get(), buffer.data(), buffer.size())) > 0;)
        if (SSL_write_ex(session, buffer.data(), static_cast<size_t>(size), &written) != 1) return;
    } else {
      const UniqueFd file(open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0600));
      const char* length = "Content-Length: ";
      size_t left = std::stoul(header.substr(header.find(length) + strlen(length)));
      for (; left > 0; left -= got) {
        if (SSL_read_ex(session, buffer.data(), std::min(left, buffer.size()), &got) != 1) return;
        Require(write(file.get(), buffer.data(), got) == static_cast<ssize_t>(got), "writing");
      }
      const std::string answer = "HTTP/1.1 201 Created\r\nContent-Length: 0\r\n\r\n";
      SSL_write_ex(session, answer.data(), answer.size(), &written);
    }
  }
}

double Curl(TestRelay& relay, const std::string& directory, std::vector<std::string> arguments) {
  auto server = std::async(std::launch::async, [&] { ServeCurl(Accept(relay), directory); });
  arguments.insert(arguments.begin(), {"-sSk", "--http1.1", "-H", "Expect:"});
  return Seconds([&] {
    int status = 0;
    const pid_t curl = Spawn("curl", arguments, {});
    Require(curl > 0 && waitpid(curl, &status, 0) == curl && status == 0, "curl");
  });
}

void Measure(TestRelay& relay, Viewer& viewer, const Files& files) {
  const TestDir dir;
  const std::string source = dir.path() + "/f";
  std::string noise(kPiece, '\0');
  uint32_t state = 1;
  for (char& c : noise) c = static_cast<char>((state = state * 1664525 + 1013904223) >> 24);
  for (int i = 0; i < files.count; ++i) {
    const UniqueFd file(open((source + std::to_string(i)).c_str(), O_WRONLY | O_CREAT, 0600));
    for (size_t at = 0; at < files.size; at += kPiece)
      Require(write(file.get(), noise.data(), std::min(kPiece, files.size - at)) > 0, "filling");
  }
  const std::string url = fmt::format("https://localhost:{}/", relay.port());
  const std::string range = fmt::format("[0-{}]", files.count - 1);

  // In turns, so that whatever else the machine does slows both down alike.
  double down = 0, up = 0, curl_down = 0, curl_up = 0;
  for (int round = 0; round < kRounds; ++round) {
    const TestDir target;
    const std::string to = target.path() + "/";
    down += Seconds([&] { Download(viewer, files, source, to); });
    curl_down +=
        Curl(relay, dir.path(), {"--output-dir", to, "--remote-name-all", url + "f" + range});
    const TestDir other;
    up += Seconds([&] { Upload(viewer, files, source, other.path() + "/"); });
    curl_up += Curl(relay, other.path(), {"-T", source + range, url});
  }
  const double bytes = static_cast<double>(files.size) * files.count * kRounds;
  const auto row = [&](const char* direction, double own, double curl) {
    if (files.count == 1)
      fmt::print("1 GiB {}\t{:.0f} MB/s (curl {:.0f})\n", direction, bytes / own / 1e6,
                 bytes / curl / 1e6);
    else
      fmt::print("{} small files {}\t{:.2f} s (curl {:.2f})\n", files.count, direction,
                 own / kRounds, curl / kRounds);
  };
  row("to the viewer", down, curl_down);
  row("to the host", up, curl_up);
  fmt::print("ratio {} {:.2f}\n", files.name, (curl_down + curl_up) / (down + up));
  fflush(stdout);
}

}  // namespace

int main() {
  TestRelay relay;
  RelayInfo info("fileop", 0);
  info.fqdn_ = "localhost";
  info.port_ = relay.port();
  const auto connection = std::make_shared<RelayConnection>(info);
  auto connected = std::async(std::launch::async, [&] { return connection->Connect(); });
  Viewer viewer(Accept(relay));
  Require(connected.get(), "connecting");
  connection->Start(true);
  const Host host(connection);
  for (const Files& files : {kLarge, kSmall}) Measure(relay, viewer, files);
}
