// The tools of a location. For each step of the model it fixes which of them are offered, and runs their calls.
import type { ToolDefinition } from "@zodezidez/llm/schema/request"
import { ToolOutput, type ToolResultValue } from "@zodezidez/llm/schema/tool-result"
import type { Ruleset } from "@zodezidez/schema/permission"
import { Context, Effect, Layer } from "effect"
import { makeLocationNode } from "../effect/app-node.ts"
import { disables } from "../permission/rules.ts"
import * as ApplicationTools from "./application-tools.ts"
import * as ToolOutputStore from "./output-store.ts"
import * as Tool from "./tool.ts"

export interface SettleInput
  extends Pick<Tool.Context, "sessionID" | "agent" | "assistantMessageID" | "changes" | "turn"> {
  readonly call: Tool.Call
  /** The most tokens that the result may have. */
  readonly room?: number | undefined
}

export interface Settlement {
  /** What the model is given. */
  readonly result: ToolResultValue
  /** Absent when the call failed. */
  readonly output?: ToolOutput
  /** The files that hold an output that was too long. Never empty. */
  readonly outputPaths?: ReadonlyArray<string>
}

/** The tools of one step. */
export interface Materialization {
  readonly definitions: ReadonlyArray<ToolDefinition>
  /** A tool's failure is a settlement. A user's decline, like every defect, passes through. */
  readonly settle: (input: SettleInput) => Effect.Effect<Settlement, ToolOutputStore.StorageError>
}

export interface Interface {
  /** A later registration of a name hides an earlier one for as long as it lasts. */
  readonly register: ApplicationTools.Register
  /** Leaves out the tools that the rules deny altogether. */
  readonly materialize: (rules?: Ruleset) => Effect.Effect<Materialization>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/v2/ToolRegistry") {}

const refusal = (value: string): Settlement => ({ result: { type: "error", value } })

const make = Effect.gen(function* () {
  const application = yield* ApplicationTools.Service
  const outputs = yield* ToolOutputStore.Service
  const stacks = new Map<string, ReadonlyArray<ApplicationTools.Registration>>()

  const current = (name: string) => stacks.get(name)?.at(-1) ?? application.entries().get(name)

  const hold = (name: string, registration: ApplicationTools.Registration) =>
    Effect.acquireRelease(
      Effect.sync(() => stacks.set(name, [...(stacks.get(name) ?? []), registration])),
      () =>
        Effect.sync(() => {
          const rest = stacks.get(name)!.filter((each) => each !== registration)
          if (rest.length > 0) stacks.set(name, rest)
          else stacks.delete(name)
        }),
    )

  const run = Effect.fnUntraced(
    function* (tool: Tool.Tool, call: Tool.Call, context: Tool.Context, room: number | undefined) {
      const whole = yield* Tool.settle(tool, call, context)
      const { output, outputPaths } = yield* outputs.bound({ ...context, output: whole, room })
      return { result: ToolOutput.toResultValue(output), output, ...(outputPaths.length > 0 && { outputPaths }) }
    },
    Effect.catchTag("LLM.ToolFailure", ({ message }) => Effect.succeed(refusal(message))),
  )

  const materialize = (rules: Ruleset): Materialization => {
    const names = new Set([...application.entries().keys(), ...stacks.keys()])
    const offered = new Map(
      [...names]
        .map((name) => [name, current(name)!] as const)
        .filter(([name, { tool }]) => !disables(Tool.permission(tool, name), rules)),
    )

    return {
      definitions: [...offered].map(([name, { tool }]) => Tool.definition(name, tool)),
      settle: Effect.fn("ToolRegistry.settle")(function* ({ call, room, ...caller }) {
        const registration = offered.get(call.name)
        if (!registration) return refusal(`Unknown tool: ${call.name}`)
        if (current(call.name) !== registration) return refusal(`Stale tool call: ${call.name}`)
        if (Tool.permission(registration.tool, call.name) !== "edit") caller.turn.end()
        const settled = run(registration.tool, call, { ...caller, toolCallID: call.id }, room)
        return yield* Tool.reportsWrites(registration.tool) ? settled : caller.changes.running(() => settled)
      }),
    }
  }

  return Service.of({
    register: Effect.fn("ToolRegistry.register")(function* (tools) {
      for (const [name, registration] of yield* ApplicationTools.toRegistrations(tools)) yield* hold(name, registration)
    }, Effect.uninterruptible),
    materialize: Effect.fn("ToolRegistry.materialize")((rules = []) => Effect.sync(() => materialize(rules))),
  })
})

export const layer = Layer.effect(Service, make)
export const node = makeLocationNode({ service: Service, layer, deps: [ApplicationTools.node, ToolOutputStore.node] })
