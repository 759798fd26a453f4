"""An independent implementation of the environment's formats: makes files for the loader, and checks the loader's."""
import pathlib
import random
import struct
import sys
import zlib

BLOCK_SIZE = 8192


def variables():
    chance = random.Random(1)
    alphabet = "ab =#\\\n\r\t\"'${};\u00e9"
    result = {f"v{i}": "".join(chance.choices(alphabet, k=chance.randrange(1, 60))) for i in range(60)}
    # Also includes values that are just a separator or an escape character, look like two entries, or are long.
    return result | {"newline": "\n", "backslash": "\\", "nested": "a=1\nb=2", "long": "x" * 2000}


def to_binary(values):
    return b"".join(f"{k}={v}".replace("\\", "\\\\").encode() + b"\0" for k, v in sorted(values.items())) + b"\0"


def to_text(values):
    def line(name, value):
        return name + "=" + value.replace("\\", "\\\\").replace("\n", "\\\n") + "\n"
    return "".join(line(k, v) for k, v in sorted(values.items())).encode()


def to_block(values):
    data = to_binary(values).ljust(BLOCK_SIZE - 5, b"\0")
    return struct.pack("<IB", zlib.crc32(data), 1) + data


def main(action, folder):
    files = {"environment.txt": to_text, "environment.bin": to_binary, "environment.block": to_block}
    for name, make in files.items():
        expected = make(variables())
        path = pathlib.Path(folder) / name
        if action == "make":
            path.write_bytes(expected)
        elif path.read_bytes().rstrip(b"\0") != expected.rstrip(b"\0"):
            sys.exit(f"{name} differs")


main(*sys.argv[1:])
