// Cuts a body in the AWS event-stream encoding into records, each of which has one member named by its kind.
import { EventStreamCodec } from "@smithy/eventstream-codec"
import type { Framing } from "../../route/framing.ts"
import { transduce } from "../../route/transduce.ts"
import { isRecord } from "../../utils/record.ts"
import { errorText, eventError, parseJson } from "../shared.ts"

/** The exceptions that the protocol reads; any other fails the stream. */
const EXCEPTIONS = [
  "internalServerException",
  "modelStreamErrorException",
  "serviceUnavailableException",
  "validationException",
  "throttlingException",
] as const

/** A damaged length would otherwise keep the stream waiting, and buffering, for up to 4 GiB. */
const MAX_FRAME_BYTES = 32 * 1024 * 1024

/**
 * Each call decodes a complete text without the `stream` option, so sharing the decoder carries
 * nothing over from one frame to the next.
 */
const utf8 = new TextDecoder()
export const codec = new EventStreamCodec(
  (bytes) => (typeof bytes === "string" ? bytes : utf8.decode(bytes)),
  (text) => Buffer.from(text),
)

const undecodable = (route: string, message: string) =>
  eventError(route, `Failed to decode Bedrock Converse event-stream frame: ${message}`)

/**
 * The codec checks the lengths and both checksums of a frame and throws on a mismatch. The error
 * is given the route's name here.
 */
const decode = (route: string, frame: Uint8Array) => {
  try {
    return codec.decode(frame)
  } catch (error) {
    throw undecodable(route, errorText(error))
  }
}

/**
 * An event frame of type "messageStop" with the payload {"stopReason":"end_turn","p":"abc"}
 * becomes { messageStop: { stopReason: "end_turn" } }.
 */
const toRecord = (route: string, frame: Uint8Array) => {
  const { headers, body } = decode(route, frame)
  // Header values can also be numbers, booleans or bytes; such a value counts as absent.
  const header = (name: string) => {
    const value = headers[name]?.value
    return typeof value === "string" ? value : undefined
  }
  const text = utf8.decode(body)
  // A function, so that the body is parsed only for events and exceptions. The body of an error
  // frame may then be something other than JSON.
  const payload = () => {
    const parsed = parseJson(route, text || "{}", "Failed to parse Bedrock Converse event-stream payload")
    if (!isRecord(parsed)) return parsed
    // Padding, which hides the length of the tokens.
    const { p: _, ...rest } = parsed
    return rest
  }
  // Both defaults apply to `undefined`, so a frame without a name is reported as "error" and one
  // without a message shows its raw body.
  const failure = (name = "error", message: unknown = text) => eventError(route, `${name}: ${message}`, text)

  switch (header(":message-type")) {
    case "event": {
      const name = header(":event-type")
      return name && text ? { [name]: payload() } : undefined
    }
    case "exception": {
      const name = header(":exception-type")
      const known = EXCEPTIONS.find((exception) => exception === name)
      const exception = payload()
      // A known exception goes on as a record, which the stream turns into a provider error. An
      // unknown one ends the stream here, because the event schema has no member for it.
      if (known) return { [known]: exception }
      throw failure(name, isRecord(exception) ? exception.message : undefined)
    }
    case "error":
      throw failure(header(":error-code"), header(":error-message"))
    default:
      return undefined
  }
}

export const framing = (route: string): Framing<object> => ({
  id: "aws-event-stream",
  frame: (bytes) =>
    transduce(bytes, () => {
      // Belongs to one body: chunks can end anywhere, so the start of an unfinished frame waits
      // here for the next chunk.
      let unread = Buffer.alloc(0)
      return {
        read: (chunk, records: Array<object>) => {
          unread = Buffer.concat([unread, chunk])
          while (unread.length >= 4) {
            // The prefix counts the whole frame, itself included, so the same number serves to cut
            // the frame and to step past it.
            const length = unread.readUInt32BE(0)
            // Has to come before the wait below, which a damaged length would never satisfy.
            if (length > MAX_FRAME_BYTES) throw undecodable(route, `a length of ${length} bytes is over the limit`)
            if (unread.length < length) break
            // A length too small for a frame, even 0, makes the codec throw, so the loop cannot
            // turn without using up bytes.
            const record = toRecord(route, unread.subarray(0, length))
            if (record) records.push(record)
            unread = unread.subarray(length)
          }
          return false
        },
      }
    }),
})
