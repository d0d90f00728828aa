// Keeps the clones of the repositories that references name. All servers of the user share them, each under a lock.
import { dirname } from "node:path"
import { AbsolutePath } from "@zodezidez/schema/base"
import { Context, Effect, Layer } from "effect"
import { makeGlobalNode } from "./effect/app-node.ts"
import * as FSUtil from "./fs-util.ts"
import * as Git from "./git.ts"
import * as Global from "./global.ts"
import * as Repository from "./repository.ts"
import * as Errors from "./repository-cache/errors.ts"
import * as EffectFlock from "./util/effect-flock.ts"
import { errorMessage } from "./util/error-format.ts"
import { contains } from "./util/path.ts"
import { realTarget } from "./util/real-path.ts"

export * from "./repository-cache/errors.ts"

export interface EnsureInput {
  readonly reference: Repository.Reference
  readonly branch?: string | undefined
  /** Makes a clone that is there what the remote is now. */
  readonly refresh?: boolean | undefined
}

export interface Result {
  /** The label of the reference. */
  readonly repository: string
  readonly host: string
  readonly remote: string
  readonly localPath: AbsolutePath
  readonly status: "cloned" | "refreshed" | "cached"
  readonly head?: string | undefined
  readonly branch?: string | undefined
}

export interface Interface {
  /** Whatever else lies in the place of the clone is removed. */
  readonly ensure: (input: EnsureInput) => Effect.Effect<Result, Errors.Failure>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/RepositoryCache") {}

export const parseRemote = Effect.fn("RepositoryCache.parseRemote")((repository: string) =>
  Effect.try({
    try: () => Repository.parseRemote(repository),
    catch: (error) => new Errors.InvalidRepositoryError({ repository, message: errorMessage(error) }),
  }),
)

export const validateBranch = Effect.fn("RepositoryCache.validateBranch")((branch: string) =>
  Effect.try({
    try: () => Repository.validateBranch(branch),
    catch: (error) => new Errors.InvalidBranchError({ branch, message: errorMessage(error) }),
  }),
)

const failingAs = (operation: Errors.OperationError["operation"], path: string) =>
  Effect.mapError((error: unknown) => new Errors.OperationError({ operation, path, message: errorMessage(error) }))

const make = Effect.gen(function* () {
  const flock = yield* EffectFlock.Service
  const fs = yield* FSUtil.Service
  const git = yield* Git.Service
  const { repos } = yield* Global.Service

  /** Gives the real path. One clone may lie in another, and so behind a link that a stranger has committed. */
  const prepare = Effect.fnUntraced(function* (localPath: string) {
    const [root, real] = yield* Effect.tryPromise(() => Promise.all([realTarget(repos), realTarget(localPath)]))
    if (real === root || !contains(root, real)) return yield* Effect.fail(new Error("The path leaves the cache"))
    yield* fs.ensureDir(dirname(localPath))
    return real
  })

  const reusable = Effect.fnUntraced(function* (real: string, reference: Repository.Reference) {
    const found = yield* git.repo.discover(AbsolutePath.make(real))
    if (found?.worktree !== real) return undefined
    const origin = Repository.parse((yield* git.remote.get(found)) ?? "")
    return origin && Repository.same(origin, Repository.parse(reference.remote) ?? reference) ? found : undefined
  })

  const clone = Effect.fnUntraced(function* (directory: AbsolutePath, { reference, branch }: EnsureInput) {
    yield* fs.remove(directory, { recursive: true, force: true }).pipe(failingAs("remove stale cache", directory))
    return yield* Effect.mapError(
      git.repo.clone({ remote: reference.remote, directory, branch }),
      ({ message }) => new Errors.CloneFailedError({ repository: reference.label, message }),
    )
  })

  const follow = Effect.fnUntraced(function* (clone: Git.Repository, { reference, branch: wanted }: EnsureInput) {
    const repository = reference.label
    yield* Effect.mapError(
      Effect.andThen(
        git.sync.fetchRemotes(clone),
        wanted ? git.sync.fetchBranch(clone, { branch: wanted }) : Effect.void,
      ),
      ({ message }) => new Errors.FetchFailedError({ repository, message }),
    )
    const branch = wanted ?? (yield* git.history.defaultRemoteBranch(clone))
    if (branch) {
      yield* Effect.mapError(
        git.sync.checkoutRemoteBranch(clone, { branch }),
        ({ message }) => new Errors.CheckoutFailedError({ repository, branch, message }),
      )
    }
    const followed = branch ?? (yield* git.history.branch(clone))
    yield* Effect.mapError(
      git.sync.resetHard(clone, followed ? `origin/${followed}` : "HEAD"),
      ({ message }) => new Errors.ResetFailedError({ repository, message }),
    )
  })

  const update = Effect.fnUntraced(function* (localPath: AbsolutePath, input: EnsureInput) {
    const { reference, refresh } = input
    const real = yield* prepare(localPath).pipe(failingAs("ensure cache directory", localPath))
    const kept = yield* reusable(real, reference)
    if (kept && refresh) yield* follow(kept, input)
    const current = kept ?? (yield* clone(localPath, input))
    return {
      ...{ repository: reference.label, host: reference.host, remote: reference.remote, localPath },
      status: !kept ? "cloned" : refresh ? "refreshed" : "cached",
      head: yield* git.history.head(current),
      branch: yield* git.history.branch(current),
    } satisfies Result
  })

  return Service.of({
    ensure: Effect.fn("RepositoryCache.ensure")(function* (input) {
      if (input.branch !== undefined) yield* validateBranch(input.branch)
      const localPath = AbsolutePath.make(Repository.cachePath(repos, input.reference, input.branch))
      return yield* update(localPath, input).pipe(
        flock.withLock(`repository-cache:${localPath}`),
        Effect.catchDefect(Effect.fail),
        Effect.mapError((error) =>
          Errors.isError(error) ? error : new Errors.LockFailedError({ localPath, message: errorMessage(error) }),
        ),
      )
    }),
  })
})

export const layer = Layer.effect(Service, make)
export const node = makeGlobalNode({
  service: Service,
  layer,
  deps: [EffectFlock.node, FSUtil.node, Git.node, Global.node],
})
