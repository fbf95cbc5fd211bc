"""Shows a remote session on one machine: a desktop, the service, a cloud and a viewer.

Usage: demo.py STAGE CLOCK_WINDOW OUTPUT_DIR [--keep]
"""

import argparse
import pathlib
import shutil
import statistics
import sys
import tempfile
import time
from concurrent.futures import ThreadPoolExecutor

from file_window import FileWindow, make_folder
from host import Cloud, Host
from machine import SYSTEM_BUS, Desktop, Processes, enter_namespaces, start_bus, wait_for

sys.path.insert(0, str(pathlib.Path(__file__).parent / "peers"))
from files import recv_line, send_line  # noqa: E402
from recording import Recording  # noqa: E402
from sharing import CAPABILITIES, FEATURES, SharingViewer  # noqa: E402
from viewer import SHARING, Viewer  # noqa: E402

CLOCK = (800, 80)
CHAT_PLACE = (860, 156)
ENTER = (0x0D, 0x1C)
CHAT = 27  # the message that asks for admission to a chat
LINE = "echo Hello from the viewer"


def say(text):
    print(text, flush=True)


def furnish(desktop, clock_window):
    """A terminal to type into, something that moves, and a tone."""
    desktop.spawn("xsetroot", "-solid", "#20445c").wait()
    desktop.spawn("xterm", "-geometry", "72x24+60+80", "-fa", "DejaVu Sans Mono", "-fs", "12",
                  "-T", "Terminal", "-e", "sh", "-i")
    # Its user may not be able to read the folder that it was built in.
    desktop.spawn(shutil.copy(clock_window, desktop.home), *CLOCK)
    desktop.spawn("ffplay", "-nodisp", "-loglevel", "quiet", "-f", "lavfi",
                  "sine=frequency=440,volume=0.3")


def show(viewer):
    begin = time.monotonic()
    session = viewer.open(FEATURES, CAPABILITIES)
    if session.result != 0:
        raise SystemExit(f"The service refused the viewer: {session.result}")
    recording = Recording(session)
    recording.take(0)
    say(f"The viewer is in after {time.monotonic() - begin:.1f} s. It clicks into the terminal "
        "and types.")
    session.click(300, 300)
    recording.take(1)
    for letter in LINE:
        session.type(letter)
        recording.take(0.1)
    session.press(*ENTER)
    recording.take(3)
    return session, recording


def share(desktop, relay, session):
    """Copies on one side and pastes on the other."""
    wait_for(lambda: session.clipboard_on)
    session.copy("Copied by the viewer")
    wait_for(lambda: desktop.paste() == "Copied by the viewer")
    say(f'The viewer copied a text. A program of the desktop pastes: "{desktop.paste()}"')
    desktop.copy("Copied on the desktop")
    say(f'That program copied a text. The viewer pastes: "{session.paste()}"')

    viewer = SharingViewer(relay, session)
    folder = make_folder(desktop, "Shared")
    window = FileWindow(desktop, "thunar", folder)
    viewer.copy({"from-viewer.txt": b"A file of the viewer"})
    wait_for(lambda: desktop.paste("text/uri-list"))
    window.paste()
    file = folder / "from-viewer.txt"
    wait_for(lambda: file.exists() and file.stat().st_size)
    say(f'The viewer copied a file. The file manager pastes it: {file} holds "{file.read_text()}"')
    window.copy_until(lambda: viewer.find("updateClipboard"))
    copied = viewer.find("updateClipboard")["files"][0]
    content = viewer.channel.download(copied["copyPath"]).decode()
    say(f'The file manager copied it again. The viewer fetches {copied["fileName"]}, which holds '
        f'"{content}"')


def chat(desktop, viewer, program):
    """A line from each side. The service would start the window by systemd, which isn't here."""
    desktop.spawn(shutil.copy(program, desktop.home), "-s", "QMChat.sock")
    # The service's end of a connection has the same name as the socket that waits for more.
    wait_for(lambda: pathlib.Path("/proc/net/unix").read_text().count("@QMChat.sock") > 1)
    link, _, _ = viewer.open_channel("chat", CHAT, displayName="Bob")
    send_line(link, "May I help you?")
    desktop.spawn("xdotool", "search", "--sync", "--onlyvisible", "--name", "Chat",
                  "windowmove", *map(str, CHAT_PLACE), "windowfocus", "--sync").wait()
    desktop.spawn("xdotool", "type", "Yes, please!").wait()
    desktop.spawn("xdotool", "key", "Return").wait()
    say(f'The viewer opens a chat and asks "May I help you?". The window answers: '
        f'"{recv_line(link)}"')
    return link


def work_together(desktop, relay, session, stage):
    share(desktop, relay, session)
    return chat(desktop, Viewer(relay), stage / "QMChat")


def main():
    parser = argparse.ArgumentParser()
    parser.add_argument("stage", type=pathlib.Path)
    parser.add_argument("clock_window", type=pathlib.Path)
    parser.add_argument("output", type=pathlib.Path)
    parser.add_argument("--keep", action="store_true")
    options = parser.parse_args()

    place = pathlib.Path(tempfile.mkdtemp(prefix="quillmere-demo-"))
    processes = Processes()
    ends = [lambda: shutil.rmtree(place, ignore_errors=True), processes.end]
    try:
        say("Starting a desktop, with a terminal, a clock and a tone.")
        start_bus(processes, SYSTEM_BUS)
        desktop = Desktop("ann", 4711)
        ends.append(desktop.end)
        furnish(desktop, options.clock_window)
        desktop.activate()

        say("Starting the cloud (back end and relay) and the service, all on this machine.")
        cloud = Cloud(place)
        cloud.backend.permission = SHARING
        ends.append(cloud.end)
        host = Host(options.stage, place / "program", cloud)
        ends.append(host.end)
        host.start()
        cloud.backend.wait_for("POST /service")
        say("The service has logged in. A viewer asks the relay for this computer.")

        session, recording = show(Viewer(cloud.relay))
        with ThreadPoolExecutor() as pool:
            work = pool.submit(work_together, desktop, cloud.relay, session, options.stage)
            while not work.done():
                recording.take(0.1)
        chat_link = work.result()
        recording.take(1)
        options.output.mkdir(parents=True, exist_ok=True)
        recording.save_picture(options.output / "screen.png")
        recording.save_video(options.output / "session.mp4", options.stage / "libcelt0.so.0")
        delays = recording.delays(*CLOCK)
        say(f"Received {len(recording.pictures)} pictures and {len(recording.packets)} packets of "
            f"sound: {recording.fps:.0f} pictures per second, "
            f"{statistics.median(delays):.0f} ms from drawing to arrival (median).")
        say(f"Look at {options.output}/screen.png and {options.output}/session.mp4")

        if options.keep:
            say(f"Everything goes on until Ctrl-C; screen.png is renewed every second.\n"
                f"The desktop is display {desktop.display}, the service's log is "
                f"{place}/program/log/qmf.log")
            recording.follow(options.output / "screen.png")
        chat_link.close()
        session.end()
    except KeyboardInterrupt:
        say("")
    finally:
        say("Ending all that was started.")
        for end in reversed(ends):
            end()


if __name__ == "__main__":
    enter_namespaces()
    main()
