// Owns the agent servers on SSH hosts: one for each workspace, started for the first request that needs it and never
// twice at once. Starts and stops of a workspace take turns, and a stop also ends a start that is under way.
import { createKeyedQueue } from "@zodezidez/core/util/keyed-queue"
import type { WriteDiagnostic } from "../../diagnostics/record.ts"
import type { ServerHandle } from "../../server/handle.ts"
import { CANCELLED } from "../connection/errors.ts"
import type { SignIns } from "../connection/sign-ins.ts"
import type { ReportProgress } from "../contract.ts"
import type { WorkspaceStore } from "../workspaces/store.ts"
import { type Bundles, readBundles } from "./deploy.ts"
import { type RunningRemoteServer, startServer } from "./start.ts"

export interface RemoteServersNeeds {
  /** The bundled server's folder. */
  readonly serverFolder: string
  /** The user's global skills on this machine. */
  readonly skillFolder: string
  readonly gatewayUrl: string
  /** The name of this installation on hosts. */
  readonly installation: () => Promise<string>
  readonly signIns: SignIns
  readonly writeDiagnostic: WriteDiagnostic
}

interface Entry {
  readonly token: string
  /** Nothing when the workspace is not stored. */
  readonly started: Promise<ServerHandle | undefined>
  running?: RunningRemoteServer
  stop(): Promise<void>
}

export function createRemoteServers(store: WorkspaceStore, needs: RemoteServersNeeds) {
  const { serverFolder, skillFolder, gatewayUrl, installation, signIns, writeDiagnostic } = needs
  const entries = new Map<string, Entry>()
  const stops = new Set<Promise<void>>()
  const inTurn = createKeyedQueue()
  let knownBundles: Promise<Bundles> | undefined

  /** Read once: the folder of a build never changes. */
  function bundles() {
    knownBundles ??= readBundles(serverFolder)
    knownBundles.catch(() => {
      knownBundles = undefined
    })
    return knownBundles
  }

  function enter(id: string, token: string, report?: ReportProgress): Entry {
    const cancel = new AbortController()
    const { signal } = cancel
    const forget = () => entries.get(id) === entry && entries.delete(id)

    let stopped: Promise<void> | undefined
    function stop() {
      if (stopped) return stopped
      forget()
      cancel.abort()
      const stopping = inTurn(id, () => entry.running?.stop())
      stops.add(stopping)
      void stopping.then(() => stops.delete(stopping))
      stopped = stopping
      return stopping
    }

    async function start() {
      try {
        const record = await store.find(id)
        if (!record) return undefined
        report?.({ stage: "starting-server", remotePath: record.remotePath })
        const settings = { record, token, gatewayUrl, skillFolder, installation: await installation(), signIns, signal }
        entry.running = await startServer({ ...settings, bundles: bundles(), onGone: stop })
        signal.throwIfAborted()
        writeDiagnostic({ event: "ssh", code: "sidecar-ready", workspaceID: id })
        return { ...entry.running.address, token, stop, lost: entry.running.connection.closed }
      } catch (error) {
        throw signal.aborted ? new Error(CANCELLED) : error
      } finally {
        if (!entry.running) forget()
      }
    }

    const entry: Entry = { token, started: inTurn(id, start), stop }
    entries.set(id, entry)
    return entry
  }

  async function stopWhere(isMeant: (entry: Entry) => boolean) {
    for (const entry of entries.values()) if (isMeant(entry)) void entry.stop()
    await Promise.all(stops)
  }

  return {
    server(id: string, token: string, report?: ReportProgress) {
      const entry = entries.get(id)
      if (entry?.token === token) return entry.started
      // A server keeps the token of its start.
      void entry?.stop()
      return enter(id, token, report).started
    },

    /** The running server's connection. */
    runningOn: (id: string) => entries.get(id)?.running?.connection,

    /** Waits for a start that is under way. Its failure goes to those who asked for the server. */
    settled: async (id: string) => void (await entries.get(id)?.started.catch(() => {})),

    stop: async (id: string) => entries.get(id)?.stop(),
    stopWithOtherToken: (token: string) => stopWhere((entry) => entry.token !== token),
    stopAll: () => stopWhere(() => true),
  }
}
