// The tools that users write themselves: modules in the "tool" and "tools" folders of the configuration directories,
// each export of which may define one.
import { readFile } from "node:fs/promises"
import { basename, extname } from "node:path"
import { pathToFileURL } from "node:url"
import * as FSUtil from "@zodezidez/core/fs-util"
import { NamedError } from "@zodezidez/core/util/error"
import { errorMessage } from "@zodezidez/core/util/error-format"
import { fast } from "@zodezidez/core/util/hash"
import * as SessionV1 from "@zodezidez/schema/v1/session"
import type { ToolDefinition } from "@zodezidez-ai/plugin"
import { Cause, Effect, Predicate } from "effect"
import * as Config from "../../config/config.ts"
import type { InstanceContext } from "../../effect/instance-context.ts"
import * as EventV2Bridge from "../../event-v2-bridge.ts"
import * as PluginTool from "./plugin-tool.ts"

/** The runtime keeps a module for as long as it lives, so a changed file needs another address. */
const load = async (path: string): Promise<Readonly<Record<string, unknown>>> => {
  const { href } = pathToFileURL(path)
  return import(`${href}?${fast(await readFile(path, "utf8"))}`)
}

const isPluginTool = (value: unknown): value is ToolDefinition =>
  Predicate.isObject(value) && ["args", "description", "execute"].every((key) => key in value)

const toolsIn = Effect.fnUntraced(function* (path: string, instance: InstanceContext) {
  const exports = Object.entries(yield* Effect.promise(() => load(path)))
  const namespace = basename(path, extname(path))
  return yield* Effect.forEach(
    exports.filter((entry): entry is [string, ToolDefinition] => isPluginTool(entry[1])),
    ([name, definition]) =>
      PluginTool.make(name === "default" ? namespace : `${namespace}_${name}`, definition, instance),
  )
})

/** A tool that can't be used is left out and announced: the others go on working. */
export const orAnnounced = <A, E, R>(source: string, tools: Effect.Effect<ReadonlyArray<A>, E, R>) =>
  Effect.catchCauseIf(
    tools,
    (cause) => !Cause.hasInterruptsOnly(cause),
    (cause) =>
      Effect.gen(function* () {
        const events = yield* EventV2Bridge.Service
        const message = `Failed to load tool ${source}: ${errorMessage(Cause.squash(cause))}`
        yield* Effect.logError("failed to load tool", { tool: source, error: message })
        yield* events.publish(SessionV1.Event.Error, { error: new NamedError.Unknown({ message }).toObject() })
        return []
      }),
  )

export const find = Effect.fn("ToolRegistry.customTools")(function* (instance: InstanceContext) {
  const config = yield* Config.Service
  const fs = yield* FSUtil.Service
  const options = { absolute: true, dot: true, symlink: true }
  const files = yield* Effect.forEach(yield* config.directories(), (cwd) =>
    fs.glob("{tool,tools}/*.{js,ts}", { ...options, cwd }),
  )
  const paths = files.flatMap((found) => found.sort())
  // The tool files may import packages that are still being installed.
  if (paths.length > 0) yield* config.waitForDependencies()
  return (yield* Effect.forEach(paths, (path) => orAnnounced(path, toolsIn(path, instance)))).flat()
}, Effect.orDie)
