// The chat's handlers and relay behind a test page, talking to a scripted agent server.
import { temporaryFolder } from "@zodezidez/core/testing/git-repository"
import { expect, onTestFinished, vi } from "vitest"
import type { RunEvent, RunEventOf } from "../../bridge/records/run-event.ts"
import { createChatServices } from "../app/chat.ts"
import { frame, startScriptedServer } from "../chat/testing/scripted-server.ts"
import { agentHandlers } from "../ipc/handlers/agent.ts"
import { chatHandlers } from "../ipc/handlers/chats.ts"
import { runHandlers } from "../ipc/handlers/runs.ts"
import { broadcaster, registerIpc } from "../ipc/register.ts"
import { createWorkspaces } from "../ipc/workspaces.ts"
import type { SshWorkspaceService } from "../ssh/contract.ts"
import { noSshWorkspaces } from "../ssh/testing/no-workspaces.ts"
import { createTestShell } from "./shell.ts"

/**
 * Runs the real chat services and IPC handlers over a test shell, with one scripted server
 * standing behind both the local and the SSH route. A test asks through the page, plays the
 * server's side with frames, and reads the result from the events pushed to that page. Members
 * given in `ssh` replace the defaults, since they are spread last.
 */
export async function startChatHost(ssh: Partial<SshWorkspaceService> = {}) {
  const server = await startScriptedServer()
  const shell = createTestShell({ userData: temporaryFolder({}) })
  // Shared with the fakes below, so a test can change the token between two requests or see what
  // the services did to it.
  const state = { token: server.handle.token, isServerStopped: false }
  /** What the account service says of the token. */
  const account = { isRefused: false }
  const writeDiagnostic = () => {}
  const sshWorkspaces = { ...noSshWorkspaces, server: async () => server.handle, ...ssh }
  const needs = {
    shell,
    sshWorkspaces,
    writeDiagnostic,
    broadcast: broadcaster(shell),
    workspaces: createWorkspaces({ sshWorkspaces, writeDiagnostic }),
    account: {
      getVeltoToken: async () => state.token,
      async authStatus() {
        // Refusal shows only when the status is asked for: from then on getVeltoToken gives an
        // empty token too.
        if (account.isRefused) state.token = ""
        return { authenticated: state.token !== "" }
      },
    },
    localServer: {
      ensureLocalServer: async () => server.handle,
      async stopServerWithOtherToken(token: string) {
        // Latches: one call with another token sets it for good, and a later call with the
        // server's own token does not clear it. The scripted server itself keeps running.
        state.isServerStopped ||= token !== server.handle.token
      },
    },
  }
  const services = { ...needs, ...createChatServices(shell, needs) }
  registerIpc(shell, [agentHandlers(services), chatHandlers(services), runHandlers(services)])
  // Keeps expected errors out of the test output while the spy still records them for the test to
  // check.
  const complaints = vi.spyOn(console, "error").mockImplementation(() => {})
  onTestFinished(() => {
    services.relay.stopEventSubscriptions()
    server.close()
    complaints.mockRestore()
  })

  const page = shell.openPage()
  const workspace = { kind: "local", directory: temporaryFolder({}) as string } as const
  const events = () => page.pushed<RunEvent>("agent:event")
  const all = <Type extends RunEvent["type"]>(type: Type) =>
    events().filter((event): event is RunEventOf<Type> => event.type === type)
  // Counts from the opening of the page, not from this call, so an event that has already come
  // satisfies it at once. To wait for a second one, pass 2. The result may hold more than `count`
  // events.
  const until = async <Type extends RunEvent["type"]>(type: Type, count = 1) => {
    await expect.poll(() => all(type).length, { timeout: 20_000, interval: 10 }).toBeGreaterThanOrEqual(count)
    return all(type)
  }

  return {
    ...{ server, shell, state, account, complaints, page, workspace, all, until },
    servers: services.servers,
    chat: { workspace, sessionID: "ses_1" },
    /** What the page got, a word for each event. */
    story: () =>
      events().flatMap((event) => {
        // An empty list drops the event from the story. Deltas are not joined: "a" and then "b"
        // stay two entries.
        if (event.type === "event-stream-connected" || event.type === "vcs-branch-updated") return []
        return event.type === "session-status"
          ? event.status
          : event.type === "assistant-delta"
            ? event.delta
            : event.type
      }),
    async subscribe() {
      await page.request("events:subscribe", workspace)
      await until("event-stream-connected")
    },
    /** Sends frames in one chunk, and waits until they have been flushed. */
    async deliver(...frames: string[]) {
      // Taken before the frames go out, or the marker could arrive first and be counted as an old
      // one. After two earlier markers it waits for the third. The frames should hold no branch
      // update of their own, as that would count as the marker.
      const count = all("vcs-branch-updated").length + 1
      server.emit(...frames, frame("vcs.branch.updated"))
      await until("vcs-branch-updated", count)
    },
  }
}
