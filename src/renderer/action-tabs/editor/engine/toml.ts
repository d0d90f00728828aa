// TOML, which the engine does not know.
import type { languages } from "monaco-editor/editor"

/**
 * The first rule that matches at a position wins, so `true` before an equals sign is coloured as a
 * key.
 */
export const tomlTokens: languages.IMonarchLanguage = {
  tokenizer: {
    root: [
      [/#.*$/, "comment"],
      [/\[\[?.*?\]\]?/, "type"],
      [/[\w.-]+(?=\s*=)/, "key"],
      [/"(?:[^"\\]|\\.)*"|'(?:[^'\\]|\\.)*'/, "string"],
      [/\b(?:true|false)\b/, "keyword"],
      [/[+-]?\d+(?:\.\d+)?/, "number"],
    ],
  },
}
