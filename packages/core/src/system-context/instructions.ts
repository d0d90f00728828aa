// The instruction files of the user and of the project, as a source of the system context. They are read for every turn.
import { join } from "node:path"
import { Effect, Layer, Schema } from "effect"
import { makeLocationNode } from "../effect/app-node.ts"
import { Flag } from "../flag/flag.ts"
import * as FSUtil from "../fs-util.ts"
import * as Global from "../global.ts"
import * as Location from "../location.ts"
import * as SystemContext from "../system-context.ts"
import { leavesProject } from "../util/real-path.ts"
import * as SystemContextRegistry from "./registry.ts"

export const File = Schema.Struct({ path: Schema.String, content: Schema.String }).annotate({
  identifier: "InstructionContext.File",
})
type Files = ReadonlyArray<typeof File.Type>

const NAME = "AGENTS.md"
const key = SystemContext.Key.make("core/instructions")
const codec = Schema.Array(File)

const render = (files: Files) => files.map(({ path, content }) => `Instructions from: ${path}\n${content}`).join("\n\n")

/**
 * An empty list gives no source at all, so a model that knew instructions is told the stored
 * removal text. Unavailable keeps the source without a value, so what the model knows stays in
 * force.
 */
const toContext = (files: Files | SystemContext.Unavailable) =>
  files !== SystemContext.unavailable && files.length === 0
    ? SystemContext.empty
    : SystemContext.make<Files>({
        key,
        codec,
        load: Effect.succeed(files),
        baseline: render,
        // Tells the full list instead of the difference, which also covers a file that has dropped
        // out.
        update: (_, files) =>
          `These instructions replace all previously loaded ambient instructions.\n\n${render(files)}`,
        removed: () => "Previously loaded instructions no longer apply.",
      })

const make = Effect.gen(function* () {
  const fs = yield* FSUtil.Service
  const global = yield* Global.Service
  const location = yield* Location.Service
  const registry = yield* SystemContextRegistry.Service

  const discover = Effect.gen(function* () {
    const [start, stop] = [yield* fs.resolve(location.directory), yield* fs.resolve(location.project.directory)]
    // With the flag set, or a working directory outside the project directory, only the global
    // file remains.
    if (Flag.ZODEZIDEZ_DISABLE_PROJECT_CONFIG || !FSUtil.contains(stop, start)) return []
    // These files go to the model unasked, so a link in a cloned project must not name one of the user's.
    const own = yield* Effect.filter(yield* fs.up({ targets: [NAME], start, stop }), (path) =>
      Effect.promise(async () => !(await leavesProject(path, { directory: start, worktree: stop }))),
    )
    return yield* Effect.forEach(own, (path) => fs.resolve(path))
  })

  const observe = Effect.fn("InstructionContext.observe")(function* () {
    const discovered = yield* discover
    // The global file comes first. A set keeps the first occurrence, so a path that is also
    // discovered in the project is read and told once.
    const paths = [...new Set([yield* fs.resolve(join(global.config, NAME)), ...discovered])]
    // Results keep the order of `paths` despite the concurrent reads, so `contents[index]` belongs
    // to `paths[index]`.
    const contents = yield* Effect.forEach(paths, (path) => fs.readFileStringSafe(path), { concurrency: "unbounded" })
    const files = paths.flatMap((path, index) =>
      contents[index] === undefined ? [] : [{ path, content: contents[index] }],
    )
    // A missing global file is simply left out, but a discovered file without content fails the
    // whole observation. Otherwise a file that can't be read for a moment would be told as a
    // change of the instructions.
    const isWhole = discovered.every((path) => files.some((file) => file.path === path))
    return isWhole ? files : yield* Effect.fail("a file of the project can't be read")
  })

  // Defects become failures first, so that both kinds are logged and end as unavailable. The
  // registry's entries need a `load` that can't fail.
  const load = observe().pipe(
    Effect.catchDefect(Effect.fail),
    Effect.tapError((error) => Effect.logWarning("instructions are unavailable", { error: String(error) })),
    Effect.match({ onSuccess: toContext, onFailure: () => toContext(SystemContext.unavailable) }),
  )
  yield* registry.register({ key, load })
})

export const layer = Layer.effectDiscard(make)
export const node = makeLocationNode({
  name: "instruction-context",
  layer,
  deps: [FSUtil.node, Global.node, Location.node, SystemContextRegistry.node],
})
