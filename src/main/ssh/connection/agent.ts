// Finds the SSH agent of this machine.
import { connect } from "node:net"

/**
 * `String.raw` keeps the backslashes as written; in an ordinary literal they would be read as
 * escapes.
 */
const WINDOWS_AGENT_PIPE = String.raw`\\.\pipe\openssh-ssh-agent`
const PROBE_TIMEOUT_MS = 300

/**
 * Only tests whether something answers at the pipe. A failure of any kind resolves to false, so
 * the promise never rejects.
 */
const accepts = (pipe: string) =>
  new Promise<boolean>((resolve) => {
    // When the time is up the signal destroys the socket with an error, which the listener below
    // turns into false. After a connection the promise is already settled, so a late signal
    // changes nothing.
    const socket = connect({ path: pipe, signal: AbortSignal.timeout(PROBE_TIMEOUT_MS) })
    socket.on("error", () => resolve(false))
    socket.on("connect", () => {
      socket.destroy()
      resolve(true)
    })
  })

export async function sshAgentPath(env = process.env, platform = process.platform): Promise<string | undefined> {
  // A path from the environment wins on every platform and is not probed. An empty value counts as
  // unset.
  if (env.SSH_AUTH_SOCK) return env.SSH_AUTH_SOCK
  if (platform !== "win32") return undefined
  // ssh2 takes the word "pageant" in place of a path and talks to Pageant. It is returned without
  // a check that Pageant is running.
  return (await accepts(WINDOWS_AGENT_PIPE)) ? WINDOWS_AGENT_PIPE : "pageant"
}
