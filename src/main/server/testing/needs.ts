// What a local server needs, for tests and benches: real child processes, an account that is only data, and a record
// of what happened.
import { tmpdir } from "node:os"
import type { DiagnosticInput } from "../../diagnostics/record.ts"
import { nodeChildren } from "../../shell/child.ts"
import type { ShellChild } from "../../shell/contract.ts"
import type { LocalServerNeeds } from "../local-server.ts"

export const testNeeds = (serverFolder: string, account: Partial<LocalServerNeeds["account"]> = {}) => {
  const seen = { children: [] as ShellChild[], diagnostics: [] as DiagnosticInput[], subscriptionStops: 0 }
  const needs: LocalServerNeeds = {
    app: { version: "1.2.3", platform: process.platform, paths: { userData: tmpdir() } },
    serverFolder,
    directory: tmpdir(),
    children: {
      fork(...args) {
        const child = nodeChildren.fork(...args)
        seen.children.push(child)
        return child
      },
    },
    account: {
      // A port that `fetch` refuses to call.
      gatewayUrl: "http://127.0.0.1:1",
      getVeltoToken: async () => "token",
      getModelLimits: async () => [],
      getHostFingerprint: async () => undefined,
      ...account,
    },
    writeDiagnostic: (record) => void seen.diagnostics.push(record),
    stopEventSubscriptions: () => void seen.subscriptionStops++,
    broadcast() {},
  }
  return { needs, seen }
}
