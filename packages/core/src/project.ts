// Decides which project a directory belongs to. The same repository has the same identity on every machine, so that
// everything kept for a project is found again.
import { join, parse } from "node:path"
import { AbsolutePath } from "@zodezidez/schema/base"
import type { Directories, DirectoriesInput } from "@zodezidez/schema/project-directories"
import { ProjectID } from "@zodezidez/schema/project-id"
import { Context, Effect, Layer } from "effect"
import { makeGlobalNode } from "./effect/app-node.ts"
import * as FSUtil from "./fs-util.ts"
import * as Git from "./git.ts"
import * as ProjectDirectories from "./project/directories.ts"
import * as Remote from "./project/remote.ts"
import type { Vcs } from "./project/schema.ts"
import * as Hash from "./util/hash.ts"
import { writeAtomic } from "./util/write-atomic.ts"

export { Directories, DirectoriesInput } from "@zodezidez/schema/project-directories"
export { ProjectID as ID } from "@zodezidez/schema/project-id"
export { Info, Vcs } from "./project/schema.ts"

export interface Resolution {
  readonly id: ProjectID
  /** The top of the worktree; outside version control, the root of the file system. */
  readonly directory: AbsolutePath
  readonly vcs?: Vcs | undefined
  /** The identity that was committed last. What is stored under it belongs to `id` now. */
  readonly previous?: ProjectID | undefined
}

export interface Interface {
  readonly resolve: (directory: AbsolutePath) => Effect.Effect<Resolution>
  /** Remembers an identity in the repository, which keeps it while it has no remote to be known by. */
  readonly commit: (input: { readonly store: AbsolutePath; readonly id: ProjectID }) => Effect.Effect<void>
  readonly directories: (input: DirectoriesInput) => Effect.Effect<Directories>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/ProjectV2") {}

const cacheFile = (store: AbsolutePath) => join(store, "zodezidez")

/** Identities become names of folders, and anyone who made the repository may have written the file. */
export const parseCached = (text: string) => {
  const id = text.trim()
  return /^[A-Za-z0-9_-]+$/.test(id) ? ProjectID.make(id) : undefined
}

const make = Effect.gen(function* () {
  const fs = yield* FSUtil.Service
  const git = yield* Git.Service
  const directories = yield* ProjectDirectories.Service

  return Service.of({
    resolve: Effect.fn("Project.resolve")(function* (directory) {
      const repository = yield* git.repo.discover(directory)
      if (!repository) return { id: ProjectID.global, directory: AbsolutePath.make(parse(directory).root) }
      const { worktree, commonDirectory: store } = repository
      const cached = yield* Effect.orElseSucceed(fs.readFileString(cacheFile(store)), () => "")
      const previous = parseCached(cached)
      const remote = Remote.normalize((yield* git.remote.get(repository)) ?? "")
      const known = remote === undefined ? previous : ProjectID.make(Hash.fast(`git-remote:${remote}`))
      const [firstCommit = ProjectID.global] = known ? [] : yield* git.history.rootCommits(repository)
      const id = known ?? ProjectID.make(firstCommit)
      return { id, directory: worktree, vcs: { type: "git", store }, ...(previous && { previous }) }
    }),
    commit: Effect.fn("Project.commit")(({ store, id }) =>
      Effect.ignore(Effect.tryPromise(() => writeAtomic(cacheFile(store), id))),
    ),
    directories: Effect.fn("Project.directories")(({ projectID }) => directories.list(projectID)),
  })
})

export const layer = Layer.effect(Service, make)
export const node = makeGlobalNode({
  service: Service,
  layer,
  deps: [FSUtil.node, Git.node, ProjectDirectories.node],
})
