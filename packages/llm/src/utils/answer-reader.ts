// Not every answer with status 200 is a well-ended stream of events. Some model servers and routers give an error or
// the whole completion in one piece, leave out why the answer ended, or reset the connection behind its last event.
import { isRecord } from "./record.ts"

/** An answer in one piece may hold images. */
const LONGEST_PIECE = 1024 * 1024

/** Enough to find a mark that two chunks share. */
const LONGEST_MARK = 64

const DONE = /[\r\n]data: ?\[DONE\]/
const HAS_CHOICE = /"choices"\s*:\s*\[\s*\{/
const IS_EXPLAINED = /"(?:finish_reason|error)"\s*:\s*["{]/

type Event = Readonly<Record<string, unknown>>

const FINISH: Event = { choices: [{ index: 0, delta: {}, finish_reason: "stop" }] }

/** A completion becomes the one chunk of its stream. */
const asEvent = (text: string): Event | undefined => {
  try {
    const answer: unknown = JSON.parse(text)
    if (!isRecord(answer)) return undefined
    if (answer.error) return answer
    const { choices, usage } = answer
    if (!Array.isArray(choices) || !choices.some((choice) => isRecord(choice?.message))) return undefined
    return { choices: choices.map(({ message, ...choice }) => ({ ...choice, delta: message })), usage }
  } catch {
    return undefined
  }
}

/** Reads an answer as it comes, beside the reader of its events. */
export const answerReader = () => {
  const decoder = new TextDecoder()
  let text = "\n"
  let isOnePiece = true
  let [hasChoice, isExplained, isDone] = [false, false, false]
  return {
    /** Whether the answer is complete, whatever becomes of its connection. */
    add: (chunk: Uint8Array): boolean => {
      text += decoder.decode(chunk, { stream: true })
      isOnePiece &&= /^\s*(?:\{|$)/.test(text) && text.length <= LONGEST_PIECE
      if (isOnePiece) return false
      hasChoice ||= HAS_CHOICE.test(text)
      isExplained ||= IS_EXPLAINED.test(text)
      isDone ||= DONE.test(text)
      text = text.slice(-LONGEST_MARK)
      return isDone
    },
    /** The event that the stream lacked: an error, the completion, or its end. */
    end: (): Event | undefined => {
      if (isOnePiece) return asEvent(text)
      return isDone && hasChoice && !isExplained ? FINISH : undefined
    },
  }
}
