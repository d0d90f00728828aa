/** Colours code. It runs in the worker only: compiling a grammar can hold a thread for seconds. */
import { ShikiStreamTokenizer } from "@shikijs/stream"
import { createHighlighterCore, type ThemedToken } from "shiki/core"
import { createOnigurumaEngine } from "shiki/engine/oniguruma"
import type { HighlighterTheme } from "../../appearance/code-theme-presets.ts"
import type { CodeLanguage } from "../languages.ts"
import type { CodeToken, StreamingCodeTokenizer } from "../tokens.ts"
import { GRAMMARS, namedTheme, THEMES } from "./catalog.ts"

// A minified line stays plain. The time limit is for one line, and the first one also pays for compiling the grammar.
const LIMITS = { tokenizeMaxLineLength: 2000, tokenizeTimeLimit: 10_000 }

let starting: ReturnType<typeof createHighlighterCore> | undefined

async function prepare(lang: CodeLanguage, requestedTheme: HighlighterTheme) {
  starting ??= createHighlighterCore({ engine: createOnigurumaEngine(import("shiki/wasm")) })
  const highlighter = await starting
  const theme = namedTheme(requestedTheme)
  await Promise.all([
    lang === "text" || highlighter.getLoadedLanguages().includes(lang) || highlighter.loadLanguage(GRAMMARS[lang]),
    highlighter.getLoadedThemes().includes(theme) || highlighter.loadTheme(THEMES[theme]),
  ])
  return { highlighter, lang, theme, ...LIMITS }
}

export async function tokenize(text: string, language: CodeLanguage, theme: HighlighterTheme): Promise<CodeToken[]> {
  const { highlighter, ...options } = await prepare(language, theme)
  // The highlighter drops line ends, so the text's own are put back: CR LF code would not fit otherwise.
  const lineEnds = text.match(/\r?\n/g) ?? []
  const lines = highlighter.codeToTokensBase(text, options)
  return compact(lines.flatMap((line, index) => [...line, { content: lineEnds[index] ?? "", offset: 0 }]))
}

export async function startTokenizer(
  language: CodeLanguage,
  theme: HighlighterTheme,
): Promise<Pick<StreamingCodeTokenizer, "enqueue">> {
  const tokenizer = new ShikiStreamTokenizer(await prepare(language, theme))
  let handedOut = 0
  return {
    async enqueue(chunk) {
      const { stable, unstable } = await tokenizer.enqueue(chunk)
      const result = { recall: handedOut, stable: compact(stable), unstable: compact(unstable) }
      handedOut = result.unstable.length
      return result
    },
  }
}

/** Joins runs that look alike: every run becomes an element of the page. */
function compact(tokens: readonly ThemedToken[]): CodeToken[] {
  const runs: CodeToken[] = []
  for (const { content, color, bgColor } of tokens) {
    const last = runs.at(-1)
    if (last && last.bgColor === bgColor && (last.color === color || !content.trim())) last.content += content
    else if (content) runs.push({ content, color, bgColor })
  }
  return runs
}
