// A real OpenSSH server on the loopback, with keys and a home of its own. It is this machine, so a test sees the
// "remote" files and processes directly.
import { type ChildProcess, execFileSync, spawn } from "node:child_process"
import { once } from "node:events"
import { existsSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs"
import { type AddressInfo, createServer } from "node:net"
import { userInfo } from "node:os"
import { join } from "node:path"
import { temporaryFolder } from "@zodezidez/core/testing/git-repository"
import type { SshConnectionFields } from "../../../bridge/records/ssh.ts"
import { SYSTEM_NODES } from "../server/survey.ts"

const SSHD = "/usr/sbin/sshd"

/** In CI a missing server fails the tests instead of skipping them. */
export const hasSshd = existsSync(SSHD) || process.env.CI === "true"
export const NO_SSHD = "these tests need OpenSSH's sshd"

const isRoot = process.getuid?.() === 0
/** Only root's server can hand out a pseudo-terminal. */
export const hasRemoteTerminal = isRoot

/** What a .bashrc may ask and print, and do to the words, options and variables of its shell. */
export const HINDERING_START_UP = `
echo welcome; read answer
cd() { builtin cd "$@" && ls; }; test() { false; }; printf() { echo "$@"; }; kill() { :; }
export -f cd test printf kill
shopt -s expand_aliases failglob; alias cat=tac exec=echo read=true
export CDPATH=/tmp; IFS=e; set -euf -o noclobber`

export interface TestHostOptions {
  /** The `node` that is first on the host's PATH; that of the test when not given. */
  readonly node?: string | undefined
  /** More lines of the server's configuration. */
  readonly settings?: readonly string[]
  readonly sftp?: string
  /** The user's login shell there; only root's server can give another than this machine's. */
  readonly shell?: string | undefined
}

export type TestHost = Awaited<ReturnType<typeof startTestHost>>

const output = (program: string, ...args: string[]) => execFileSync(program, args, { encoding: "utf8" })

/** Whether the search for a runtime finds one here whatever the host's PATH. */
export const hasSystemRuntime = () =>
  SYSTEM_NODES.some(
    (node) => existsSync(node) && Number.parseInt(output(node, "-p", "process.versions.node"), 10) >= 22,
  )

function makeKey(file: string) {
  rmSync(file, { force: true })
  output("ssh-keygen", "-q", "-t", "ed25519", "-N", "", "-f", file)
}

async function freePort() {
  const server = createServer().listen(0, "127.0.0.1")
  await once(server, "listening")
  const { port } = server.address() as AddressInfo
  await once(server.close(), "close")
  return port
}

export const processes = () =>
  output("ps", "-A", "-ww", "-o", "pid=,ppid=,args=")
    .split("\n")
    .flatMap((line) => {
      const [, pid, parent, args = ""] = /^\s*(\d+)\s+(\d+)\s+(.*)/.exec(line) ?? []
      return pid ? [{ pid: Number(pid), parent: Number(parent), args }] : []
    })

function kill(pid: number) {
  try {
    process.kill(pid, "SIGKILL")
  } catch {
    // It has just ended by itself.
  }
}

/** For root, the server needs /run/sshd. That is made, and the user's shell changed, where nobody else sees it. */
const IN_OWN_MOUNTS = `
mount -t tmpfs tmpfs /run && mkdir -m 755 /run/sshd && mount --bind "$1" /etc/passwd || exit
shift
exec "$@"`

async function listen(config: string, accounts: string, onLog: (text: string) => void): Promise<ChildProcess> {
  const command = [SSHD, "-D", "-e", "-f", config]
  const ownMounts = ["unshare", "-m", "sh", "-c", IN_OWN_MOUNTS, "sh", accounts]
  const [program = "", ...args] = isRoot ? [...ownMounts, ...command] : command
  const sshd = spawn(program, args, { stdio: ["ignore", "ignore", "pipe"] })
  const killWithTest = () => sshd.kill()
  process.once("exit", killWithTest)
  sshd.once("exit", () => process.off("exit", killWithTest))
  let log = ""
  return new Promise((resolve, reject) => {
    sshd.stderr.on("data", (text) => {
      log += text
      onLog(String(text))
      if (log.includes("Server listening")) resolve(sshd)
    })
    sshd.on("error", reject).on("close", () => reject(new Error(`sshd did not start:\n${log}`)))
  })
}

export async function startTestHost({
  node = process.execPath,
  settings = [],
  sftp = "internal-sftp",
  shell,
}: TestHostOptions = {}) {
  const folder = temporaryFolder({
    "home/.gitconfig": "[user]\nname = Remote\nemail = remote@example.com\n",
    "bin/.keep": "",
  })
  const own = (name: string) => join(folder, name)
  const [home, hostKey, privateKeyPath] = [own("home"), own("host-key"), own("user-key")]
  const { username, uid, gid, shell: ownShell } = userInfo()
  const port = await freePort()
  makeKey(hostKey)
  makeKey(privateKeyPath)
  symlinkSync(node, own("bin/node"))
  const config = [
    ...settings,
    `ListenAddress 127.0.0.1:${port}`,
    `HostKey ${hostKey}`,
    `AuthorizedKeysFile ${privateKeyPath}.pub`,
    "PidFile none",
    "UsePAM no",
    "StrictModes no",
    "PasswordAuthentication no",
    "PermitUserRC no",
    `Subsystem sftp ${sftp}`,
    `SetEnv HOME=${home} PATH=${own("bin")}:/usr/bin:/bin`,
  ]
  writeFileSync(own("sshd_config"), `${config.join("\n")}\n`)
  const account = [username, "x", uid, gid, "", home, shell ?? ownShell].join(":")
  writeFileSync(own("passwd"), `${account}\n${readFileSync("/etc/passwd", "utf8")}`)
  let sshd: ChildProcess | undefined
  const log: string[] = []

  /** Ends the server's process of every connection, as a failing network would. What they have started goes on. */
  function cutConnections() {
    const all = processes()
    const below = (pid: number | undefined): number[] =>
      all.filter((it) => it.parent === pid && it.args.startsWith("sshd")).flatMap((it) => [it.pid, ...below(it.pid)])
    below(sshd?.pid).forEach(kill)
  }

  async function start() {
    sshd ??= await listen(own("sshd_config"), own("passwd"), (text) => log.push(text))
  }

  async function stop() {
    if (!sshd) return
    cutConnections()
    await Promise.all([once(sshd, "exit"), sshd.kill()])
    sshd = undefined
  }

  const printedFingerprint = () => output("ssh-keygen", "-l", "-f", `${hostKey}.pub`).split(" ")[1] ?? ""
  const fingerprint = () => Buffer.from(printedFingerprint().replace("SHA256:", ""), "base64").toString("hex")
  const servers = () => {
    const named = processes().filter(
      ({ args }) => args.includes(`${home}/.velto-code/remote/`) && / --workspace=[\da-f]{64}$/.test(args),
    )
    // Between its fork and its exec, a child of the server still shows the server's command line.
    return named.filter(({ parent }) => !named.some(({ pid }) => pid === parent)).map(({ pid }) => pid)
  }

  await start()
  return {
    port,
    username,
    privateKeyPath,
    home,
    /** First on the host's PATH. */
    bin: own("bin"),
    get fingerprint() {
      return fingerprint()
    },
    /** As OpenSSH prints it. */
    get printedFingerprint() {
      return printedFingerprint()
    },
    /** The form's fields, with the host's key already trusted. */
    fields: (remotePath: string): SshConnectionFields => ({
      host: "127.0.0.1",
      port,
      username,
      remotePath,
      privateKeyPath,
      useAgent: false,
      trustedFingerprint: fingerprint(),
    }),
    /** The ids of the agent servers that run there. */
    servers,
    /** What the server has logged: "Accepted" for every sign-in. */
    log: () => log.join(""),
    cutConnections,
    start,
    stop,
    async changeHostKey() {
      await stop()
      makeKey(hostKey)
      await start()
    },
    async close() {
      await stop()
      servers().forEach(kill)
      rmSync(folder, { recursive: true, force: true, maxRetries: 10 })
    },
  }
}
