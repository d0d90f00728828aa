// The projects on SSH hosts: joins the store, the connection dialog's steps, the remote servers and the SFTP sessions.
// README.md says which connection serves what.
import { createKeyedQueue } from "@zodezidez/core/util/keyed-queue"
import type { ShellSecrets } from "../shell/contract.ts"
import { createLongWork } from "../util/long-work.ts"
import { unavailable } from "../util/unavailable.ts"
import { type Connection, waitFor, withConnection } from "./connection/connection.ts"
import { exec } from "./connection/exec.ts"
import { installationName } from "./connection/installation.ts"
import { findLayout } from "./connection/layout.ts"
import { shellQuote } from "./connection/quote.ts"
import { createSignIns } from "./connection/sign-ins.ts"
import { openRemoteTerminal } from "./connection/terminal.ts"
import type { SshWorkspaceService } from "./contract.ts"
import { remoteFileSteps } from "./files/file-steps.ts"
import { remoteFiles } from "./files/remote-files.ts"
import { createSftpSessions } from "./files/sessions.ts"
import { remoteGit, type WithCommandClient } from "./git.ts"
import { createKept } from "./kept.ts"
import { createRemoteServers, type RemoteServersNeeds } from "./server/servers.ts"
import { mirrorSkills } from "./server/skills-mirror.ts"
import { publicWorkspace, type SshWorkspaceRecord } from "./workspaces/record.ts"
import { browseRequest, connectRequest, updateRequest } from "./workspaces/request.ts"
import { createWorkspaceStore } from "./workspaces/store.ts"
import { createWizard } from "./workspaces/wizard.ts"

/**
 * `installation` and `signIns` are left out because createSshWorkspaces makes both itself and adds
 * them when it creates the servers.
 */
export interface SshNeeds extends Omit<RemoteServersNeeds, "installation" | "signIns"> {
  readonly secrets: ShellSecrets
  readonly userData: string
}

