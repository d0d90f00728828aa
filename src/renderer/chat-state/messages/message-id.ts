// The id that the page gives a new prompt. It has the time part of the agent server's own ids, so the prompt is
// stored under it.

const idPattern = /^msg_([0-9a-f]{12})(?:[0-9A-Za-z]{14})?$/
const idsPerMillisecond = 4096n

function parseMessageIdTime(id: string): bigint | undefined {
  const digits = idPattern.exec(id)?.[1]
  return digits === undefined ? undefined : BigInt(`0x${digits}`)
}

/** Follows every id of the chat, also when this machine's clock is behind. */
export function nextClientMessageId(messages: readonly { id: string }[], now = Date.now()) {
  let value = BigInt.asUintN(48, BigInt(now) * idsPerMillisecond)
  for (const message of messages) {
    const time = parseMessageIdTime(message.id)
    if (time !== undefined && time >= value) value = time + 1n
  }
  return `msg_${BigInt.asUintN(48, value).toString(16).padStart(12, "0")}`
}
