import { expect, layer } from "@effect/vitest"
import { Effect, Stream } from "effect"
import { ChildProcess } from "effect/process"
import { compile } from "./effect/layer-node.ts"
import * as AppProcess from "./process.ts"

const sh = (script: string, options: ChildProcess.CommandOptions = {}) =>
  ChildProcess.make("sh", ["-c", script], { stdin: "ignore", ...options })

const chunks = (...sizes: Array<number>) => Stream.fromIterable(sizes.map((size) => Buffer.alloc(size, "x")))

// Timeouts are part of what is tested, so the clock is the real one.
layer(compile(AppProcess.node), { excludeTestServices: true })((it) => {
  it.effect("gives a non-zero exit as a result, which callers may refuse", () =>
    Effect.gen(function* () {
      const result = yield* AppProcess.use.run(sh("echo no >&2; exit 1"))
      expect([result.exitCode, result.stderr.toString()]).toEqual([1, "no\n"])
      const error = yield* Effect.flip(AppProcess.requireSuccess(result))
      expect(error.message).toBe("Command failed (exit 1): sh -c echo no >&2; exit 1: no")
      expect(yield* AppProcess.requireExitIn([0, 1])(result)).toBe(result)
    }),
  )

  it.effect.each([
    { limit: 4, sizes: [3, 3, 4], kept: 4, truncated: true },
    { limit: 4, sizes: [2, 2], kept: 4, truncated: false },
    { limit: 0, sizes: [1], kept: 0, truncated: true },
    { limit: undefined, sizes: [3, 3], kept: 6, truncated: false },
  ])("keeps the first $limit bytes of $sizes", ({ limit, sizes, kept, truncated }) =>
    Effect.gen(function* () {
      const { buffer, truncated: cut } = yield* AppProcess.collectStream(chunks(...sizes), limit)
      expect([buffer.length, cut]).toEqual([kept, truncated])
    }),
  )

  it.effect("limits outputs by themselves or both as one, and reads past the limit", () =>
    Effect.gen(function* () {
      const noisy = sh("head -c 300000 /dev/zero; head -c 300000 /dev/zero >&2")
      const apart = yield* AppProcess.use.run(noisy, { maxOutputBytes: 10, maxErrorBytes: 20 })
      expect([apart.stdout.length, apart.stderr.length, apart.stdoutTruncated]).toEqual([10, 20, true])
      expect(apart).not.toHaveProperty("output")
      const together = yield* AppProcess.use.run(noisy, { combineOutput: true })
      expect([together.output?.length, together.outputTruncated, together.stdout.length]).toEqual([600000, false, 0])
    }),
  )

  it.effect("hands over input of any kind", () =>
    Effect.gen(function* () {
      for (const stdin of ["ä", Buffer.from("ä"), Stream.make(Buffer.from("ä"))]) {
        const { stdout } = yield* AppProcess.use.run(ChildProcess.make("cat"), { stdin })
        expect(stdout.toString()).toBe("ä")
      }
      const piped = ChildProcess.pipeTo(ChildProcess.make("cat"), ChildProcess.make("sort", ["-r"]))
      expect((yield* Effect.flip(AppProcess.use.run(piped, { stdin: "a" }))).message).toBe(
        "Command failed: cat | sort -r: stdin option only supports StandardCommand; received PipedCommand",
      )
    }),
  )

  it.effect("has ended the program when a timeout or an abort ends the run", () =>
    Effect.gen(function* () {
      const cause = (options: AppProcess.RunOptions) => {
        return Effect.map(Effect.flip(AppProcess.use.run(sh("sleep 600"), options)), (error) => {
          return error.cause as Error
        })
      }
      expect((yield* cause({ timeout: 100 })).message).toBe("Timed out")
      expect((yield* cause({ signal: AbortSignal.timeout(100) })).name).toBe("TimeoutError")
      expect((yield* cause({ signal: AbortSignal.abort("because") })).message).toBe("Aborted")
    }),
  )

  it.effect("streams lines and judges the exit code at the end", () =>
    Effect.gen(function* () {
      const process = yield* AppProcess.Service
      const command = sh("printf 'a\\r\\n\\nb'; echo no >&2; exit 3")
      expect(yield* Stream.runCollect(process.runStream(command))).toEqual(["a", "b"])
      const seen: Array<string> = []
      const error = yield* process.runStream(command, { okExitCodes: [0], includeStderr: true }).pipe(
        Stream.runForEach((line) => Effect.sync(() => seen.push(line))),
        Effect.flip,
      )
      expect(seen.join("")).toContain("no")
      expect([error.exitCode, error.stderr]).toEqual([3, "no\n"])
      const aborted = process.runStream(sh("sleep 600"), { signal: AbortSignal.timeout(50) })
      expect((yield* Effect.flip(Stream.runDrain(aborted))).command).toBe("sh -c sleep 600")
    }),
  )
})
