// Requests about a server's projects: their list, their working-tree changes and their Git worktrees.
import { lastSegment } from "../../../bridge/last-segment.ts"
import type { ChatProject, VcsFileDiff } from "../../../bridge/records/chat.ts"
import { requestJson, type ServerAddress } from "../../server/request.ts"
import { projectRoot } from "../model/chat-info.ts"
import { vcsFileDiff } from "../model/file-diff.ts"
import { fieldsOf, present, textOf } from "../model/loose.ts"
import { requestConfirmation, requestList } from "./answers.ts"

const VCS_DIFF_CONTEXT_LINES = 3

/**
 * Tries the server's name first, then the last segment of the folder's path, then a fixed label,
 * so there is a name even for a path without segments.
 */
const projectName = (name: unknown, directory: string) =>
  textOf(name)?.trim() ?? lastSegment(directory) ?? "Рабочая папка"

/**
 * The folder stands in the result twice, in `workspace` and beside it, and both must name the same
 * one.
 */
export const localProject = (name: string, directory: string): ChatProject => ({
  name,
  workspace: { kind: "local", directory },
  directory,
})

export async function listProjects(server: ServerAddress, signal: AbortSignal): Promise<ChatProject[]> {
  const projects = await requestList(server, "/project", { signal }, "Сервер вернул некорректный список проектов")
  // A project without a usable root is left out, since a `ChatProject` can't do without a
  // directory. One such entry doesn't spoil the list; only an answer that is no list throws.
  return projects.flatMap((project) => {
    const directory = projectRoot(project)
    return directory ? localProject(projectName(project.name, directory), directory) : []
  })
}

export async function listVcsDiff(server: ServerAddress, directory: string): Promise<VcsFileDiff[]> {
  const query = { mode: "git", context: VCS_DIFF_CONTEXT_LINES, directory }
  const diffs = await requestList(server, "/vcs/diff", { query }, "Сервер вернул некорректный список изменений")
  // A diff that can't be read is dropped without a word, so the result can be shorter than what
  // the server sent.
  return diffs.flatMap((diff) => vcsFileDiff(diff) ?? [])
}

/**
 * Asks which project the folder belongs to and answers that project's worktree, which may be
 * another path than `directory`. A missing one throws, so callers never get an empty path.
 */
export async function getProjectWorktree(server: ServerAddress, directory: string): Promise<string> {
  const worktree = textOf(fieldsOf(await requestJson(server, "/project/current", { query: { directory } })).worktree)
  if (!worktree) throw new Error("Сервер вернул проект без рабочей папки")
  return worktree
}

export interface CreatedWorktree {
  readonly directory: string
  readonly name: string
  readonly branch?: string
}

export async function createGitWorktree(
  server: ServerAddress,
  project: string,
  name: string,
): Promise<CreatedWorktree> {
  // The query says in which project to create the worktree, the body what to call it.
  const options = { method: "POST", query: { directory: project }, body: { name } } as const
  const worktree = fieldsOf(await requestJson(server, "/experimental/worktree", options))
  const directory = textOf(worktree.directory)
  // The directory is the one field that has no substitute. A missing name is derived from it, and
  // the branch may be absent.
  if (!directory) throw new Error("Сервер вернул некорректную рабочую папку")
  // The name comes from the answer and not from the argument, so callers should go on with this
  // one.
  return present({ directory, name: projectName(worktree.name, directory), branch: textOf(worktree.branch) })
}

/**
 * `directory` is the worktree to remove, and `project` the folder through which the server is
 * asked. Left out, the worktree is addressed through itself. Anything but a confirmation throws.
 */
export function removeGitWorktree(server: ServerAddress, directory: string, project = directory) {
  const options = { method: "DELETE", query: { directory: project }, body: { directory } } as const
  return requestConfirmation(server, "/experimental/worktree", options, "Сервер не подтвердил удаление рабочей копии")
}

/**
 * Unlike removal, this has no separate project: the worktree is both the place of the request and
 * its object.
 */
export function resetGitWorktree(server: ServerAddress, directory: string) {
  const options = { method: "POST", query: { directory }, body: { directory } } as const
  const failure = "Сервер не подтвердил сброс рабочей копии"
  return requestConfirmation(server, "/experimental/worktree/reset", options, failure)
}
