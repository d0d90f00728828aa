// Runs the file tools in tests, on real files. Formatters and language servers are as the test wants them.
import { readFileSync } from "node:fs"
import { join } from "node:path"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import * as FSUtil from "@zodezidez/core/fs-util"
import * as Ripgrep from "@zodezidez/core/ripgrep"
import { Effect, Layer, type Scope } from "effect"
import * as Config from "../config/config.ts"
import * as Format from "../format/index.ts"
import type { Diagnostic } from "../lsp/diagnostic.ts"
import * as LSP from "../lsp/lsp.ts"
import * as Instruction from "../session/instruction.ts"
import * as Tool from "../tool/tool.ts"
import { type Files, folder } from "./folder.ts"
import { inInstance, recordEvents } from "./instance.ts"
import { toolContext, toolServices } from "./tool.ts"

interface Options {
  readonly files?: Files
  readonly directory?: string
  /** Rewrites a file after each write. */
  readonly format?: (path: string) => void
  /** What language servers say, by path. */
  readonly diagnostics?: (directory: string) => Readonly<Record<string, ReadonlyArray<Diagnostic>>>
  /** The instruction files that belong to every file, by path. */
  readonly instructions?: Files
  /** Those that the configuration names. */
  readonly plugins?: ReadonlyArray<string>
}

export const errorIn = (message: string): Diagnostic => ({
  range: { start: { line: 0, character: 0 }, end: { line: 0, character: 1 } },
  severity: 1,
  message,
})

/** A project in a folder of its own, with everything that happened in it. */
export const project = ({
  files,
  format,
  diagnostics,
  instructions = {},
  plugins = [],
  directory = folder(files),
}: Options = {}) => {
  const { published, layer: events } = recordEvents()
  const asked: Array<Tool.PermissionRequest> = []
  const path = (name: string) => join(directory, name)
  const services = Layer.mergeAll(
    LayerNode.compile(LayerNode.group([FSUtil.node, Ripgrep.node])),
    toolServices,
    events,
    Layer.mock(Config.Service, { get: () => Effect.succeed({ plugin: plugins }) }),
    Layer.mock(Format.Service, {
      file: (file) =>
        Effect.sync(() => {
          format?.(file)
          return format !== undefined
        }),
    }),
    Layer.mock(LSP.Service, {
      touchFile: () => Effect.void,
      diagnostics: () => Effect.succeed(diagnostics?.(directory) ?? {}),
    }),
    Layer.mock(Instruction.Service, {
      resolve: () => Effect.succeed(Object.entries(instructions).map(([filepath, content]) => ({ filepath, content }))),
    }),
  )
  type Services = Layer.Success<typeof services> | Scope.Scope

  /** Calls a tool. The user allows everything, unless the context says otherwise. */
  const call = <R extends Services>(
    tool: Effect.Effect<Tool.Tool, never, R>,
    args: object,
    context: Partial<Tool.ToolContext> = {},
  ) =>
    Effect.gen(function* () {
      const { execute } = yield* Tool.init(yield* tool)
      return yield* execute(args, toolContext(context, asked))
    }).pipe(Effect.provide(services as Layer.Layer<Exclude<R, Scope.Scope>>), Effect.scoped, inInstance(directory))

  /** The message of a call that fails. */
  const refusal = <R extends Services>(
    tool: Effect.Effect<Tool.Tool, never, R>,
    args: object,
    context: Partial<Tool.ToolContext> = {},
  ) => Effect.map(Effect.flip(call(tool, args, context)), (error) => error.message)

  const read = (name: string) => readFileSync(path(name), "utf8")
  return { directory, path, read, asked, published, call, refusal }
}
