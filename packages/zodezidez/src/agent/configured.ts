// What the configuration makes of the agents: it changes built-in ones, removes them and adds more.
import { parse as parseModel } from "@zodezidez/core/model"
import { mergeDeep } from "@zodezidez/core/util/merge"
import { limits } from "@zodezidez/core/util/rule-limits"
import type * as ConfigV1 from "@zodezidez/core/v1/config/config"
import { fromConfig, merge } from "../permission/rules.ts"
import type { Info } from "./record.ts"

type Entries = NonNullable<ConfigV1.Info["agent"]>
type Entry = Entries[string]

const replaced = [
  "variant",
  "prompt",
  "description",
  "temperature",
  "mode",
  "color",
  "hidden",
  "name",
  "steps",
] as const

/** The entry's rules win over those that the agent had. No rule that is for all agents or of a session loosens them. */
const change = (agent: Info, entry: Entry): Info => ({
  ...agent,
  ...Object.fromEntries(replaced.flatMap((key) => (entry[key] === undefined ? [] : [[key, entry[key]]]))),
  ...(entry.model !== undefined && { model: parseModel(entry.model) }),
  ...(entry.top_p !== undefined && { topP: entry.top_p }),
  options: mergeDeep(agent.options, entry.options ?? {}),
  permission: merge(agent.permission, limits(fromConfig(entry.permission ?? {}))),
})

/** The agents by the keys under which the configuration knows them. An agent can have another name than its key. */
export const applyConfig = (
  builtIn: ReadonlyArray<Info>,
  entries: Entries,
  create: (name: string) => Info,
): ReadonlyMap<string, Info> => {
  const agents = new Map(builtIn.map((agent) => [agent.name, agent]))
  for (const [key, entry] of Object.entries(entries)) {
    if (entry.disable) agents.delete(key)
    else {
      const agent = change(agents.get(key) ?? create(key), entry)
      agents.set(key, agent.name === key ? agent : { ...agent, key })
    }
  }
  return agents
}
