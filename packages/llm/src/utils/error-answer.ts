// Some model servers and routers answer with status 200 and an error where a stream of events should be. Readers of
// events find none in it, and would lose its words.
import { isRecord } from "./record.ts"

/** An answer in one piece may hold images. An error is shorter. */
const LONGEST_ERROR = 1024 * 1024

type ErrorAnswer = Readonly<Record<string, unknown>>

/** Reads an answer as it comes, and keeps it only for as long as it may be an error. */
export const errorAnswerReader = () => {
  const decoder = new TextDecoder()
  let text = ""
  let mayBeError = true
  return {
    add: (chunk: Uint8Array) => {
      if (!mayBeError) return
      text += decoder.decode(chunk, { stream: true })
      mayBeError = /^\s*(?:\{|$)/.test(text) && text.length <= LONGEST_ERROR
      if (!mayBeError) text = ""
    },
    /** The answer, if it was an error. */
    end: (): ErrorAnswer | undefined => {
      try {
        const answer: unknown = JSON.parse(text)
        return isRecord(answer) && answer.error ? answer : undefined
      } catch {
        return undefined
      }
    },
  }
}
