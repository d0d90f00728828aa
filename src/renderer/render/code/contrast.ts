/**
 * The user's contrast of code, worked into a colour as the CSS function `contrast()` would. As a filter it makes every
 * code block a surface of its own to compose. `--code-channels` in `tokens.css` does the same for the other colours.
 */

const HEX_COLOUR = /^#([\da-f]{6})([\da-f]{2})?$/i
const MIDDLE = 127.5

export function withContrast(colour: string | undefined, contrast: number): string | undefined {
  if (!colour) return undefined
  const [, digits, alpha = "ff"] = HEX_COLOUR.exec(colour) ?? []
  if (!digits) return `rgb(from ${colour} var(--code-channels))`
  const factor = 0.75 + contrast * 0.005
  const channel = (at: number) => Math.round((Number.parseInt(digits.slice(at, at + 2), 16) - MIDDLE) * factor + MIDDLE)
  return `rgb(${channel(0)} ${channel(2)} ${channel(4)} / ${Number.parseInt(alpha, 16) / 255})`
}