export function createSshWorkspaces(needs: SshNeeds): SshWorkspaceService {
  const store = createWorkspaceStore(needs.secrets, needs.userData)
  let name: Promise<string> | undefined
  // Keeps the promise rather than the name, so callers that ask at the same time share one
  // look-up.
  const installation = () => (name ??= installationName(needs.userData))
  const signIns = createSignIns()
  const wizard = createWizard(store, signIns)
  const servers = createRemoteServers(store, { ...needs, installation, signIns })

  // Ties the connection and `ending` together both ways: aborting `ending` ends the connection,
  // and a connection that closes aborts `ending`. A second abort does nothing, so the two
  // listeners can't set each other off endlessly.
  async function connect(id: string, ending: AbortController) {
    const connection = await signIns.connect(await store.require(id), ending.signal)
    // An abort that came during the sign-in has already fired its event, and a listener added now
    // would not hear it.
    if (ending.signal.aborted) connection.end()
    ending.signal.addEventListener("abort", connection.end)
    connection.closed.addEventListener("abort", () => ending.abort())
    return connection
  }
  /** For commands while no server runs. */
  const connections = createKept(connect)
  // A running server's connection comes first; a kept one is opened only when there is none.
  const commands = async (id: string) => servers.runningOn(id) ?? connections.open(id)
  const sessions = createSftpSessions({ store, installation, connect, commands })
  // Two queues, so that a long command holds up only other long ones of its project, and short
  // ones still get their turn.
  const [serializeCommand, serializeLongCommand] = [createKeyedQueue(), createKeyedQueue()]
  const longWork = createLongWork()

  async function onConnection<Result>(
    id: string,
    work: (connection: Connection, stopped?: AbortSignal) => Promise<Result>,
    stopped?: AbortSignal,
  ) {
    // A start under way is awaited first, so that the command can share its connection instead of
    // opening another. A failed start doesn't fail the command: `settled` swallows the error, and
    // `commands` then opens a kept connection.
    const opening = servers.settled(id).then(() => commands(id))
    // `stopped` ends only the wait for the connection here; once `work` has begun, it must heed
    // the signal itself.
    return work(await (stopped ? waitFor(stopped, opening) : opening), stopped)
  }

  const commandsOf =
    (id: string): WithCommandClient =>
    (work) =>
      serializeCommand(id, () => onConnection(id, work))

  // The queue is entered inside `longWork.run`, under the project's id, so `longWork.stop(id)`
  // also concerns work that is still waiting for its turn.
  const longCommandsOf =
    (id: string): WithCommandClient =>
    (work) =>
      longWork.run((stopped) => serializeLongCommand(id, () => onConnection(id, work, stopped)), id)

  const ifStored =
    <Answer>(answer: (record: SshWorkspaceRecord) => Answer | Promise<Answer>) =>
    async (id: string) => {
      // An unknown id gives undefined, and `answer` is not called.
      const record = await store.find(id)
      return record && answer(record)
    }

  /** The record goes first, so that nothing is started for it while the rest ends. */
  async function forget(id: string) {
    await store.delete(id)
    sessions.end(id)
    // Over the connections that end next.
    await longWork.stop(id)
    connections.end(id)
    // Also ends a start under way, and resolves once the stop has had its turn.
    await servers.stop(id)
  }

  /** Asked of every listed project, so it keeps no connection. */
  async function isReachable(record: SshWorkspaceRecord) {
    // After a start that succeeded, the running server is proof enough and no sign-in is needed.
    await servers.settled(record.id)
    if (servers.runningOn(record.id)) return true
    // Exit code 0 means that the folder can be entered. Any other code, like a failed sign-in or
    // command, counts as unreachable and never throws.
    const command = `cd ${shellQuote(record.remotePath)} && true`
    return withConnection(signIns.connect(record), (connection) => exec(connection, command)).then(
      ({ exitCode }) => exitCode === 0,
      () => false,
    )
  }

  return {
    list: async () => (await store.all()).map(publicWorkspace),
    workspace: ifStored(publicWorkspace),
    hasWorkspace: async (id) => (await store.find(id)) !== undefined,
    // An id that is not stored gives undefined, which the comparison turns into false.
    status: async (id) => ({ connected: (await ifStored(isReachable)(id)) === true }),
    allowSignIn: async (id) => void (await ifStored(signIns.allow)(id)),

    connect: async (fields, report) => wizard.connect(connectRequest(fields), report),
    async update(id, fields, report) {
      const stored = await store.find(id)
      if (!stored) return unavailable("SSH-подключение не найдено")
      const result = await wizard.connect(updateRequest(fields, stored), report)
      // Changed fields can lead to another workspace id. If "a" becomes "b", "a" is forgotten, but
      // only once "b" is ready; a failed attempt, or one that answers "a" again, leaves the stored
      // project alone.
      if (result.status === "ready" && result.workspace.workspaceID !== id) await forget(id)
      return result
    },
    browseDirectories: async (fields) => wizard.browse(browseRequest(fields)),
    cancel: wizard.cancel,
    async remove(id) {
      if (!(await store.find(id))) return false
      await forget(id)
      return true
    },

    server: servers.server,
    stopServersWithOtherToken: servers.stopWithOtherToken,
    git: ifStored(({ id, remotePath }) =>
      remoteGit({ inTurn: commandsOf(id), inLongTurn: longCommandsOf(id) }, remotePath, needs.writeDiagnostic),
    ),
    files: ifStored(({ id, remotePath }) => remoteFiles(() => sessions.open(id), remotePath)),
    fileSteps: ifStored(({ id }) => remoteFileSteps(() => sessions.open(id))),
    mirrorSkills: (id) =>
      commandsOf(id)(async (connection) =>
        mirrorSkills(connection, await findLayout(connection, id, await installation()), needs.skillFolder),
      ),
    terminal: ifStored(async (record) => {
      // The terminal signs in for a connection of its own, so it shares neither the server's nor
      // the kept one.
      signIns.allow(record)
      return openRemoteTerminal(await signIns.connect(record), record.remotePath)
    }),

    async stop() {
      wizard.cancelAll()
      sessions.endAll()
      // Over the connections that end next.
      await longWork.stop()
      connections.endAll()
      // Last, since commands may be running over the servers' connections. It also waits for stops
      // that began earlier.
      await servers.stopAll()
    },
  }
}
