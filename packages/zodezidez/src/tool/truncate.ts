// Shortens tool output that is too long for the model, and keeps the whole of it in a file, which the model can search
// and read in pieces. The files are deleted after a week.
import { join } from "node:path"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { serviceUse } from "@zodezidez/core/effect/service-use"
import * as FSUtil from "@zodezidez/core/fs-util"
import { removeExpired } from "@zodezidez/core/tool/saved-outputs"
import * as Token from "@zodezidez/core/util/token"
import type * as PermissionV1 from "@zodezidez/schema/v1/permission"
import { Context, Effect, Layer, Option, Schedule } from "effect"
import * as Config from "../config/config.ts"
import { evaluate } from "../permission/rules.ts"
import { DIR, MAX_BYTES, MAX_LINES } from "../util/output-limits.ts"
import { shortenFile } from "./file/read-page.ts"
import type { Room } from "./truncate/room.ts"
import { type Direction, type Limits, shorten } from "./truncate/shorten.ts"
import { ToolID } from "./truncate/tool-id.ts"

export { DIR, GLOB, MAX_BYTES, MAX_LINES } from "../util/output-limits.ts"
export { Room } from "./truncate/room.ts"
export type { Direction, Limits } from "./truncate/shorten.ts"

export interface Options extends Partial<Limits> {
  /** The end that is kept. */
  readonly direction?: Direction
  /** The text tells of a call that failed. */
  readonly hasFailed?: boolean
}

export type Result =
  | { readonly content: string; readonly truncated: false }
  | { readonly content: string; readonly truncated: true; readonly outputPath: string }

/** What this module needs to know of an agent. */
export interface Reader {
  readonly permission: PermissionV1.Ruleset
}

interface Fitting {
  readonly output: string
  readonly metadata: Readonly<Record<string, any>>
}

export interface Interface {
  /** The limits of the current instance. */
  readonly limits: () => Effect.Effect<Limits>
  /** The text as the model gets it. The agent decides only which advice goes with a shortened one. */
  readonly output: (text: string, options?: Options, agent?: Reader) => Effect.Effect<Result>
  /** A result that is too large for a model's context is shortened further, and says how to read the rest. */
  readonly fit: <R extends Fitting>(result: R, room: Room) => Effect.Effect<R>
  /** Keeps a whole output, and gives the path of its file. */
  readonly write: (text: string) => Effect.Effect<string>
  readonly cleanup: () => Effect.Effect<void>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/Truncate") {}

const hasTaskTool = (agent: Reader | undefined) =>
  agent !== undefined && evaluate("task", "*", agent.permission).action !== "deny"

const hint = (path: string, agent: Reader | undefined, hasFailed: boolean) =>
  `The tool call ${hasFailed ? "failed and" : "succeeded but"} the output was truncated. Full output saved to: ${path}\n${
    hasTaskTool(agent)
      ? "Use the Task tool to have explore agent process this file with Grep and Read (with offset/limit). Do NOT read the full file yourself - delegate to save context."
      : "Use Grep to search the full content or Read with offset/limit to view specific sections."
  }`

export const make = Effect.gen(function* () {
  const fs = yield* FSUtil.Service
  const config = yield* Effect.serviceOption(Config.Service)

  const configured = Option.match(config, {
    onNone: () => Effect.undefined,
    onSome: ({ get }) =>
      get().pipe(
        Effect.map(({ tool_output }) => tool_output),
        Effect.catchDefect(() => Effect.undefined),
      ),
  })

  const limits = Effect.fn("Truncate.limits")(function* () {
    const settings = yield* configured
    return { maxLines: settings?.max_lines ?? MAX_LINES, maxBytes: settings?.max_bytes ?? MAX_BYTES }
  })

  const write = Effect.fn("Truncate.write")(function* (text: string) {
    const path = join(DIR, ToolID.ascending())
    yield* fs.ensureDir(DIR)
    yield* fs.writeFileString(path, text)
    return path
  }, Effect.orDie)

  const output = Effect.fn("Truncate.output")(function* (text: string, options: Options = {}, agent?: Reader) {
    const { direction = "head", hasFailed = false, ...given } = options
    const shortened = shorten(text, { ...(yield* limits()), ...given }, direction)
    if (!shortened) return { content: text, truncated: false as const }
    const { preview, removed, unit } = shortened
    const outputPath = yield* write(text)
    const notice = [`...${removed} ${unit} truncated...`, hint(outputPath, agent, hasFailed)]
    const content = (direction === "head" ? [preview, ...notice] : [...notice, preview]).join("\n\n")
    return { content, truncated: true as const, outputPath }
  })

  const fit = Effect.fn("Truncate.fit")(function* <R extends Fitting>(result: R, room: Room) {
    const { output: text, metadata } = result
    const starts = Token.starts(text)
    const granted = room.take(starts.length)
    if (granted === starts.length) return result
    const page = shortenFile(result, starts[granted]!)
    if (page) return page
    const outputPath: string = metadata.outputPath ?? (yield* write(text))
    const notice = `...the middle was left out to fit your context. All of it is saved to: ${outputPath}\nUse Grep to search it, or Read with offset/limit to view specific sections...`
    const output = Token.withoutMiddle(text, starts, granted, notice)
    return { ...result, output, metadata: { ...metadata, truncated: true, outputPath } }
  })

  const cleanup = Effect.fn("Truncate.cleanup")(() => removeExpired(fs, DIR))

  yield* cleanup().pipe(
    Effect.catchDefect((cause) => Effect.logError("truncation cleanup failed", { cause })),
    Effect.repeat(Schedule.spaced("1 hour")),
    Effect.delay("1 minute"),
    Effect.forkScoped,
  )

  return Service.of({ limits, output, fit, write, cleanup })
})

export const layer = Layer.effect(Service, make)
export const node = LayerNode.make({ service: Service, layer, deps: [FSUtil.node, Config.node] })
export const use = serviceUse(Service)
