/*
 * Runs the shell tool on real folders, processes and time, and checks what the model reads, what
 * is kept as structured output and which permissions were requested. A test sets up a project with
 * its rules and the answer to give, sends commands through call or settle, and then compares the
 * list from requested, in which each entry is the action followed by its resources. The tests with
 * the answer "always" depend on the order of their commands, since an earlier answer may spare a
 * later request. The commands are written for a POSIX shell.
 */
import { existsSync } from "node:fs"
import { it } from "@effect/vitest"
import { Effect, Fiber } from "effect"
import { expect, onTestFinished, vi } from "vitest"
import { folderWith, project, rule } from "../../testing/tools.ts"

const texts = (items: ReadonlyArray<{ text: string }>) => items.map(({ text }) => text)

it.live("gives the output and the exit code, and may have changed any file", () =>
  Effect.gen(function* () {
    const { call, settle, written, path } = yield* project({ "sub/a": "" })
    vi.stubEnv("ZODEZIDEZ_SERVER_PASSWORD", "hush")
    onTestFinished(() => void vi.unstubAllEnvs())
    // The cat ends at once only because the command gets no input. The second command writes to
    // stderr, which must arrive in the same output, and the stubbed password must come out empty.
    const command = "cat; echo $PWD$ZODEZIDEZ_SERVER_PASSWORD >&2; exit 3"
    const { result, output } = yield* settle("bash", { command, workdir: "sub" })
    expect(texts(result.value as never)).toEqual([`${path("sub")}\n`, "Command exited with code 3."])
    // The strict comparison also fails on a key that is present but undefined, so timeout has to
    // be absent here.
    expect(output?.structured).toStrictEqual({ exit: 3, truncated: false })
    expect(texts(yield* call("bash", { command: "true" }))[0]).toBe("(no output)")
    // A command can touch anything, so no set of files is reported. The tools that change files
    // report a set, even if it is empty.
    expect(written()).toBeUndefined()

    // The 2,000,000 bytes exceed the limit of 1,048,576. The exit code is still 0, so the command
    // runs to its end although its output is cut.
    const flood = yield* settle("bash", { command: "yes | head -c 2000000" })
    expect(flood.output?.structured).toEqual({ exit: 0, truncated: true })
    expect(flood.result.value).toContain("[output capture truncated at the in-memory safety limit]")
  }),
)

it.live("uses the configured shell", () =>
  Effect.gen(function* () {
    const { call } = yield* project({ "zodezidez.json": '{"shell":"/bin/bash"}' })
    expect(texts(yield* call("bash", { command: "echo $0" }))[0]).toBe("/bin/bash\n")
  }),
)

it.live("saves no command that would be a pattern, and runs none that is denied", () =>
  Effect.gen(function* () {
    const rules = [rule("deny", "bash", "touch *")]
    const { call, requested, path } = yield* project({}, { rules, answer: "always" })
    // The second "ls" is covered by the saved answer to the first. "echo x" comes last because a
    // saved "echo *" or "echo ?" would have let it through without a request.
    for (const command of ["ls", "ls", "echo *", "echo x; true", "echo ?", "echo x"]) yield* call("bash", { command })
    // There are two blanks in the middle: one joins the two resources, the other begins the second
    // resource.
    const two = "bash echo x; true  echo x; true"
    expect(requested()).toEqual(["bash ls", "bash echo *", two, "bash echo ?", "bash echo x"])
    // The denied command stands behind a leading blank, behind "&&" and behind the word "do", and
    // has to be found in each place.
    for (const command of [" touch a", "cd . && touch a", "for x in a; do touch $x; done"]) {
      expect(yield* call("bash", { command })).toBe(`Unable to execute command: ${command}`)
    }
    expect(existsSync(path("a"))).toBe(false)
  }),
)

