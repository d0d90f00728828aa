// Decides whether an action of a session may go ahead: by the agent's rules, by what the user saved for the project,
// and else by asking the user.
import { Event as Events, ID, type Reply, type Request, type Rule, type Ruleset } from "@zodezidez/schema/permission"
import type { SessionID } from "@zodezidez/schema/session-id"
import { Context, Effect, Layer } from "effect"
import * as Agent from "./agent.ts"
import { makeLocationNode } from "./effect/app-node.ts"
import * as Event from "./event.ts"
import * as Location from "./location.ts"
import { BlockedError, CorrectedError, DeclinedError, NotFoundError } from "./permission/errors.ts"
import { decide, evaluate, isGiven, relevant } from "./permission/rules.ts"
import * as PermissionSaved from "./permission/saved.ts"
import * as SessionErrors from "./session/errors.ts"
import * as SessionStore from "./session/store.ts"
import * as Pending from "./util/pending.ts"

export { Effect, Event, ID, Reply, Request, Rule, Ruleset, Source } from "@zodezidez/schema/permission"
export * from "./permission/errors.ts"
export { evaluate, merge } from "./permission/rules.ts"

export interface AssertInput extends Omit<Request, "id"> {
  readonly id?: ID | undefined
  /** Whose rules count. The session's agent, or the default one, unless given. */
  readonly agent?: string | undefined
  /** What the resources hold, such as the commands of a line. A rule that denies or asks about one counts for them all. */
  readonly parts?: ReadonlyArray<string> | undefined
  /** Who may do this may run commands: where these need an answer, so does this, each time anew. */
  readonly asCommand?: boolean | undefined
  /** Given where nothing is going to be changed: the rules for the places that the location tells its agents to read. */
  readonly readable?: Ruleset | undefined
}

export interface ReplyInput {
  readonly requestID: ID
  readonly reply: Reply
  /** Why the user rejects the request. */
  readonly message?: string | undefined
}

export interface AskResult {
  readonly id: ID
  readonly effect: Rule["effect"]
}

export type Refusal = BlockedError | CorrectedError | SessionErrors.NotFoundError

