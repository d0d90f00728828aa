// Remote servers forget their sessions, at a restart for instance, and then refuse whatever a client sends until it has
// introduced itself again. The client that does so takes over from the one before it.
import { setTimeout as sleep } from "node:timers/promises"
import { UnauthorizedError } from "@modelcontextprotocol/sdk/client/auth.js"
import { Client } from "@modelcontextprotocol/sdk/client/index.js"
import { StreamableHTTPError } from "@modelcontextprotocol/sdk/client/streamableHttp.js"
import { McpError } from "@modelcontextprotocol/sdk/types.js"

/** Connects the server anew, and gives the client that then speaks for it, if there is one. Never fails. */
export type Renew = () => Promise<Client | undefined>

const PATIENCE_MS = 2000

/** The protocol wants a 404. Many servers are copies of an example that gives a 400. */
const isForgotten = (status: number, message: string) =>
  status === 404 || (status === 400 && /session|initialized/i.test(message))

/** Whether a request was refused because its session is gone: then the server has done nothing with it. */
const isSessionLost = (error: unknown) => {
  if (!(error instanceof Error)) return false
  const { message } = error
  if (error instanceof StreamableHTTPError) return isForgotten(error.code ?? 0, message)
  const [, status] = /^Error POSTing to endpoint \(HTTP (\d+)\)/.exec(message) ?? []
  return message === "Not connected" || isForgotten(Number(status), message)
}

/** Hands over what is refused for want of a session. Callers may hold on to their client. */
export const handOver = (client: Client, renew: Renew) => {
  const request = client.request.bind(client)
  client.request = (async (...args: Parameters<typeof request>) => {
    try {
      return await request(...args)
    } catch (error) {
      const next = isSessionLost(error) ? await renew() : undefined
      if (!next || next === client) throw error
      // Once: some servers refuse every session.
      return Client.prototype.request.apply(next, args)
    }
  }) as typeof request
}

/**
 * Whether the server answers. One that can't be reached is connected anew. One that is busy tells nothing, nor does one
 * that wants a sign-in, which the next call will ask for.
 */
const isThere = async (client: Client, renew: Renew) => {
  try {
    await client.ping({ timeout: PATIENCE_MS })
    return true
  } catch (error) {
    if (![McpError, UnauthorizedError].some((kind) => error instanceof kind) && !isSessionLost(error)) await renew()
    return false
  }
}

/** A slow server is waited for no longer than this. What it does then counts at the next question. */
export const isThereNow = (client: Client, renew: Renew) =>
  Promise.race([isThere(client, renew), sleep(PATIENCE_MS, false, { ref: false })])
