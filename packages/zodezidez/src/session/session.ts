// The sessions of the first-generation engine, which writes every session, message and part through here. Each change is
// published as an event, and its rows are written within the event's commit: whoever reads after a write sees it.
import { join, relative, resolve } from "node:path"
import * as Database from "@zodezidez/core/database"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import * as Global from "@zodezidez/core/global"
import { InstallationVersion } from "@zodezidez/core/installation/version"
import * as SessionProjector from "@zodezidez/core/session/projector"
import { MessageTable, SessionTable } from "@zodezidez/core/session/sql"
import * as Slug from "@zodezidez/core/util/slug"
import * as V1 from "@zodezidez/schema/v1/session"
import { eq, max, sql } from "drizzle-orm"
import { Context, Effect, Layer } from "effect"
import type { InstanceContext } from "../effect/instance-context.ts"
import { InstanceRef } from "../effect/instance-ref.ts"
import * as InstanceState from "../effect/instance-state.ts"
import * as EventV2Bridge from "../event-v2-bridge.ts"
import * as Project from "../project/project.ts"
import { NotFoundError } from "../storage/not-found.ts"
import * as Storage from "../storage/storage.ts"
import * as MessageV2 from "./message-v2.ts"
import * as SessionRunState from "./run-state.ts"
import type {
  CreateInput,
  ForkInput,
  GlobalSession,
  Info,
  MessagesInput,
  SetArchivedInput,
  SetMetadataInput,
  SetPermissionInput,
  SetRevertInput,
  SetTitleInput,
  SetWorkspaceInput,
} from "./schema.ts"
import { EmptyTokens, SessionID } from "./schema.ts"
import { copyMessages } from "./store/fork.ts"
import { type ListGlobalInput, type ListInput, listByProject, listGlobal } from "./store/list.ts"
import { fromRow } from "./store/row.ts"
import { getForkedTitle, makeDefaultTitle } from "./store/title.ts"

export * from "./schema.ts"
export type { ListGlobalInput, ListInput } from "./store/list.ts"
export { fromRow, toRow } from "./store/row.ts"
export { isDefaultTitle } from "./store/title.ts"
export { getUsage } from "./store/usage.ts"

const { Created, Updated, Deleted, Diff, Error } = V1.Event
export const Event = { Created, Updated, Deleted, Diff, Error }

interface PartRef {
  readonly sessionID: SessionID
  readonly messageID: V1.MessageID
  readonly partID: V1.PartID
}

/** A part of a message that is about to be stored. */
export type NewPart = V1.Part extends infer P
  ? P extends V1.Part
    ? Omit<P, "id" | "sessionID" | "messageID"> & { readonly id?: V1.PartID | undefined }
    : never
  : never

/** Failures of the database are defects, and so is a change of a session that is not there. */
export interface Interface {
  readonly create: (input?: CreateInput) => Effect.Effect<Info>
  readonly fork: (input: ForkInput) => Effect.Effect<Info, NotFoundError>
  readonly get: (id: SessionID) => Effect.Effect<Info, NotFoundError>
  /** The sessions of the current project, the latest updated first. */
  readonly list: (input?: ListInput) => Effect.Effect<ReadonlyArray<Info>>
  /** The sessions of all projects, the latest updated first. */
  readonly listGlobal: (input?: ListGlobalInput) => Effect.Effect<ReadonlyArray<GlobalSession>>
  readonly children: (id: SessionID) => Effect.Effect<ReadonlyArray<Info>>
  /** Stops the session's work, then removes its child sessions and itself with everything stored of them. */
  readonly remove: (id: SessionID) => Effect.Effect<void, NotFoundError>

  /** Oldest first. */
  readonly messages: (input: MessagesInput) => Effect.Effect<Array<V1.WithParts>, NotFoundError>
  /** The newest message that fits. */
  readonly findMessage: (
    id: SessionID,
    predicate: (message: V1.WithParts) => boolean,
  ) => Effect.Effect<V1.WithParts | undefined, NotFoundError>
  readonly getPart: (input: PartRef) => Effect.Effect<V1.Part | undefined>

