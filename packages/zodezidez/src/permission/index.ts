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
  type Ruleset,
} from "@zodezidez/core/v1/permission"
import { Context, Effect, Exit, Layer } from "effect"
import * as InstanceState from "../effect/instance-state.ts"
import * as PendingRequests from "../effect/pending-requests.ts"
import * as EventV2Bridge from "../event-v2-bridge.ts"
import * as Answers from "./answers.ts"
import { about, evaluate, isGiven, merge } from "./rules.ts"

export * from "@zodezidez/core/v1/permission"
export type { Lasting } from "./answers.ts"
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
    /** Those of the patterns where nothing is changed. */
    readonly reads?: ReadonlyArray<string> | undefined
    readonly lasting?: Answers.Lasting | undefined
  }

/** A question that waits, with the request that the user sees of it. */
interface Asked extends Answers.Question {
  readonly id: ID
  readonly request: Request
  readonly asCommand: boolean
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
   * "always" allows what the request's `always` says, where no rule denies it, in every session of the instance until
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
      PendingRequests.make<Asked, void, RejectedError | CorrectedError>(() => Exit.fail(new RejectedError())),
      (pending) => ({ pending, answers: new Answers.Answers() }),
    ),
  )

  const decider: Interface["decider"] = Effect.fnUntraced(function* (question) {
    const { permission, patterns, ruleset, rootRuleset = [], asCommand = false, reads = [] } = question
    const { answers } = yield* InstanceState.get(state)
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
      const use = reads.includes(pattern) ? "read" : "write"
      if ([ruleset, merge(ruleset, rootRuleset)].every((rules) => isGiven(permission, pattern, use, rules))) continue
      // An approval answers a question. It lifts no ban.
      if (answers.allow(question, pattern)) isAnswered = true
      else mustAsk = true
    }
    if (mustAsk) return "user"
    return isAnswered ? "answer" : "rule"
  })

  return Service.of({
    decider,

    ask: Effect.fn("Permission.ask")(function* (input, abort) {
      if ((yield* decider(input)) !== "user") return
      const { pending } = yield* InstanceState.get(state)
      const { sessionID, permission, patterns, always, tool, asCommand = false, lasting } = input
      const id = ID.ascending(input.id)
      const whole = Answers.wholeOf(input)
      const request: Request = {
        ...{ id, sessionID, permission, patterns, ...(tool && { tool }) },
        always: whole ? [...always, whole[0]] : always,
        // The user is told what the consent amounts to.
        metadata: { ...input.metadata, ...(asCommand && { asCommand }), ...(whole && { asWritten: true }) },
      }
      yield* Effect.logInfo("asking", { id, permission, patterns })
      const asked = { id, request, permission, patterns, always, lasting, asCommand }
      yield* pending.ask(asked, events.publish(Event.Asked, request), abort)
    }),

    reply: Effect.fn("Permission.reply")(function* ({ requestID, reply, message }) {
      const { pending, answers } = yield* InstanceState.get(state)
      const taken = pending.take(requestID)
      if (!taken) return yield* new NotFoundError({ requestID })
      const { sessionID } = taken.request.request
      if (reply === "always") answers.keep(taken.request)

      const isAllowed = (asked: Asked) =>
        !asked.asCommand && asked.patterns.every((pattern) => answers.allow(asked, pattern))
      const settlesToo = (asked: Asked) =>
        asked.request.sessionID === sessionID && (reply === "reject" || (reply === "always" && isAllowed(asked)))
      const others = pending.takeWhere(settlesToo)

      const announce = Effect.forEach(
        [taken, ...others],
        ({ request: { id } }) => events.publish(Event.Replied, { sessionID, requestID: id, reply }),
        { discard: true },
      )
      yield* Effect.ensuring(
        announce,
        Effect.sync(() => {
          const rejected = Exit.fail(new RejectedError())
          const answer = reply === "reject" ? rejected : Exit.void
          taken.answer(reply === "reject" && message ? Exit.fail(new CorrectedError({ feedback: message })) : answer)
          for (const other of others) other.answer(answer)
        }),
      )
    }, Effect.uninterruptible),

    list: Effect.fn("Permission.list")(() =>
      InstanceState.use(state, ({ pending }) => pending.list().map(({ request }) => request)),
    ),
  })
})

export const layer = Layer.effect(Service, make)
export const node = LayerNode.make({ service: Service, layer, deps: [EventV2Bridge.node] })
export const use = serviceUse(Service)
