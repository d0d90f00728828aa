// The skills of each project directory: markdown files with instructions that a model reads when a task calls for them.
// They are found and read once for each instance.

import { dirname } from "node:path"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { serviceUse } from "@zodezidez/core/effect/service-use"
import * as FSUtil from "@zodezidez/core/fs-util"
import * as Global from "@zodezidez/core/global"
import * as Customize from "@zodezidez/core/plugin/skill/customize-zodezidez"
import { NamedError } from "@zodezidez/core/util/error"
import { errorMessage } from "@zodezidez/core/util/error-format"
import { contains } from "@zodezidez/core/util/path"
import { FrontmatterError } from "@zodezidez/core/v1/config/error"
import type * as PermissionV1 from "@zodezidez/schema/v1/permission"
import * as SessionV1 from "@zodezidez/schema/v1/session"
import { Context, Effect, Layer, Option, Result, Schema } from "effect"
import * as Config from "../config/config.ts"
import * as Markdown from "../config/markdown.ts"
import * as InstanceState from "../effect/instance-state.ts"
import * as RuntimeFlags from "../effect/runtime-flags.ts"
import * as EventV2Bridge from "../event-v2-bridge.ts"
import { evaluate } from "../permission/rules.ts"
import * as Discovery from "./discovery.ts"
import { find } from "./find.ts"
import type { Info } from "./record.ts"

export { fmt } from "./fmt.ts"
export { Info } from "./record.ts"

/**
 * Carries the names that could have been asked for, so that whoever reads the message can choose
 * one of them. With an empty list it says "none".
 */
export class NotFoundError extends Schema.TaggedError<NotFoundError>()("Skill.NotFoundError", {
  name: Schema.String,
  available: Schema.Array(Schema.String),
}) {
  override get message() {
    return `Skill "${this.name}" not found. Available skills: ${this.available.join(", ") || "none"}`
  }
}

export interface Interface {
  readonly get: (name: string) => Effect.Effect<Info | undefined>
  readonly require: (name: string) => Effect.Effect<Info, NotFoundError>
  readonly all: () => Effect.Effect<ReadonlyArray<Info>>
  /** The folders of all skill files, also of those that could not be read. */
  readonly dirs: () => Effect.Effect<ReadonlyArray<string>>
  /** By name. With an agent, without those that its rules deny. */
  readonly available: (agent?: Reader) => Effect.Effect<ReadonlyArray<Info>>
}

