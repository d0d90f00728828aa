// Finds a promo code, its heading and how long it lasts in a message that was written for people.

export interface PromoOffer {
  title: string
  code: string
  /** Markdown. */
  description: string
  durationMs: number | undefined
}

/**
 * The label must open the line, after an optional bullet; whatever follows the colon is captured
 * for codeOf to judge.
 */
const labelledLine = /^(?:[-*]\s*)?(?:\*\*)?промокод(?:\*\*)?\s*:(.+)$/iu
const labelledCode = /^[a-z0-9][\w-]{2,127}$/i
const bareCode = /\bradad_[\w-]{2,127}\b/i
/**
 * Only minutes and hours are captured, so a match with neither means days. The lookaheads stop the
 * short forms from matching the start of a longer word, as in "2 четверга".
 */
const statedDuration =
  /(?:действует|срок\s+действия(?:\s+промокода)?)\s*(?:(?:в\s+течение|ещё|всего)\s+)?(?:[—:-]\s*)?(\d+)\s*(?:(минут|мин(?!\p{L}))|(час|ч(?!\p{L}))|дн|сут)/iu

export function readPromoOffer(text: string): PromoOffer | undefined {
  const lines = text.split(/\r\n|\r|\n/)
  const codes = lines.map(codeOf)
  // Without a code this is -1, and reading that index gives undefined.
  const codeLine = codes.findIndex(Boolean)
  const code = codes[codeLine]
  if (!code) return undefined

  // Only lines above the code can be the title, and the first one with text wins, with or without
  // heading marks.
  const headings = lines.slice(0, codeLine).map(headingOf)
  const titleLine = headings.findIndex(Boolean)
  const rest = lines.filter((_, index) => index !== codeLine && index !== titleLine)
  return {
    title: headings[titleLine] ?? "Промокод Velto",
    code,
    description: rest.join("\n").trim(),
    durationMs: durationOf(text),
  }
}

/** HH:MM:SS.cc */
export function countdownText(remainingMs: number) {
  // Hours have no limit, so five days read as 120 hours.
  const part = (unitMs: number, limit = Infinity) => String(Math.floor(remainingMs / unitMs) % limit).padStart(2, "0")
  return `${part(3_600_000)}:${part(60_000, 60)}:${part(1000, 60)}.${part(10, 100)}`
}

const withoutBold = (text: string) => text.replace(/^\*\*(.+)\*\*$/, "$1")

const headingOf = (line: string) => withoutBold(line.trim().replace(/^#{1,6}\s+/, ""))

function codeOf(line: string) {
  const value = labelledLine.exec(line.trim())?.[1]
  const candidate = withoutBold((value ?? line).trim().replace(/^`(.+)`$/, "$1"))
  // A labelled value must be a code as a whole, so "два слова" fails and a later line may win; an
  // unlabelled line is searched for the prefixed form.
  return (value === undefined ? bareCode : labelledCode).exec(candidate)?.[0]
}

function durationOf(text: string) {
  // Without a match the count becomes NaN and is refused below, like zero.
  const [, digits, minutes, hours] = statedDuration.exec(text) ?? []
  const count = Number(digits)
  if (!Number.isSafeInteger(count) || count <= 0) return undefined
  if (minutes) return count * 60_000
  return count * (hours ? 3_600_000 : 86_400_000)
}
