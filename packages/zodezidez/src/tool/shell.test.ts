/*
 * Runs the shell tool with real processes, while configuration, agents and plugins are mocks.
 * Every test goes through `call`, which builds the tool and executes one command inside an
 * instance for a common folder. That folder and process.env are shared, so files and variables
 * that one test leaves are there for the next. The timing tests first wait for a sign from the
 * command, a file or some output, before they block the thread or abort.
 */
import { existsSync, readFileSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { it } from "@effect/vitest"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import * as FSUtil from "@zodezidez/core/fs-util"
import * as AppProcess from "@zodezidez/core/process"
import { signalGroup } from "@zodezidez/core/util/process-tree"
import { Effect, Fiber, Layer } from "effect"
import { describe, expect } from "vitest"
import * as Agent from "../agent/agent.ts"
import * as Config from "../config/config.ts"
import * as RuntimeFlags from "../effect/runtime-flags.ts"
import * as Plugin from "../plugin/index.ts"
import { folder } from "../testing/folder.ts"
import { inInstance } from "../testing/instance.ts"
import { toolContext } from "../testing/tool.ts"
import { ShellTool } from "./shell.ts"
import * as Tool from "./tool.ts"
import * as Truncate from "./truncate.ts"

/**
 * Truncate is compiled with an empty configuration of its own and so uses its default limits; the
 * tool itself sees the configuration that names /bin/bash.
 */
const services = Layer.mergeAll(
  LayerNode.compile(AppProcess.node),
  LayerNode.compile(FSUtil.node),
  LayerNode.compile(RuntimeFlags.node),
  LayerNode.compile(Truncate.node, [[Config.node, Layer.mock(Config.Service, { get: () => Effect.succeed({}) })]]),
  Layer.mock(Config.Service, { get: () => Effect.succeed({ shell: "/bin/bash" }) }),
  Layer.mock(Agent.Service, { get: () => Effect.undefined }),
  Layer.mock(Plugin.Service, {
    // Only "shell.env" gets an answer of its own. Other events return their output unchanged, as
    // if no plugin had touched it.
    trigger: (name, _input, output) =>
      Effect.succeed(name === "shell.env" ? { env: { SHARED: "plugin" } } : output) as Effect.Effect<never>,
  }),
)

const directory = folder({ "src/a": "" })

const call = (args: Readonly<Record<string, unknown>>, given: Partial<Tool.ToolContext> = {}) =>
  Effect.gen(function* () {
    // The tool is constructed and initialised anew for each call, so no state of the tool passes
    // from one test to another.
    const tool = yield* Tool.init(yield* ShellTool)
    return yield* tool.execute(args, toolContext(given))
  }).pipe(Effect.provide(services), inInstance(directory))

/**
 * The text expected when a command printed nothing and the tool adds a notice about how it ended.
 */
const stopped = (notice: string) => `(no output)\n\n<shell_metadata>\n${notice}\n</shell_metadata>`

describe("a command", () => {
  // A non-zero exit code is a result and not a failure, and death by a signal gives null as the
  // code. The short sleep in the third case keeps the write to stdout ahead of the one to stderr,
  // so the merged order is certain.
  it.live.each<readonly [string, string, number | null]>([
    ["true", "(no output)", 0],
    ["exit 3", "(no output)", 3],
    ["echo ä; sleep 0.1; echo b >&2", "ä\nb\n", 0],
    ["kill -9 $$", stopped("shell tool command was ended by signal SIGKILL"), null],
  ])("%s", ([command, output, exit]) =>
    Effect.gen(function* () {
      const result = yield* call({ command })
      expect(result).toEqual({ title: command, output, metadata: { output, exit, truncated: false } })
    }),
  )

  it.live("finds the programs that the server finds, whatever the login files say", () => {
    // The folder is put in front of PATH and stays there for the tests that follow.
    process.env.PATH = `${folder({ "project-tool": "#!/bin/sh\necho found" }, 0o755)}:${process.env.PATH}`
    return Effect.map(call({ command: "project-tool" }), ({ output }) => expect(output).toBe("found\n"))
  })

  it.live("runs in its directory, with the variables of plugins and without the server's secrets", () => {
    // SHARED is set here and by the plugin mock, and the plugin's value must win. The password
    // must not reach the command, so the brackets in the output stay empty.
    process.env.SHARED = "server"
    process.env.ZODEZIDEZ_SERVER_PASSWORD = "secret"
    return Effect.gen(function* () {
      const command = 'pwd; echo "$SHARED[$ZODEZIDEZ_SERVER_PASSWORD]"'
      const asked: Array<unknown> = []
      const ask = ({ metadata }: Tool.PermissionRequest) => Effect.sync(() => void asked.push(metadata))
      const { output } = yield* call({ command, workdir: "src" }, { ask })
      expect(output).toBe(`${join(directory, "src")}\nplugin[]\n`)
      expect(asked).toEqual([{ command, workdir: "src" }])
      // Effect.flip turns the failure into a value; if the call succeeded, the test would fail.
      const error = yield* Effect.flip(call({ command: "true", workdir: "missing" }))
      expect(error.message).toContain("missing")
    })
  })

  it.live("does not start when a permission is refused", () =>
    Effect.gen(function* () {
      const file = join(directory, "refused")
      const ask = () => Effect.fail(new Error("no"))
      expect((yield* Effect.flip(call({ command: `touch ${file}` }, { ask }))).message).toBe("no")
      // Reading throws because the file was never created, which shows that the command did not
      // run.
      expect(() => readFileSync(file)).toThrow()
    }),
  )
})

describe("a command that takes too long", () => {
  it.live("is ended after its timeout, even when a process that left its group holds the output open", () =>
    Effect.gen(function* () {
      const pidFile = join(directory, "pid")
      // setsid puts the inner shell into a session and group of its own, so ending the command's
      // group does not reach it, and it inherits the output. Thanks to exec the written pid stays
      // valid for the sleep. The second sleep keeps the command itself running until the timeout.
      const detached = `setsid sh -c 'echo $$ > ${pidFile}; exec sleep 120' & sleep 120`
      const { output, metadata } = yield* call({ command: detached, timeout: 1500 })
      expect(output).toBe(
        stopped(
          "shell tool terminated command after exceeding timeout 1500 ms. If this command is expected to take longer and is not waiting for interactive input, retry with a larger timeout value in milliseconds.",
        ),
      )
      expect(metadata.exit).toBe(null)
      // Removes the detached process, which would otherwise go on for two minutes. Its pid is also
      // the id of its group, since setsid made it the leader.
      signalGroup(Number(readFileSync(pidFile, "utf8")), "SIGKILL")
    }),
  )

  it.live("loses none of its time while the machine sleeps", () =>
    Effect.gen(function* () {
      const began = join(directory, "began")
      const command = `touch ${began}; sleep 0.2; echo ok`
      const running = yield* Effect.forkChild(call({ command, timeout: 3000 }))
      // The command must have started before the thread is blocked, or the wait would not fall
      // within its running time.
      yield* Effect.promise(() => expect.poll(() => existsSync(began)).toBe(true))
      // Blocks the whole thread for 3200 ms, longer than the timeout of 3000, so neither timers
      // nor output are handled, much as in a sleeping machine. The command ends after about 200
      // ms, and its result must still win over the timeout that is due by then.
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 3200)
      expect((yield* Fiber.join(running)).output).toBe("ok\n")
    }),
  )

  it.live("shows its output meanwhile, and ends when the user stops it", () =>
    Effect.gen(function* () {
      const shown: Array<string> = []
      const controller = new AbortController()
      const metadata: Tool.ToolContext["metadata"] = (update) =>
        Effect.sync(() => void shown.push(update.metadata?.output))
      // The shell writes its pid and later becomes the sleep through exec, so the pid names the
      // process that must be gone in the end.
      const running = yield* Effect.forkChild(
        call(
          { command: "echo $$ > pid; for i in $(seq 1 500); do echo $i; done; exec sleep 60" },
          { metadata, abort: controller.signal },
        ),
      )
      // Aborting only after the last number has been shown makes the expected output certain.
      yield* Effect.promise(() => expect.poll(() => shown.at(-1)).toContain("\n500\n"))
      controller.abort()
      const { output } = yield* Fiber.join(running)
      expect(output).toContain("500\n\n\n<shell_metadata>\nUser aborted the command\n</shell_metadata>")
      // 500 lines must lead to fewer than 100 updates, so output is passed on in batches and not
      // line by line.
      expect(shown.length).toBeLessThan(100)
      // Signal 0 only tests whether the group exists; false means that nothing of it is left.
      expect(signalGroup(Number(readFileSync(join(directory, "pid"), "utf8")), 0)).toBe(false)
    }),
  )
})

