// Reads one configuration document: references expanded, comments read over, legacy keys dropped, values checked.
import { indentStep } from "@zodezidez/core/config/edit"
import * as FSUtil from "@zodezidez/core/fs-util"
import { updateFile } from "@zodezidez/core/util/file-update"
import { isPlainObject } from "@zodezidez/core/util/merge"
import { leavesProject } from "@zodezidez/core/util/real-path"
import { Info } from "@zodezidez/core/v1/config/config"
import { JsonError } from "@zodezidez/core/v1/config/error"
import { Effect } from "effect"
import { parse } from "jsonc-parser"
import type { InstanceContext } from "../effect/instance-context.ts"
import * as Parse from "./parse.ts"
import { resolvePluginSpec } from "./plugin.ts"
import * as Variable from "./variable.ts"

/** The address under which editors find the schema of a configuration file. */
export const configSchemaUrl = () => process.env.ZODEZIDEZ_CONFIG_SCHEMA_URL ?? "https://zodezidez.example/config.json"

const legacyKeys = ["theme", "keybinds", "tui"]

export const normalizeLoadedConfig = (value: unknown) =>
  isPlainObject(value) ? Object.fromEntries(Object.entries(value).filter(([key]) => !legacyKeys.includes(key))) : value

/** Throws an error that names the source and quotes the text as it was written. */
export const check = (text: string | Variable.Expanded, source: string): Info =>
  Parse.schema(Info, normalizeLoadedConfig(Parse.jsonc(text, source)), source)

export const loadConfig = async (input: Variable.Input): Promise<Info> =>
  check(await Variable.expand(input), Variable.source(input))

/** Makes the paths in a document's plugin list independent of its file. */
export const resolveLoadedPlugins = async (config: Info, path: string): Promise<Info> =>
  config.plugin
    ? Object.assign(config, { plugin: await Promise.all(config.plugin.map((spec) => resolvePluginSpec(spec, path))) })
    : config

/**
 * A file that is missing, empty or not ours to read holds no settings. The address of the schema is written into the
 * file, unless a link takes it out of the `project`: then it may be any other program's.
 */
export const loadFile = Effect.fnUntraced(function* (
  path: string,
  env?: Variable.Variables,
  project?: InstanceContext,
) {
  yield* Effect.logInfo("loading", { path })
  const fs = yield* FSUtil.Service
  const text = yield* fs.readFileStringSafe(path).pipe(
    // Such as a folder in the file's place.
    Effect.mapError((cause) => new JsonError({ path, message: cause.message }, { cause })),
    Effect.orDie,
  )
  if (!text?.trim()) return {}
  const config = yield* Effect.promise(async () =>
    resolveLoadedPlugins(await loadConfig({ type: "path", path, text, env }), path),
  )
  if (config.$schema !== undefined) return config
  const isForeign = project && (yield* Effect.promise(() => leavesProject(path, project)))
  if (!isForeign) yield* Effect.ignore(updateFile(path, (current) => Effect.succeed(current && withSchema(current))))
  return { ...config, $schema: configSchemaUrl() }
})

/** The text with the address of its schema, or undefined when it has one or is no object. */
export const withSchema = (text: string) => {
  const opening = /^\s*\{(\s*\})?/.exec(text)
  const value: unknown = opening && parse(text)
  if (!isPlainObject(value) || value.$schema !== undefined) return undefined
  const newline = text.includes("\r\n") ? "\r\n" : "\n"
  const end = opening![1] === undefined ? "," : `${newline}}`
  return `{${newline}${indentStep(text)}"$schema": ${JSON.stringify(configSchemaUrl())}${end}${text.slice(opening![0].length)}`
}
