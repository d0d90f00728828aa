/*
 * Feeds the retrying client a scripted list of outcomes, and checks both what the caller sees at
 * last and how many entries were left unsent. Statuses and transport errors are mixed in one list
 * because they count against the same limit of three sends.
 */
import { it } from "@effect/vitest"
import { Effect, Fiber } from "effect"
import { HttpClient, HttpClientError, type HttpClientRequest, HttpClientResponse } from "effect/http"
import { TestClock } from "effect/testing"
import { expect } from "vitest"
import { withTransientReadRetry } from "./effect-http-client.ts"

type Attempt = number | "broken"

const clientOf = (attempts: Array<Attempt>) =>
  HttpClient.make((request: HttpClientRequest.HttpClientRequest) => {
    // Each send removes one entry from the case's own array, which the last expectation measures.
    const attempt = attempts.shift()!
    return attempt === "broken"
      ? Effect.fail(new HttpClientError.HttpClientError({ reason: new HttpClientError.TransportError({ request }) }))
      : Effect.succeed(HttpClientResponse.fromWeb(request, new Response(null, { status: attempt })))
  })

it.effect.each<{ attempts: Array<Attempt>; outcome: Attempt; left: number }>([
  { attempts: [200, 200], outcome: 200, left: 1 },
  { attempts: [404, 200], outcome: 404, left: 1 },
  { attempts: [503, "broken", 200, 200], outcome: 200, left: 1 },
  { attempts: ["broken", 429, 503, 200], outcome: 503, left: 1 },
  { attempts: [500, "broken", "broken", 200], outcome: "broken", left: 1 },
])("sends $attempts and reports $outcome", ({ attempts, outcome, left }) =>
  Effect.gen(function* () {
    const client = withTransientReadRetry(clientOf(attempts))
    // The pauses stand still until the test clock moves, so the request needs a fiber of its own.
    // At most they take 200 × 1.2 + 400 × 1.2 = 720 milliseconds.
    const request = yield* Effect.forkChild(
      client.get("http://localhost/").pipe(
        Effect.map((response): Attempt => response.status),
        Effect.orElseSucceed((): Attempt => "broken"),
      ),
    )
    // Both pauses together, with the longest jitter.
    yield* TestClock.adjust("720 millis")
    expect(yield* Fiber.join(request)).toBe(outcome)
    expect(attempts.length).toBe(left)
  }),
)
