// The channels of a project's files. A field of the wrong type counts as empty, and the operation answers for that.
import { resolve } from "@zodezidez/core/util/path"
import type { ProjectFiles } from "../../project-files/contract.ts"
import { projectFilePath } from "../../project-files/entries.ts"
import { localFiles } from "../../project-files/local-files.ts"
import type { Shell } from "../../shell/contract.ts"
import type { SshWorkspaceService } from "../../ssh/contract.ts"
import type { Handlers, RequestContext } from "../handler.ts"
import { fileRequest } from "../requests/files.ts"
import type { Workspaces } from "../workspaces.ts"

/**
 * What the file channels need: the shell for folder dialogs and for revealing files, the
 * workspaces to tell a local project from one over SSH, and the file operations of SSH projects.
 */
interface Needs {
  readonly shell: Pick<Shell, "system">
  readonly workspaces: Workspaces
  readonly sshWorkspaces: Pick<SshWorkspaceService, "files">
}

export const fileHandlers = ({ shell, workspaces, sshWorkspaces }: Needs) => {
  // Wraps one file operation as a handler. The request is parsed once, the project's kind picks
  // the implementation, and the operation then runs against the shared ProjectFiles contract, so
  // the channels below need no branch of their own for SSH.
  const withFiles =
    <Answer>(operation: (files: ProjectFiles, request: ReturnType<typeof fileRequest>) => Promise<Answer>) =>
    async (_: RequestContext, value: unknown) => {
      const request = fileRequest(value)
      // The ssh route takes the workspace id, because each SSH project has its own files object;
      // local projects share one entry.
      const routes = { local: localFiles, ssh: (id: string) => sshWorkspaces.files(id) }
      return operation(await workspaces.dispatch(request.workspace, routes), request)
    }

  return {
    /** As the agent server spells it: under a link's name, the window would take its chats for another project's. */
    "app:select-directory": async ({ page }) => {
      const directory = await shell.system.pickDirectory(page)
      // Only a picked folder goes through resolve. A dialog that ends without one still answers
      // with a string, so the page gets the same type either way.
      return directory ? resolve(directory) : ""
    },

    "files:list": withFiles((files, { path }) => files.listFiles(path)),
    "files:read": withFiles((files, { path, confirmed }) => files.readFile(path, confirmed)),
    "files:write": withFiles((files, { path, content }) => files.writeFile(path, content)),
    "files:import": withFiles((files, request) => files.importFiles(request.files)),
    "documents:stage": withFiles((files, request) => files.stageDocuments(request.files)),
    "files:rename": withFiles((files, { path, name }) => files.renameFile(path, name)),
    "files:create-directory": withFiles((files, { parentPath, name }) => files.createDirectory(parentPath, name)),
    "files:create": withFiles((files, { parentPath, name }) => files.createFile(parentPath, name)),
    "files:move": withFiles((files, { paths, targetPath }) => files.moveFiles(paths, targetPath)),
    "files:delete": withFiles((files, { path }) => files.deleteFile(path)),

    "files:reveal": async (_, value) => {
      const request = fileRequest(value)
      const { workspace, directory } = await workspaces.resolve(request.workspace)
      // For an SSH project the && stops at false, so projectFilePath is not called and nothing is
      // revealed. A local path that projectFilePath does not accept ends in the same false on the
      // next line.
      const path = workspace.kind === "local" && (await projectFilePath(directory, request.path))
      if (!path) return false
      // Awaited before the answer, so true means that the shell's reveal finished without an
      // error; a failure rejects the request instead.
      await shell.system.reveal(path)
      return true
    },
  } satisfies Handlers
}
