// Turns the tools that plugins and the project's own tool files define into tools of the server.
import { toError } from "@zodezidez/core/util/error-format"
import type { ToolContext as PluginContext, ToolDefinition } from "@zodezidez-ai/plugin"
import { Effect, Schema } from "effect"
import * as Agent from "../../agent/agent.ts"
import * as EffectBridge from "../../effect/bridge.ts"
import type { InstanceContext } from "../../effect/instance-context.ts"
import * as Tool from "../tool.ts"
import * as Truncate from "../truncate.ts"

/**
 * Asks in the way of plugins, which may well not wait for the answer: then a refusal must not end the process. Plain
 * JavaScript leaves out the fields for which it has no use.
 */
const askWith = (context: Tool.ToolContext, { promise }: EffectBridge.Bridge): PluginContext["ask"] => {
  return ({ permission, patterns, always = [], metadata = {} }) => {
    const answer = promise(context.ask({ permission, patterns, always, metadata }))
    answer.catch(() => {})
    return answer
  }
}

/** Arguments reach the plugin as the model sent them. Throws when they can't be described to a model. */
export const make = Effect.fnUntraced(function* (
  id: string,
  definition: ToolDefinition,
  { directory, worktree }: Pick<InstanceContext, "directory" | "worktree">,
) {
  const agents = yield* Agent.Service
  const truncate = yield* Truncate.Service

  const run = Effect.fnUntraced(function* (args: unknown, context: Tool.ToolContext) {
    const ask = askWith(context, yield* EffectBridge.make())
    const returned = yield* EffectBridge.fromPromise(() =>
      definition.execute(args, { ...context, directory, worktree, ask }),
    ).pipe(Effect.catchDefect((error) => Effect.fail(toError(error))))
    const result = typeof returned === "string" ? { output: returned } : returned
    const { content, ...truncation } = yield* truncate.output(result.output, {}, yield* agents.get(context.agent))
    return {
      title: result.title ?? "",
      output: content,
      metadata: { ...result.metadata, ...truncation },
      ...(result.attachments && { attachments: result.attachments }),
    }
  })

  const { jsonSchemaOf } = yield* Effect.promise(() => import("./plugin-schema.ts"))
  return {
    id,
    description: definition.description,
    parameters: Schema.Unknown,
    jsonSchema: jsonSchemaOf(definition.args),
    execute: Tool.traced(id, run),
  } satisfies Tool.ToolInfo
})
