// The user's own configuration files, which hold for every project.
import { existsSync } from "node:fs"
import { mkdir, readFile, rm } from "node:fs/promises"
import { join } from "node:path"
import { Flag } from "@zodezidez/core/flag/flag"
import { Path } from "@zodezidez/core/global"
import { updateFile } from "@zodezidez/core/util/file-update"
import { unlessMissing } from "@zodezidez/core/util/missing"
import { Effect } from "effect"
import * as Document from "./document.ts"
import { type Info, mergeConfig } from "./merge.ts"
import * as Update from "./update.ts"
import type { Variables } from "./variable.ts"

/** The first overrides the others. */
const files = () => ["zodezidez.jsonc", "zodezidez.json", "config.json"].map((name) => join(Path.config, name))

const tomlFile = () => join(Path.config, "config")

/** The file that changes go to: the one that wins. */
export const globalConfigFile = () => files().find((path) => existsSync(path)) ?? files()[0]!

/** The merge of the global files. */
export const loadGlobal = Effect.fnUntraced(function* (variables?: Variables) {
  yield* createFirstFile
  // The failure itself may quote the file, which may hold keys.
  yield* Effect.catch(convertToml, () => Effect.logWarning("old settings were not taken over", { path: tomlFile() }))
  const documents = yield* Effect.forEach(files().reverse(), (path) => Document.loadFile(path, variables))
  return documents.reduce<Info>(mergeConfig, {})
})

/** Gives the user a file to write in, unless whoever started the server brings a configuration. */
const createFirstFile = Effect.suspend(() => {
  const isGiven = Flag.ZODEZIDEZ_CONFIG || Flag.RODEZARUR_OZIRUZ_IDI || Flag.ZODEZIDEZ_CONFIG_CONTENT
  const path = globalConfigFile()
  if (isGiven || existsSync(path)) return Effect.void
  const text = JSON.stringify({ $schema: Document.configSchemaUrl() }, null, 2)
  return Effect.tryPromise(() => mkdir(Path.config, { recursive: true })).pipe(
    Effect.andThen(updateFile(path, (existing) => Effect.succeed(existing === undefined ? text : undefined))),
    Effect.ignore,
  )
})

/** Moves the settings of the older TOML file into `config.json`. */
const convertToml = Effect.gen(function* () {
  const path = tomlFile()
  const text = yield* Effect.tryPromise(() => unlessMissing(readFile(path, "utf8")))
  if (text === undefined) return
  const settings = yield* Effect.tryPromise(async () => (await import("smol-toml")).parse(text))
  yield* Update.updateConfigFile(join(Path.config, "config.json"), fromToml(settings))
  yield* Effect.tryPromise(() => rm(path))
})

/** The older file names the provider and the model apart. One without the other names no model. */
const fromToml = ({ provider, model, ...settings }: Record<string, unknown>) =>
  provider && model ? { ...settings, model: `${provider}/${model}` } : settings
