/*
 * Runs the formatting service on real files in temporary projects, with small shell scripts in
 * place of the formatters. Each script appends its name to the file that it is given, so the
 * file's content afterwards shows which ones ran and in what order. The cases go from the choice
 * of formatters, through successful runs, to failures, which must show up in the log and not as
 * errors of the service. The collected log is also searched for values that must not be in it.
 */
import { readFileSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { it } from "@effect/vitest"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { signalGroup } from "@zodezidez/core/util/process-tree"
import { Effect, Fiber, Layer, Logger } from "effect"
import { TestClock } from "effect/testing"
import { describe, expect } from "vitest"
import * as Config from "../config/config.ts"
import type { InstanceContext } from "../effect/instance-context.ts"
import { InstanceRef } from "../effect/instance-ref.ts"
import { type Files, folder, usePrograms } from "../testing/folder.ts"
import * as Format from "./index.ts"

type Setting = Config.Info["formatter"]

/** Runs a test with the service in a project directory, and collects what is logged. */
const run = <A, E>(
  formatter: Setting,
  directory: string,
  body: (format: Format.Interface, log: ReadonlyArray<string>) => Effect.Effect<A, E>,
) => {
  const log: Array<string> = []
  // Only the configuration is replaced. The processes are real, so the scripts are actually
  // started.
  const config = Layer.mock(Config.Service, { get: () => Effect.succeed({ formatter }) })
  return Effect.flatMap(Format.Service, (format) => body(format, log)).pipe(
    Effect.provide(LayerNode.compile(Format.node, [[Config.node, config]])),
    Effect.provideService(InstanceRef, { directory, worktree: directory, project: {} } as InstanceContext),
    Effect.provide(Logger.layer([Logger.make(({ message }) => void log.push(JSON.stringify(message)))])),
  )
}

/** Formats a file, and gives the names of the programs that wrote into it. */
const format = Effect.fnUntraced(function* (service: Format.Interface, directory: string, name: string) {
  const file = join(directory, name)
  // The file starts empty, so every line found in it afterwards is a signature.
  writeFileSync(file, "")
  const applied = yield* service.file(file)
  return [applied, ...readFileSync(file, "utf8").split("\n").filter(Boolean)]
})

/** A formatter that signs the file, which is its last argument. */
const signing = (name: string) => `for file; do :; done; echo ${name} >> "$file"`

/** A project that has installed these packages' programs. */
const withScripts = (files: Files, ...names: ReadonlyArray<string>) => {
  // These stand where a package manager links a package's programs, so the search finds them
  // before it would turn to the cache.
  const scripts = names.map((name) => [`node_modules/.bin/${name}`, `#!/bin/sh\n${signing(name)}\n`])
  return folder({ ...files, ...Object.fromEntries(scripts) }, 0o755)
}

describe("the setting", () => {
  it("selects and changes the formatters", () => {
    const names = (setting: Setting) => [...Format.enabledFormatters(setting).keys()]
    expect([names(undefined), names(false), names(true).length]).toEqual([[], [], 26])
    const pythonless = names(true).filter((name) => name !== "ruff" && name !== "uv")
    // Disabling ruff takes uv away too, which leaves 24 of the 26.
    expect([names({ ruff: { disabled: true } }), pythonless.length]).toEqual([pythonless, 24])
    expect(names({ prettier: { disabled: true } })).toHaveLength(25)
    const changed = Format.enabledFormatters({ "clang-format": { extensions: [".c"] }, own: { command: ["own"] } })
    // A changed built-in formatter keeps its place before biome, and a new one goes to the end.
    expect([...changed.keys()].slice(-3)).toEqual(["clang-format", "biome", "own"])
    expect(changed.get("clang-format")).toMatchObject({ name: "clang-format", extensions: [".c"] })
    // Without extensions of its own or of a built-in namesake, it matches no file with an
    // extension.
    expect(changed.get("own")).toMatchObject({ extensions: [] })
  })

  it.live("leaves everything as it is when absent", () =>
    run(undefined, folder(), (service) =>
      Effect.gen(function* () {
        expect(yield* service.status()).toEqual([])
        expect(yield* service.file("/p/a.ts")).toBe(false)
      }),
    ),
  )
})

describe("a file is formatted", () => {
  it.live("by the versions that the project has installed, one after the other", () => {
    usePrograms({})
    const manifest = JSON.stringify({ devDependencies: { prettier: "3" } })
    const directory = withScripts({ "package.json": manifest, "biome.json": "{}" }, "prettier", "biome")
    return run(true, directory, (service) =>
      Effect.gen(function* () {
        // In a replacement string, `$&` would stand for the matched text. The name shows that the
        // path is put into the command as it is, and the space that it stays one argument.
        expect(yield* format(service, directory, "a $& b.ts")).toEqual([true, "prettier", "biome"])
        const enabled = (yield* service.status()).filter((each) => each.enabled)
        expect(enabled.map(({ name }) => name)).toEqual(["prettier", "biome"])
      }),
    )
  })

  it.live.each<readonly [string, Files, string]>([
    ["ruff where the project uses it", { "pyproject.toml": "[tool.ruff]" }, "ruff"],
    ["ruff where it is a dependency", { "requirements.txt": "ruff==1" }, "ruff"],
    ["uv elsewhere", {}, "uv"],
  ])("by %s", ([, files, expected]) => {
    usePrograms({ ruff: signing("ruff"), uv: `test "$2" = --help || { ${signing("uv")}; }` })
    const directory = folder(files)
    return run(true, directory, (service) =>
      Effect.map(format(service, directory, "a.py"), (result) => expect(result).toEqual([true, expected])),
    )
  })

  it.live("by a command of the user's, and by a formatter as soon as it is installed", () => {
    usePrograms({})
    const directory = folder()
    // With `sh -c`, the first argument after the script becomes `$0`, which is how the script gets
    // the file.
    const own = { command: ["sh", "-c", 'echo "$SIGNATURE" >> "$0"', "$FILE"], extensions: [".go"] }
    return run({ own: { ...own, environment: { SIGNATURE: "secret" } } }, directory, (service, log) =>
      Effect.gen(function* () {
        expect(yield* format(service, directory, "a.go")).toEqual([true, "secret"])
        usePrograms({ gofmt: signing("gofmt") })
        // The first call found no gofmt, and that answer isn't kept, so the second call looks
        // again. Built-in formatters come before added ones, hence the order.
        expect(yield* format(service, directory, "a.go")).toEqual([true, "gofmt", "secret"])
        // The logged command holds the variable's name, as the shell puts in the value only later.
        expect(log.join()).not.toContain("secret")
      }),
    )
  })
})

describe("a failure is only logged", () => {
  it.live("of a formatter", () => {
    // Three formatters match `.rb`: the first exits with 1, the second works, and the third can't
    // be started. Neither failure keeps the others from their turn.
    usePrograms({ standardrb: "exit 1", rubocop: signing("rubocop") })
    const directory = folder()
    const missing = { command: ["missing", "$FILE"], extensions: [".rb"], environment: { TOKEN: "secret" } }
    return run({ missing }, directory, (service, log) =>
      Effect.gen(function* () {
        expect(yield* format(service, directory, "a.rb")).toEqual([true, "rubocop"])
        expect(log.filter((line) => line.includes("failed"))).toEqual([
          expect.stringContaining('"failed"'),
          expect.stringContaining('"failed to format file"'),
        ])
        expect(log.join()).not.toContain("secret")
      }),
    )
  })

  it.live("of the search for one", () => {
    usePrograms({})
    // The manifest is broken JSON, so the search for prettier fails. That counts as not found, and
    // as biome has no configuration here, nothing formats the file.
    const directory = folder({ "package.json": "{" })
    return run(true, directory, (service, log) =>
      Effect.gen(function* () {
        expect(yield* format(service, directory, "a.ts")).toEqual([false])
        expect(log.join()).toContain("failed to look for formatter")
      }),
    )
  })

  it.effect("of a formatter that never ends", () => {
    const directory = folder()
    // `exec` puts the sleeping program in the shell's own process, so the number written to the
    // file is still the right one.
    usePrograms({ gofmt: `echo $$ > ${directory}/pid; exec sleep 1000` })
    return run(true, directory, (service, log) =>
      Effect.gen(function* () {
        const formatting = yield* Effect.forkChild(service.file(join(directory, "a.go")))
        // This waits in real time, as the test clock stands still until it is moved. The line
        // break shows that the number has been written in full.
        yield* Effect.promise(() => expect.poll(() => readFileSync(join(directory, "pid"), "utf8")).toContain("\n"))
        // As long as the service's time limit for one command. A longer limit there needs a larger
        // step here, or the join below would wait on.
        yield* TestClock.adjust("60 seconds")
        expect(yield* Fiber.join(formatting)).toBe(true)
        expect(log.join()).toContain("Timed out")
        // Signal 0 only asks whether the processes exist, so this shows that the program was ended
        // and not just left behind.
        expect(signalGroup(Number(readFileSync(join(directory, "pid"), "utf8")), 0)).toBe(false)
      }),
    )
  })
})