  /** Sets the session's time of update to now. */
  readonly touch: (id: SessionID) => Effect.Effect<void>
  readonly setTitle: (input: SetTitleInput) => Effect.Effect<void>
  readonly setArchived: (input: SetArchivedInput) => Effect.Effect<void>
  readonly setMetadata: (input: SetMetadataInput) => Effect.Effect<void>
  /** Remembers what the last prompt ran with; `time` is the prompt's. */
  readonly setAgentModel: (input: {
    readonly sessionID: SessionID
    readonly agent: string
    readonly model: NonNullable<Info["model"]>
    readonly time: number
  }) => Effect.Effect<void>
  readonly setPermission: (input: SetPermissionInput) => Effect.Effect<void>
  /** The new rules come after the session's own, so they win. This is no activity: the update time stays. */
  readonly addPermission: (input: SetPermissionInput) => Effect.Effect<void>
  readonly setRevert: (input: SetRevertInput) => Effect.Effect<void>
  readonly clearRevert: (id: SessionID) => Effect.Effect<void>
  /** This is no activity: the update time stays, and with it the session's place in lists. */
  readonly setSummary: (input: {
    readonly sessionID: SessionID
    readonly summary: NonNullable<Info["summary"]>
  }) => Effect.Effect<void>
  readonly setWorkspace: (input: SetWorkspaceInput) => Effect.Effect<void>

