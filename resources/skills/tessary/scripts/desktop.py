"""Has the Tessary service make pictures and films for the desktop.

Reads one request from standard input, {"script": "image" or "video", "args": [...], "prompt": ...},
and prints one JSON object. What goes wrong stands on standard error, and the exit code is 1.

An order is paid for, so it is sent once. Before it is sent, a receipt with its name lies on the
disk; after a kill at any moment, the service can be asked by that name what became of it.

Needs Python 3.9 and no packages.
"""

import json
import sys

import films
import pictures
from service import Failure

PROGRAMS = {"image": pictures.run, "video": films.run}


def main() -> int:
    # The desktop reads it as such, whatever the system's own encoding is.
    sys.stderr.reconfigure(encoding="utf-8")
    request = json.loads(sys.stdin.buffer.read().decode("utf-8"))
    try:
        answer = PROGRAMS[request["script"]](request["args"], request.get("prompt"))
    except Failure as failure:
        print(failure, file=sys.stderr)
        return 1
    print(json.dumps(answer))
    return 0


if __name__ == "__main__":
    sys.exit(main())
