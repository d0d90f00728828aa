// The messages between the host and the child process that runs the local agent server.
import { isPositiveSafeInteger } from "../util/integers.ts"

export interface ModelLimit {
  readonly id: string
  readonly context: number
  readonly output: number
}

export interface StartCommand {
  readonly type: "start"
  readonly hostname: string
  readonly port: number
  readonly password: string
  readonly veltoToken: string
  readonly modelLimits: ReadonlyArray<ModelLimit>
}

export type SidecarCommand = StartCommand | { readonly type: "stop" }

export interface SerializedError {
  readonly message: string
  readonly stack?: string
  /** Of an error that carries more than its text. */
  readonly name?: string
  readonly data?: unknown
}

export type SidecarReply =
  | { readonly type: "ready"; readonly port: number }
  | { readonly type: "error"; readonly error: SerializedError }
  | { readonly type: "stopped" }

export interface Listener {
  readonly port: number
  stop(force: boolean): Promise<void>
}

/** What the server's bundle exports. */
export interface AgentServer {
  readonly Server: { listen(options: { hostname: string; port: number; cors: string[] }): Promise<Listener> }
}

export const SERVER_USERNAME = "zodezidez"

/** How long the child has to exit after "stop". */
export const SIDECAR_STOP_TIMEOUT_MS = 6000

export const isVeltoModelLimit = (value: unknown): value is ModelLimit => {
  if (typeof value !== "object" || value === null) return false
  const { id, context, output } = value as Record<string, unknown>
  return typeof id === "string" && id.trim() !== "" && isPositiveSafeInteger(context) && isPositiveSafeInteger(output)
}

export const parseCommand = (value: unknown): SidecarCommand | undefined => {
  if (typeof value !== "object" || value === null) return undefined
  const { type, hostname, port, password, veltoToken, modelLimits } = value as Record<string, unknown>
  if (type === "stop") return { type }
  if (type !== "start" || typeof hostname !== "string" || typeof port !== "number") return undefined
  if (typeof password !== "string" || typeof veltoToken !== "string") return undefined
  if (!Array.isArray(modelLimits) || !modelLimits.every(isVeltoModelLimit)) return undefined
  return { type, hostname, port, password, veltoToken, modelLimits }
}

export const serializeError = (value: unknown): SerializedError =>
  value instanceof Error
    ? {
        message: value.message,
        ...(value.stack !== undefined && { stack: value.stack }),
        ...("data" in value && { name: value.name, data: value.data }),
      }
    : { message: String(value) }
