// The app as the target of an attack. It holds every kind of secret: the key given at sign-in, the password of an SSH
// project, and the agent server's password and token. None of them may be readable when the attack is over.
import { execFileSync } from "node:child_process"
import { randomUUID } from "node:crypto"
import { connect } from "node:net"
import { join } from "node:path"
import { json } from "node:stream/consumers"
import { temporaryFolder } from "@zodezidez/core/testing/git-repository"
import { expect } from "vitest"
import { startPasswordHost } from "../../main/ssh/testing/scripted-host.ts"
import { hasKeyStore, startKeyStore } from "./key-store.ts"
import type { ProbeAnswer } from "./probe.ts"
import { placesOf } from "./secrets.ts"
import { type SignedInOptions, startSignedIn } from "./signed-in.ts"

export type Target = Awaited<ReturnType<typeof startTarget>>

export async function startTarget(options: SignedInOptions = {}) {
  const [key, password] = [`sk-${randomUUID()}`, randomUUID()]
  const secrets = new Set([key, password])
  const sockets = temporaryFolder()
  const probe = new URL(`probe.ts?${new URLSearchParams({ sockets })}`, import.meta.url)
  const keyStore = hasKeyStore ? await startKeyStore() : undefined
  const sshHost = await startPasswordHost(password)
  const env = { ...keyStore?.env, NODE_OPTIONS: `--import=${probe}`, ...options.env }
  const it = await startSignedIn({ ...options, env, endpoint: { key } })

  const ask = (pid: number | undefined) => json(connect(join(sockets, String(pid)))) as Promise<ProbeAnswer>
  const childOfHost = (pattern: string) =>
    Number(execFileSync("pgrep", ["-P", String(it.app.host.process.pid), "-f", "--", pattern]))

  const target = {
    ...it,
    /** The ids of the running processes. */
    pids: {
      host: () => it.app.host.process.pid!,
      browser: () => childOfHost("--remote-debugging-pipe"),
      "agent server": () => childOfHost("sidecar.js"),
    },

    async addSshProject() {
      const fields = { host: "127.0.0.1", port: sshHost.port, username: "u", remotePath: "/shop", password }
      const asked = await it.bridge.connectSshWorkspace({ ...fields, useAgent: false })
      const trustedFingerprint = "fingerprint" in asked ? asked.fingerprint : ""
      const answer = await it.bridge.connectSshWorkspace({ ...fields, useAgent: false, trustedFingerprint })
      expect(answer).toMatchObject({ status: "ready" })
    },

    /** Each start of the agent server makes a new password. */
    async noteServerSecrets() {
      await it.bridge.ensureServerReady()
      const answer = await ask(target.pids["agent server"]())
      expect(answer.secrets).toHaveLength(2)
      for (const secret of answer.secrets) secrets.add(secret)
    },

    /** What has been added to the prototypes of the host and the agent server. */
    pollution: async () =>
      (await Promise.all([ask(target.pids.host()), ask(target.pids["agent server"]())])).flatMap((it) => it.inherited),

    findSecrets() {
      const toModel = JSON.stringify(it.endpoint.requests.map(({ body }) => body))
      const isTold = [...secrets].some((secret) => toModel.includes(secret))
      return [...placesOf(it.app, ...secrets), ...(isTold ? ["a request to the model"] : [])]
    },

    /** Looks twice: some files are there only while the app runs, and others are written as it quits. */
    async quitAndFindSecrets() {
      await target.noteServerSecrets()
      const whileRunning = target.findSecrets()
      await it.app.host.stop()
      return [...whileRunning, ...target.findSecrets()]
    },

    async close() {
      await it.close()
      await sshHost.close()
      keyStore?.stop()
    },
  }
  return target
}
