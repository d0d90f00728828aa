// The frames that carry a terminal over a WebSocket. Text is the terminal's; the one binary frame that the server sends
// tells the position up to which the client has read.

/** The largest frame of a replay, in UTF-16 units. */
export const REPLAY_CHUNK = 64 * 1024

const isHighSurrogate = (unit: number) => (unit & 0xfc00) === 0xd800

/** Cuts a text into frames, never inside a character. */
export const chunks = (text: string) => {
  const pieces: Array<string> = []
  for (let start = 0; start < text.length; ) {
    let end = start + REPLAY_CHUNK
    if (end < text.length && isHighSurrogate(text.charCodeAt(end - 1))) end--
    pieces.push(text.slice(start, end))
    start = end
  }
  return pieces
}

export const metaFrame = (cursor: number): Uint8Array => Buffer.from(`\0${JSON.stringify({ cursor })}`)

const utf8 = new TextDecoder("utf-8", { fatal: true })

/** What a client's message types into the terminal; nothing when its bytes are no text. */
export const decodeInput = (message: string | Uint8Array) => {
  if (typeof message === "string") return message
  try {
    return utf8.decode(message)
  } catch {
    return undefined
  }
}
