#!/usr/bin/env python3
"""Tests the board with real network servers: dnsmasq, and atftpd if it is installed.

The board's Ethernet port is connected to a TAP device in a network namespace of its own. This needs no privileges if
the machine allows user namespaces. The test runs in real time.
"""
import os
import random
import select
import shutil
import subprocess
import sys
import tempfile
import time
import zlib

SKIPPED = 77
SERVER, BOARD = "10.9.0.1", "10.9.0.5"
PROMPT = "VEXOR> "
os.environ["PATH"] += ":/usr/sbin:/sbin"


def enter_namespace():
    """Restarts this program in a network namespace of its own."""
    if "IN_NAMESPACE" in os.environ:
        return
    enter = ["unshare", "--user", "--map-root-user", "--net"]
    if not os.path.exists("/dev/net/tun") or subprocess.run([*enter, "ip", "tuntap", "add", "dev", "board", "mode", "tap"],
                                                            capture_output=True).returncode:
        print("skipped: this machine allows no network namespace with a TAP device")
        sys.exit(SKIPPED)
    os.execvpe(enter[0], [*enter, sys.executable, *sys.argv], {**os.environ, "IN_NAMESPACE": "1"})


class Board:
    def __init__(self, build):
        self.process = subprocess.Popen([f"{build}/simboard", "--no-reboot", "--limit", "60", "--tap", "board"],
                                        stdin=subprocess.PIPE, stdout=subprocess.PIPE, stderr=subprocess.STDOUT)
        self.printed = ""
        self.wait_for("Hit any key")
        self.run("")

    def wait_for(self, text, patience=30):
        start, end = len(self.printed), time.monotonic() + patience
        while text not in self.printed[start:]:
            ready, _, _ = select.select([self.process.stdout], [], [], max(0, end - time.monotonic()))
            data = os.read(self.process.stdout.fileno(), 65536) if ready else b""
            assert data, f"the board did not print {text!r}:\n{self.printed}"
            self.printed += data.decode(errors="replace").replace("\r", "")
        return self.printed[start:]

    def run(self, command):
        self.process.stdin.write(command.encode() + b"\n")
        self.process.stdin.flush()
        return self.wait_for("\n" + PROMPT if command else PROMPT)

    def holds(self, content):
        return f"==> {zlib.crc32(content):08x}" in self.run("crc32 90000000 $filesize")


def main():
    enter_namespace()
    build = sys.argv[1] if len(sys.argv) > 1 else "build"
    for command in ("tuntap add dev board mode tap", f"addr add {SERVER}/24 dev board", "link set board up"):
        subprocess.run(["ip", *command.split()], check=True)
    content = random.Random(1).randbytes(5_000_001)
    with tempfile.TemporaryDirectory() as folder:
        os.chmod(folder, 0o755)
        with open(f"{folder}/file", "wb") as file:
            file.write(content)
        servers, board = [], None

        def serve(*command):
            servers.append(subprocess.Popen(command, stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL))

        try:
            serve("dnsmasq", "--no-daemon", "--conf-file=/dev/null", "--port=0", "--interface=board", "--bind-interfaces",
                  "--no-ping", f"--dhcp-range={BOARD},{BOARD},1h", "--dhcp-boot=file", "--enable-tftp",
                  f"--tftp-root={folder}", f"--dhcp-leasefile={folder}/leases", "--pid-file=")
            board = Board(build)
            output = board.run("setenv autoload yes; dhcp 90000000")
            assert f"DHCP client bound to address {BOARD}" in output, output
            assert board.holds(content), board.printed
            assert f"host {SERVER} is alive" in board.run(f"ping {SERVER}"), board.printed
            print("dnsmasq: ok")
            if shutil.which("atftpd"):
                servers[0].terminate()
                servers.pop().wait()
                serve("atftpd", "--daemon", "--no-fork", "--bind-address", SERVER, "--user", "root", "--group", "root", folder)
                time.sleep(0.5)
                output = board.run("mw.b 90000000 0 1000; setenv tftpwindowsize 16; tftpboot 90000000 file")
                assert "Bytes transferred = 5000001 " in output, output
                assert board.holds(content), board.printed
                print("atftpd: ok")
        finally:
            for process in [*servers, *([board.process] if board else [])]:
                process.terminate()
                process.wait()


if __name__ == "__main__":
    main()
