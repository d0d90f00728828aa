/*
 * Runs the tokenizer both ways, over a whole text and over a stream, and holds the results against
 * the text and each other. It also loads what the language list and the theme presets offer.
 */
import { expect, test } from "vitest"
import { codeThemePresets, highlighterThemeFor } from "../../appearance/code-theme-presets.ts"
import { supportedCodeLanguages } from "../languages.ts"
import { applyStreamed, type CodeToken } from "../tokens.ts"
import { startTokenizer, tokenize } from "./tokenizer.ts"

const spelled = (tokens: CodeToken[]) => tokens.map((token) => token.content).join("")
const colourOf = (tokens: CodeToken[], word: string) => tokens.find((token) => token.content.includes(word))?.color

/**
 * The comment spans three lines, so "second" gets its colour only if the grammar's state is
 * carried over. The text ends with a CR that has no LF.
 */
const CODE = "/* first\r\n\r\n second */\r\nconst a = 'x'\n\n\tlet b\r"

test("whole and streamed tokens spell the text with its own line ends, and agree across lines", async () => {
  const whole = await tokenize(CODE, "typescript", "dark")
  const tokenizer = await startTokenizer("typescript", "dark")
  let streamed: CodeToken[] = []
  // Each result recalls the unstable tokens of the one before, so every chunk must be applied, in
  // order. Single characters also part CR from LF.
  for (const character of CODE) streamed = applyStreamed(streamed, await tokenizer.enqueue(character))

  for (const tokens of [whole, streamed]) {
    expect(spelled(tokens)).toBe(CODE)
    expect(colourOf(tokens, "second")).toBe(colourOf(tokens, "first"))
    expect(colourOf(tokens, "const")).not.toBe(colourOf(tokens, "first"))
  }
})

test("every language and every preset's theme loads", async () => {
  for (const language of supportedCodeLanguages) await startTokenizer(language, "light")
  for (const { id } of codeThemePresets) {
    expect(colourOf(await tokenize("[1]", "json", highlighterThemeFor(id, "dark")), "1")).toMatch(/^#/)
  }
})
