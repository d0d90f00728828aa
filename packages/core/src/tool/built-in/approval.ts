// How a tool asks for the permissions of one call.
import { Effect } from "effect"
import * as LocationMutation from "../../location-mutation.ts"
import * as Permission from "../../permission.ts"
import type * as Tool from "../tool.ts"

type Wanted = Pick<Permission.AssertInput, "action" | "resources" | "parts" | "save" | "metadata">

export const make = Permission.Service.useSync((permission) => {
  const ask = ({ sessionID, agent, assistantMessageID, toolCallID }: Tool.Context, wanted: Wanted) =>
    permission.assert({
      ...wanted,
      sessionID,
      agent,
      source: { type: "tool", messageID: assistantMessageID, callID: toolCallID },
    })

  /** Asks once for each directory outside the location that holds one of the targets. */
  const reach = (
    context: Tool.Context,
    ...targets: ReadonlyArray<Pick<LocationMutation.Resolution, "externalDirectory">>
  ) => {
    const outside = new Map(targets.flatMap(({ externalDirectory: each }) => (each ? [[each.resource, each]] : [])))
    return Effect.forEach(outside.values(), (each) => ask(context, LocationMutation.externalDirectoryPermission(each)))
  }

  /** Everything that it takes to change these files. */
  const edit = (context: Tool.Context, ...targets: ReadonlyArray<LocationMutation.Resolution>) => {
    const resources = [...new Set(targets.map(({ resource }) => resource))]
    return Effect.andThen(reach(context, ...targets), ask(context, { action: "edit", resources, save: ["*"] }))
  }

  return { ask, reach, edit }
})
