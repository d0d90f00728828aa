// What one language server says about files: what it pushes on its own and what it answers when asked, and the wait for
// its verdict on a file that has just changed.
import { type Clock, Deferred, Effect, Fiber, Option, Predicate } from "effect"
import type { Diagnostic } from "./diagnostic.ts"
import { documentReport, merge, noReport, type Report, withoutDuplicates, workspaceReport } from "./pull-report.ts"
import { Signals } from "./signals.ts"
import { fromUri, toUri } from "./uri.ts"

export const DIAGNOSTICS_REQUEST_TIMEOUT_MS = 3000
export const DIAGNOSTICS_DOCUMENT_WAIT_TIMEOUT_MS = 5000
export const DIAGNOSTICS_FULL_WAIT_TIMEOUT_MS = 10_000
export const DIAGNOSTICS_DEBOUNCE_MS = 150

export type Mode = "document" | "full"

/** How long a caller waits for a server in the end. */
export const budget = (mode: Mode | undefined) =>
  mode === "document" ? DIAGNOSTICS_DOCUMENT_WAIT_TIMEOUT_MS : DIAGNOSTICS_FULL_WAIT_TIMEOUT_MS

export interface WaitRequest {
  readonly path: string
  /** The document's version whose diagnostics are wanted. */
  readonly version: number
  readonly mode: Mode
  /** When the change began, in epoch milliseconds: the budget counts from there. */
  readonly after?: number | undefined
}

interface Push {
  readonly at: number
  readonly version: number | undefined
}

interface Registration {
  readonly identifier: string | undefined
  readonly isWorkspace: boolean
}

type Send = (method: string, params: object) => Effect.Effect<unknown, unknown>

const method = "textDocument/diagnostic"

/** A push without a version is about whatever the server had read when it came. */
export const isFresh = (push: Push, version: number, after: number) =>
  push.version === version || (push.version === undefined && push.at >= after)

export class ClientDiagnostics {
  /** Whether the server said from the start that it can be asked about documents. */
  hasStaticPullDiagnostics = false

  readonly #pushDiagnostics = new Map<string, ReadonlyArray<Diagnostic>>()
  readonly #pullDiagnostics = new Map<string, ReadonlyArray<Diagnostic>>()
  readonly #published = new Map<string, Push>()
  readonly #diagnosticRegistrations = new Map<unknown, Registration>()
  /** The newest pull for each file: a late answer to an older one is about a text that is gone. */
  readonly #latestPull = new Map<string, object>()
  readonly #pushed = new Signals<string>()
  readonly #registered = new Signals<typeof method>()

  readonly #serverID: string
  readonly #send: Send
  readonly #clock: Clock.Clock

  constructor(serverID: string, send: Send, clock: Clock.Clock) {
    this.#serverID = serverID
    this.#send = send
    this.#clock = clock
  }

