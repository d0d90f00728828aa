// The MCP client library, as much of it as every connection needs. It takes a while to load, so that this module is
// imported by the first connection only.
import { pathToFileURL } from "node:url"
import { UnauthorizedError } from "@modelcontextprotocol/sdk/client/auth.js"
import { Client } from "@modelcontextprotocol/sdk/client/index.js"
import {
  ListRootsRequestSchema,
  type LoggingMessageNotification,
  LoggingMessageNotificationSchema,
  ToolListChangedNotificationSchema,
} from "@modelcontextprotocol/sdk/types.js"
import { InstallationVersion } from "@zodezidez/core/installation/version"

/** A client that works for one project directory, which is all that servers learn of the user's files. */
export const createClient = (directory: string) => {
  const client = new Client({ name: "zodezidez", version: InstallationVersion }, { capabilities: { roots: {} } })
  client.setRequestHandler(ListRootsRequestSchema, () => ({ roots: [{ uri: pathToFileURL(directory).href }] }))
  return client
}

export const isUnauthorized = (error: unknown) => error instanceof UnauthorizedError

export type LogMessage = LoggingMessageNotification["params"]

export const onLogMessage = (client: Client, handle: (message: LogMessage) => void) =>
  client.setNotificationHandler(LoggingMessageNotificationSchema, ({ params }) => handle(params))

export const onToolsChanged = (client: Client, handle: () => void) =>
  client.setNotificationHandler(ToolListChangedNotificationSchema, handle)
