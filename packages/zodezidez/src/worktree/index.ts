// Further checkouts of a Git project, in which an agent works apart from the user's own. They lie in the server's data
// directory, each on a branch of its own. No operation here changes the main checkout.
import { basename, dirname, join } from "node:path"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { serviceUse } from "@zodezidez/core/effect/service-use"
import * as FSUtil from "@zodezidez/core/fs-util"
import * as AppProcess from "@zodezidez/core/process"
import { errorMessage } from "@zodezidez/core/util/error-format"
import * as Slug from "@zodezidez/core/util/slug"
import * as Event from "@zodezidez/schema/worktree-event"
import { Cause, Context, Effect, Layer, Result } from "effect"
import { GlobalBus } from "../bus/global.ts"
import { WorkspaceRef } from "../effect/instance-ref.ts"
import * as Git from "../git/index.ts"
import * as InstanceStore from "../project/instance-store.ts"
import * as Project from "../project/project.ts"
import * as WorktreeGit from "./git.ts"
import { canonical, real, rootOf } from "./paths.ts"
import * as Remove from "./remove.ts"
import * as Reset from "./reset.ts"
import {
  CreateFailedError,
  type CreateInput,
  type Failure,
  type Info,
  ListFailedError,
  NameGenerationFailedError,
  NotGitError,
  RemoveFailedError,
  type RemoveInput,
  ResetFailedError,
  type ResetInput,
} from "./schema.ts"
import { slugify } from "./slug.ts"
import * as Start from "./start.ts"

export * as Event from "@zodezidez/schema/worktree-event"
export * from "./schema.ts"

export interface Choice {
  readonly name?: string | undefined
  /** Without a branch. */
  readonly detached?: boolean | undefined
}

