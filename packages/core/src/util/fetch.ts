// The platform's fetch without its own limit of five minutes for the headers of an answer and between two pieces of its
// body: a model may think longer. Callers set the limits that suit them.

// Node shares the dispatcher of its fetch under this name. It stays the one that sends, with the user's proxy settings.
// Node 22 knows only the older name.
const [current, older] = [Symbol.for("undici.globalDispatcher.2"), Symbol.for("undici.globalDispatcher.1")]

interface Dispatcher {
  readonly dispatch: (options: object, handler: unknown) => boolean
}

const shared = globalThis as unknown as Record<symbol, Dispatcher>

const dispatcher: Dispatcher = {
  dispatch: (options, handler) =>
    (shared[current] ?? shared[older]!).dispatch({ ...options, headersTimeout: 0, bodyTimeout: 0 }, handler),
}

export const fetch: typeof globalThis.fetch = (input, init) =>
  globalThis.fetch(input, { ...init, dispatcher } as unknown as RequestInit)
