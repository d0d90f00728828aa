// The worktrees of local projects. The agent server makes, resets and removes them; the host first lets go of
// everything that runs inside one.
import type { GitWorktree, GitWorktreeList } from "../../bridge/records/git.ts"
import type { ApprovalModes } from "../chat/approval/approval-mode.ts"
import { approvalModePermissions } from "../chat/approval/presets.ts"
import { disposeInstances } from "../chat/client/instances.ts"
import {
  type CreatedWorktree,
  getProjectWorktree,
  removeGitWorktree,
  resetGitWorktree,
} from "../chat/client/projects.ts"
import { archiveGitWorktreeSessions, listActiveGitWorktreeSessions } from "../chat/client/sessions.ts"
import { localFileSteps } from "../config-files/file-steps.ts"
import type { WriteDiagnostic } from "../diagnostics/record.ts"
import { listGitWorktrees, type Worktree } from "../git/worktree-list.ts"
import type { ServerAddress } from "../server/request.ts"
import type { Terminals } from "../terminals/terminals.ts"
import { canonicalDirectory } from "../util/canonical-directory.ts"
import { createGitWorktreeAndWait, inTime } from "./create.ts"

const workspaceAt = (directory: string) => ({ kind: "local", directory }) as const

const projectAt = (directory: string) => ({ workspace: workspaceAt(directory), directory, files: localFileSteps })

const withWorkspace = (worktree: Worktree): GitWorktree => ({ ...worktree, workspace: workspaceAt(worktree.directory) })

/**
 * Guards removal and reset. The directory must be among the linked worktrees that Git lists, so
 * the primary one doesn't pass, nor does a path outside any repository. Locked and prunable
 * worktrees are refused too. It answers the canonical directory, in which form the comparison is
 * made.
 */
async function assertManagedGitWorktree(server: ServerAddress, requested: string) {
  const [directory, project] = await Promise.all([canonicalDirectory(requested), getProjectWorktree(server, requested)])
  const list = await listGitWorktrees(requested, project)
  const worktree = list?.worktrees.find((linked) => linked.directory === directory)
  if (!list || !worktree) throw new Error("Можно изменить только подключённую рабочую копию Git")
  if (worktree.locked) throw new Error("Нельзя изменить заблокированную рабочую копию Git")
  if (worktree.prunable) throw new Error("Нельзя изменить устаревшую рабочую копию Git")
  return { directory, primaryDirectory: list.primary.directory }
}

export type Worktrees = ReturnType<typeof createWorktrees>

interface Needs {
  readonly terminals: Pick<Terminals, "killWithin">
  readonly approvalModes: Pick<ApprovalModes, "permission" | "begin">
  readonly writeDiagnostic: WriteDiagnostic
}

export function createWorktrees(needs: Needs) {
  const { approvalModes } = needs
  // The creations still under way, by server, project and name. An entry leaves when its creation
  // ends, whether it succeeded or not.
  const creations = new Map<string, Promise<CreatedWorktree>>()

  // Terminals go first, then the server's instances. If the instances can't be disposed of, that
  // is only logged and the caller goes on; an error from the terminals stops it before anything is
  // removed or reset.
  async function release(server: ServerAddress, directory: string) {
    await needs.terminals.killWithin(directory)
    const { writeDiagnostic } = needs
    await disposeInstances({ server, scope: "project", directory, writeDiagnostic }).catch((error) =>
      console.error("Не удалось освободить рабочую копию", error),
    )
  }

  // The permission is read first, so if that fails, no worktree is made. `begin` belongs to the
  // creation and not to the caller's wait: a worktree that is ready only after the user's time ran
  // out still gets its rules.
  async function createInMode(server: ServerAddress, directory: string, name: string) {
    const permission = await approvalModes.permission(server, projectAt(directory))
    const worktree = await createGitWorktreeAndWait(server, { directory, name })
    await approvalModes.begin(server, projectAt(worktree.directory), permission)
    return worktree
  }

  return {
    async list(server: ServerAddress, directory: string): Promise<GitWorktreeList | undefined> {
      // Without the server's name for the primary worktree, Git's own serves.
      const project = await getProjectWorktree(server, directory).catch(() => undefined)
      const list = await listGitWorktrees(directory, project)
      // Git's answer decides: no list means no result, even if the server knows the project.
      if (!list) return undefined
      return {
        primary: withWorkspace(list.primary),
        worktrees: list.worktrees.map(withWorkspace),
        currentWorkspace: workspaceAt(list.currentDirectory),
      }
    },

    /** It allows no more than the project that it comes from. Equal requests that overlap share one worktree. */
    async create(server: ServerAddress, directory: string, name: string, timeout?: number): Promise<GitWorktree> {
      // The canonical directory lets two spellings of one project meet in the same entry. The zero
      // character can't occur in a path, so the parts don't run into each other.
      const key = [server.url, await canonicalDirectory(directory), name].join("\0")
      // Nothing is awaited between this lookup and the `set` below, so two equal requests can't
      // both miss the entry. After a failure the entry is gone, and the next request tries anew.
      const creation = creations.get(key) ?? createInMode(server, directory, name).finally(() => creations.delete(key))
      creations.set(key, creation)
      // The limit holds for this caller alone. Others who share the creation keep their own, and
      // the creation itself runs on.
      return withWorkspace(await inTime(creation, timeout))
    },

    // The check comes before the release, so a refused request ends no terminals.
    async remove(server: ServerAddress, requested: string) {
      const { directory, primaryDirectory } = await assertManagedGitWorktree(server, requested)
      await release(server, directory)
      return removeGitWorktree(server, directory, primaryDirectory)
    },

    // What must outlast the reset is gathered before it: the chats to archive and the permission
    // to restore. The chats are archived last, so a failed reset leaves them listed, and one begun
    // after the listing isn't touched.
    async reset(server: ServerAddress, requested: string) {
      const { directory } = await assertManagedGitWorktree(server, requested)
      // Chats that stay listed do no harm, so they don't hold the reset up.
      const chats = await listActiveGitWorktreeSessions(server, directory).catch(() => [])
      // The reset mends a file that can't be read. Until then nobody knows, so the agent asks.
      const permission = await approvalModes
        .permission(server, projectAt(requested))
        .catch(() => approvalModePermissions.ask)
      await release(server, directory)
      const answer = await resetGitWorktree(server, requested)
      // Puts back the permission read above, or "ask" if it couldn't be read.
      await approvalModes.begin(server, projectAt(requested), permission)
      await archiveGitWorktreeSessions(server, directory, chats)
      return answer
    },
  }
}
