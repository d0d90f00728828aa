// Asks whether a tool may do what it is about to do. Rules answer; where they say "ask", the tool waits for the user.
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { serviceUse } from "@zodezidez/core/effect/service-use"
import {
  type AskInput,
  CorrectedError,
  DeniedError,
  Event,
  ID,
  NotFoundError,
  RejectedError,
  type ReplyInput,
  type Request,
  type Rule,
  type Ruleset,
} from "@zodezidez/core/v1/permission"
import { Context, Effect, Exit, Layer } from "effect"
import * as InstanceState from "../effect/instance-state.ts"
import * as PendingRequests from "../effect/pending-requests.ts"
import * as EventV2Bridge from "../event-v2-bridge.ts"
import { about, evaluate } from "./rules.ts"

export * from "@zodezidez/core/v1/permission"
export { disabled, evaluate, expand, fromConfig, merge, naming, visibleTools } from "./rules.ts"

export type AskError = DeniedError | RejectedError | CorrectedError

export interface Rules {
  readonly ruleset: Ruleset
  /** Those of the chat's root session. They can only be stricter: a subagent works under rules of its own. */
  readonly rootRuleset?: Ruleset | undefined
}

const allowAll: Ruleset = [{ permission: "*", pattern: "*", action: "allow" }]

type Question = Pick<AskInput, "permission" | "patterns"> &
  Rules & {
    /** Who may do this may run commands: where these need an answer, so does this, each time anew. */
    readonly asCommand?: boolean | undefined
  }

export interface Interface {
  /** Who allows it: a rule, an earlier answer of the user, or the user when asked. */
  readonly decider: (question: Question) => Effect.Effect<"rule" | "answer" | "user", DeniedError>
  /**
   * Succeeds when every pattern is allowed, by a rule or by the user. The request is withdrawn, and the caller
   * interrupted, when the signal is aborted.
   */
  readonly ask: (input: AskInput & Question, abort?: AbortSignal) => Effect.Effect<void, AskError>
  /**
   * "always" allows the request's `always` patterns, where no rule denies them, in every session of the instance until
   * that is disposed, and settles what the session asks at the same time and is allowed now. "reject" rejects all that
   * the session asks.
   */
  readonly reply: (input: ReplyInput) => Effect.Effect<void, NotFoundError>
  /** What waits for an answer in all sessions of the instance, in the order in which it was asked. */
  readonly list: () => Effect.Effect<ReadonlyArray<Request>>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/Permission") {}

const make = Effect.gen(function* () {
  const events = yield* EventV2Bridge.Service
  const state = yield* InstanceState.make(() =>
    Effect.map(
      PendingRequests.make<Request, void, RejectedError | CorrectedError>(() => Exit.fail(new RejectedError())),
      (pending) => ({ pending, approved: [] as Rule[] }),
    ),
  )

  const decider: Interface["decider"] = Effect.fnUntraced(function* (question) {
    const { permission, patterns, ruleset, rootRuleset = [], asCommand = false } = question
    const { approved } = yield* InstanceState.get(state)
    let isAnswered = false
    const commands = { permission: "bash", patterns: ["*"], ruleset, rootRuleset }
    let mustAsk = asCommand && (yield* decider(commands)) !== "rule"
    for (const pattern of patterns) {
      const rule = evaluate(permission, pattern, ruleset)
      const rootRule = evaluate(permission, pattern, allowAll, rootRuleset)
      yield* Effect.logInfo("evaluated", { permission, pattern, rule })
      if (rule.action === "deny") {
        return yield* new DeniedError({ ruleset: about(permission, ruleset) })
      }
      if (rootRule.action === "deny") {
        return yield* new DeniedError({ ruleset: about(permission, rootRuleset) })
      }
      if (rule.action !== "ask" && rootRule.action !== "ask") continue
      // An approval answers a question. It lifts no ban.
      if (evaluate(permission, pattern, approved).action === "allow") isAnswered = true
      else mustAsk = true
    }
    if (mustAsk) return "user"
    return isAnswered ? "answer" : "rule"
  })

  return Service.of({
    decider,

    ask: Effect.fn("Permission.ask")(function* ({ ruleset, rootRuleset, asCommand, id, ...question }, abort) {
      if ((yield* decider({ ...question, ruleset, rootRuleset, asCommand })) !== "user") return
      const { pending } = yield* InstanceState.get(state)
      const { permission, patterns } = question
      // The user is told what the consent amounts to.
      const metadata = asCommand ? { ...question.metadata, asCommand } : question.metadata
      const request = { id: ID.ascending(id), ...question, metadata }
      yield* Effect.logInfo("asking", { id: request.id, permission, patterns })
      yield* pending.ask(request, events.publish(Event.Asked, request), abort)
    }),

    reply: Effect.fn("Permission.reply")(function* ({ requestID, reply, message }) {
      const { pending, approved } = yield* InstanceState.get(state)
      const asked = pending.take(requestID)
      if (!asked) return yield* new NotFoundError({ requestID })
      const { sessionID, permission, always } = asked.request
      if (reply === "always")
        approved.push(...always.map((pattern) => ({ permission, pattern, action: "allow" as const })))

      const isAllowed = (request: Request) =>
        request.metadata.asCommand !== true &&
        request.patterns.every((pattern) => evaluate(request.permission, pattern, approved).action === "allow")
      const settlesToo = (request: Request) =>
        request.sessionID === sessionID && (reply === "reject" || (reply === "always" && isAllowed(request)))
      const others = pending.takeWhere(settlesToo)

      const announce = Effect.forEach(
        [asked, ...others],
        ({ request }) => events.publish(Event.Replied, { sessionID, requestID: request.id, reply }),
        { discard: true },
      )
      yield* Effect.ensuring(
        announce,
        Effect.sync(() => {
          const rejected = Exit.fail(new RejectedError())
          const answer = reply === "reject" ? rejected : Exit.void
          asked.answer(reply === "reject" && message ? Exit.fail(new CorrectedError({ feedback: message })) : answer)
          for (const other of others) other.answer(answer)
        }),
      )
    }, Effect.uninterruptible),

    list: Effect.fn("Permission.list")(() => InstanceState.use(state, ({ pending }) => pending.list())),
  })
})

export const layer = Layer.effect(Service, make)
export const node = LayerNode.make({ service: Service, layer, deps: [EventV2Bridge.node] })
export const use = serviceUse(Service)