it.live("a rule for one command allows no other behind it, and an answer holds for the whole line", () =>
  Effect.gen(function* () {
    const rules = [rule("ask"), rule("allow", "bash", "echo *")]
    const { call, requested } = yield* project({}, { rules, answer: "always" })
    // The first line is one command and falls under the rule for echo. The next three hold an ls
    // as well and are asked about, and the last repeats the second, whose answer was saved. That
    // makes three requests.
    for (const command of ["echo 'a' \"b\"", "echo a; ls", "echo a\nls", "echo $(ls)", "echo a; ls"]) {
      yield* call("bash", { command })
    }
    expect(requested()).toHaveLength(3)
  }),
)

it.live("asks about one command wherever it stands, once", () =>
  Effect.gen(function* () {
    const rules = [rule("allow"), rule("ask", "bash", "echo *")]
    const { call, requested } = yield* project({}, { rules, answer: "always" })
    // Lines without an echo pass by the general rule, even those of two commands. The echo behind
    // "true;" is found among the parts and causes a request, and the repeated line is covered by
    // its answer.
    for (const command of ["ls", "true; true", "true; echo a", "true; echo a"]) yield* call("bash", { command })
    expect(requested()).toEqual(["bash true; echo a  true; echo a"])
  }),
)

it.live("asks for a working directory outside, and only warns of arguments there", () =>
  Effect.gen(function* () {
    const { call, requested, path } = yield* project()
    const outside = folderWith({ "a b/c": "" })
    yield* call("bash", { command: "ls", workdir: outside })
    expect(requested()).toEqual([`external_directory ${outside}/*`, "bash ls"])
    // The first path lies inside the project and gives no warning. The second needs its quotes to
    // stay one argument, and the third must lose its semicolon.
    const [, status] = texts(yield* call("bash", { command: `echo ${path("own")} "${outside}/a b/c" ${outside}/d;` }))
    expect(status).toMatch(/^Warnings:\n- .*\n- .*\n\nCommand exited with code 0\.$/)
    // The dot stops at a line break, so each match runs from the first slash to the last star of
    // one warning, which is the directory it names.
    expect(status?.match(/\/.*\*/g)).toEqual([`${outside}/a b/*`, `${outside}/*`])
    expect(yield* call("bash", { command: "ls", workdir: "missing" })).toBe("Unable to execute command: ls")
  }),
)

it.live("stops a command at its time limit, and when the call is interrupted", () =>
  Effect.gen(function* () {
    const { call, settle, read } = yield* project()
    const { result, output } = yield* settle("bash", { command: "sleep 600", timeout: 50 })
    expect(texts(result.value as never)[1]).toBe("Command timed out before completion.")
    expect(output?.structured).toStrictEqual({ truncated: false, timeout: true })
    // This is one millisecond above the maximum, so the input is rejected before the tool runs.
    expect(yield* call("bash", { command: "true", timeout: 600_001 })).toMatch(/^Invalid tool input/)

    // A laptop that sleeps longer than the limit stands still like this, and its commands with it.
    const slept = yield* Effect.forkChild(call("bash", { command: "echo > began; sleep 0.2; echo ok", timeout: 3000 }))
    // The file shows that the command is running, so the pause that follows falls within it.
    yield* Effect.promise(() => expect.poll(() => read("began")).toBe("\n"))
    // This blocks the whole thread for 3200 ms, longer than the limit of 3000. A limit taken from
    // the plain clock would be over when the thread goes on, yet the command must still give its
    // output.
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 3200)
    expect(texts(yield* Fiber.join(slept))[0]).toBe("ok\n")

    // With exec the sleep takes over the process of the shell, so the number in the file is that
    // of the process that has to end.
    const running = yield* Effect.forkChild(call("bash", { command: "echo $$ > pid; exec sleep 600" }))
    yield* Effect.promise(() => expect.poll(() => read("pid")).toMatch(/\d\n/))
    yield* Fiber.interrupt(running)
    // Signal 0 sends nothing and only tests whether the process exists. ESRCH means that it is
    // gone.
    expect(() => process.kill(Number(read("pid")), 0)).toThrow("ESRCH")
  }),
)
