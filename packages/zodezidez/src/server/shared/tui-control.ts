// The requests for a terminal client and its responses, one queue of each for the whole process. Nothing in the server
// makes such a request or reads a response.
import { Schema } from "effect"
import { AsyncQueue } from "../../util/queue.ts"

export const TuiRequest = Schema.Struct({ path: Schema.String, body: Schema.Unknown })

const KEPT_RESPONSES = 100

const requests = new AsyncQueue<typeof TuiRequest.Type>()
const responses = new AsyncQueue<unknown>(KEPT_RESPONSES)

export const nextTuiRequest = (signal: AbortSignal) => requests.next(signal)
export const submitTuiResponse = (body: unknown) => responses.push(body)
