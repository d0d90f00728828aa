// Lays the configured agents and permission rules over the built-in ones.
import type { Ruleset } from "@zodezidez/schema/permission"
import { Effect } from "effect"
import * as Agent from "../../agent.ts"
import * as Config from "../../config.ts"
import * as FSUtil from "../../fs-util.ts"
import * as Global from "../../global.ts"
import { define } from "../../plugin/define.ts"
import { overlayRequest } from "../../provider.ts"
import { limits } from "../../util/rule-limits.ts"
import { discover } from "./agent-files.ts"
import { chooseModel } from "./model-choice.ts"

/**
 * Rules for these actions name paths, so their resources get the home folder filled in. The
 * resource of a rule for another action stays as written.
 */
const pathActions = ["external_directory", "read", "edit"]

/**
 * With the home "/home/me", "~/notes" becomes "/home/me/notes", while "~bob/x" and "$HOMEDIR" stay
 * as they are. The replacement is a function because a plain string would have any "$&" in the
 * home path read as a pattern.
 */
export const expandHome = (resource: string, home: string) =>
  resource.replace(/^(?:~(?=$|\/)|\$HOME(?=$|[/\\]))/, () => home)

const apply = (draft: Agent.Draft, documents: ReadonlyArray<Config.Entry>, home: string) => {
  const expand = (rules: Ruleset) =>
    rules.map((rule) => ({
      ...rule,
      resource: pathActions.includes(rule.action) ? expandHome(rule.resource, home) : rule.resource,
    }))
  const common = Config.all(documents, "permissions").flat()

  const wanted = Config.latest(documents, "default_agent")
  if (wanted !== undefined) draft.default(Agent.ID.make(wanted))
  // This reaches only the agents that the draft holds by now. Those that the loop below creates
  // get the common rules there, ahead of their own.
  for (const agent of draft.list()) agent.permissions.push(...expand(common))

  for (const [name, entry] of Config.all(documents, "agents").flatMap((agents) => Object.entries(agents))) {
    const id = Agent.ID.make(name)
    // `model` and `variant` are taken out so that `Object.assign` does not write their raw text
    // over the agent's parsed reference.
    const { disabled, model: _model, variant: _variant, request, permissions = [], ...settings } = entry
    if (disabled) {
      draft.remove(id)
      continue
    }
    // Asked before the update, since inside it a new agent could no longer be told from an old one
    // that has the common rules already.
    const isNew = !draft.get(id)
    draft.update(id, (agent) => {
      Object.assign(agent, settings)
      agent.model = chooseModel(agent.model, entry)
      overlayRequest(agent.request, request)
      // No rule that is for all agents loosens those of one.
      agent.permissions.push(...expand(isNew ? common : []), ...limits(expand(permissions)))
    })
  }
}

export const ConfigAgentPlugin = define({
  id: "config-agent",
  effect: Effect.fnUntraced(function* (host) {
    const config = yield* Config.Service
    const fs = yield* FSUtil.Service
    const { home } = yield* Global.Service
    yield* host.agent.transform(
      Effect.fnUntraced(function* (draft) {
        const documents = yield* Effect.forEach(yield* config.entries(), (entry) =>
          entry.type === "document" ? Effect.succeed([entry]) : discover(fs, entry.path),
        )
        apply(draft, documents.flat(), home)
      }),
    )
  }),
})