/** What this module needs to know of an agent. */
export interface Reader {
  readonly permission: PermissionV1.Ruleset
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/Skill") {}

/**
 * The location is a marker and not a path. `directoryOf` compares with it, so no dirname is ever
 * taken of it.
 */
const builtIn: Info = {
  name: Customize.name,
  description: Customize.description,
  location: "<built-in>",
  content: Customize.CustomizeZodezidezContent,
}

/** The folder that the skill's other files are in. The built-in skill has none. */
export const directoryOf = ({ location }: Info) => (location === builtIn.location ? undefined : dirname(location))

/** Whether the skill is the user's own: neither built in nor fetched from somewhere else. */
export const isOwn = (skill: Info) => {
  const directory = directoryOf(skill)
  // Judged by place alone: whatever lies in the download folder counts as fetched, and the
  // built-in skill fails the first condition.
  return directory !== undefined && !contains(Discovery.folder, directory)
}

/**
 * Gives none instead of an error when the name is missing or isn't text, or when there is a
 * description that isn't text. Other keys of the header are dropped.
 */
const decodeSettings = Schema.decodeUnknownOption(
  Schema.Struct({ name: Schema.String, description: Schema.optional(Schema.String) }),
)

/** The skill in a file. One that can't be read is announced, one without a name is no skill. */
const read = Effect.fnUntraced(function* (location: string) {
  const events = yield* EventV2Bridge.Service
  // Turns a failure into a value, so that one broken file doesn't stop the loading of the rest.
  const parsed = yield* Effect.result(
    Effect.tryPromise({ try: () => Markdown.parse(location), catch: (error) => error }),
  )
  if (Result.isSuccess(parsed)) {
    const { data, content } = parsed.success
    return Option.map(decodeSettings(data), (settings): Info => ({ ...settings, location, content }))
  }
  const error = parsed.failure
  // The message of a header error names the file and the trouble, so the user sees it as it is.
  // For other errors the user gets a general sentence, and the details go to the log.
  const fault = FrontmatterError.isInstance(error) ? error.data.message : undefined
  const message = fault ?? `Failed to parse skill ${location}`
  yield* events.publish(SessionV1.Event.Error, { error: new NamedError.Unknown({ message }).toObject() })
  yield* Effect.logError("failed to load skill", { skill: location, error: fault ?? errorMessage(error) })
  return Option.none()
})

type Services =
  Config.Service | Discovery.Service | EventV2Bridge.Service | FSUtil.Service | Global.Service | RuntimeFlags.Service

const make = Effect.gen(function* () {
  // Taken once while the layer is built and handed to the two states below. Their work runs later,
  // on behalf of callers that don't provide these services.
  const services = Context.pick(
    Config.Service,
    Discovery.Service,
    EventV2Bridge.Service,
    FSUtil.Service,
    Global.Service,
    RuntimeFlags.Service,
  )(yield* Effect.context<Services>())
  // Kept apart from `state`, so that `dirs` can answer from the search alone without reading a
  // skill file. `state` builds on the same result, and the search isn't repeated for it.
  const found = yield* InstanceState.make((instance) => Effect.provideContext(find(instance), services))

  const state = yield* InstanceState.make(
    Effect.fn("Skill.state")(function* () {
      const { files } = yield* InstanceState.get(found)
      // The built-in skill goes in first, so a file with the same name replaces it.
      const skills = new Map([[builtIn.name, builtIn]])
      // Files are read at the same time, but the results keep the order of `files`. This matters,
      // since the last skill of a name wins.
      for (const skill of (yield* Effect.forEach(files, read, { concurrency: "unbounded" })).flatMap(Option.toArray)) {
        const { name, location } = skill
        // For the built-in skill this is "<built-in>", so replacing that one is logged as well.
        const existing = skills.get(name)?.location
        if (existing) yield* Effect.logWarning("duplicate skill name", { name, existing, duplicate: location })
        skills.set(name, skill)
      }
      yield* Effect.logInfo("init", { count: skills.size })
      return skills
    }, Effect.provideContext(services)),
  )
  // Makes a new array each time, so a caller that sorts it doesn't touch the Map behind it.
  const all = InstanceState.use(state, (skills) => [...skills.values()])

  // `get` leaves an unknown name to the caller as undefined, while `require` fails with the sorted
  // names. `all` keeps the order in which names were first found, and `available` sorts by name.
  // Only "deny" takes a skill out there; any other action leaves it in.
  return Service.of({
    get: Effect.fn("Skill.get")((name) => InstanceState.use(state, (skills) => skills.get(name))),
    require: Effect.fn("Skill.require")(function* (name) {
      const skills = yield* InstanceState.get(state)
      return skills.get(name) ?? (yield* new NotFoundError({ name, available: [...skills.keys()].sort() }))
    }),
    all: Effect.fn("Skill.all")(() => all),
    dirs: Effect.fn("Skill.dirs")(() => InstanceState.use(found, ({ directories }) => directories)),
    available: Effect.fn("Skill.available")((agent) =>
      Effect.map(all, (skills) =>
        skills
          .filter(({ name }) => !agent || evaluate("skill", name, agent.permission).action !== "deny")
          .sort((a, b) => a.name.localeCompare(b.name)),
      ),
    ),
  })
})

export const layer = Layer.effect(Service, make)
/**
 * These are the same six services as in `Services` and in the pick in `make`. If `find` or `read`
 * comes to need another one, all three lists must grow.
 */
export const node = LayerNode.make({
  service: Service,
  layer,
  deps: [Config.node, Discovery.node, EventV2Bridge.node, FSUtil.node, Global.node, RuntimeFlags.node],
})
export const use = serviceUse(Service)
