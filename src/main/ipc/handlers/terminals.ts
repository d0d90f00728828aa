// The channels of the terminals, whose shells run on this machine or on the project's SSH host.
import { existingProjectDirectory } from "../../project-files/project-directory.ts"
import type { SshWorkspaceService } from "../../ssh/contract.ts"
import { openLocalTerminal } from "../../terminals/local-terminal.ts"
import type { OpenedTerminal, Terminals } from "../../terminals/terminals.ts"
import type { Handlers } from "../handler.ts"
import { isRecord, recordInput, refuse } from "../requests/input.ts"
import { terminalClientID, terminalExtent } from "../requests/terminal.ts"
import type { Workspaces } from "../workspaces.ts"

interface Needs {
  readonly terminals: Terminals
  readonly workspaces: Workspaces
  readonly sshWorkspaces: Pick<SshWorkspaceService, "terminal">
}

export const terminalHandlers = ({ terminals, workspaces, sshWorkspaces }: Needs) => {
  // Handed to the terminals as a callback, so resolving the project and opening the shell happen
  // within the start they manage. A rejection here becomes the rejection of the start request.
  async function createTerminal(value: unknown): Promise<OpenedTerminal | undefined> {
    const { workspace, directory } = await workspaces.resolve(value)
    if (workspace.kind === "local") {
      // Refusing throws, so no shell is opened for a folder that is gone.
      if (!(await existingProjectDirectory(directory))) refuse("Папка проекта не найдена")
      return { terminal: await openLocalTerminal(directory), localDirectory: directory }
    }
    const terminal = await sshWorkspaces.terminal(workspace.workspaceID)
    // No localDirectory is given for an SSH terminal, which keeps it out of the clearing of a
    // local folder with the same path. If the service yields no terminal, undefined is passed on.
    return terminal && { terminal }
  }

  return {
    "terminal:start": ({ page }, value) => {
      const { id, workspace } = recordInput(value)
      return isRecord(workspace) && terminals.start(page, terminalClientID(id), () => createTerminal(workspace))
    },

    "terminal:write": ({ page }, value) => {
      const { id, data } = recordInput(value)
      const terminal = terminals.find(page, terminalClientID(id))
      // A terminal that has exited or belongs to another page is not found, and the page gets
      // false instead of an error.
      if (!terminal || typeof data !== "string") return false
      terminal.write(data)
      return true
    },

    "terminal:resize": ({ page }, value) => {
      const input = recordInput(value)
      const terminal = terminals.find(page, terminalClientID(input.id))
      // Both extents must be usable before anything is resized: 100.7 becomes 100, while NaN fails
      // the whole request.
      const [columns, rows] = [terminalExtent(input.cols), terminalExtent(input.rows)]
      if (!terminal || !columns || !rows) return false
      terminal.resize(columns, rows)
      return true
    },

    "terminal:stop": ({ page }, id) => terminals.stop(page, terminalClientID(id)),
  } satisfies Handlers
}
