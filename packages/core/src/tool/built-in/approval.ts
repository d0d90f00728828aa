// How a tool asks for the permissions of one call.
import { Effect } from "effect"
import { pluginPaths } from "../../config/plugin/paths.ts"
import * as Config from "../../config.ts"
import * as Location from "../../location.ts"
import * as LocationMutation from "../../location-mutation.ts"
import { touchCommands } from "../../permission/command-places.ts"
import * as Permission from "../../permission.ts"
import type * as Tool from "../tool.ts"
import * as ReadablePlaces from "./readable-places.ts"

/**
 * The session, the agent and the source are left out on purpose of the type: a tool can't choose
 * them, since ask takes them from the context of the call.
 */
type Wanted = Pick<
  Permission.AssertInput,
  "action" | "resources" | "parts" | "save" | "metadata" | "asCommand" | "readable"
>

type Reachable = Pick<LocationMutation.Resolution, "externalDirectory">

export const make = Permission.Service.useSync((permission) => {
  const ask = ({ sessionID, agent, assistantMessageID, toolCallID }: Tool.Context, wanted: Wanted) =>
    permission.assert({
      ...wanted,
      sessionID,
      agent,
      source: { type: "tool", messageID: assistantMessageID, callID: toolCallID },
    })

  /** Asks once for each directory outside the location that holds one of the targets. */
  const reach = (context: Tool.Context, targets: ReadonlyArray<Reachable>, readable?: Permission.Ruleset) => {
    // The map is keyed by the resource of the directory, so two targets in one outside directory
    // lead to a single request. A target inside the location has no externalDirectory and adds
    // nothing.
    const outside = new Map(targets.flatMap(({ externalDirectory: each }) => (each ? [[each.resource, each]] : [])))
    // The requests run one after another, and the first that fails ends the rest.
    return Effect.forEach(outside.values(), (each) =>
      ask(context, { ...LocationMutation.externalDirectoryPermission(each), readable }),
    )
  }

  return { ask, reach }
})

/** For the tools that change nothing. */
export const forReading = Effect.gen(function* () {
  const { ask, reach } = yield* make
  const readable = yield* ReadablePlaces.make
  return {
    ask,
    reach: Effect.fnUntraced(function* (context: Tool.Context, target: Reachable) {
      // The ruleset is worked out only for a target outside the location. For one inside, nothing
      // is asked here.
      if (target.externalDirectory) yield* reach(context, [target], yield* readable)
    }),
  }
})

/** For the tools that change files. */
export const forFiles = Effect.gen(function* () {
  const { ask, reach } = yield* make
  const config = yield* Config.Service
  const { directory } = yield* Location.Service

  // This is an effect and not a value, so the configuration entries are fetched again for each
  // edit. Entries that are no documents are dropped before their info is read.
  const surroundings = Effect.map(config.entries(), (entries) => {
    const documents = entries.filter((entry) => entry.type === "document")
    const plugins = documents.flatMap((document) => pluginPaths(document, directory))
    return { directory, plugins, programs: documents.map(({ info }) => info) }
  })

  /** Everything that it takes to change these files. */
  const edit = Effect.fnUntraced(function* (
    context: Tool.Context,
    ...targets: ReadonlyArray<LocationMutation.Resolution>
  ) {
    // Two targets with the same resource are named once in the request.
    const resources = [...new Set(targets.map(({ resource }) => resource))]
    const paths = targets.map(({ canonical }) => canonical)
    const around = yield* surroundings
    // The canonical paths are judged here, while the request shows the resources. A rejected
    // promise would surface as a defect, not as a failure that the tool can answer with.
    const asCommand = yield* Effect.promise(() => touchCommands(paths, around))
    // Outside directories come before the edit itself, so a refusal there ends the call without a
    // second question.
    yield* reach(context, targets)
    // An ordinary edit offers "*" to be saved, so one lasting answer covers the edits after it.
    // With asCommand nothing is offered, and the same file is asked about again next time: after a
    // lasting answer for "a", a write to "b" passes silently, but one to ".git/config" does not.
    yield* ask(context, { action: "edit", resources, ...(asCommand ? { asCommand } : { save: ["*"] }) })
  })

  return { edit }
})
