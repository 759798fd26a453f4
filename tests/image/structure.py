#!/usr/bin/env python3
"""The loader's folders are floors: each uses only its own and those below it. And no name is defined twice.

Includes are read from the sources, calls and variables from the firmware's objects. Run it with the build folder.
"""
import collections
import os
import re
import subprocess
import sys

ROOT = os.path.dirname(os.path.dirname(os.path.dirname(os.path.abspath(__file__))))
# Who may look up the stairs, and why. Don't add a line for convenience.
EXCEPTIONS = {
    ("arch", "common/panic"): "where memory can't be mapped there is nothing left but to say so",
}
ADVICE = """
A lower floor doesn't know those above it. Ways to turn a line around:
- move the function or the type down, or the one who uses it up, to where its own neighbours are;
- announce what happened (common/events/event.h) and listen above;
- let the upper floor register itself in a list (lib/containers/linker_list.h), as commands and drivers do.
"""


def floors():
    with open(f"{ROOT}/cmake/floors.cmake", encoding="utf-8") as file:
        return re.search(r"set\(floors ([^)]*)\)", file.read())[1].split()


FLOORS = {name: height for height, name in enumerate(floors())}


def sources():
    for floor in FLOORS:
        for folder, _, names in os.walk(f"{ROOT}/{floor}"):
            for name in names:
                if re.search(r"\.(h|cpp|c|S)$", name):
                    yield os.path.relpath(f"{folder}/{name}", ROOT)


def points_up(user, used):
    if FLOORS[user.split("/")[0]] >= FLOORS[used.split("/")[0]]:
        return False
    return not any(user.startswith(f"{low}/") and used.startswith(f"{high}/") for low, high in EXCEPTIONS)


def includes(texts):
    for user, text in texts.items():
        for used in re.findall(r'^#include "([^"]+)"', text, re.M):
            if used in texts:
                yield user, used, "#include"


def symbols(build, texts):
    """Each use of another file's function or variable, from the objects that make the firmware."""
    place, objects = f"{build}/firmware/CMakeFiles/q-tarn.dir/", {}
    for source in texts:
        if os.path.exists(place + source + ".obj"):
            objects[place + source + ".obj"] = source
    if not objects:
        sys.exit(f"{place} has no objects: build the firmware first.")
    defined, wanted = {}, []
    listing = subprocess.run(["aarch64-linux-gnu-nm", "-A", *objects], check=True, capture_output=True, text=True).stdout
    for line in listing.splitlines():
        path, kind, symbol = re.match(r"(\S+?\.obj):[0-9a-f ]{16} (\S) (\S+)", line).groups()
        if kind in "TDBRGS":
            defined[symbol] = objects[path]
        elif kind == "U":
            wanted.append((objects[path], symbol))
    for user, symbol in wanted:
        if symbol in defined:
            yield user, defined[symbol], symbol


def check_floors(build, texts):
    upward = collections.defaultdict(set)
    for user, used, what in (*includes(texts), *symbols(build, texts)):
        if points_up(user, used):
            upward[user, used].add(what)
    if not upward:
        return True
    print("These lines point upwards:")
    for (user, used), what in sorted(upward.items()):
        names = subprocess.run(["c++filt", *sorted(what)], check=True, capture_output=True, text=True).stdout
        print(f"  {user} -> {used}: {', '.join(names.split(chr(10))[:-1])}")
    print(ADVICE)
    return False


def definitions(text):
    """Types and inline functions that the whole program shares by their name. The layout is clang-format's: what belongs
    to a namespace begins at the left margin."""
    scopes = []
    for line in text.splitlines():
        if opened := re.match(r"(?:inline )?namespace ?([\w:]*) ?\{$", line):
            scopes.append(opened[1])
        elif line.startswith("}  // namespace") and scopes:
            scopes.pop()
        elif "" in scopes:
            continue  # unnamed: nobody else's
        elif type_ := re.match(r"(?:struct|class|union|enum(?: class)?) (?:\[\[.*?\]\] |alignas\(.*?\) )*(\w+)(?!\w|::)[^;()]*\{", line):
            yield "::".join([*scopes, type_[1]])
        elif function := re.match(r"(?:constexpr |inline )+(?!.*=).*?[ *&](\w+\([^)]*\))[^;]*\{", line):
            yield "::".join([*scopes, re.sub(r" \w+(?=[,)])", "", function[1])])


def check_names(texts):
    places = collections.defaultdict(set)
    for path, text in texts.items():
        for name in definitions(text):
            places[name].add(path)
    twice = {name: paths for name, paths in places.items() if len(paths) > 1}
    for name, paths in sorted(twice.items()):
        print(f"{name} is defined in {' and in '.join(sorted(paths))}")
    if twice:
        print("The linker takes one definition for all. Use one header for both, or give each house its own namespace.")
    return not twice


def check_operands(texts):
    """A command that doesn't look where a number ends takes a mistyped one for 0."""
    careless = [path for path, text in texts.items()
                if path.startswith("cmd/") and re.search(r"(?:strtou?ll?|hextoul|dectoul)\([^;]*?, nullptr\b", text)]
    for path in careless:
        print(f"{path} reads a number whose end nobody looks at: shell/numbers.h does.")
    return not careless


def main(build):
    texts = {}
    for path in sources():
        with open(f"{ROOT}/{path}", encoding="utf-8") as file:
            texts[path] = file.read()
    kept = [check_names(texts), check_operands(texts), check_floors(build, texts)]
    sys.exit(0 if all(kept) else 1)


if __name__ == "__main__":
    main(sys.argv[1] if len(sys.argv) > 1 else f"{ROOT}/build")
