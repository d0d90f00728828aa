// In the mode "full" the host answers permission requests itself. A request may come twice, from the event stream and
// from the pending list or through two pages; it is answered once.
import type { ServerAddress } from "../../server/request.ts"
import { type RequestAddress, replyToPermission } from "../client/interactions.ts"

export type AutoApprovePermission = (server: ServerAddress, request: RequestAddress) => Promise<boolean>

export function createAutoApproval(): AutoApprovePermission {
  const inFlight = new Map<string, Promise<boolean>>()
  return (server, request) => {
    const key = [server.url, request.directory, request.requestID].join("\0")
    const reply =
      inFlight.get(key) ?? replyToPermission(server, request, { reply: "once" }).finally(() => inFlight.delete(key))
    inFlight.set(key, reply)
    return reply
  }
}
