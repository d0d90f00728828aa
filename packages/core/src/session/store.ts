// How second-generation code reads sessions and their messages.
import * as Agent from "@zodezidez/schema/agent"
import { AbsolutePath, RelativePath } from "@zodezidez/schema/base"
import type { Ref } from "@zodezidez/schema/location"
import * as Model from "@zodezidez/schema/model"
import type * as Revert from "@zodezidez/schema/revert"
import type * as SessionMessage from "@zodezidez/schema/session-message"
import { eq, sql } from "drizzle-orm"
import { Context, DateTime, Effect, Layer } from "effect"
import * as Database from "../database.ts"
import { makeGlobalNode } from "../effect/app-node.ts"
import { WorkspaceTable } from "../workspace/sql.ts"
import type { MessageDecodeError } from "./errors.ts"
import * as SessionHistory from "./history.ts"
import type { ID, Info } from "./schema.ts"
import { SessionMessageTable, SessionTable } from "./sql.ts"

/**
 * A message that can't be decoded stays a typed error here, for the caller to handle. `get`,
 * `place` and `message` have no error in their types, since they turn failures into defects.
 */
type Messages = Effect.Effect<ReadonlyArray<SessionMessage.Message>, MessageDecodeError>

export interface Interface {
  /**
   * Undefined when no session has the id.
   */
  readonly get: (id: ID) => Effect.Effect<Info | undefined>
  /** Where a session works, which is the folder of its workspace if it has one. Undefined when that is not for this server. */
  readonly place: (session: Pick<Info, "location">) => Effect.Effect<Ref | undefined>
  /** What a model would be given now. */
  readonly context: (id: ID) => Messages
  readonly runnerContext: (id: ID, baselineSeq: number) => Messages
  /** Of whatever session. */
  readonly message: (
    id: SessionMessage.ID,
  ) => Effect.Effect<{ readonly sessionID: ID; readonly message: SessionMessage.Message } | undefined>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/v2/SessionStore") {}

/**
 * Spreading null, an empty string or zero adds nothing, so such a key is missing from the result,
 * not set to undefined: a row whose `time_archived` is null gets a `time` with just `created` and
 * `updated`. A model stored without a variant gets "default".
 */
export const fromRow = (row: typeof SessionTable.$inferSelect): Info => ({
  id: row.id,
  ...(row.parent_id && { parentID: row.parent_id }),
  projectID: row.project_id,
  ...(row.agent && { agent: Agent.ID.make(row.agent) }),
  ...(row.model && {
    model: Model.Ref.make({ ...row.model, variant: Model.VariantID.make(row.model.variant ?? "default") }),
  }),
  cost: row.cost,
  tokens: {
    input: row.tokens_input,
    output: row.tokens_output,
    reasoning: row.tokens_reasoning,
    cache: { read: row.tokens_cache_read, write: row.tokens_cache_write },
  },
  time: {
    created: DateTime.makeUnsafe(row.time_created),
    updated: DateTime.makeUnsafe(row.time_updated),
    ...(row.time_archived && { archived: DateTime.makeUnsafe(row.time_archived) }),
  },
  title: row.title,
  location: { directory: AbsolutePath.make(row.directory), ...(row.workspace_id && { workspaceID: row.workspace_id }) },
  ...(row.path && { subpath: RelativePath.make(row.path) }),
  // The first generation's record differs only in the brands of its ids.
  ...(row.revert && { revert: row.revert as Revert.State }),
})

/**
 * The three lookups by id are prepared once, when the service is built, and reused by each call.
 * The history functions get `db` itself and run their own queries.
 */
const make = Effect.gen(function* () {
  const { db } = yield* Database.Service
  // Shared by the three statements, so each has to be run with a value named `id`, even where that
  // is a workspace's, as in `place`.
  const id = sql.placeholder("id")
  const session = db.select().from(SessionTable).where(eq(SessionTable.id, id)).prepare()
  const place = db.select().from(WorkspaceTable).where(eq(WorkspaceTable.id, id)).prepare()
  const message = db.select().from(SessionMessageTable).where(eq(SessionMessageTable.id, id)).prepare()

  return Service.of({
    place: Effect.fn("SessionStore.place")(function* ({ location }) {
      const { workspaceID } = location
      // Without a workspace the session's own location holds, and no query is needed.
      if (!workspaceID) return location
      const workspace = yield* place.get({ id: workspaceID })
      // The server of a workspace has no record of it.
      if (!workspace) return location
      // The workspace's folder takes the place of the session's: a worktree in /w/a gives /w/a and
      // the workspace's id. A worktree without a directory gives undefined, as does any other
      // type.
      const { type, directory } = workspace
      // Only their adapters know where others are, and those of another server are its own.
      return type === "worktree" && directory ? { directory: AbsolutePath.make(directory), workspaceID } : undefined
    }, Effect.orDie),
    get: Effect.fn("SessionStore.get")(function* (id) {
      const row = yield* session.get({ id })
      // A missing row passes through as undefined.
      return row && fromRow(row)
    }, Effect.orDie),
    context: Effect.fn("SessionStore.context")((id) => SessionHistory.load(db, id)),
    runnerContext: Effect.fn("SessionStore.runnerContext")((id, seq) => SessionHistory.loadForRunner(db, id, seq)),
    message: Effect.fn("SessionStore.message")(function* (id) {
      const row = yield* message.get({ id })
      if (!row) return undefined
      // Decoding takes a list of rows, so the one row is wrapped and its entry taken out again.
      const [entry] = yield* SessionHistory.decode(row.session_id, [row])
      // The caller knows only the message's id, so the session's comes from the row. The `!`
      // relies on one row yielding one entry.
      return { sessionID: row.session_id, message: entry!.message }
    }, Effect.orDie),
  })
})

export const layer = Layer.effect(Service, make)
/**
 * `make` asks for the database alone. A further service that it comes to need has to be listed in
 * `deps` too.
 */
export const node = makeGlobalNode({ service: Service, layer, deps: [Database.node] })