  /**
   * Stores a new message together with its parts, and gives both back. It becomes the newest of its session, also when
   * the machine's clock was set back.
   */
  readonly addMessage: <M extends V1.Info>(
    message: M,
    parts?: ReadonlyArray<NewPart>,
  ) => Effect.Effect<{ readonly info: M; readonly parts: ReadonlyArray<V1.Part> }>
  /** Stores a whole message, new or changed, and gives it back. */
  readonly updateMessage: <M extends V1.Info>(message: M) => Effect.Effect<M>
  /** Stores a whole part, new or changed, and gives it back. */
  readonly updatePart: <P extends V1.Part>(part: P) => Effect.Effect<P>
  /** Tells clients of text that was added to a part; the part itself is stored later. */
  readonly updatePartDelta: (input: PartRef & { readonly field: string; readonly delta: string }) => Effect.Effect<void>
  readonly removeMessage: (input: Omit<PartRef, "partID">) => Effect.Effect<V1.MessageID>
  readonly removePart: (input: PartRef) => Effect.Effect<V1.PartID>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/Session") {}

/** A directory as seen from its worktree; empty for the worktree itself. */
export const sessionPath = (worktree: string, directory: string) =>
  relative(resolve(worktree), directory).replaceAll("\\", "/")

/** The file of the session's plan: in the repository, or among the user's data where there is none. */
export const plan = (
  session: Pick<Info, "slug" | "time">,
  { worktree, project }: Pick<InstanceContext, "worktree" | "project">,
) =>
  join(
    ...(project.vcs ? [worktree, ".zodezidez"] : [Global.Path.data]),
    "plans",
    `${session.time.created}-${session.slug}.md`,
  )

const make = Effect.gen(function* () {
  const database = yield* Database.Service
  const { db } = database
  const events = yield* EventV2Bridge.Service
  const projects = yield* Project.Service
  const runs = yield* SessionRunState.Service
  const storage = yield* Storage.Service
  const read = Effect.provideService(Database.Service, database)
  const byID = db
    .select()
    .from(SessionTable)
    .where(eq(SessionTable.id, sql.placeholder("id")))
    .prepare()

  const newest = db
    .select({ time: max(MessageTable.time_created) })
    .from(MessageTable)
    .where(eq(MessageTable.session_id, sql.placeholder("id")))
    .prepare()

  const get = Effect.fn("Session.get")(function* (id: SessionID) {
    const row = yield* Effect.orDie(byID.get({ id }))
    return row ? fromRow(row) : yield* new NotFoundError({ message: `Session not found: ${id}` })
  })

  const createNext = Effect.fn("Session.createNext")(function* (input: CreateInput) {
    const { directory, worktree, project } = yield* projects.current()
    const { title, metadata, permission, ...given } = input
    const now = Date.now()
    const info: Info = {
      ...given,
      id: SessionID.create(),
      slug: Slug.create(),
      version: InstallationVersion,
      projectID: project.id,
      directory,
      path: sessionPath(worktree, directory),
      title: title ?? makeDefaultTitle(given.parentID !== undefined, now),
      ...(metadata && { metadata: structuredClone(metadata) }),
      ...(permission && { permission: [...permission] }),
      cost: 0,
      tokens: EmptyTokens,
      time: { created: now, updated: now },
    }
    yield* Effect.logInfo("created", info)
    yield* events.publish(Created, { sessionID: info.id, info })
    return info
  })

  /**
   * A field given as undefined is removed. The record holds the usage too, which every finished step adds to: nothing
   * may be written between reading the record and storing it.
   */
  const patch = Effect.fnUntraced(function* (
    sessionID: SessionID,
    fields: Partial<Info> | ((current: Info) => Partial<Info>),
    time: Partial<Info["time"]> = { updated: Date.now() },
  ) {
    const change = Effect.gen(function* () {
      const current = yield* get(sessionID)
      const changed = typeof fields === "function" ? fields(current) : fields
      const info = { ...current, ...changed, time: { ...current.time, ...time } }
      yield* events.publish(Updated, { sessionID, info })
    })
    yield* db.transaction(() => change, { behavior: "immediate" })
  }, Effect.orDie)

  const messages = Effect.fn("Session.messages")(function* ({ sessionID, limit }: MessagesInput) {
    if (limit) return (yield* MessageV2.page({ sessionID, limit })).items
    const found: Array<V1.WithParts> = []
    yield* MessageV2.walk(sessionID, (message) => found.push(message) === 0)
    return found.reverse()
  }, read)

  const updateMessage = Effect.fn("Session.updateMessage")(function* <M extends V1.Info>(message: M) {
    // A copy, because the caller goes on changing its message.
    yield* events.publish(V1.Event.MessageUpdated, { sessionID: message.sessionID, info: { ...message } })
    return message
  })

  const updatePart = Effect.fn("Session.updatePart")(function* <P extends V1.Part>(part: P) {
    const { sessionID } = part
    // Callers go on changing the parts of tools and texts. The others may list tens of thousands of files.
    const copy = part.type === "step-start" || part.type === "patch" ? { ...part } : structuredClone(part)
    yield* events.publish(V1.Event.PartUpdated, { sessionID, part: copy, time: Date.now() })
    return part
  })

  const addMessage = Effect.fn("Session.addMessage")(function* <M extends V1.Info>(
    message: M,
    parts: ReadonlyArray<NewPart> = [],
  ) {
    const { id: messageID, sessionID } = message
    const store = Effect.gen(function* () {
      const before = (yield* newest.get({ id: sessionID }))?.time ?? -1
      const created = Math.max(message.time.created, before + 1)
      const info = yield* updateMessage({ ...message, time: { ...message.time, created } })
      const ids = { sessionID, messageID }
      const stored = yield* Effect.forEach(parts, (part) =>
        updatePart({ ...part, ...ids, id: V1.PartID.ascending(part.id) } as V1.Part),
      )
      return { info, parts: stored }
    })
    return yield* Effect.orDie(db.transaction(() => store, { behavior: "immediate" }))
  })

  const remove = Effect.fnUntraced(function* (sessionID: SessionID): Effect.fn.Return<void, NotFoundError> {
    const info = yield* get(sessionID)
    if (yield* InstanceRef) yield* runs.cancel(sessionID)
    for (const child of yield* children(sessionID)) yield* remove(child.id)
    yield* events.publish(Deleted, { sessionID, info })
    yield* events.remove(sessionID)
    // What its last revert took back.
    yield* Effect.catch(storage.remove(["session_diff", sessionID]), (error) =>
      Effect.logWarning("failed to remove the changes of a session", { sessionID, error }),
    )
  })

  const children = Effect.fn("Session.children")((id: SessionID) =>
    Effect.orDie(db.select().from(SessionTable).where(eq(SessionTable.parent_id, id))).pipe(
      Effect.map((rows) => rows.map(fromRow)),
    ),
  )

  return Service.of({
    create: Effect.fn("Session.create")(function* (input = {}) {
      return yield* createNext({ ...input, workspaceID: input.workspaceID ?? (yield* InstanceState.workspaceID) })
    }),
    fork: Effect.fn("Session.fork")(function* ({ sessionID, messageID }) {
      const { title, metadata, workspaceID } = yield* get(sessionID)
      const history = yield* messages({ sessionID })
      const end = history.findIndex(({ info }) => info.id === messageID)
      const session = yield* createNext({ title: getForkedTitle(title), metadata, workspaceID })
      for (const { info, parts } of copyMessages(end < 0 ? history : history.slice(0, end), session.id)) {
        yield* updateMessage(info)
        for (const part of parts) yield* updatePart(part)
      }
      return session
    }),
    get,
    list: Effect.fn("Session.list")(function* (input = {}) {
      const { project } = yield* projects.current()
      return yield* Effect.orDie(listByProject(db, project.id, input))
    }),
    listGlobal: Effect.fn("Session.listGlobal")((input = {}) => Effect.orDie(listGlobal(db, input))),
    children,
    remove,

    messages,
    findMessage: Effect.fn("Session.findMessage")(function* (id, predicate) {
      let found: V1.WithParts | undefined
      yield* MessageV2.walk(id, (message) => {
        if (predicate(message)) found = message
        return found !== undefined
      })
      return found
    }, read),
    getPart: Effect.fn("Session.getPart")((input) => read(MessageV2.getPart(input))),

    touch: Effect.fn("Session.touch")((id) => patch(id, {})),
    setTitle: Effect.fn("Session.setTitle")(({ sessionID, title }) => patch(sessionID, { title }, {})),
    setArchived: Effect.fn("Session.setArchived")(({ sessionID, time }) => patch(sessionID, {}, { archived: time })),
    setMetadata: Effect.fn("Session.setMetadata")(({ sessionID, metadata }) => patch(sessionID, { metadata })),
    setAgentModel: Effect.fn("Session.setAgentModel")(({ sessionID, agent, model, time }) =>
      patch(sessionID, { agent, model }, { updated: time }),
    ),
    setPermission: Effect.fn("Session.setPermission")(({ sessionID, permission }) =>
      patch(sessionID, { permission: [...permission] }),
    ),
    addPermission: Effect.fn("Session.addPermission")(({ sessionID, permission }) =>
      patch(sessionID, (current) => ({ permission: [...(current.permission ?? []), ...permission] }), {}),
    ),
    setRevert: Effect.fn("Session.setRevert")(({ sessionID, revert, summary }) =>
      patch(sessionID, { ...(revert && { revert }), ...(summary && { summary }) }),
    ),
    clearRevert: Effect.fn("Session.clearRevert")((id) => patch(id, { revert: undefined })),
    setSummary: Effect.fn("Session.setSummary")(({ sessionID, summary }) => patch(sessionID, { summary }, {})),
    setWorkspace: Effect.fn("Session.setWorkspace")(({ sessionID, workspaceID }) => patch(sessionID, { workspaceID })),

    addMessage,
    updateMessage,
    updatePart,
    updatePartDelta: (delta) => Effect.asVoid(events.publish(V1.Event.PartDelta, delta)),
    removeMessage: Effect.fn("Session.removeMessage")((input) =>
      Effect.as(events.publish(V1.Event.MessageRemoved, input), input.messageID),
    ),
    removePart: Effect.fn("Session.removePart")((input) =>
      Effect.as(events.publish(V1.Event.PartRemoved, input), input.partID),
    ),
  })
})

export const layer = Layer.effect(Service, make)
export const node = LayerNode.make({
  service: Service,
  layer,
  deps: [Database.node, EventV2Bridge.node, Project.node, SessionProjector.node, SessionRunState.node, Storage.node],
})
