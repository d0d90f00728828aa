/*
 * Runs the SSH service against a test host and checks how connections are opened and what the user
 * is told when that fails. One test adds an ssh-agent process and follows the fallback from key
 * file to agent; the others change the server's settings to limit sessions or break the
 * connection. Each test starts its own host and registers its clean-up at once, so that a failed
 * expectation leaves no process behind. The whole group is skipped where there is no sshd.
 */
import { execFileSync, spawn } from "node:child_process"
import { once } from "node:events"
import { copyFileSync } from "node:fs"
import { join } from "node:path"
import { repository, temporaryFolder } from "@zodezidez/core/testing/git-repository"
import { describe, expect, it, onTestFinished, vi } from "vitest"
import { testService } from "../testing/service.ts"
import { hasSshd, NO_SSHD, startTestHost } from "../testing/test-host.ts"

/**
 * Starts an agent for one test and returns a function that runs ssh-add against it. The option -D
 * keeps the agent in the foreground; otherwise it would fork, and `kill` would miss the process
 * that serves the socket.
 */
async function startAgent(folder: string) {
  const socket = join(folder, "agent")
  const agent = spawn("ssh-agent", ["-D", "-a", socket], { stdio: ["ignore", "pipe", "ignore"] })
  onTestFinished(() => void agent.kill())
  // The agent prints its socket path once it is listening, so the first output means that ssh-add
  // can reach it.
  await once(agent.stdout, "data")
  // Both sides find the agent through this variable: `sshAgentPath` reads it, and ssh-add inherits
  // it.
  vi.stubEnv("SSH_AUTH_SOCK", socket)
  onTestFinished(() => void vi.unstubAllEnvs())
  return (...args: string[]) => execFileSync("ssh-add", ["-q", ...args])
}

describe.skipIf(!hasSshd)(`a connection (${NO_SSHD})`, () => {
  it("leaves a key without its passphrase to the agent, and says what is wrong when that has none", async () => {
    const host = await startTestHost()
    onTestFinished(host.close)
    const folder = temporaryFolder()
    const addToAgent = await startAgent(folder)
    addToAgent(host.privateKeyPath)
    const privateKeyPath = join(folder, "key")
    copyFileSync(host.privateKeyPath, privateKeyPath)
    // Only the copy gets a passphrase. It is still the same key pair as the one in the agent, so
    // the agent can sign in where the file can't be opened.
    execFileSync("ssh-keygen", ["-q", "-p", "-P", "", "-N", "phrase", "-f", privateKeyPath])

    const connect = () => testService().connect({ ...host.fields(host.home), privateKeyPath, useAgent: true })
    expect(await connect()).toMatchObject({ status: "ready" })
    // Here -D deletes all keys from the agent, which keeps running. Signing in through it now
    // fails, and the error about the key file is the one reported.
    addToAgent("-D")
    expect(await connect()).toMatchObject({ message: "Ключ защищён паролем. Укажите пароль ключа." })
    // With the server down, the attempt through the agent fails for a reason other than signing
    // in, and that reason replaces the message about the passphrase.
    await host.stop()
    expect(await connect()).toMatchObject({ message: expect.stringContaining("Проверьте порт") })
  })

  it("does all work where the host opens one session at a time", async () => {
    // A second session on the same connection is refused, so `openSession` has to sign in again
    // for each one that overlaps.
    const host = await startTestHost({ settings: ["MaxSessions 1"] })
    onTestFinished(host.close)
    const [service, project] = [testService(), repository({ a: "" })]
    const id = await service.add(host.fields(project.path))
    const [git, files] = [(await service.git(id))!, (await service.files(id))!]
    // Started together on purpose: one after another, these calls might never need two sessions at
    // once.
    await Promise.all([git.review(), git.branches(), files.listFiles(""), files.writeFile("a", "saved")])
    expect(project.text("a")).toBe("saved")
  })

  // The cases fail at different stages. The first finds no common key exchange, so it ends before
  // signing in. With MaxSessions 0 signing in works, but a session is refused on the further
  // connection too. The two forced commands accept a session and then run something other than
  // what was asked.
  it.each([
    ["KexAlgorithms diffie-hellman-group1-sha1", "нет общего алгоритма обмена ключами"],
    ["MaxSessions 0", "параметр MaxSessions должен быть больше 0"],
    ["ForceCommand internal-sftp", "sftp connections only»"],
    ["ForceCommand exit 1", "Если она есть, проверьте её файлы запуска"],
  ])("says what to do where the host has %j", async (setting, message) => {
    const host = await startTestHost({ settings: [setting] })
    onTestFinished(host.close)
    const answer = await testService().connect(host.fields(host.home))
    expect(answer).toMatchObject({ message: expect.stringContaining(message) })
  })
})
