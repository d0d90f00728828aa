// The projects that the server knows: one record for each, found from any directory inside it.

import * as Database from "@zodezidez/core/database"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { Flag } from "@zodezidez/core/flag/flag"
import * as FSUtil from "@zodezidez/core/fs-util"
import * as Git from "@zodezidez/core/git"
import { complaint, make as makeGit } from "@zodezidez/core/git/runner"
import * as AppProcess from "@zodezidez/core/process"
import * as ProjectV2 from "@zodezidez/core/project"
import * as ProjectDirectories from "@zodezidez/core/project/directories"
import { ProjectTable } from "@zodezidez/core/project/sql"
import { SessionTable } from "@zodezidez/core/session/sql"
import { which } from "@zodezidez/core/util/which"
import { AbsolutePath } from "@zodezidez/schema/base"
import * as Record from "@zodezidez/schema/project"
import { ProjectID } from "@zodezidez/schema/project-id"
import { and, eq } from "drizzle-orm"
import { Context, Effect, Layer, Option, Schema } from "effect"
import { GlobalBus } from "../bus/global.ts"
import type { InstanceContext } from "../effect/instance-context.ts"
import * as InstanceState from "../effect/instance-state.ts"
import * as RuntimeFlags from "../effect/runtime-flags.ts"
import * as EventV2Bridge from "../event-v2-bridge.ts"
import * as IdentityChange from "./identity-change.ts"
import { fromRow, type UpdateInput } from "./record.ts"

export { Event, Info } from "@zodezidez/schema/project"
export { fromRow, UpdateInput, UpdatePayload } from "./record.ts"

/**
 * The typed failure of an update. Other methods treat an unknown id differently: a read gives
 * undefined, a change of sandboxes dies, and marking as initialised changes nothing.
 */
export class NotFoundError extends Schema.TaggedError<NotFoundError>()("Project.NotFoundError", {
  projectID: ProjectID,
}) {}

