"""Settings and scripts."""
import subprocess

from reader import PROMPT, kernel
from start_chapter import ARGUMENTS, system


def reset_at_prompt(reader):
    """Types the next block, which ends with a reset, and at once the key that stops the countdown."""
    reader.board.type(reader.next_block("").strip() + "\r")
    reader.board.talk.until("Hit any key")
    reader.board.talk.until(PROMPT)


def change_and_keep_them(reader):
    reader.make_disk("card.img", system("linux"))
    reader.switch_on("--sd", "card.img")
    reader.at_prompt()
    reader.switch_on("--sd", "card.img")
    settings = reader.type("printenv")
    assert "bootdelay=5\n" in settings
    assert "bootdelay=1\n" in reader.type(reader.in_text("env default") + "; printenv")
    numbers = [line for line in settings.splitlines() if line.startswith(("serial#=", "ethaddr="))]
    assert len(numbers) == 2
    reader.type("env set -f ethaddr 02:00:00:00:00:07; env set -f serial# 7; saveenv")
    reset_at_prompt(reader)
    settings = reader.type("printenv").splitlines()
    assert "bootdelay=1" in settings and all(number in settings for number in numbers)
    reader.type("setenv ethaddr 02:00:00:00:00:01", succeeds=False)
    reset_at_prompt(reader)
    reader.board.type("boot")
    reader.started_system()
    address = subprocess.run(["fdtget", "-t", "bx", reader.file("system/tree"), "ethernet0", "local-mac-address"],
                             capture_output=True)
    assert address.stdout == b"2 0 0 0 0 1\n", address


def no_partition_for_the_environment(reader):
    command = reader.next_block("sh")
    for size in ("+100M", "0"):  # 0: the whole card
        reader.compute(f"sgdisk --zap-all --new=1:0:{size} /dev/sdX\necho kept >/dev/sdX1\n")
        reader.switch_on("--sd", "card.img")
        assert "No partition for the environment" in reader.type("saveenv", succeeds=False)
        reader.switch_off()
        reader.compute(command)
        assert "kept" in reader.compute("head -n 1 /dev/sdX1\n")
        reader.switch_on("--sd", "card.img")
        reader.type("saveenv")


def i_cannot_get_to_the_prompt(reader):
    reader.compute("sgdisk --clear --new=1:0:+1M --typecode=1:3de21764-95bd-54bd-a5c3-4abe786f38a8 /dev/sdX\n")
    reader.switch_on("--sd", "card.img")
    reader.type("setenv bootdelay -2; setenv bootcmd 'while true; do true; done'; saveenv")
    reader.switch_on("--sd", "card.img", left_alone=True)
    reader.board.type("\x03", "")
    reader.board.talk.until(PROMPT)
    reader.board.type("setenv silent 1; saveenv; reset")
    reader.board.type("\x03", "")
    reader.board.type(reader.in_text("env default") + "\r")
    reader.board.talk.until("Hit any key")
    reader.board.talk.until(PROMPT)
    reader.type("setenv preboot reset; saveenv")
    reader.switch_off()
    reader.at_computer()
    reader.switch_on("--sd", "card.img")


def a_script_that_the_board_runs(reader):
    reader.write("boot.txt", reader.next_block("text").encode())
    reader.compute("cd /host\n" + reader.next_block("sh"))
    files = {"boot/boot.scr": reader.read("boot.scr")}
    reader.make_disk("card.img", files)
    reader.switch_on("--sd", "card.img")
    reader.at_prompt()
    reader.board.type("reset\r")
    reader.board.talk.until("The card has no system")
    reader.make_disk("other.img", files | {"boot/Image": kernel("linux")})
    reader.switch_on("--sd", "other.img", left_alone=True)
    assert reader.started_system() == ("linux", ARGUMENTS)


JOBS = {
    "Change and keep them": change_and_keep_them,
    '"No partition for the environment"': no_partition_for_the_environment,
    "I can't get to the prompt": i_cannot_get_to_the_prompt,
    "A script that the board runs": a_script_that_the_board_runs,
}
