// What is left to do once all layers are merged: older keys take effect, and the switches of the environment apply.
import { userInfo } from "node:os"
import { Flag } from "@zodezidez/core/flag/flag"
import { isPlainObject, mergeDeep } from "@zodezidez/core/util/merge"
import * as Permission from "@zodezidez/core/v1/config/permission"
import { Effect } from "effect"
import type { Info } from "./merge.ts"

/**
 * Everything that `finish` takes from outside the merged document comes in through this, so its
 * result depends on its two arguments alone.
 */
interface Settings {
  readonly permission?: unknown
  readonly username: string
  readonly disableAutocompact: boolean
  readonly disablePrune: boolean
}

export const finish = (config: Info, settings: Settings) => {
  // `mode` is set after the spread, so an entry that says "subagent" still becomes a primary
  // agent.
  const modes = Object.entries(config.mode ?? {}).map(([name, mode]) => [name, { ...mode, mode: "primary" as const }])
  const permission = rules(config, settings.permission)
  // A switch that is on overrides the document, since it is spread last. One that is off spreads
  // `false` and adds no key, so an object without keys means that nobody set anything, and the
  // result then gets no `compaction`.
  const compaction = {
    ...config.compaction,
    ...(settings.disableAutocompact && { auto: false }),
    ...(settings.disablePrune && { prune: false }),
  }
  // Modes are laid over agents of the same name. An empty username counts as none, and `autoshare`
  // matters only while `share` is unset.
  return {
    ...config,
    agent: mergeDeep(config.agent ?? {}, Object.fromEntries(modes) as NonNullable<Info["mode"]>),
    mode: config.mode ?? {},
    command: config.command ?? {},
    plugin: config.plugin ?? [],
    username: config.username || settings.username,
    ...(permission && { permission }),
    ...(config.autoshare && !config.share && { share: "auto" as const }),
    ...(Object.keys(compaction).length > 0 && { compaction }),
  } satisfies Info
}

/** The older switches of single tools come first, so that every rule written out wins over them. */
const rules = ({ permission, tools }: Info, override: unknown): Permission.Info | undefined => {
  // The override beats the document's own rules, and both beat what `tools` yields.
  const written = override === undefined ? permission : mergeDeep(permission ?? {}, override as Permission.Info)
  return tools ? mergeDeep(Permission.fromTools(tools), written ?? {}) : written
}

/** The settings that come from the environment of this process. */
export const settings = Effect.gen(function* () {
  return {
    permission: yield* readPermission,
    username: yield* readUsername,
    disableAutocompact: Flag.ZODEZIDEZ_DISABLE_AUTOCOMPACT,
    disablePrune: Flag.ZODEZIDEZ_DISABLE_PRUNE,
  }
})

/**
 * A bare value stands for all tools: the text `"deny"` becomes `{ "*": "deny" }`. Invalid JSON
 * ends as undefined after the warning, just like an unset variable.
 */
const readPermission = Effect.suspend(() => {
  const text = Flag.ZODEZIDEZ_PERMISSION
  if (!text) return Effect.undefined
  return Effect.try(() => JSON.parse(text) as unknown).pipe(
    Effect.map((value) => (isPlainObject(value) ? value : { "*": value })),
    Effect.catch(() => Effect.logWarning("ZODEZIDEZ_PERMISSION contains invalid JSON, skipping")),
  )
})

/**
 * `userInfo` throws when the system has no entry for the user, as can happen in containers.
 */
const readUsername = Effect.try(() => userInfo().username || "user").pipe(
  Effect.catch(() => Effect.as(Effect.logWarning("failed to read system username, using fallback"), "user")),
)
