// Bounds what one tool call hands to the model. Output over the limits is saved whole, and a preview names the file.
import { join } from "node:path"
import type { ToolOutput } from "@zodezidez/llm/schema/tool-result"
import * as Identifier from "@zodezidez/schema/identifier"
import type { SessionID } from "@zodezidez/schema/session-id"
import { Context, Effect, Layer, Option, Schedule, Schema } from "effect"
import * as Config from "../config.ts"
import { makeGlobalNode, makeLocationNode } from "../effect/app-node.ts"
import * as FSUtil from "../fs-util.ts"
import * as Global from "../global.ts"
import * as Token from "../util/token.ts"
import { fits, type Limits, preview } from "./preview.ts"
import { FILE_PREFIX, MANAGED_DIRECTORY, MAX_BYTES, MAX_LINES, removeExpired } from "./saved-outputs.ts"

export { MANAGED_DIRECTORY, MAX_BYTES, MAX_LINES, RETENTION } from "./saved-outputs.ts"

export class StorageError extends Schema.TaggedError<StorageError>()("ToolOutputStore.StorageError", {
  operation: Schema.Literals(["encode", "write"]),
  cause: Schema.Defect(),
}) {
  override get message() {
    const detail = this.cause instanceof Error ? this.cause.message : String(this.cause)
    return `Failed to ${this.operation} tool output${detail && `: ${detail}`}`
  }
}

export interface Interface {
  readonly limits: () => Effect.Effect<Limits>
  /** The structured value and the files of an output stay as they are. */
  readonly bound: (input: {
    readonly sessionID: SessionID
    readonly toolCallID: string
    readonly output: ToolOutput
    /** The most tokens that the text may have, where the model's context is known. */
    readonly room?: number | undefined
  }) => Effect.Effect<{ readonly output: ToolOutput; readonly outputPaths: ReadonlyArray<string> }, StorageError>
  readonly cleanup: () => Effect.Effect<void>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/v2/ToolOutputStore") {}

/** The text that the model would read. */
const measured = ({ structured, content }: ToolOutput) =>
  Effect.try({
    try: () =>
      content.length === 0
        ? (JSON.stringify(structured, null, 2) ?? String(structured))
        : content.map((item) => (item.type === "text" ? item.text : "")).join(""),
    catch: (cause) => new StorageError({ operation: "encode", cause }),
  })

/** The limits, lowered to what has so few tokens. */
const within = (text: string, limits: Limits, room = Number.POSITIVE_INFINITY): Limits => {
  const tokens = Token.starts(text).length
  if (tokens <= room) return limits
  return { ...limits, maxBytes: Math.min(limits.maxBytes, Math.floor((Buffer.byteLength(text) * room) / tokens)) }
}

const make = Effect.gen(function* () {
  const fs = yield* FSUtil.Service
  const config = Option.getOrUndefined(yield* Effect.serviceOption(Config.Service))
  const directory = join((yield* Global.Service).data, MANAGED_DIRECTORY)

  const limits = Effect.fn("ToolOutputStore.limits")(function* () {
    const settings = Config.all(config ? yield* config.entries() : [], "tool_output")
    const latest = (key: "max_lines" | "max_bytes") => settings.findLast((each) => each[key] !== undefined)?.[key]
    return { maxLines: latest("max_lines") ?? MAX_LINES, maxBytes: latest("max_bytes") ?? MAX_BYTES }
  })

  const write = Effect.fn("ToolOutputStore.write")(
    function* (text: string) {
      const path = join(directory, FILE_PREFIX + Identifier.ascending())
      yield* fs.ensureDir(directory)
      yield* fs.writeFileString(path, text, { flag: "wx" })
      return path
    },
    Effect.mapError((cause) => new StorageError({ operation: "write", cause })),
  )

  return Service.of({
    limits,
    bound: Effect.fn("ToolOutputStore.bound")(function* ({ output, room }) {
      const text = yield* measured(output)
      const allowed = within(text, yield* limits(), room)
      if (fits(text, allowed)) return { output, outputPaths: [] }
      const path = yield* write(text)
      const shown = preview(text, `... output truncated; full content saved to ${path} ...`, allowed)
      const files = output.content.filter(({ type }) => type === "file")
      return { output: { ...output, content: [{ type: "text" as const, text: shown }, ...files] }, outputPaths: [path] }
    }),
    cleanup: Effect.fn("ToolOutputStore.cleanup")(() => removeExpired(fs, directory)),
  })
})

export const layer = Layer.effect(Service, make)
export const node = makeLocationNode({ service: Service, layer, deps: [FSUtil.node, Global.node, Config.node] })

/**
 * Removes expired outputs now and every hour, for a graph without the first generation's `Truncate`. The server's graphs
 * all hold that service, which prunes the same folder.
 */
export const cleanupNode = makeGlobalNode({
  name: "tool-output-cleanup",
  layer: Layer.effectDiscard(
    Effect.flatMap(make, ({ cleanup }) => Effect.forkScoped(Effect.repeat(cleanup(), Schedule.spaced("1 hour")))),
  ),
  deps: [FSUtil.node, Global.node],
})
