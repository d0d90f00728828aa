// Workspaces: other places in which the sessions of a project run, a worktree here or another server. This service keeps
// their records; `sync.ts` keeps them connected and `warp.ts` moves sessions between them.
import * as Database from "@zodezidez/core/database"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import * as FSUtil from "@zodezidez/core/fs-util"
import type * as SessionV2 from "@zodezidez/core/session"
import { SessionTable } from "@zodezidez/core/session/sql"
import { errorMessage } from "@zodezidez/core/util/error-format"
import * as Slug from "@zodezidez/core/util/slug"
import { WorkspaceTable } from "@zodezidez/core/workspace/sql"
import { ProjectID } from "@zodezidez/schema/project-id"
import { type ConnectionStatus, Status } from "@zodezidez/schema/workspace-event"
import { WorkspaceID } from "@zodezidez/schema/workspace-id"
import type { WorkspaceListedInfo } from "@zodezidez-ai/plugin"
import { eq } from "drizzle-orm"
import { Context, Effect, Fiber, Layer, Semaphore } from "effect"
import * as Auth from "../auth/index.ts"
import type { Frame } from "../bus/global.ts"
import * as RuntimeFlags from "../effect/runtime-flags.ts"
import * as EventV2Bridge from "../event-v2-bridge.ts"
import * as Git from "../git/index.ts"
import * as InstanceStore from "../project/instance-store.ts"
import * as Vcs from "../project/vcs.ts"
import * as SessionPrompt from "../session/prompt.ts"
import * as Session from "../session/session.ts"
import type { NotFoundError } from "../storage/not-found.ts"
import * as Storage from "../storage/storage.ts"
import * as Worktree from "../worktree/index.ts"
import * as AdapterRuntime from "./adapter-runtime.ts"
import * as Adapters from "./adapters.ts"
import * as Departures from "./departures.ts"
import type * as Errors from "./errors.ts"
import * as EventLog from "./event-log.ts"
import * as FenceWait from "./fence-wait.ts"
import * as Replica from "./replica.ts"
import * as Sync from "./sync.ts"
import { listenFor } from "./util.ts"
import * as Warp from "./warp.ts"
import {
  type CreateInput,
  fromRow,
  type Info,
  type SessionWarpInput,
  toRow,
  type WorkspaceAdapterEntry,
} from "./workspace-record.ts"
import { type Target, TIMEOUT } from "./workspace-server.ts"

export * from "./errors.ts"
export { CreateInput, Info } from "./workspace-record.ts"

type Project = { readonly id: ProjectID }

export type WarpFailure =
  | Errors.WorkspaceNotFoundError
  | Errors.SessionEventsNotFoundError
  | Errors.SessionWarpHttpError
  | Errors.SyncHttpError
  | Errors.TransportError
  | NotFoundError
  | Vcs.PatchApplyError

/** What an adapter throws is a defect. */
export interface Interface {
  readonly listAdapters: (projectID: ProjectID) => Effect.Effect<ReadonlyArray<WorkspaceAdapterEntry>>
  /** Ends when the workspace is connected or in error. After a failure its row, and what the adapter made, stay. */
  readonly create: (input: CreateInput) => Effect.Effect<Info, unknown>
  readonly list: (project: Project) => Effect.Effect<ReadonlyArray<Info>>
  /** Records the workspaces that adapters know and the table doesn't. */
  readonly syncList: (project: Project) => Effect.Effect<void>
  readonly get: (id: WorkspaceID) => Effect.Effect<Info | undefined>
  /** Its sessions go with it. */
  readonly remove: (id: WorkspaceID) => Effect.Effect<Info | undefined>
  /** Where the workspace's requests are served. */
  readonly target: (workspace: Info) => Effect.Effect<Target>

  readonly status: () => Effect.Effect<ReadonlyArray<ConnectionStatus>>
  readonly isSyncing: (id: WorkspaceID) => Effect.Effect<boolean>
  /** Ends when the log here holds the given events. */
  readonly waitForSync: (
    id: WorkspaceID,
    state: EventLog.SequenceState,
    signal?: AbortSignal,
    timeout?: number,
  ) => Effect.Effect<void, Errors.SyncTimeoutError | Errors.SyncAbortedError>
  /** Doesn't wait for the connections. */
  readonly startWorkspaceSyncing: (projectID: ProjectID) => Effect.Effect<void>

