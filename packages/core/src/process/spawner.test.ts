import { expect, layer } from "@effect/vitest"
import { Effect, Exit, Scope, Stream } from "effect"
import { ChildProcess } from "effect/process"
import { compile } from "../effect/layer-node.ts"
import { isRunning } from "../testing/is-running.ts"
import * as ProcessSpawner from "./spawner.ts"

const sh = (script: string, options: ChildProcess.CommandOptions = {}) =>
  ChildProcess.make("sh", ["-c", script], { stdin: "ignore", ...options })

const text = (stream: ProcessSpawner.Handle["stdout"]) => Stream.mkString(Stream.decodeText(stream))

// Processes end a moment after their signal.
const isGone = async (pid: number) => {
  for (let attempt = 0; attempt < 1000 && isRunning(pid); attempt++) await new Promise((next) => setTimeout(next, 10))
  return !isRunning(pid)
}

/** Runs a script that prints the process id of what it started, and closes the child's scope after `during`. */
const descendant = (script: string, options?: ChildProcess.CommandOptions, during?: "exit") =>
  Effect.gen(function* () {
    const spawner = yield* ProcessSpawner.Service
    const scope = yield* Scope.make()
    const handle = yield* Scope.provide(spawner.spawn(sh(script, options)), scope)
    const pid = Number.parseInt(yield* Stream.mkString(Stream.take(Stream.decodeText(handle.stdout), 1)), 10)
    if (during === "exit") yield* handle.exitCode
    const start = Date.now()
    yield* Scope.close(scope, Exit.void)
    return { pid, leader: handle.pid as number, waited: Date.now() - start }
  })

