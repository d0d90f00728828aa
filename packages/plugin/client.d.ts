// The client of this server's own HTTP API.

export interface Call {
  /** Values for the placeholders of the route. */
  readonly path?: Readonly<Record<string, string>>
  readonly query?: Readonly<Record<string, unknown>>
  readonly body?: unknown
  readonly headers?: Readonly<Record<string, string>>
  readonly signal?: AbortSignal
  /** Rejects when the call fails, in place of answering with the error. */
  readonly throwOnError?: boolean
}

export interface Answer {
  readonly data?: any
  readonly error?: unknown
  readonly request?: Request
  readonly response?: Response
}

type Methods<Name extends string> = { readonly [_ in Name]: (call?: Call) => Promise<Answer> }

/** The stream reconnects by itself, and ends with the call's signal. */
type Follow = (call?: Pick<Call, "headers" | "signal">) => Promise<{ readonly stream: AsyncGenerator<any, void> }>

/** The sign-in to the MCP server `path.name`. */
interface Auth extends Methods<"remove" | "start" | "callback" | "authenticate"> {
  /** Stores a credential for the provider `path.id`. */
  set(call: Call): Promise<Answer>
}

/** A method for each route, under the route's name in `GET /doc`. */
export interface Client extends Methods<"postSessionIdPermissionsPermissionId"> {
  readonly global: { readonly event: Follow }
  readonly event: { readonly subscribe: Follow }
  readonly app: Methods<"log" | "agents">
  readonly auth: Auth
  readonly command: Methods<"list">
  readonly config: Methods<"get" | "update" | "providers">
  readonly file: Methods<"list" | "read" | "status">
  readonly find: Methods<"text" | "files" | "symbols">
  readonly formatter: Methods<"status">
  readonly instance: Methods<"dispose">
  readonly lsp: Methods<"status">
  readonly mcp: Methods<"status" | "add" | "connect" | "disconnect"> & { readonly auth: Auth }
  readonly path: Methods<"get">
  readonly project: Methods<"list" | "current">
  readonly provider: Methods<"list" | "auth"> & { readonly oauth: Methods<"authorize" | "callback"> }
  readonly pty: Methods<"list" | "create" | "remove" | "get" | "update" | "connect">
  readonly session: {
    get(call: Call): Promise<Answer>
    /** A message with its parts, named by `path.id` and `path.messageID`. */
    message(call: Call): Promise<Answer>
  }
  readonly tool: Methods<"ids" | "list">
  /** The remote control of a terminal client. */
  readonly tui: Methods<"appendPrompt" | "submitPrompt" | "clearPrompt" | "executeCommand" | "showToast" | "publish"> &
    Methods<"openHelp" | "openSessions" | "openThemes" | "openModels" | "selectSession"> & {
      readonly control: Methods<"next" | "response">
    }
  readonly vcs: Methods<"get">
}