export interface Interface {
  /** Waits for the user where it must. A `DeclinedError` is a defect, so that no caller's error mapping swallows it. */
  readonly assert: (input: AssertInput) => Effect.Effect<void, Refusal>
  /** Like `assert`, but leaves a request pending in place of waiting for it. */
  readonly ask: (input: AssertInput) => Effect.Effect<AskResult, SessionErrors.NotFoundError>
  readonly reply: (input: ReplyInput) => Effect.Effect<void, NotFoundError>
  readonly get: (id: ID) => Effect.Effect<Request | undefined>
  readonly forSession: (sessionID: SessionID) => Effect.Effect<ReadonlyArray<Request>>
  /** The oldest first. */
  readonly list: () => Effect.Effect<ReadonlyArray<Request>>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/v2/Permission") {}

interface Asked {
  readonly request: Request
  readonly agent: string | undefined
  readonly parts: ReadonlyArray<string>
  readonly asCommand: boolean
  readonly readable: Ruleset | undefined
}
type Item = Pending.Item<Asked, void, CorrectedError | DeclinedError>

/** The rules of an agent that does not exist. */
const denyAll: Ruleset = [{ action: "*", resource: "*", effect: "deny" }]

const toAsked = (input: AssertInput): Asked => {
  const { agent, parts = [], asCommand = false, readable, id = ID.create(), ...fields } = input
  return { request: { id, ...fields }, agent, parts, asCommand, readable }
}

const weigh = ({ request, parts, asCommand }: Asked, rules: Ruleset, saved: Ruleset): Rule["effect"] => {
  const effects = [decide(request, parts, rules, saved), ...(asCommand ? [evaluate("bash", "*", rules).effect] : [])]
  return (["deny", "ask"] as const).find((effect) => effects.includes(effect)) ?? "allow"
}

/** Whether the agent was sent to these places, so that nobody needs to be asked. */
const isSentThere = ({ request: { action, resources }, readable }: Asked, rules: Ruleset) =>
  action === "external_directory" &&
  resources.every((resource) => isGiven(action, resource, readable ? "read" : "write", [...(readable ?? []), ...rules]))

const make = Effect.gen(function* () {
  const events = yield* Event.Service
  const agents = yield* Agent.Service
  const sessions = yield* SessionStore.Service
  const saved = yield* PermissionSaved.Service
  const place = yield* Location.Service
  const [location, projectID] = [Location.toRef(place), place.project.id]
  const pending = yield* Pending.make<Asked, void, CorrectedError | DeclinedError>(
    "permission",
    () => new DeclinedError(),
  )

  const configured = Effect.fn("PermissionV2.configured")(function* ({ request: { sessionID }, agent }: Asked) {
    const session = yield* sessions.get(sessionID)
    if (!session) return yield* new SessionErrors.NotFoundError({ sessionID })
    return (yield* agents.resolve(agent ?? session.agent))?.permissions ?? denyAll
  })

  const savedRules = Effect.map(
    Effect.suspend(() => saved.list({ projectID })),
    (rows): Ruleset => rows.map(({ action, resource }) => ({ action, resource, effect: "allow" })),
  )

  const judge = Effect.fnUntraced(function* (asked: Asked) {
    const rules = yield* configured(asked)
    const effect = weigh(asked, rules, yield* savedRules)
    return { rules, effect: effect === "ask" && isSentThere(asked, rules) ? ("allow" as const) : effect }
  })

  const announce = ({ request }: Asked) => events.publish(Events.Asked, request, { location })
  const replied = ({ value: { request } }: Item, reply: Reply) =>
    events.publish(Events.Replied, { sessionID: request.sessionID, requestID: request.id, reply }, { location })

  /** The session's other requests go with it. */
  const reject = Effect.fnUntraced(function* (item: Item, feedback: string | undefined) {
    const { sessionID } = item.value.request
    const others = pending.list().filter(({ value }) => value.request.sessionID === sessionID)
    // At once: the first decline ends the turn, and the others would vanish without an event.
    for (const other of others) pending.claim(other)
    const refuse = (each: Item) => {
      const error = each === item && feedback ? new CorrectedError({ feedback }) : new DeclinedError()
      return Effect.exit(Pending.settle(each, replied(each, "reject"), Effect.fail(error)))
    }
    yield* Effect.all(yield* Effect.forEach([item, ...others], refuse))
  })

  /** Lets every request go ahead that the saved permissions now allow. */
  const releaseAllowed = Effect.gen(function* () {
    const allowed = yield* savedRules
    for (const item of pending.list()) {
      const rules = yield* Effect.orElseSucceed(configured(item.value), () => undefined)
      if (!rules || weigh(item.value, rules, allowed) !== "allow" || !pending.claim(item)) continue
      yield* Pending.settle(item, replied(item, "always"), Effect.void)
    }
  })

  const requests = () => pending.list().map(({ value }) => value.request)

  return Service.of({
    assert: Effect.fn("PermissionV2.assert")(function* (input) {
      const asked = toAsked(input)
      const { rules, effect } = yield* judge(asked)
      if (effect === "deny") {
        const actions = [input.action, ...(input.asCommand ? ["bash"] : [])]
        return yield* new BlockedError({ rules: actions.flatMap((action) => relevant(action, rules)) })
      }
      if (effect === "allow") return
      yield* Effect.catchTag(
        pending.ask(asked.request.id, asked, announce(asked)),
        "PermissionV2.DeclinedError",
        Effect.die,
      )
    }),
    ask: Effect.fn("PermissionV2.ask")(function* (input) {
      const asked = toAsked(input)
      const { effect } = yield* judge(asked)
      if (effect === "ask") yield* pending.open(asked.request.id, asked, announce(asked))
      return { id: asked.request.id, effect }
    }),
    reply: Effect.fn("PermissionV2.reply")(function* ({ requestID, reply, message }) {
      const item = pending.get(requestID)
      if (!item || !pending.claim(item)) return yield* new NotFoundError({ requestID })
      if (reply === "reject") return yield* reject(item, message)
      const { action, save = [] } = item.value.request
      const resources = reply === "always" ? save : []
      const record = Effect.andThen(replied(item, reply), saved.add({ projectID, action, resources }))
      yield* Pending.settle(item, record, Effect.void)
      if (resources.length > 0) yield* releaseAllowed
    }, Effect.uninterruptible),
    get: Effect.fn("PermissionV2.get")((id) => Effect.sync(() => pending.get(id)?.value.request)),
    forSession: Effect.fn("PermissionV2.forSession")((id) =>
      Effect.sync(() => requests().filter(({ sessionID }) => sessionID === id)),
    ),
    list: Effect.fn("PermissionV2.list")(() => Effect.sync(requests)),
  })
})

export const layer = Layer.effect(Service, make)
export const node = makeLocationNode({
  service: Service,
  layer,
  deps: [Event.node, Location.node, Agent.node, SessionStore.node, PermissionSaved.node],
})
