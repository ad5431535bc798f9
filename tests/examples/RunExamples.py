#!/usr/bin/python3
"""RunExamples.py PROGRAM: starts the program as users do, without a window, and the examples as its clients."""

import os
import pathlib
import re
import socket
import subprocess
import sys
import tempfile

EXAMPLES = pathlib.Path(__file__).parents[2] / "examples"


def free_port():
    """Apart from those of other tests, and below those that the system gives to connections."""
    port = 20000 + os.getpid() % 1000 * 10
    with socket.socket() as listener:
        while True:
            try:
                listener.bind(("", port))
                return port
            except OSError:
                port += 1


def run(script, *arguments, environment=None):
    command = [sys.executable, EXAMPLES / script, *arguments]
    result = subprocess.run(command, env=environment, stdout=subprocess.PIPE, text=True, timeout=120)
    print(result.stdout, end="")
    assert result.returncode == 0, f"{script} fails"
    return result.stdout


def check_filter(report):
    """The filter that the emulated analyzer measures: -0.7 dB, 220 MHz around 652 MHz."""
    band = re.search(r"Pass band: ([\d.]+) MHz around ([\d.]+) MHz, (-[\d.]+) dB", report)
    assert band, "no pass band"
    bandwidth, center, loss = map(float, band.groups())
    assert abs(bandwidth - 220) < 3 and abs(center - 652) < 3 and abs(loss + 0.7) < 0.2
    assert "Points: 801" in report and "passed" in report


OLD_SCRIPT = """
import array, automation
app = automation.Dispatch("PELDO.Application")
limits = app.scpi.calculate(1).selected.limit
limits.data = array.array("d", [1, 1, 4e8, 5e8, -3, -2])  # converts to a list as those of numpy do
print(list(map(int, limits.Data)), app.Scpi.Trigger.Sequence.Source)
"""


def main():
    port = free_port()
    bus = subprocess.Popen(
        ["dbus-daemon", "--session", "--nofork", "--print-address"], stdout=subprocess.PIPE, text=True
    )
    with tempfile.TemporaryDirectory() as data:
        environment = os.environ | {
            "PELDO_DATA": data,
            "QT_QPA_PLATFORM": "offscreen",
            "DBUS_SESSION_BUS_ADDRESS": bus.stdout.readline().strip(),
        }
        program = subprocess.Popen(
            [sys.argv[1], "InvisibleMode", f"EnableSocket:{port}"], env=environment, stdout=subprocess.PIPE, text=True
        )
        try:
            while line := program.stdout.readline():
                if str(port) in line:
                    break
            assert line, "The program does not say how to reach it"

            check_filter(run("measure_filter.py", "--port", str(port)))
            check_filter(run("automation.py", environment=environment))
            command = [sys.executable, "-B", "-c", OLD_SCRIPT]
            old = subprocess.run(command, cwd=EXAMPLES, env=environment, stdout=subprocess.PIPE, text=True, timeout=120)
            assert old.stdout == "[1, 1, 400000000, 500000000, -3, -2] BUS\n", old.stdout

            answers = run("ask.py", "--port", str(port), "SENS:SWE:POIN 11;POIN?", "TRIG:STAT?", "SYST:TERM").splitlines()
            assert answers == ["11", "WAIT"], answers
            result = program.wait(timeout=60)
            assert result == 0, f"The program ends with {result}"
        finally:
            program.kill()
            bus.kill()


if __name__ == "__main__":
    main()
