// What version control says about the current instance: its branch, its changed files, and patches that carry uncommitted
// work somewhere else.
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { serviceUse } from "@zodezidez/core/effect/service-use"
import { optional } from "@zodezidez/schema/base"
import * as FileSystemWatcher from "@zodezidez/schema/filesystem-watcher"
import * as VcsEvent from "@zodezidez/schema/vcs-event"
import { Context, Effect, Layer, Schema, Semaphore } from "effect"
import { InstanceRef } from "../effect/instance-ref.ts"
import * as InstanceState from "../effect/instance-state.ts"
import * as EventV2Bridge from "../event-v2-bridge.ts"
import * as Git from "../git/index.ts"
import { rawPatch } from "../git/raw-patch.ts"
import * as Project from "./project.ts"
import { changesBy, concurrency, type DiffOptions, type FileDiff, type FileStatus } from "./vcs-changes.ts"

export { FileDiff, FileStatus } from "./vcs-changes.ts"
export { VcsEvent as Event }

/** Changes since the last commit, or since the branch left the default branch. */
export const Mode = Schema.Literals(["git", "branch"])
export type Mode = typeof Mode.Type

export const Info = Schema.Struct({
  branch: optional(Schema.String),
  default_branch: optional(Schema.String),
}).annotate({ identifier: "VcsInfo" })
export type Info = typeof Info.Type

export const ApplyInput = Schema.Struct({ patch: Schema.String })
export type ApplyInput = typeof ApplyInput.Type
export const ApplyResult = Schema.Struct({ applied: Schema.Boolean })
export type ApplyResult = typeof ApplyResult.Type

export class PatchApplyError extends Schema.TaggedError<PatchApplyError>()("VcsPatchApplyError", {
  message: Schema.String,
  reason: Schema.Literals(["non-git", "not-clean"]),
}) {}

/** Everything is about the current instance. Without version control, and where Git fails, the answers are empty. */
export interface Interface {
  /** Starts to follow the branch, without waiting for Git. */
  readonly init: () => Effect.Effect<void>
  readonly branch: () => Effect.Effect<string | undefined>
  readonly defaultBranch: () => Effect.Effect<string | undefined>
  readonly status: () => Effect.Effect<ReadonlyArray<FileStatus>>
  readonly diff: (mode: Mode, options?: DiffOptions) => Effect.Effect<ReadonlyArray<FileDiff>>
  /** All uncommitted changes as one patch, which `apply` takes. */
  readonly diffRaw: () => Effect.Effect<string>
  readonly apply: (input: ApplyInput) => Effect.Effect<ApplyResult, PatchApplyError>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/Vcs") {}

interface State {
  current: string | undefined
  root: Git.Branch | undefined
  /** Reads the branch anew and announces a change. */
  readonly follow: Effect.Effect<void>
}

const make = Effect.gen(function* () {
  const git = yield* Git.Service
  const changes = changesBy(git)
  const events = yield* EventV2Bridge.Service
  const projects = yield* Project.Service
  const scope = yield* Effect.scope

  const follow = Effect.fnUntraced(function* (state: State) {
    const { directory, project } = yield* projects.current()
    if (project.vcs !== "git") return
    state.root ??= yield* git.defaultBranch(directory)
    const branch = yield* git.branch(directory)
    if (branch === state.current) return
    state.current = branch
    yield* events.publish(VcsEvent.BranchUpdated, { branch })
  })

  /** `HEAD` is watched only while the location's services are up, so who asks for the branch has it read. */
  const upToDate = Effect.gen(function* () {
    const state = yield* InstanceState.get(states)
    yield* state.follow
    return state
  })

  const states = yield* InstanceState.make(
    Effect.fn("Vcs.state")(function* (instance) {
      const { directory, project } = instance
      const known = [git.branch(directory), git.defaultBranch(directory)] as const
      const [current, root] = project.vcs === "git" ? yield* Effect.all(known, { concurrency }) : []
      // One at a time, so that the last answer counts.
      const turns = yield* Semaphore.make(1)
      const read = Effect.suspend(() => follow(state)).pipe(Effect.provideService(InstanceRef, instance))
      const state: State = { current, root, follow: turns.withPermit(read) }
      const listen = events.listen(({ type, location, data }) => {
        const isHead =
          type === FileSystemWatcher.Event.Updated.type &&
          location?.directory === directory &&
          (data as { readonly file: string }).file.endsWith("HEAD")
        return isHead ? state.follow : Effect.void
      })
      yield* Effect.acquireRelease(listen, (remove) => remove)
      return state
    }),
  )

  return Service.of({
    init: Effect.fn("Vcs.init")(function* () {
      yield* Effect.forkIn(InstanceState.get(states), scope)
    }),
    branch: Effect.fn("Vcs.branch")(() => Effect.map(upToDate, ({ current }) => current)),
    defaultBranch: Effect.fn("Vcs.defaultBranch")(() => Effect.map(upToDate, ({ root }) => root?.name)),
    status: Effect.fn("Vcs.status")(function* () {
      const instance = yield* projects.current()
      return instance.project.vcs === "git" ? yield* changes.status(instance) : []
    }),
    diff: Effect.fn("Vcs.diff")(function* (mode, options = {}) {
      const instance = yield* projects.current()
      const { directory, project } = instance
      if (project.vcs !== "git") return []
      if (mode === "git") {
        if (yield* git.hasHead(directory)) return yield* changes.diffSince(instance, "HEAD", options)
        return yield* changes.diffFiles(instance, yield* git.status(directory), options)
      }
      const { current, root } = yield* upToDate
      if (!root || current === root.name) return []
      const base = yield* git.mergeBase(directory, root.ref)
      return base === undefined ? [] : yield* changes.diffSince(instance, base, options)
    }),
    diffRaw: Effect.fn("Vcs.diffRaw")(function* () {
      const instance = yield* projects.current()
      return instance.project.vcs === "git" ? yield* rawPatch(git, instance) : ""
    }),
    apply: Effect.fn("Vcs.apply")(function* ({ patch }) {
      const { worktree, project } = yield* projects.current()
      if (project.vcs !== "git") {
        const message = "Patch can't be applied because the project is not git-based"
        return yield* new PatchApplyError({ message, reason: "non-git" })
      }
      // Anywhere below the top, Git would leave out what lies elsewhere and call that a success. Stopped on its way, it
      // would leave a part of the files changed.
      const { exitCode } = yield* Effect.uninterruptible(git.applyPatch(worktree, patch))
      if (exitCode === 0) return { applied: true }
      return yield* new PatchApplyError({ message: "Patch can't be applied", reason: "not-clean" })
    }),
  })
})

export const layer = Layer.effect(Service, make)
export const node = LayerNode.make({ service: Service, layer, deps: [Git.node, EventV2Bridge.node, Project.node] })
export const use = serviceUse(Service)
