// Requests that wait for the user: each is answered at most once, and gone as soon as nobody waits for it.
import { waitForAbort } from "@zodezidez/core/process"
import { Deferred, Effect, type Exit, type Scope } from "effect"

export interface Waiting<Request, Answer, E> {
  readonly request: Request
  readonly answer: (exit: Exit.Exit<Answer, E>) => void
}

export class PendingRequests<Request extends { readonly id: string }, Answer, E> {
  readonly #waiting = new Map<string, Waiting<Request, Answer, E>>()

  /** In the order in which they were asked. */
  list(): ReadonlyArray<Request> {
    return [...this.#waiting.values()].map(({ request }) => request)
  }

  /** Takes the request out, so that nobody else can answer it. */
  take(id: string): Waiting<Request, Answer, E> | undefined {
    const waiting = this.#waiting.get(id)
    this.#waiting.delete(id)
    return waiting
  }

  takeWhere(matches: (request: Request) => boolean): ReadonlyArray<Waiting<Request, Answer, E>> {
    const taken = [...this.#waiting.values()].filter(({ request }) => matches(request))
    for (const { request } of taken) this.#waiting.delete(request.id)
    return taken
  }

  /**
   * Announces the request and waits for its answer. It is withdrawn when the caller is interrupted, as it is when the
   * signal is aborted.
   */
  ask(request: Request, announce: Effect.Effect<unknown>, abort?: AbortSignal): Effect.Effect<Answer, E> {
    const answered = Effect.acquireUseRelease(
      Effect.sync(() => {
        const answer = Deferred.makeUnsafe<Answer, E>()
        this.#waiting.set(request.id, { request, answer: (exit) => void Deferred.doneUnsafe(answer, exit) })
        return answer
      }),
      (answer) => Effect.andThen(announce, Deferred.await(answer)),
      () => Effect.sync(() => this.take(request.id)),
    )
    if (!abort) return answered
    const aborted = Effect.catch(waitForAbort(abort), () => Effect.interrupt)
    return Effect.suspend(() => (abort.aborted ? Effect.interrupt : Effect.raceFirst(answered, aborted)))
  }
}

/** When the scope closes, whoever still waits gets the given answer. */
export const make = <Request extends { readonly id: string }, Answer, E>(
  atEnd: () => Exit.Exit<Answer, E>,
): Effect.Effect<PendingRequests<Request, Answer, E>, never, Scope.Scope> =>
  Effect.acquireRelease(
    Effect.sync(() => new PendingRequests<Request, Answer, E>()),
    (pending) =>
      Effect.sync(() => {
        for (const { answer } of pending.takeWhere(() => true)) answer(atEnd())
      }),
  )
