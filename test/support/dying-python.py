"""Runs a script as the interpreter would, and dies at one of its steps.

Steps are what it does with files of its working folder and with the network. Another step comes a
moment after something was sent, when the answer is still under way.
"""

import os
import runpy
import signal
import sys
import threading

last_step = int(sys.argv[1])
options = [option for option in sys.argv[2:] if option not in ("-B", "-s", "-E")]
if options[0] == "-c":
    sys.exit(0)

folder = os.getcwd()
steps = 0


def die():
    os.kill(os.getpid(), signal.SIGKILL)


def is_due():
    global steps
    steps += 1
    return steps == last_step


def watch(event, details):
    is_own_file = event in ("open", "os.rename") and str(details[0]).startswith(folder)
    if is_own_file or event in ("socket.connect", "http.client.send"):
        if is_due():
            die()
    if event == "http.client.send" and is_due():
        threading.Timer(0.1, die).start()


sys.dont_write_bytecode = True
sys.argv = options
sys.path[0] = os.path.dirname(options[0])
sys.addaudithook(watch)
runpy.run_path(options[0], run_name="__main__")