layer(compile(ProcessSpawner.node))((it) => {
  it.effect("gives both outputs whole and the exit code", () =>
    Effect.gen(function* () {
      const spawner = yield* ProcessSpawner.Service
      const handle = yield* spawner.spawn(sh("printf out; printf err >&2; exit 3"))
      const [all, code] = yield* Effect.all([text(handle.all), handle.exitCode], { concurrency: 2 })
      expect([[...all].toSorted().join(""), code]).toEqual([[..."outerr"].toSorted().join(""), 3])
      // The reader may come long after the child has ended.
      const late = yield* spawner.spawn(sh("printf late"))
      yield* late.exitCode
      expect(yield* text(late.stdout)).toBe("late")
    }),
  )

  it.effect("hands on the environment as the command asks", () =>
    Effect.gen(function* () {
      const spawner = yield* ProcessSpawner.Service
      process.env.ZODEZIDEZ_API_KEY = "secret"
      const print = 'echo "$' + "{HOME:+home} $" + '{ZODEZIDEZ_API_KEY} $OWN"'
      const seen = (options: ChildProcess.CommandOptions) => spawner.lines(sh(print, options))
      expect(yield* seen({})).toEqual(["home  "])
      expect(yield* seen({ env: { OWN: "1" }, extendEnv: true })).toEqual(["home  1"])
      expect(yield* seen({ env: { OWN: "1", HOME: undefined }, extendEnv: true })).toEqual(["  1"])
      expect(yield* seen({ env: { PATH: process.env.PATH, ZODEZIDEZ_API_KEY: "given" } })).toEqual([" given "])
    }),
  )

  it.effect("says why a program can't be started or has no exit code", () =>
    Effect.gen(function* () {
      const spawner = yield* ProcessSpawner.Service
      const fails = (command: ChildProcess.Command) =>
        Effect.flip(Effect.flatMap(spawner.spawn(command), (handle) => handle.exitCode))
      const missing = yield* fails(ChildProcess.make("no-such-program", ["a", "b"]))
      expect(missing.reason).toMatchObject({
        _tag: "NotFound",
        method: "spawn",
        pathOrDescriptor: "no-such-program a b",
      })
      expect((yield* fails(sh("true", { cwd: "/no/such/folder" }))).reason).toMatchObject({ module: "FileSystem" })
      const killed = yield* fails(sh("kill -KILL $$"))
      expect(killed.cause).toMatchObject({ message: "Process interrupted due to receipt of signal: 'SIGKILL'" })
    }),
  )

  it.effect("ends a child that ignores the signal, with the background child it started", () =>
    Effect.gen(function* () {
      const script = "trap '' TERM; sleep 30 & echo $!; while :; do sleep 1; done"
      const grace = [{ forceKillAfter: 300 }, {}]
      const ended = yield* Effect.forEach(grace, (options) => descendant(script, options), { concurrency: 2 })
      for (const [index, { pid, leader, waited }] of ended.entries()) {
        expect(waited).toBeGreaterThanOrEqual([290, 2900][index]!)
        expect(yield* Effect.promise(() => Promise.all([isGone(leader), isGone(pid)]))).toEqual([true, true])
      }
    }),
  )

  it.effect("doesn't wait for a descendant that left the process group and holds the output open", () =>
    Effect.gen(function* () {
      const script = "setsid sh -c 'echo $$; exec sleep 120' & wait"
      const { pid, leader } = yield* descendant(script, { forceKillAfter: 300 })
      expect([isRunning(leader), isRunning(pid)]).toEqual([false, true])
      process.kill(pid)
      // Without a grace period there is no second signal to wait for.
      const plain = yield* descendant(script)
      expect(isRunning(plain.pid)).toBe(true)
      process.kill(plain.pid)
    }),
  )

  it.effect("leaves what a successful command started, and ends what a failed one left behind", () =>
    Effect.gen(function* () {
      const success = yield* descendant("sleep 30 >/dev/null 2>&1 & echo $!", {}, "exit")
      expect(isRunning(success.pid)).toBe(true)
      process.kill(success.pid)
      const failed = yield* descendant("sleep 30 >/dev/null 2>&1 & echo $!; exit 1", {}, "exit")
      expect(yield* Effect.promise(() => isGone(failed.pid))).toBe(true)
    }),
  )

  it.effect("connects the stages of a pipeline", () =>
    Effect.gen(function* () {
      const spawner = yield* ProcessSpawner.Service
      const noisy = sh("head -c 300000 /dev/zero >&2; printf 'b\\na\\n'")
      const pipeline = noisy.pipe(
        ChildProcess.pipeTo(ChildProcess.make("sort")),
        ChildProcess.pipeTo(ChildProcess.make("sh", ["-c", "cat; exit 4"])),
      )
      const handle = yield* spawner.spawn(pipeline)
      expect(yield* text(handle.stdout)).toBe("a\nb\n")
      expect(yield* handle.exitCode).toBe(4)
      const fromError = sh("echo no; echo yes >&2").pipe(
        ChildProcess.pipeTo(ChildProcess.make("cat"), { from: "stderr" }),
      )
      expect(yield* spawner.lines(fromError)).toEqual(["yes"])
      expect(yield* spawner.lines(ChildProcess.pipeTo(ChildProcess.make("no-such"), ChildProcess.make("cat")))).toEqual(
        [],
      )
    }),
  )

  it.effect("feeds input and further descriptors, and reports input that broke off", () =>
    Effect.gen(function* () {
      const spawner = yield* ProcessSpawner.Service
      const bytes = (value: string) => Stream.make(new TextEncoder().encode(value))
      const handle = yield* spawner.spawn(
        ChildProcess.make("sh", ["-c", "cat; cat <&3; echo four >&4"], {
          stdin: bytes("one "),
          additionalFds: { fd3: { type: "input", stream: bytes("three") }, fd4: { type: "output" } },
        }),
      )
      expect(yield* text(handle.stdout)).toBe("one three")
      expect(yield* text(handle.getOutputFd(4))).toBe("four\n")

      const failure = yield* Effect.flip(spawner.spawn(ChildProcess.make("no-such")))
      const broken = yield* spawner.spawn(
        ChildProcess.make("cat", { stdin: Stream.concat(bytes("half"), Stream.fail(failure)) }),
      )
      expect(yield* Effect.flip(broken.exitCode)).toBe(failure)
    }),
  )
})
