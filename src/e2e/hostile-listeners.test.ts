// Every port on which the host listens, sent what no client of ours would send. Any user of this machine can do that,
// and any user of an SSH host at the port that is forwarded from there.
import { temporaryFolder } from "@zodezidez/core/testing/git-repository"
import { expect, onTestFinished, test } from "vitest"
import { hasSshd, startTestHost } from "../main/ssh/testing/test-host.ts"
import { listeningPorts, sendMalformed } from "./testing/malformed-requests.ts"
import { beginSignIn, startSignedIn } from "./testing/signed-in.ts"

test("the host stands thousands of malformed requests at each of its ports", { timeout: 180_000 }, async ({ skip }) => {
  skip(!hasSshd, "two of the ports need OpenSSH's sshd")
  const sshHost = await startTestHost()
  onTestFinished(sshHost.close)
  const { app, bridge, close } = await startSignedIn({ blankPage: true })
  onTestFinished(close)
  const connected = await bridge.connectSshWorkspace(sshHost.fields(temporaryFolder()))
  const workspaceID = "workspace" in connected ? connected.workspace.workspaceID : ""
  const listChats = () => bridge.listChats({ kind: "ssh", workspaceID })
  await listChats()
  const callback = new URL(new URL(await beginSignIn(app)).searchParams.get("redirect_uri") ?? "")

  const ports = listeningPorts(app.host.process.pid!)
  expect(ports).toContain(Number(callback.port))
  // With the page, the account service, the gateway relay and the tunnel to the remote server.
  expect(ports).toHaveLength(5)
  for (const port of ports) expect(await sendMalformed(port), app.host.output()).toBeGreaterThan(2000)
  expect(app.host.process.exitCode, app.host.output()).toBeNull()
  expect(await listChats()).toEqual([])
})
