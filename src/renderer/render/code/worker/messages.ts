/** What the page and the highlighter's worker say to each other. */
import type { HighlighterTheme } from "../../appearance/code-theme-presets.ts"
import type { CodeLanguage } from "../languages.ts"

/**
 * The page picks the stream number in "open" and repeats it in "enqueue" and "close".
 */
export type Task =
  | { type: "tokenize"; text: string; language: CodeLanguage; theme: HighlighterTheme }
  | { type: "open"; stream: number; language: CodeLanguage; theme: HighlighterTheme }
  | { type: "enqueue"; stream: number; chunk: string }
  | { type: "close"; stream: number }

export interface Question {
  id: number
  task: Task
}

/**
 * Told apart by whether the "error" key is present, since a value may well be undefined.
 */
export type Answer = { id: number; value: unknown } | { id: number; error: string }