  /** The sessions of its subagents go along. The caller names the engine whose drains are to be stopped. */
  readonly sessionWarp: (input: SessionWarpInput) => Effect.Effect<void, WarpFailure, SessionV2.Service>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/Workspace") {}

const TELEMETRY = ["OTEL_EXPORTER_OTLP_HEADERS", "OTEL_EXPORTER_OTLP_ENDPOINT", "OTEL_RESOURCE_ATTRIBUTES"]

const serverEnvironment = (id: string, credentials: object) => ({
  ZODEZIDEZ_AUTH_CONTENT: JSON.stringify(credentials),
  ZODEZIDEZ_WORKSPACE_ID: id,
  ZODEZIDEZ_EXPERIMENTAL_WORKSPACES: "true",
  ...Object.fromEntries(Object.entries(process.env).filter(([name]) => TELEMETRY.includes(name))),
})

const record = (id: WorkspaceID, projectID: ProjectID, found: WorkspaceListedInfo): Info => {
  // A name that is missing must fail the insertion, not take the column's default.
  const { type, name = null as never, branch = null, directory = null, extra = null } = found
  return { id, type, name, branch, directory, extra, projectID, timeUsed: Date.now() }
}

const hasSettled =
  (id: WorkspaceID) =>
  ({ workspace, payload }: Frame) => {
    const { type, properties } = payload as { readonly type?: string; readonly properties: ConnectionStatus }
    return workspace === id && type === Status.type && ["connected", "error"].includes(properties.status)
  }

const make = Effect.gen(function* () {
  const auth = yield* Auth.Service
  const { db } = yield* Database.Service
  const sessions = yield* Session.Service
  const scope = yield* Effect.scope
  const registry = yield* Adapters.make
  const adapters = AdapterRuntime.make(registry)
  const log = yield* EventLog.make
  const departures = yield* Departures.make
  const replica = yield* Replica.make(log, departures)
  const sync = yield* Sync.make(adapters, replica)
  const discovery = yield* Semaphore.make(1)

  const insert = (info: Info) => Effect.orDie(db.insert(WorkspaceTable).values(toRow(info)))

  const get = Effect.fn("Workspace.get")(function* (id: WorkspaceID) {
    const [row] = yield* Effect.orDie(db.select().from(WorkspaceTable).where(eq(WorkspaceTable.id, id)))
    return row && fromRow(row)
  })

  const list = Effect.fn("Workspace.list")(function* ({ id }: Project) {
    const rows = yield* Effect.orDie(db.select().from(WorkspaceTable).where(eq(WorkspaceTable.project_id, id)))
    return rows.map(fromRow).sort((a, b) => a.id.localeCompare(b.id))
  })

  const discover = (projectID: ProjectID) =>
    Effect.forEach(
      registry.registeredAdapters(projectID),
      ([type, adapter]) =>
        Effect.catchDefect(adapters.list(adapter), (error) =>
          Effect.as(Effect.logWarning("workspace adapter list failed", { type, error: errorMessage(error) }), []),
        ),
      { concurrency: "unbounded" },
    )

  const removeSessions = Effect.fnUntraced(function* (id: WorkspaceID) {
    const rows = yield* db
      .select({ id: SessionTable.id, parent: SessionTable.parent_id })
      .from(SessionTable)
      .where(eq(SessionTable.workspace_id, id))
      .pipe(Effect.orDie)
    const ids = new Set(rows.map(({ id }) => id))
    for (const { id, parent } of rows) {
      // A session takes its children along.
      if (!parent || !ids.has(parent)) yield* Effect.catchTag(sessions.remove(id), "NotFoundError", () => Effect.void)
    }
  })

  return Service.of({
    listAdapters: (projectID) => Effect.sync(() => registry.listAdapters(projectID)),
    create: Effect.fn("Workspace.create")(function* (input) {
      const id = WorkspaceID.ascending(input.id)
      const adapter = registry.getAdapter(input.projectID, input.type)
      const proposed = { ...input, id, name: Slug.create(), directory: null, extra: input.extra ?? null }
      const configured = yield* adapters.configure(adapter, proposed)
      const info = record(id, input.projectID, configured)
      yield* insert(info)
      yield* adapters.create(adapter, configured, serverEnvironment(configured.id, yield* auth.all()))
      const settled = yield* listenFor({ fn: hasSettled(id), timeout: TIMEOUT })
      yield* Effect.all([Fiber.join(settled), sync.startSync(info)], { concurrency: 2 })
      return info
    }, Effect.scoped),
    list,
    syncList: Effect.fn("Workspace.syncList")(function* (project) {
      const listed = (yield* discover(project.id)).flat()
      const register = Effect.gen(function* () {
        const names = new Set((yield* list(project)).map(({ name }) => name))
        for (const found of listed) {
          if (names.has(found.name)) continue
          names.add(found.name)
          const info = record(WorkspaceID.create(), ProjectID.make(found.projectID), found)
          yield* insert(info)
          yield* sync.startSync(info)
        }
      })
      yield* discovery.withPermit(register)
    }),
    get,
    remove: Effect.fn("Workspace.remove")(function* (id) {
      // First, or the next history would bring the sessions back.
      yield* sync.stopSync(id)
      yield* removeSessions(id)
      const info = yield* get(id)
      if (!info) return undefined
      yield* Effect.catchDefect(adapters.remove(info), (error) =>
        Effect.logError("adapter not available when removing workspace", {
          type: info.type,
          error: errorMessage(error),
        }),
      )
      yield* Effect.orDie(db.delete(WorkspaceTable).where(eq(WorkspaceTable.id, id)))
      yield* departures.forget(id)
      return info
    }),
    target: adapters.target,

    status: Effect.fn("Workspace.status")(() => Effect.sync(sync.status)),
    isSyncing: Effect.fn("Workspace.isSyncing")((id) => Effect.sync(() => sync.isSyncing(id))),
    waitForSync: FenceWait.make(log),
    startWorkspaceSyncing: Effect.fn("Workspace.startWorkspaceSyncing")(function* (projectID) {
      for (const workspace of yield* list({ id: projectID })) yield* Effect.forkIn(sync.startSync(workspace), scope)
    }),

    sessionWarp: yield* Warp.make({ get, adapters, log, replica, departures }),
  })
})

export const layer = Layer.effect(Service, make)
export const node = LayerNode.make({
  service: Service,
  layer,
  deps: [
    Auth.node,
    Database.node,
    EventV2Bridge.node,
    FSUtil.node,
    Git.node,
    InstanceStore.node,
    RuntimeFlags.node,
    Session.node,
    SessionPrompt.node,
    Storage.node,
    Vcs.node,
    Worktree.node,
  ],
})
