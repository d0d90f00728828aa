/** Coloured runs of code, as the highlighter answers them. */

export interface CodeToken {
  content: string
  color?: string
  bgColor?: string
}

/** Withdraw the last `recall` tokens handed out so far, then append `stable` and `unstable`. */
export interface StreamedTokens {
  recall: number
  stable: CodeToken[]
  unstable: CodeToken[]
}

export interface StreamingCodeTokenizer {
  enqueue(chunk: string): Promise<StreamedTokens>
  /** Frees what the worker holds for this text. */
  close(): void
}

export function applyStreamed(tokens: readonly CodeToken[], { recall, stable, unstable }: StreamedTokens): CodeToken[] {
  return tokens.slice(0, tokens.length - recall).concat(stable, unstable)
}

/**
 * Runs that spell exactly `text`. Tokens of another text are never shown; with `partly`, those that spell its
 * beginning are, and the rest is plain.
 */
export function runsFor(text: string, tokens: readonly CodeToken[], partly = false): readonly CodeToken[] {
  let covered = 0
  let count = 0
  for (const { content } of tokens) {
    if (!text.startsWith(content, covered)) break
    covered += content.length
    count++
  }
  if (covered === text.length && count === tokens.length) return tokens
  return partly ? [...tokens.slice(0, count), { content: text.slice(covered) }] : [{ content: text }]
}