  get merged(): ReadonlyMap<string, ReadonlyArray<Diagnostic>> {
    const paths = new Set([...this.#pushDiagnostics.keys(), ...this.#pullDiagnostics.keys()])
    const lists = (path: string) =>
      [this.#pushDiagnostics, this.#pullDiagnostics].flatMap((store) => store.get(path) ?? [])
    return new Map([...paths].map((path) => [path, withoutDuplicates(lists(path))]))
  }

  forget(path: string) {
    this.#pushDiagnostics.delete(path)
    this.#pullDiagnostics.delete(path)
  }

  publish({ uri, version, diagnostics }: { uri?: unknown; version?: unknown; diagnostics?: unknown }) {
    const path = fromUri(uri)
    if (path === undefined || !Array.isArray(diagnostics)) return
    this.#published.set(path, {
      at: this.#clock.currentTimeMillisUnsafe(),
      version: typeof version === "number" ? version : undefined,
    })
    // This server's first word on a file only tells of its syntax.
    const isPreliminary = this.#serverID === "typescript" && !this.#pushDiagnostics.has(path)
    this.#pushDiagnostics.set(path, diagnostics)
    if (!isPreliminary) this.#pushed.fire(path)
  }

  register(registrations: unknown) {
    this.#changeRegistrations(registrations, ({ id, registerOptions }) => {
      const options = Predicate.isObject(registerOptions) ? registerOptions : {}
      this.#diagnosticRegistrations.set(id, {
        identifier: typeof options.identifier === "string" ? options.identifier : undefined,
        isWorkspace: options.workspaceDiagnostics === true,
      })
    })
  }

  unregister(registrations: unknown) {
    this.#changeRegistrations(registrations, ({ id }) => this.#diagnosticRegistrations.delete(id))
  }

  #changeRegistrations(list: unknown, change: (entry: Record<PropertyKey, unknown>) => void) {
    const entries = Array.isArray(list) ? list.filter((each) => Predicate.isObject(each) && each.method === method) : []
    entries.forEach(change)
    if (entries.length > 0) this.#registered.fire(method)
  }

  /**
   * Returns when the server has judged this version of the file, or when the time is up. A question that was asked in
   * time is waited for even then.
   */
  readonly wait = Effect.fnUntraced(
    { self: this },
    function* ({ path, version, mode, after }: WaitRequest) {
      const now = () => this.#clock.currentTimeMillisUnsafe()
      const start = after ?? now()
      const end = start + budget(mode)
      const push = yield* Effect.forkScoped(this.#settledPush(path, version, start))
      while (now() < end) {
        const registered = this.#registered.next(method)
        const report = yield* mode === "document" ? this.#pullDocument(path) : this.#pullAll(path)
        if (mode === "document" ? report.byFile.has(path) : report.handled) return
        const news = Effect.raceFirst(Effect.as(Fiber.join(push), "push"), Effect.as(registered, "registration"))
        const first = yield* Effect.timeoutOption(news, Math.max(0, end - now()))
        if (Option.getOrUndefined(first) !== "registration") return
      }
    },
    Effect.scoped,
  )

  /** Servers push several times while they work: the last push counts, once it has been quiet for a moment. */
  readonly #settledPush = Effect.fnUntraced({ self: this }, function* (path: string, version: number, after: number) {
    let quietAt = Number.POSITIVE_INFINITY
    while (true) {
      const next = this.#pushed.next(path)
      const push = this.#published.get(path)
      if (push && isFresh(push, version, after)) quietAt = push.at + DIAGNOSTICS_DEBOUNCE_MS
      const left = quietAt - this.#clock.currentTimeMillisUnsafe()
      if (left <= 0 || Option.isNone(yield* Effect.timeoutOption(next, left))) return
    }
  })

  #identifiers(isWorkspace: boolean) {
    const matching = [...this.#diagnosticRegistrations.values()].filter((each) => each.isWorkspace === isWorkspace)
    const isSupported = matching.length > 0 || (!isWorkspace && this.hasStaticPullDiagnostics)
    return isSupported ? [...new Set([undefined, ...matching.map(({ identifier }) => identifier)])] : []
  }

  /** One question to the server; whatever goes wrong with it is no answer. */
  #ask(method: string, params: object, read: (answer: unknown) => Report) {
    return this.#send(method, params).pipe(
      Effect.map(read),
      Effect.timeout(DIAGNOSTICS_REQUEST_TIMEOUT_MS),
      Effect.orElseSucceed(() => noReport),
    )
  }

  #documentQuestions(path: string) {
    return this.#identifiers(false).map((identifier) =>
      this.#ask(
        method,
        { ...(identifier !== undefined && { identifier }), textDocument: { uri: toUri(path) } },
        (answer) => documentReport(path, answer),
      ),
    )
  }

  #workspaceQuestions() {
    return this.#identifiers(true).map((identifier) =>
      this.#ask(
        "workspace/diagnostic",
        { ...(identifier !== undefined && { identifier }), previousResultIds: [] },
        workspaceReport,
      ),
    )
  }

  #store(path: string, pull: object, reports: ReadonlyArray<Report>) {
    const merged = merge(reports)
    if (this.#latestPull.get(path) === pull) {
      for (const [file, list] of merged.byFile) this.#pullDiagnostics.set(file, list)
    }
    return merged
  }

  /** Ends at the first answer that finds something; the others still reach the store. */
  readonly #pullDocument = Effect.fnUntraced({ self: this }, function* (path: string) {
    const questions = this.#documentQuestions(path)
    if (questions.length === 0) return noReport
    const reports: Array<Report> = []
    const found = yield* Deferred.make<void>()
    this.#latestPull.set(path, reports)
    const answers = Effect.forEach(
      questions,
      Effect.tap((report) => {
        reports.push(report)
        const merged = this.#store(path, reports, reports)
        return merged.byFile.get(path)?.length ? Deferred.succeed(found, undefined) : Effect.void
      }),
      { concurrency: "unbounded", discard: true },
    )
    const all = yield* Effect.forkDetach(answers)
    yield* Effect.raceFirst(Deferred.await(found), Fiber.join(all))
    return merge(reports)
  })

  readonly #pullAll = Effect.fnUntraced({ self: this }, function* (path: string) {
    const questions = [...this.#documentQuestions(path), ...this.#workspaceQuestions()]
    if (questions.length === 0) return noReport
    const pull = {}
    this.#latestPull.set(path, pull)
    return this.#store(path, pull, yield* Effect.all(questions, { concurrency: "unbounded" }))
  })
}
