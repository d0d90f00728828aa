// Drains a session: runs turns until the model has answered and no prompt waits. It keeps nothing between drains.
import type { SessionDelivery } from "@zodezidez/schema/session-delivery"
import { Tool } from "@zodezidez/schema/session-event"
import { Context, DateTime, Effect, Layer } from "effect"
import * as Agent from "../agent.ts"
import * as Config from "../config.ts"
import * as Database from "../database.ts"
import { makeLocationNode } from "../effect/app-node.ts"
import * as Platform from "../effect/app-node-platform.ts"
import * as Event from "../event.ts"
import { Invalidated } from "../location/keep.ts"
import * as Location from "../location.ts"
import * as Snapshot from "../snapshot.ts"
import * as ReferenceGuidance from "../system-context/reference-guidance.ts"
import * as SystemContextRegistry from "../system-context/registry.ts"
import * as SkillGuidance from "../system-context/skill-guidance.ts"
import * as ToolRegistry from "../tool/registry.ts"
import * as FileChanges from "./file-changes.ts"
import * as SessionHistory from "./history.ts"
import * as SessionInput from "./input.ts"
import * as SessionRunnerModel from "./runner/model.ts"
import { INTERRUPTED } from "./runner/step.ts"
import { unknownError } from "./runner/tool-calls.ts"
import * as Turn from "./runner/turn.ts"
import type { ID } from "./schema.ts"
import { Course } from "./standstill.ts"
import * as SessionStore from "./store.ts"

export type RunError = Effect.Error<ReturnType<Effect.Success<typeof Turn.make>>>

export interface RunInput {
  readonly sessionID: ID
  /** Runs a turn even when no prompt waits. */
  readonly force?: boolean | undefined
}

export interface Interface {
  /**
   * Ends as interrupted also when the user refuses a permission or a question, when the session has moved, and when the
   * location is invalidated. Prompts that still wait then stay for the next drain.
   */
  readonly run: (input: RunInput) => Effect.Effect<void, RunError>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/v2/SessionRunner") {}

const make = Effect.gen(function* () {
  const { db } = yield* Database.Service
  const events = yield* Event.Service
  const invalidated = yield* Invalidated
  const runTurn = yield* Turn.make
  const services = Context.pick(
    Database.Service,
    Event.Service,
    Snapshot.Service,
  )(yield* Effect.context<Database.Service | Event.Service | Snapshot.Service>())

  /** Those that a killed server left. */
  const failInterruptedTools = Effect.fn("SessionRunner.failInterruptedTools")(function* (sessionID: ID) {
    for (const { assistantMessageID, tool } of yield* SessionHistory.unsettledTools(db, sessionID)) {
      const provider = { executed: tool.provider?.executed === true, metadata: tool.provider?.metadata }
      const call = { sessionID, assistantMessageID, callID: tool.id, provider }
      yield* events.publish(Tool.Failed, { ...call, timestamp: yield* DateTime.now, error: unknownError(INTERRUPTED) })
    }
  })

  const due = Effect.fnUntraced(function* (sessionID: ID): Effect.fn.Return<SessionDelivery | undefined> {
    if (yield* SessionInput.hasPending(db, sessionID, "steer")) return "steer"
    return (yield* SessionInput.hasPending(db, sessionID, "queue")) ? "queue" : undefined
  })

  const drain = Effect.fnUntraced(function* ({ sessionID, force }: RunInput) {
    const course = new Course()
    let turn: Turn.Turn = { sessionID, promotion: yield* due(sessionID), step: 1, course }
    if (!force && !turn.promotion) return
    yield* failInterruptedTools(sessionID)
    yield* Effect.provideContext(FileChanges.settle(sessionID), services)
    do {
      const { step, needsContinuation } = yield* runTurn(turn)
      turn = { sessionID, promotion: needsContinuation ? "steer" : yield* due(sessionID), step: step + 1, course }
    } while (turn.promotion)
  })

  return Service.of({
    // What a drain asks of services that are no longer the location's could be neither listed nor answered.
    run: Effect.fn("SessionRunner.run")((input) =>
      Effect.raceFirst(drain(input), Effect.andThen(invalidated, Effect.interrupt)),
    ),
  })
})

export const layer = Layer.effect(Service, make)
export const node = makeLocationNode({
  service: Service,
  layer,
  deps: [
    ...([Event.node, Database.node, Platform.llmClient, Agent.node, Config.node, Location.node] as const),
    ...([ToolRegistry.node, SessionRunnerModel.node, SessionStore.node, Snapshot.node] as const),
    ...([SystemContextRegistry.node, SkillGuidance.node, ReferenceGuidance.node] as const),
  ],
})
