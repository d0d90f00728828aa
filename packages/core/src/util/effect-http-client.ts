// The retry policy for HTTP reads that may safely be sent again.
import { Effect, Result, Schedule } from "effect"
import { HttpClient, type HttpClientResponse } from "effect/http"

const pause = Schedule.jittered(Schedule.exponential("200 millis"))

const isTransient = <E>(result: Result.Result<HttpClientResponse.HttpClientResponse, E>) =>
  Result.isSuccess(result)
    ? HttpClient.isTransientResponse(result.success)
    : HttpClient.isTransientError(result.failure)

/**
 * Sends a request up to three times while it fails in a way that may pass. Errors and answers share the one count, and
 * the last outcome is the caller's to judge.
 */
export const withTransientReadRetry = <E, R>(client: HttpClient.HttpClient.With<E, R>) =>
  HttpClient.transformResponse(client, (send) =>
    Effect.result(send).pipe(
      Effect.repeat({ schedule: pause, times: 2, while: isTransient }),
      Effect.flatMap(Effect.fromResult),
    ),
  )
