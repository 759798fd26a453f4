#!/usr/bin/env python3
"""Checks the loader's layers: each uses only itself and lower ones, and declares only what one of these defines. Also
checks that no name is defined twice.

Reads includes from the sources, and uses of functions and variables from the firmware's objects. The argument is the build
folder.
"""
import collections
import os
import re
import subprocess
import sys

ROOT = os.path.dirname(os.path.dirname(os.path.dirname(os.path.abspath(__file__))))
# Layers or folders that may use a higher one, and why. Don't add a line for convenience.
EXCEPTIONS = {
    ("arch", "common/panic"): "if memory can't be mapped, all it can do is print a message and stop",
}
ADVICE = """
A layer must not use a higher one. Ways to turn a dependency around:
- move the function or type to a lower layer, or the code that uses it to a higher one, beside related code;
- announce an event (common/events/event.h) and listen to it in the higher layer;
- let the higher layer register itself in a list (lib/containers/linker_list.h), as commands and drivers do.
"""


def layers():
    with open(f"{ROOT}/cmake/layers.cmake", encoding="utf-8") as file:
        return re.search(r"set\(layers ([^)]*)\)", file.read())[1].split()


LAYERS = {name: height for height, name in enumerate(layers())}


def sources():
    for layer in LAYERS:
        for folder, _, names in os.walk(f"{ROOT}/{layer}"):
            for name in names:
                if re.search(r"\.(h|cpp|c|S)$", name):
                    yield os.path.relpath(f"{folder}/{name}", ROOT)


def points_up(user, used):
    if LAYERS[user.split("/")[0]] >= LAYERS[used.split("/")[0]]:
        return False
    return not any(user.startswith(f"{low}/") and used.startswith(f"{high}/") for low, high in EXCEPTIONS)


def includes(texts):
    for user, text in texts.items():
        for used in re.findall(r'^#include "([^"]+)"', text, re.M):
            if used in texts:
                yield user, used, "#include"


def symbols(build, texts):
    """Reads the firmware's objects. Returns the source that defines each function and variable, the uses of those that
    another file defines, and weak functions instantiated for tables in unnamed namespaces: the linker would merge
    those of two files."""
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


def check_layers(texts, uses):
    upward = collections.defaultdict(set)
    for user, used, what in (*includes(texts), *uses):
        if points_up(user, used):
            upward[user, used].add(what)
    if not upward:
        return True
    print("Lower layers use higher ones here:")
    for (user, used), what in sorted(upward.items()):
        names = subprocess.run(["c++filt", *sorted(what)], check=True, capture_output=True, text=True).stdout
        print(f"  {user} -> {used}: {', '.join(names.split(chr(10))[:-1])}")
    print(ADVICE)
    return False


def shared_lines(text):
    """Yields the lines outside unnamed namespaces, with the names of the namespaces around them. Relies on clang-format,
    which doesn't indent the contents of a namespace."""
    scopes = []
    for line in text.splitlines():
        if opened := re.match(r"namespace ?([\w:]*) ?\{$", line):
            scopes.append(opened[1])
        elif line.startswith("}  // namespace") and scopes:
            scopes.pop()
        elif "" not in scopes:
            yield scopes, line


def definitions(text):
    """Yields the names of types and inline functions with external linkage."""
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
        print("The linker would use one definition everywhere. Move it to a shared header, or give each its own name.")
    return not twice


def check_templates(confused):
    for source, symbol in confused:
        print(f"{source}: the linker may merge {symbol} with another file's function: declare the template static.")
    return not confused


def check_operands(texts):
    """A command that ignores where a number ends would read a mistyped one as 0."""
    careless = [path for path, text in texts.items()
                if path.startswith("cmd/") and re.search(r"(?:strtou?ll?|hextoul|dectoul)\([^;]*?, nullptr\b", text)]
    for path in careless:
        print(f"{path} reads a number without checking where it ends: use shell/numbers.h.")
    return not careless


def homes(defined):
    """Maps each name, without its arguments, to the sources that define it."""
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
        print(f"{header} declares {name}, which {source} defines: declare it in a header beside that source.")
    planted = {"lib/planted.h": "namespace tarn {\nint planted();\n[[noreturn]] void main_loop();\n}  // namespace tarn"}
    caught = [name for _, name, _ in declared_too_low(planted, found)] == ["main_loop"]
    if not caught:
        print("A declaration of main_loop in lib goes unnoticed.")
    return caught and not offences


def main(build):
    texts = {}
    for path in sources():
        with open(f"{ROOT}/{path}", encoding="utf-8") as file:
            texts[path] = file.read()
    defined, uses, confused = symbols(build, texts)
    kept = [check_names(texts), check_templates(confused), check_operands(texts), check_layers(texts, uses),
            check_declarations(texts, defined)]
    sys.exit(0 if all(kept) else 1)


if __name__ == "__main__":
    main(sys.argv[1] if len(sys.argv) > 1 else f"{ROOT}/build")
