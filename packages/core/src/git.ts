// The server's Git service: repositories and their history, snapshots of a project's files, uncommitted work, worktrees.

import { Context, Effect, Layer } from "effect"
import { makeGlobalNode } from "./effect/app-node.ts"
import * as FSUtil from "./fs-util.ts"
import * as Changes from "./git/changes.ts"
import type { Interface } from "./git/contract.ts"
import * as FileModes from "./git/file-modes.ts"
import * as LeftOut from "./git/left-out.ts"
import * as MovedIn from "./git/moved-in.ts"
import * as Repositories from "./git/repositories.ts"
import * as Runner from "./git/runner.ts"
import * as SnapshotIndex from "./git/snapshot-index.ts"
import * as SnapshotLock from "./git/snapshot-lock.ts"
import * as SnapshotRepository from "./git/snapshot-repository.ts"
import * as SnapshotSeed from "./git/snapshot-seed.ts"
import * as Trees from "./git/trees.ts"
import * as Worktrees from "./git/worktrees.ts"
import * as AppProcess from "./process.ts"

export type * from "./git/contract.ts"
export * from "./git/schema.ts"

export class Service extends Context.Service<Service, Interface>()("@zodezidez/GitV2") {}

const make = Effect.gen(function* () {
  const fs = yield* FSUtil.Service
  const git = Runner.make(yield* AppProcess.Service)
  const lock = yield* SnapshotLock.make
  const leftOut = LeftOut.make(git, fs)
  const modes = FileModes.make(git, fs)
  const seedIndex = SnapshotSeed.make(git, fs, modes)
  const { refreshAll, ...index } = SnapshotIndex.make(git, { leftOut, modes, movedIn: MovedIn.make(fs) })
  const { discover, clone, remote, history, sync } = Repositories.make(git, fs)
  return Service.of({
    repo: { discover, clone, create: SnapshotRepository.make(git, fs, lock, seedIndex) },
    remote,
    history,
    sync,
    index,
    tree: Trees.make(git, fs, lock, { refreshAll, leftOut, modes, seedIndex }),
    change: Changes.make(git, fs),
    worktree: Worktrees.make(git, discover),
  })
})

export const layer = Layer.effect(Service, make)
export const node = makeGlobalNode({ service: Service, layer, deps: [FSUtil.node, AppProcess.node] })
