// The channels of Git worktrees, which only local projects have.
import type { Worktrees } from "../../worktrees/worktrees.ts"
import type { Handlers, RequestContext } from "../handler.ts"
import { gitWorktreeRequest } from "../requests/git.ts"
import { workspaceRef } from "../requests/workspace.ts"
import type { Servers } from "../servers.ts"
import type { Workspaces } from "../workspaces.ts"

interface Needs {
  readonly workspaces: Workspaces
  readonly servers: Pick<Servers, "openProject">
  readonly worktrees: Worktrees
}

export const worktreeHandlers = ({ workspaces, servers, worktrees }: Needs) => {
  // Guards the channels that change worktrees. The kind is read from the reference itself, before
  // openProject is called, so an SSH project is turned down without a server being opened for it.
  const openLocalProject = (context: RequestContext, value: unknown) => {
    if (workspaceRef(value).kind === "ssh") throw new Error("Git worktree недоступны для SSH-проектов")
    return servers.openProject(context, value)
  }

  return {
    "git:worktrees": async (context, value) => {
      // Listing answers undefined for an SSH project, where creating, removing and resetting
      // throw. A page can therefore ask for the list without knowing the project's kind.
      if ((await workspaces.resolve(value)).workspace.kind === "ssh") return undefined
      const { server, directory } = await servers.openProject(context, value)
      return worktrees.list(server, directory)
    },
    "git:create-worktree": async (context, value) => {
      // Here the project reference is one field beside the new worktree's name; the other channels
      // receive the reference as the whole value.
      const { workspace, name } = gitWorktreeRequest(value)
      const { server, directory } = await openLocalProject(context, workspace)
      return worktrees.create(server, directory, name)
    },
    "git:remove-worktree": async (context, value) => {
      // The worktree to remove is the directory that the reference itself resolves to, and the
      // same holds for a reset.
      const { server, directory } = await openLocalProject(context, value)
      return worktrees.remove(server, directory)
    },
    "git:reset-worktree": async (context, value) => {
      const { server, directory } = await openLocalProject(context, value)
      return worktrees.reset(server, directory)
    },
  } satisfies Handlers
}
