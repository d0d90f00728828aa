/**
 * Colours for code, from a highlighter that is loaded when code is first drawn. The latest answers are remembered, so
 * that a row which scrolls back into view is coloured in its first frame.
 */
import type { HighlighterTheme } from "../appearance/code-theme-presets.ts"
import { normalizeCodeLanguage } from "./languages.ts"
import type { CodeToken, StreamingCodeTokenizer } from "./tokens.ts"

const REMEMBERED_CHARACTERS = 500_000

const remembered = new Map<string, CodeToken[]>()
let rememberedSize = 0

const keyOf = (text: string, language: string, theme: HighlighterTheme) =>
  `${theme} ${normalizeCodeLanguage(language)} ${text}`

export function rememberedTokens(text: string, language: string, theme: HighlighterTheme): CodeToken[] | undefined {
  return remembered.get(keyOf(text, language, theme))
}

export async function highlightCode(text: string, language: string, theme: HighlighterTheme): Promise<CodeToken[]> {
  const { tokenizeCode } = await import("./highlighter.ts")
  const tokens = await tokenizeCode(text, normalizeCodeLanguage(language), theme)
  remember(keyOf(text, language, theme), tokens)
  return tokens
}

export async function startStreamingHighlight(
  language: string,
  theme: HighlighterTheme,
): Promise<StreamingCodeTokenizer> {
  const { createStreamingCodeTokenizer } = await import("./highlighter.ts")
  return createStreamingCodeTokenizer(normalizeCodeLanguage(language), theme)
}

function remember(key: string, tokens: CodeToken[]): void {
  if (remembered.has(key)) return
  remembered.set(key, tokens)
  rememberedSize += key.length
  for (const oldest of remembered.keys()) {
    if (rememberedSize <= REMEMBERED_CHARACTERS) break
    remembered.delete(oldest)
    rememberedSize -= oldest.length
  }
}
