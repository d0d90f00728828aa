// Which session has which dev server: at most one each, shared by all calls, and stopped by the project that started it.
import type { ToolContext } from "@zodezidez-ai/plugin"
import { type DevServer, startDevServer } from "./dev-server.ts"

export type LaunchContext = Pick<ToolContext, "sessionID" | "directory" | "abort" | "ask">

export const createDevServers = () => {
  const servers = new Map<string, DevServer>()
  const launches = new Map<string, Promise<string>>()

  const stop = async (sessionID: string) => {
    const server = servers.get(sessionID)
    servers.delete(sessionID)
    await server?.stop()
  }

  /** The part of one project instance. */
  const owner = () => {
    const ownedSessions = new Set<string>()

    const launchServer = async ({ sessionID, directory, abort, ask }: LaunchContext) => {
      ownedSessions.add(sessionID)
      try {
        const command = "npm run dev"
        await ask({
          permission: "bash",
          patterns: [command],
          always: [`${command} *`],
          metadata: { command, directory },
        })
        if (!ownedSessions.has(sessionID)) {
          throw new Error("The dev server launch was cancelled because its session was deleted.")
        }
        const server = startDevServer(directory, abort)
        servers.set(sessionID, server)
        void server.exited.then(() => servers.get(sessionID) === server && servers.delete(sessionID))
        return await server.ready
      } catch (error) {
        await stop(sessionID)
        ownedSessions.delete(sessionID)
        throw error
      }
    }

    /** The address of the session's dev server, which is started when there is none. */
    const run = (context: LaunchContext) => {
      const { sessionID } = context
      const known = servers.get(sessionID)?.ready ?? launches.get(sessionID)
      if (known) return known
      const launch = launchServer(context).finally(() => launches.delete(sessionID))
      launches.set(sessionID, launch)
      return launch
    }

    const release = async (sessionID: string) => {
      if (ownedSessions.delete(sessionID)) await stop(sessionID)
    }

    const releaseAll = async () => {
      await Promise.all([...ownedSessions].map(release))
    }

    return { run, release, releaseAll }
  }

  return { owner }
}