/** A failure of the database is a defect. */
export interface Interface {
  /** Watches the current instance for the command that initialises its project. */
  readonly init: () => Effect.Effect<void>
  /** The current instance as it would boot now: its folder may have become a repository since. */
  readonly current: () => Effect.Effect<InstanceContext>
  /** Records the directory's project; `sandbox` is the root of the working tree that the directory lies in. */
  readonly fromDirectory: (
    directory: string,
  ) => Effect.Effect<{ readonly project: Record.Info; readonly sandbox: string }>
  /** Looks for an icon among the project's files, unless it has one. */
  readonly discover: (project: Record.Info) => Effect.Effect<void>
  /**
   * The records come without any promised order, as the query doesn't sort.
   */
  readonly list: () => Effect.Effect<ReadonlyArray<Record.Info>>
  readonly get: (id: ProjectID) => Effect.Effect<Record.Info | undefined>
  /**
   * Fields left out keep their value, but the update time changes on every call, and the new
   * record is announced.
   */
  readonly update: (input: UpdateInput) => Effect.Effect<Record.Info, NotFoundError>
  /** Puts a directory under version control. */
  readonly initGit: (input: { readonly directory: string; readonly project: Record.Info }) => Effect.Effect<Record.Info>
  /**
   * Overwrites an earlier time with the present one and, unlike an update, announces nothing.
   */
  readonly setInitialized: (id: ProjectID) => Effect.Effect<void>
  /** The further working trees of a project that exist. */
  readonly sandboxes: (id: ProjectID) => Effect.Effect<ReadonlyArray<string>>
  /**
   * The path is stored without checking that it exists, and adding it again leaves the list as it
   * was. An unknown project is a defect.
   */
  readonly addSandbox: (id: ProjectID, directory: string) => Effect.Effect<void>
  /**
   * Matches the exact string, and a path that isn't listed changes nothing. The folder itself is
   * not touched.
   */
  readonly removeSandbox: (id: ProjectID, directory: string) => Effect.Effect<void>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/Project") {}

/** The command that has the agent describe the project. */
const INIT = "init"

/**
 * Sent under the directory "global" instead of the project's own, with the full record as
 * properties, so a listener needn't read it again.
 */
const announce = (project: Record.Info) =>
  Effect.sync(() =>
    GlobalBus.emit("event", {
      directory: "global",
      project: project.id,
      payload: { type: Record.Event.Updated.type, properties: project },
    }),
  )

/**
 * Accepts undefined as well, because the flag need not be set.
 */
const decodeFakeVcs = Schema.decodeUnknownEffect(Schema.UndefinedOr(Record.Vcs))

const make = Effect.gen(function* () {
  const { db } = yield* Database.Service
  const fs = yield* FSUtil.Service
  const git = yield* Git.Service
  // Runs Git commands directly and hands back their exit code, which both the check for a first
  // commit and the creation of a repository rely on.
  const runGit = makeGit(yield* AppProcess.Service)
  const identities = yield* ProjectV2.Service
  const directories = yield* ProjectDirectories.Service
  const events = yield* EventV2Bridge.Service
  const flags = yield* RuntimeFlags.Service
  // The scope of the service itself. Icon searches are forked into it, so they outlast the call
  // that started them but end with the service.
  const scope = yield* Effect.scope
  // A flag value that isn't a known kind of version control stops the service from being built.
  const fakeVcs = yield* Effect.orDie(decodeFakeVcs(Flag.ZODEZIDEZ_FAKE_VCS))

  // Failures stay typed here, so every caller turns them into defects on its own, which the
  // interface promises.
  const find = (id: ProjectID) => db.select().from(ProjectTable).where(eq(ProjectTable.id, id)).get()

  const get = Effect.fn("Project.get")(function* (id: ProjectID) {
    const row = yield* find(id)
    return row && fromRow(row)
  }, Effect.orDie)

  const update = Effect.fn("Project.update")(function* ({ projectID, name, icon, commands }: UpdateInput) {
    // Drizzle leaves out columns whose value is undefined. An update with just icon.color
    // therefore keeps the stored name and icon_url.
    const changes = {
      name,
      icon_url: icon?.url,
      icon_url_override: icon?.override,
      icon_color: icon?.color,
      commands,
      time_updated: Date.now(),
    }
    const statement = db.update(ProjectTable).set(changes).where(eq(ProjectTable.id, projectID)).returning()
    const row = yield* Effect.orDie(statement.get())
    // No returned row means that the condition matched nothing, so there is nothing to announce.
    if (!row) return yield* new NotFoundError({ projectID })
    const project = fromRow(row)
    yield* announce(project)
    return project
  })

  // Reads the icon into the record itself, as a data URL. Typed failures, such as an unreadable
  // file or a project deleted meanwhile, are ignored, since an icon is optional.
  const discover = Effect.fn("Project.discover")(
    function* ({ id, vcs, icon, worktree }: Record.Info) {
      // A colour alone doesn't count as an icon, so such a project is still searched.
      if (vcs !== "git" || icon?.override || icon?.url) return
      const options = { cwd: worktree, absolute: true, include: "file" } as const
      const found = yield* fs.glob("**/favicon.{ico,png,svg,jpg,jpeg,webp}", options)
      const [path, ...others] = found
      if (path === undefined) return
      // The shortest path tends to be the one nearest the root. The comparison is strict, so among
      // paths of equal length the first one found stays.
      const shortest = others.reduce((best, next) => (next.length < best.length ? next : best), path)
      const content = Buffer.from(yield* fs.readFile(shortest)).toString("base64")
      const url = `data:${FSUtil.mimeType(shortest)};base64,${content}`
      yield* update({ projectID: id, icon: { url } })
    },
    (search) => Effect.ignore(search),
  )

  // Saving is a side record: whatever goes wrong is logged and the open goes on. The suspend
  // matters, as it brings an exception thrown while the path is made into the effect, where the
  // handler sees it.
  const saveDirectory = Effect.fn("Project.saveProjectDirectory")(function* (projectID: ProjectID, path: string) {
    yield* Effect.suspend(() =>
      directories.create({ projectID, directory: AbsolutePath.make(FSUtil.resolve(path)) }),
    ).pipe(
      Effect.catchCause((cause) => Effect.logWarning("project directory persistence failed", { projectID, cause })),
    )
  })

  const isGone = (path: string) => Effect.map(fs.existsSafe(path), (exists) => !exists)

  const migrateProjectId = Effect.fn("Project.migrateProjectId")(IdentityChange.apply)

  // Works in three phases: resolve the identity and inspect the disk, write everything in one
  // transaction, then do what depends on the written record. Opening the same directory again is
  // harmless, because the record is inserted or updated by id.
  const fromDirectory = Effect.fn("Project.fromDirectory")(function* (path: string) {
    yield* Effect.logInfo("fromDirectory", { directory: path })
    const { id, directory, vcs, previous } = yield* identities.resolve(AbsolutePath.make(path))
    const isGlobal = id === ProjectID.global
    // The root is "/" just for a directory with neither identity nor version control. A repository
    // without commits keeps its own folder although its id is global.
    const root = isGlobal && !vcs ? AbsolutePath.make("/") : directory
    // A move is planned when the repository had another identity of its own. Leaving the global
    // project needs no plan; the transaction below claims those sessions by directory.
    const change =
      previous && previous !== ProjectID.global && previous !== id
        ? yield* IdentityChange.plan(git, db, { from: previous, to: id, directory })
        : undefined

    // Looking at files takes time, so it is done before the database is held.
    const recorded = [yield* find(id), change && (yield* find(change.from))].flatMap((row) => row?.sandboxes ?? [])
    // Covers the sandboxes of the old project as well, since a move may bring them into this
    // record.
    const gone = new Set(yield* Effect.filter(recorded, isGone, { concurrency: "unbounded" }))

    const record = Effect.gen(function* () {
      // Has to come before the record is read, so that the read sees what the move brought along.
      if (change) yield* migrateProjectId(db, change)
      const known = yield* find(id)
      // For a project seen for the first time the root is the directory itself, so nothing is
      // added. If the worktree is /a and /b is opened, /b is added unless it is listed already.
      const isNew = !isGlobal && directory !== (known?.worktree ?? root) && !known?.sandboxes.includes(directory)
      // Built from the row just read, not from the earlier look, so a sandbox added in between is
      // kept. Only paths found missing are dropped.
      const sandboxes = [...(known?.sandboxes ?? []), ...(isNew ? [directory] : [])].filter((each) => !gone.has(each))
      // On conflict the worktree is overwritten just for the global record, which follows the
      // directory opened last. Other projects keep theirs, even when opened from a linked tree.
      const state = { vcs: vcs?.type ?? fakeVcs ?? null, sandboxes, ...(isGlobal && { worktree: root }) }
      const row = yield* db
        .insert(ProjectTable)
        .values({ id, worktree: root, ...state })
        .onConflictDoUpdate({ target: ProjectTable.id, set: state })
        .returning()
        .get()
      if (!isGlobal) {
        // Sessions from before the directory had a project of its own.
        const homeless = and(eq(SessionTable.project_id, ProjectID.global), eq(SessionTable.directory, directory))
        yield* db.update(SessionTable).set({ project_id: id }).where(homeless)
      }
      // An insert that updates on conflict returns a row either way, hence the assertion.
      return fromRow(row!)
    })
    // An immediate transaction takes SQLite's write lock at the start. Two opens at once therefore
    // can't both read the old list of sandboxes and overwrite each other's addition.
    const project = yield* db.transaction(() => record, { behavior: "immediate" })

    if (!isGlobal) yield* saveDirectory(id, directory)
    yield* announce(project)
    // The repository is told its identity after the database has it. If the transaction fails, the
    // repository's store is left as it was.
    if (!isGlobal && vcs) yield* identities.commit({ store: vcs.store, id })
    // Not waited for, so a slow search doesn't delay the open. The returned project may lack an
    // icon that arrives later by announcement.
    if (flags.experimentalIconDiscovery) yield* Effect.forkIn(discover(project), scope)
    return { project, sandbox: vcs ? directory : root }
  }, Effect.orDie)

  // Both parts are needed: a repository without commits has version control but still the global
  // id, and may yet get its own.
  const isSettled = ({ project }: InstanceContext) => project.vcs !== undefined && project.id !== ProjectID.global

  /** Whether a folder has become a repository, or a repository has got the commit that gives it an identity. */
  const hasChanged = Effect.fnUntraced(function* ({ directory, project }: InstanceContext) {
    if (!project.vcs) return (yield* identities.resolve(AbsolutePath.make(directory))).vcs !== undefined
    // Exits with 0 once HEAD points to a commit. If Git can't be run at all, the option is empty
    // and the answer is that nothing has changed.
    const head = runGit(["rev-parse", "--verify", "--quiet", "HEAD"], { cwd: directory })
    return (yield* Effect.option(head)).pipe(Option.exists(({ exitCode }) => exitCode === 0))
  })

  /** What instances have changed to since they booted. */
  const changes = yield* InstanceState.make(() => Effect.sync((): { now?: InstanceContext } => ({})))

  // Moves on from what the instance booted with, step by step: a plain folder can become a
  // repository on one call and get its own identity on a later one.
  const current = Effect.fn("Project.current")(function* () {
    const booted = yield* InstanceState.context
    // The common case ends here, without running Git or reading the database.
    if (isSettled(booted)) return booted
    const state = yield* InstanceState.get(changes)
    // Starts from the last answer, so that a change already recorded isn't recorded again.
    const known = state.now ?? booted
    if (isSettled(known) || !(yield* hasChanged(known))) return known
    const { project, sandbox } = yield* fromDirectory(known.directory)
    // Kept for the life of the instance. Once this value is settled, later calls return it without
    // another check.
    state.now = { directory: known.directory, worktree: sandbox, project }
    return state.now
  })

  const setInitialized = Effect.fn("Project.setInitialized")(function* (id: ProjectID) {
    yield* db.update(ProjectTable).set({ time_initialized: Date.now() }).where(eq(ProjectTable.id, id))
  }, Effect.orDie)

  // Built once per instance, on its first init. The listener is acquired in the instance's scope,
  // so disposing the instance removes it.
  const state = yield* InstanceState.make(
    Effect.fn("Project.initState")(function* ({ directory, project }) {
      const listen = events.listen(({ type, location, data }) => {
        // The type is compared first, so the cast of the data is relied on just for events of that
        // kind.
        const isInit = type === "command.executed" && (data as { readonly name: string }).name === INIT
        // Events of other instances arrive here too, so the directory decides whose project is
        // marked.
        return isInit && location?.directory === directory ? setInitialized(project.id) : Effect.void
      })
      yield* Effect.acquireRelease(listen, (remove) => remove)
    }),
  )

  // Takes a function instead of a finished list, because the list has to be computed from the row
  // read inside the transaction.
  const changeSandboxes = Effect.fnUntraced(function* (
    id: ProjectID,
    change: (known: ReadonlyArray<AbsolutePath>) => ReadonlyArray<AbsolutePath>,
  ) {
    const write = Effect.gen(function* () {
      const known = yield* find(id)
      if (!known) return yield* Effect.die(new Error(`Project not found: ${id}`))
      const sandboxes = change(known.sandboxes)
      return yield* db.update(ProjectTable).set({ sandboxes }).where(eq(ProjectTable.id, id)).returning().get()
    })
    // The lock from the start keeps a concurrent change from slipping in between read and write.
    // The announcement waits until the transaction is through.
    const row = yield* Effect.orDie(db.transaction(() => write, { behavior: "immediate" }))
    yield* announce(fromRow(row!))
  })

  return Service.of({
    init: Effect.fn("Project.init")(() => InstanceState.get(state)),
    current,
    fromDirectory,
    discover,
    list: Effect.fn("Project.list")(function* () {
      return (yield* db.select().from(ProjectTable)).map(fromRow)
    }, Effect.orDie),
    get,
    update,
    initGit: Effect.fn("Project.initGit")(function* ({ directory, project }) {
      if (project.vcs === "git") return project
      // Checked first to give a clear message, as a missing program would otherwise end in the
      // general one.
      if (!which("git")) return yield* Effect.die(new Error("Git is not installed"))
      const failed = "Failed to initialize git repository"
      // Undefined stands for success. A non-zero exit yields Git's complaint, and a command that
      // couldn't run yields the general message.
      const message = yield* runGit(["init", "--quiet"], { cwd: directory }).pipe(
        Effect.map((result) => (result.exitCode === 0 ? undefined : complaint(result, failed))),
        Effect.orElseSucceed(() => failed),
      )
      if (message !== undefined) return yield* Effect.die(new Error(message))
      // Opening the directory again records the new state. The id normally stays global until
      // there is a commit.
      return (yield* fromDirectory(directory)).project
    }),
    setInitialized,
    sandboxes: Effect.fn("Project.sandboxes")(function* (id) {
      const row = yield* Effect.orDie(find(id))
      // Filters the answer alone; missing folders stay in the record until the next open drops
      // them. An unknown project gives an empty list.
      return yield* Effect.filter(row?.sandboxes ?? [], fs.isDir, { concurrency: "unbounded" })
    }),
    addSandbox: Effect.fn("Project.addSandbox")((id, directory) => {
      const path = AbsolutePath.make(directory)
      return changeSandboxes(id, (known) => (known.includes(path) ? known : [...known, path]))
    }),
    removeSandbox: Effect.fn("Project.removeSandbox")((id, directory) =>
      changeSandboxes(id, (known) => known.filter((path) => path !== directory)),
    ),
  })
})

export const layer = Layer.effect(Service, make)
/**
 * Each service that make asks for needs its node among these dependencies.
 */
export const node = LayerNode.make({
  service: Service,
  layer,
  deps: [
    Database.node,
    FSUtil.node,
    Git.node,
    AppProcess.node,
    ProjectV2.node,
    ProjectDirectories.node,
    EventV2Bridge.node,
    RuntimeFlags.node,
  ],
})
