// An SSH service that knows no project, for tests that script only a few of its operations.
import type { SshWorkspaceService } from "../contract.ts"

const nothing = async () => undefined
const unavailable = async () => ({ status: "unavailable", message: "No host" }) as const

export const noSshWorkspaces: SshWorkspaceService = {
  list: async () => [],
  workspace: nothing,
  hasWorkspace: async () => false,
  status: async () => ({ connected: false }),
  allowSignIn: nothing,
  connect: unavailable,
  update: unavailable,
  browseDirectories: unavailable,
  cancel() {},
  remove: async () => false,
  server: nothing,
  stopServersWithOtherToken: nothing,
  git: nothing,
  files: nothing,
  fileSteps: nothing,
  mirrorSkills: nothing,
  terminal: nothing,
  stop: nothing,
}
