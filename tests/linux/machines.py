"""The two machines of a test: the simulated board, and a stock Linux as the computer at its USB device port."""
import importlib.machinery
import importlib.util
import os
import queue
import socket
import subprocess
import threading
import time

HERE = os.path.dirname(os.path.realpath(__file__))
PROMPT = "VEXOR> "
PATIENCE = 120  # seconds of real time for one step, enough for a busy machine

LISTENER = """
for module in xhci_pci sd_mod usb_storage; do modprobe $module; done
appear() {
  for i in $(seq 200); do [ -e "$1" ] && return; usleep 100000; done
  echo "$1 does not appear"; dmesg | tail; return 1
}
stty -F /dev/ttyS1 raw -echo
exec 3<>/dev/ttyS1
echo "ready" >&3
while read -r line <&3; do
  (eval "$line") >/tmp/said 2>&1 </dev/null
  echo "status $?" >>/tmp/said
  cat /tmp/said >&3
  echo "over" >&3
done
"""


def load_judge():
    loader = importlib.machinery.SourceFileLoader("judge", f"{HERE}/judge")
    module = importlib.util.module_from_spec(importlib.util.spec_from_loader("judge", loader))
    loader.exec_module(module)
    return module


class Failure(Exception):
    pass


class Talk:
    """Collects the output of a machine."""

    def __init__(self, read):
        self.pieces, self.text = queue.Queue(), ""
        threading.Thread(target=self.listen, args=(read,), daemon=True).start()

    def listen(self, read):
        while piece := read():
            self.pieces.put(piece.decode(errors="replace").replace("\r", ""))
        self.pieces.put(None)

    def until(self, wanted):
        """Waits for the text `wanted`, and returns the output before it. None: waits for the end of the output."""
        deadline = time.monotonic() + PATIENCE
        while wanted is None or wanted not in self.text:
            try:
                piece = self.pieces.get(timeout=max(0, deadline - time.monotonic()))
            except queue.Empty:
                raise Failure(f'waited in vain for "{wanted or "the end"}", but got:\n{self.text[-3000:]}') from None
            if piece is None and wanted is None:
                return self.text
            if piece is None:
                raise Failure(f'the machine ended before it printed "{wanted}":\n{self.text[-3000:]}')
            self.text += piece
        said, self.text = self.text.split(wanted, 1)
        return said


class Board:
    """The simulated board. It stops at its first prompt, unless `left_alone`. Its media are files in `folder`."""

    def __init__(self, build, folder, *options, left_alone=False):
        self.process = subprocess.Popen([f"{build}/simboard", *options, "--usb-host", "board,monitor"], cwd=folder,
                                        stdin=subprocess.PIPE, stdout=subprocess.PIPE, stderr=subprocess.STDOUT)
        self.talk = Talk(lambda: os.read(self.process.stdout.fileno(), 65536))
        if not left_alone:
            self.type(" ", "")  # typed early, so that a busy machine can't miss the countdown
            self.talk.until(PROMPT)

    def type(self, text, end="\r"):
        if text == "^C":
            text, end = "\x03", ""
        self.process.stdin.write((text + end).encode())
        self.process.stdin.flush()


class Linux:
    """The computer. It shares the folder as /host. Its shell runs `preparation` first."""

    def __init__(self, folder, *options, preparation=""):
        judge = load_judge()
        judge.prepare_machine()
        with open(f"{folder}/listener", "w") as file:
            file.write(preparation + LISTENER)
        own = f"{folder}/linux"
        os.mkdir(own)
        at = {name: f"socket,id={name},path={folder}/{name},server=on,wait=off" for name in ("board", "monitor", "shell")}
        self.log = open(f"{own}/log", "w+b")
        self.process = subprocess.Popen(
            ["qemu-system-x86_64", "-accel", "tcg,thread=multi", "-cpu", "max", "-m", "512", "-display", "none",
             "-nic", "none", "-no-reboot", "-kernel", f"{judge.MACHINE}/kernel",
             "-initrd", judge.ramdisk_with(f"{folder}/listener", own), "-append", "console=ttyS0 quiet panic=-1",
             "-virtfs", f"local,path={folder},mount_tag=host,security_model=none", "-serial", "stdio",
             "-chardev", at["shell"], "-serial", "chardev:shell", "-chardev", at["monitor"],
             "-mon", "chardev=monitor,mode=control", "-device", "qemu-xhci", "-chardev", at["board"],
             "-device", "usb-redir,chardev=board", *options],
            stdin=subprocess.DEVNULL, stdout=self.log, stderr=subprocess.STDOUT)
        self.shell = socket.socket(socket.AF_UNIX)
        for attempt in range(300):
            try:
                self.shell.connect(f"{folder}/shell")
                break
            except OSError:
                time.sleep(0.1)
        self.talk = Talk(lambda: self.shell.recv(65536))

    def run(self, line):
        self.shell.sendall((line + "\n").encode())
        said, status = self.talk.until("over\n").rsplit("status ", 1)
        return said, int(status)