describe("long output", () => {
  // Gives the path of the saved file and the tail that is shown. Without a match the result is
  // null and taking it apart fails the test.
  const parse = (output: string) =>
    /^\.\.\.output truncated\.\.\.\n\nFull output saved to: (\S+)\n\n(.*)$/s.exec(output)!

  // The first two cases end up with 2000 lines, 1999 full ones and the last; in the second these
  // are just 19,993 of 2,000,003 bytes. The third is cut inside its line: 25,599 times two bytes
  // and a newline make 51,199 bytes, and the cut must not split an ä.
  it.live.each<readonly [name: string, text: string, shown: string]>([
    ["of many lines", `${"x\n".repeat(2999)}y`, `${"x\n".repeat(1999)}y`],
    ["of many bytes", `${"long line\n".repeat(200_000)}end`, `${"long line\n".repeat(1999)}end`],
    ["of one line", `${"ä".repeat(100_000)}\n`, `${"ä".repeat(25_599)}\n`],
  ])("%s is cut to its end and saved", ([, text, shown]) =>
    Effect.gen(function* () {
      writeFileSync(join(directory, "text"), text)
      const { output, metadata } = yield* call({ command: "cat text" })
      const [, path, tail] = parse(output)
      expect(tail).toBe(shown)
      expect(metadata).toMatchObject({ truncated: true, outputPath: path, exit: 0 })
      expect(metadata.output.length).toBeLessThanOrEqual(30_005)
      // Compared outside of expect, so a mismatch does not print a diff of up to two megabytes.
      expect(readFileSync(path!, "utf8") === text).toBe(true)
    }),
  )
})
