// The SSH service without the rest of the host, for tests and benches.
import { join } from "node:path"
import { temporaryFolder } from "@zodezidez/core/testing/git-repository"
import type { SshConnectionFields } from "../../../bridge/records/ssh.ts"
import type { DiagnosticInput } from "../../diagnostics/record.ts"
import { createSecrets } from "../../shell/secrets.ts"
import { createSshWorkspaces, type SshNeeds } from "../service.ts"

export const testSecrets = () =>
  createSecrets(async () => ({
    getPassword: async () => Buffer.alloc(32, 1).toString("base64"),
    setPassword: async () => {},
  }))

export function testService(needs: Partial<SshNeeds> = {}) {
  const userData = temporaryFolder()
  const diagnostics: DiagnosticInput[] = []
  const service = createSshWorkspaces({
    secrets: testSecrets(),
    userData,
    serverFolder: join(userData, "server"),
    skillFolder: join(userData, "skill"),
    // A port that `fetch` refuses to call.
    gatewayUrl: "http://127.0.0.1:1",
    writeDiagnostic: (record) => void diagnostics.push(record),
    ...needs,
  })
  return {
    ...service,
    diagnostics,
    /** Connects, and answers the workspace's id. */
    async add(fields: SshConnectionFields) {
      const result = await service.connect(fields)
      if (result.status !== "ready") throw new Error(JSON.stringify(result))
      return result.workspace.workspaceID
    },
  }
}
