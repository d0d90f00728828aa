// The SSH service of a host that knows no SSH project and cannot connect one.
import type { SshWorkspaceService } from "./contract.ts"

const nothing = async () => undefined
const unavailable = async () => ({ status: "unavailable", message: "Эта возможность ещё недоступна" }) as const

export const noSshWorkspaces: SshWorkspaceService = {
  list: async () => [],
  workspace: nothing,
  hasWorkspace: async () => false,
  status: async () => ({ connected: false }),
  connect: unavailable,
  update: unavailable,
  browseDirectories: unavailable,
  cancel() {},
  remove: async () => false,
  server: nothing,
  git: nothing,
  files: nothing,
  fileSteps: nothing,
  terminal: nothing,
  stop: nothing,
}
