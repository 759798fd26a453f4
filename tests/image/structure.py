#!/usr/bin/env python3
"""The loader's folders are floors: each uses only its own and those below it, and declares only what it or they define.
And no name is defined twice.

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
    """From the firmware's objects: the sources that define each function and variable, each use of another file's, and
    what the linker may take for another file's function although it is made for something unnamed."""
    place, objects = f"{build}/firmware/CMakeFiles/q-tarn.dir/", {}
    for source in texts:
        if os.path.exists(place + source + ".obj"):
            objects[place + source + ".obj"] = source
    if not objects:
        sys.exit(f"{place} has no objects: build the firmware first.")
    defined, wanted, confused = {}, [], []
    listing = subprocess.run(["aarch64-linux-gnu-nm", "-A", *objects], check=True, capture_output=True, text=True).stdout
    for line in listing.splitlines():
        path, kind, symbol = re.match(r"(\S+?\.obj):[0-9a-f ]{16} (\S) (\S+)", line).groups()
        if kind in "TDBRGS":
            defined[symbol] = objects[path]
        elif kind == "U":
            wanted.append((objects[path], symbol))
        elif kind == "W" and "_GLOBAL__N_" in symbol:
            confused.append((objects[path], symbol))
    return defined, [(user, defined[symbol], symbol) for user, symbol in wanted if symbol in defined], confused


def check_floors(texts, uses):
    upward = collections.defaultdict(set)
    for user, used, what in (*includes(texts), *uses):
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


def shared_lines(text):
    """Lines outside unnamed namespaces, with the namespaces around them. The layout is clang-format's: what belongs to a
    namespace begins at the left margin."""
    scopes = []
    for line in text.splitlines():
        if opened := re.match(r"namespace ?([\w:]*) ?\{$", line):
            scopes.append(opened[1])
        elif line.startswith("}  // namespace") and scopes:
            scopes.pop()
        elif "" not in scopes:
            yield scopes, line


def definitions(text):
    """Types and inline functions that the whole program shares by their name."""
    for scopes, line in shared_lines(text):
        if type_ := re.match(r"(?:struct|class|union|enum(?: class)?) (?:\[\[.*?\]\] |alignas\(.*?\) )*(\w+)(?!\w|::)[^;()]*\{", line):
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
        print("The linker takes one definition for all. Use one header for both, or give each its own name.")
    return not twice


def check_templates(confused):
    for source, symbol in confused:
        print(f"{source}: {symbol} can be one function for two files: declare the template static.")
    return not confused


def check_operands(texts):
    """A command that doesn't look where a number ends takes a mistyped one for 0."""
    careless = [path for path, text in texts.items()
                if path.startswith("cmd/") and re.search(r"(?:strtou?ll?|hextoul|dectoul)\([^;]*?, nullptr\b", text)]
    for path in careless:
        print(f"{path} reads a number whose end nobody looks at: shell/numbers.h does.")
    return not careless


def homes(defined):
    """The sources that define something of a name, whatever its arguments are."""
    names = subprocess.run(["c++filt"], input="\n".join(defined), check=True, capture_output=True, text=True).stdout
    found = collections.defaultdict(set)
    for name, source in zip(names.splitlines(), defined.values()):
        found[re.sub(r"(\[abi:\w+\]|\(.*)", "", name)].add(source)
    return found


def declared_too_low(texts, found):
    kinds = r"(?!constexpr |inline |using |template)(?:\[\[.*?\]\] |extern \"C\" )*[\w:][\w:<>,*& ]*[ *&]"
    for header in filter(lambda path: path.endswith(".h"), texts):
        for scopes, line in shared_lines(texts[header]):
            if declared := re.match(kinds + r"(\w+)[(;[,]", line):
                places = found.get("::".join([*scopes, declared[1]])) or found.get(declared[1], ())
                if places and all(points_up(header, source) for source in places):
                    yield header, declared[1], min(places)


def check_declarations(texts, defined):
    found = homes(defined)
    offences = list(declared_too_low(texts, found))
    for header, name, source in offences:
        print(f"{header} declares {name}, which {source} defines: declare it in a header beside that.")
    planted = {"lib/planted.h": "namespace tarn {\nint planted();\n[[noreturn]] void main_loop();\n}  // namespace tarn"}
    caught = [name for _, name, _ in declared_too_low(planted, found)] == ["main_loop"]
    if not caught:
        print("A declaration of main_loop in lib would go unnoticed.")
    return caught and not offences


def main(build):
    texts = {}
    for path in sources():
        with open(f"{ROOT}/{path}", encoding="utf-8") as file:
            texts[path] = file.read()
    defined, uses, confused = symbols(build, texts)
    kept = [check_names(texts), check_templates(confused), check_operands(texts), check_floors(texts, uses),
            check_declarations(texts, defined)]
    sys.exit(0 if all(kept) else 1)


if __name__ == "__main__":
    main(sys.argv[1] if len(sys.argv) > 1 else f"{ROOT}/build")