/** All of it is about the project of the current instance. */
export interface Interface {
  /** Chooses a name that is free. Nothing is made yet. */
  readonly makeWorktreeInfo: (choice?: Choice) => Effect.Effect<Info, NotGitError | NameGenerationFailedError>
  /** Ends once Git knows the worktree. Its files come afterwards, and then "worktree.ready" or "worktree.failed". */
  readonly createFromInfo: (info: Info, startCommand?: string) => Effect.Effect<void, CreateFailedError>
  /** Both of the above. */
  readonly create: (input?: CreateInput) => Effect.Effect<Info, Failure>
  /** All that Git knows, but the project's main checkout. */
  readonly list: () => Effect.Effect<ReadonlyArray<Info>, ListFailedError>
  /** Uncommitted work, the branch and a start script that still runs go with it. */
  readonly remove: (input: RemoveInput) => Effect.Effect<boolean, NotGitError | RemoveFailedError>
  /** Throws away all that differs from the default branch, and runs the project's start command again. */
  readonly reset: (input: ResetInput) => Effect.Effect<boolean, NotGitError | ResetFailedError>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/Worktree") {}

const MAX_NAME_ATTEMPTS = 26

/** Some tools name each worktree's folder like the main checkout, and tell them apart by the folder above. */
const nameOf = (directory: string, primary: string) => {
  const name = basename(directory).toLowerCase()
  return name === basename(primary).toLowerCase() ? basename(dirname(directory)) : name
}

const make = Effect.gen(function* () {
  const fs = yield* FSUtil.Service
  const instances = yield* InstanceStore.Service
  const processes = yield* AppProcess.Service
  const projects = yield* Project.Service
  const scope = yield* Effect.scope
  const instance = projects.current()
  const gitInstance = Effect.filterOrFail(
    instance,
    ({ project }) => project.vcs === "git",
    () => new NotGitError({ message: "Worktrees are only supported for git projects" }),
  )
  const git = WorktreeGit.make(processes)
  const scripts = yield* Start.make(processes, projects)
  const remove = Remove.make(git, fs, instances, scripts)
  const reset = Reset.make(git, fs, (yield* Git.Service).defaultBranch, scripts)

  const candidate = Effect.fn("Worktree.candidate")(function* (worktree: string, root: string, choice: Choice) {
    const base = slugify(choice.name ?? "")
    for (let attempt = 0; attempt < MAX_NAME_ATTEMPTS; attempt++) {
      const name = base && attempt === 0 ? base : [base, Slug.create()].filter(Boolean).join("-")
      const directory = join(root, name)
      if (yield* fs.existsSafe(directory)) continue
      if (choice.detached) return { name, directory }
      const branch = `zodezidez/${name}`
      const { exitCode } = yield* git.attempt(worktree, ["show-ref", "--verify", "--quiet", `refs/heads/${branch}`])
      if (exitCode !== 0) return { name, branch, directory }
    }
    return yield* new NameGenerationFailedError({ message: "Failed to generate a unique worktree name" })
  })

  const makeWorktreeInfo = Effect.fn("Worktree.makeWorktreeInfo")(function* (choice: Choice = {}) {
    const { worktree, project } = yield* gitInstance
    // The events of the worktree's instance name its real path, and clients compare them with this one.
    const root = yield* real(rootOf(project.id))
    yield* Effect.orDie(fs.makeDirectory(root, { recursive: true }))
    return yield* candidate(worktree, root, choice)
  })

  const open = Effect.fnUntraced(function* (directory: string) {
    const logAs = (failure: string) => (message: string) => Effect.logError(failure, { directory, message })
    yield* git
      .run(directory, ["reset", "--hard"], "Failed to populate worktree")
      .pipe(Effect.tapError(logAs("worktree checkout failed")))
    yield* instances.load({ directory }).pipe(
      Effect.catchCause((cause) => Effect.fail(errorMessage(Cause.squash(cause)))),
      Effect.tapError(logAs("worktree bootstrap failed")),
    )
  })

  const boot = Effect.fnUntraced(function* ({ directory, ...names }: Info, startCommand: string | undefined) {
    const { project } = yield* instance
    const workspace = yield* WorkspaceRef
    const emit = (type: string, properties: object) =>
      GlobalBus.emit("event", { directory, project: project.id, workspace, payload: { type, properties } })
    const opened = yield* Effect.result(open(directory))
    if (Result.isFailure(opened)) return emit(Event.Failed.type, { message: opened.failure })
    emit(Event.Ready.type, names)
    yield* scripts.start(directory, project.id, startCommand)
  })

  const createFromInfo = Effect.fn("Worktree.createFromInfo")(function* (info: Info, startCommand?: string) {
    const { worktree, project } = yield* instance
    const { branch, directory } = info
    const place = branch ? ["-b", branch, directory] : ["--detach", directory, "HEAD"]
    const add = git.run(worktree, ["worktree", "add", "--no-checkout", ...place], "Failed to create git worktree")
    yield* Effect.mapError(add, (message) => new CreateFailedError({ message }))
    // A failure does no harm: the boot of the worktree's instance records the sandbox too.
    yield* Effect.ignoreCause(projects.addSandbox(project.id, directory))
    yield* boot(info, startCommand).pipe(
      Effect.catchDefect((cause) => Effect.logError("worktree bootstrap failed", { cause })),
      Effect.forkIn(scope),
    )
  })

  return Service.of({
    makeWorktreeInfo,
    createFromInfo,
    create: Effect.fn("Worktree.create")(({ name, startCommand } = {}) =>
      Effect.tap(makeWorktreeInfo({ name }), (info) => createFromInfo(info, startCommand)),
    ),
    list: Effect.fn("Worktree.list")(function* () {
      const { worktree, project } = yield* instance
      if (project.vcs !== "git") return []
      const entries = yield* Effect.mapError(git.list(worktree), (message) => new ListFailedError({ message }))
      const primary = yield* canonical(project.worktree)
      return entries
        .filter(({ directory }) => directory !== primary)
        .map(({ directory, branch }) => ({ name: nameOf(directory, primary), ...(branch && { branch }), directory }))
    }),
    remove: Effect.fn("Worktree.remove")(function* ({ directory }) {
      yield* Effect.mapError(remove(yield* gitInstance, directory), (message) => new RemoveFailedError({ message }))
      return true
    }),
    reset: Effect.fn("Worktree.reset")(function* ({ directory }) {
      const { worktree, project } = yield* gitInstance
      const path = yield* Effect.mapError(reset(worktree, directory), (message) => new ResetFailedError({ message }))
      yield* scripts.start(path, project.id)
      return true
    }),
  })
})

export const layer = Layer.effect(Service, make)
export const node = LayerNode.make({
  service: Service,
  layer,
  deps: [AppProcess.node, FSUtil.node, Git.node, InstanceStore.node, Project.node],
})
export const use = serviceUse(Service)
