"""Signs FIT images as their makers do. Walks the tree in its own way, and leaves the arithmetic to openssl.

fit_signer.py key KEY NAME ALGO [PROPERTIES]            prints the key's node for the loader's device tree
fit_signer.py sign FILE KEY DIGEST SIGNATURE PATH...    signs the nodes at PATH and stores that in the node SIGNATURE
"""
import re
import struct
import subprocess
import sys

EXCLUDED = {"data", "data-size", "data-position", "data-offset"}


def openssl(*arguments, data=None):
    return subprocess.run(["openssl", *arguments], input=data, stdout=subprocess.PIPE, check=True).stdout


def key_node(key, name, algo, properties=""):
    text = openssl("rsa", "-in", key, "-noout", "-modulus", "-text").decode()
    n = int(re.search(r"Modulus=(\w+)", text)[1], 16)
    e = int(re.search(r"publicExponent: (\d+)", text)[1])
    size = n.bit_length() // 8
    return f"""key-{name} {{
        algo = "{algo}"; key-name-hint = "{name}"; rsa,num-bits = <{size * 8}>;
        rsa,n0-inverse = <{-pow(n, -1, 1 << 32) % (1 << 32)}>; rsa,exponent = [{e:016x}];
        rsa,modulus = [{n.to_bytes(size, "big").hex()}];
        rsa,r-squared = [{pow(2, size * 16, n).to_bytes(size, "big").hex()}]; {properties}
    }};"""


class Node:
    def __init__(self, tree, position):
        """Reads the node whose begin tag is at `position`."""
        start, self.properties, self.children = position, [], []
        self.name = tree.text(position + 4)
        position += 4 + (len(self.name) + 4) // 4 * 4
        self.begin = tree.blob[start:position]
        while tree.cell(position) == 3:
            length, name = tree.cell(position + 4), tree.text(tree.strings + tree.cell(position + 8))
            end = position + 12 + (length + 3) // 4 * 4
            self.properties.append((name, position + 12, tree.blob[position:end]))
            position = end
        while tree.cell(position) == 1:
            self.children.append(Node(tree, position))
            position = self.children[-1].end
        assert tree.cell(position) == 2
        self.end = position + 4

    def signed(self, paths, path="", parent_listed=False):
        listed = (path or "/") in paths
        inner = b"".join(raw for name, _, raw in self.properties if listed and name not in EXCLUDED)
        inner += b"".join(child.signed(paths, f"{path}/{child.name}", listed) for child in self.children)
        return self.begin + inner + struct.pack(">I", 2) if listed or parent_listed else inner

    def find(self, path):
        for name in path.strip("/").split("/"):
            self = next(child for child in self.children if child.name == name)
        return self


class Tree:
    def __init__(self, blob):
        self.blob = blob
        self.strings, self.strings_size = self.cell(12), self.cell(32)
        self.root = Node(self, self.cell(8))

    def cell(self, position):
        return struct.unpack_from(">I", self.blob, position)[0]

    def text(self, position):
        return bytes(self.blob[position:self.blob.index(0, position)]).decode()


def sign(file, key, digest, signature, *paths):
    blob = bytearray(open(file, "rb").read())
    tree = Tree(blob)
    covered = tree.root.signed(paths) + struct.pack(">I", 9) + blob[tree.strings:tree.strings + tree.strings_size]
    value = openssl("dgst", "-" + digest, "-sign", key, data=covered)
    places = {name: place for name, place, _ in tree.root.find(signature).properties}
    room = tree.cell(places["value"] - 8)
    if room < len(value):
        sys.exit(f"{file}: the value of {signature} has {room} bytes, and the signature {len(value)}")
    blob[places["value"]:places["value"] + len(value)] = value
    blob[places["hashed-strings"] + 4:places["hashed-strings"] + 8] = struct.pack(">I", tree.strings_size)
    open(file, "wb").write(blob)


if __name__ == "__main__":
    if sys.argv[1] == "key":
        print(key_node(*sys.argv[2:]))
    else:
        sign(*sys.argv[2:])
