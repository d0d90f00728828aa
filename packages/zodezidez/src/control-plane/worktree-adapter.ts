// The built-in kind of workspace: a Git worktree of the project. It works with the services of the server that calls it,
// so that the worktree's instance is the one that this server's requests use.
import { optional } from "@zodezidez/schema/base"
import type { WorkspaceID } from "@zodezidez/schema/workspace-id"
import type { WorkspaceAdapter, WorkspaceAdapterContext } from "@zodezidez-ai/plugin"
import { Effect, Schema } from "effect"
import type { InstanceContext } from "../effect/instance-context.ts"
import { attachWith } from "../effect/run-service.ts"
import * as Worktree from "../worktree/index.ts"

const WorktreeConfig = Schema.Struct({
  name: Schema.String,
  branch: optional(Schema.NullOr(Schema.String)),
  directory: Schema.String,
})
const decode = Schema.decodeUnknownSync(WorktreeConfig)

const instanceOf = ({ instance }: WorkspaceAdapterContext) => {
  if (!instance) throw new Error("Worktree adapter requires an instance context")
  // Plugins know the record by a looser type.
  return instance as InstanceContext
}

export const make = Effect.gen(function* () {
  const worktrees = yield* Worktree.Service
  const runPromise = Effect.runPromiseWith(yield* Effect.context<never>())
  const run = <A, E>(task: Effect.Effect<A, E>, context: WorkspaceAdapterContext) => {
    const workspace = context.workspaceID as WorkspaceID | undefined
    return runPromise(attachWith(task, { instance: instanceOf(context), workspace }))
  }

  const WorktreeAdapter: WorkspaceAdapter = {
    name: "Worktree",
    description: "Create a git worktree",
    async configure(info, context) {
      const { name, directory } = await run(worktrees.makeWorktreeInfo({ detached: true }), context)
      return { ...info, name, directory }
    },
    async create(info, _environment, _from, context) {
      const { name, directory, branch } = decode(info)
      await run(worktrees.createFromInfo({ name, directory, ...(branch && { branch }) }), context)
    },
    async list(context) {
      const projectID = instanceOf(context).project.id
      return (await run(worktrees.list(), context)).map((worktree) => ({ type: "worktree", ...worktree, projectID }))
    },
    async remove(info, context) {
      await run(worktrees.remove({ directory: decode(info).directory }), context)
    },
    target: (info) => ({ type: "local", directory: decode(info).directory }),
  }
  return WorktreeAdapter
})
