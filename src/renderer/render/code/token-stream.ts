/** Feeds a growing text to one streaming tokenizer. What arrives while a chunk is under way goes as one chunk. */
import { applyStreamed, type CodeToken, type StreamingCodeTokenizer } from "./tokens.ts"

export class TokenStream {
  #text = ""
  #sent = 0
  #tokens: CodeToken[] = []
  #tokenizer: Promise<StreamingCodeTokenizer>
  #report: (tokens: CodeToken[]) => void
  #state: "idle" | "feeding" | "closed" = "idle"

  constructor(tokenizer: Promise<StreamingCodeTokenizer>, report: (tokens: CodeToken[]) => void) {
    this.#tokenizer = tokenizer
    this.#report = report
  }

  /** False when the text does not continue this stream's. */
  extend(text: string): boolean {
    if (!text.startsWith(this.#text)) return false
    this.#text = text
    // After a failure the code keeps the colours it has and goes on plain; there is nothing the user could do.
    if (this.#state === "idle") this.#feed().catch(() => this.close())
    return true
  }

  /** Whether the tokens of exactly this text have been reported, or will be. */
  covers(text: string): boolean {
    return this.#state !== "closed" && text === this.#text
  }

  close(): void {
    if (this.#state === "closed") return
    this.#state = "closed"
    // A tokenizer that never started holds nothing.
    this.#tokenizer.then((tokenizer) => tokenizer.close()).catch(() => {})
  }

  async #feed(): Promise<void> {
    this.#state = "feeding"
    const tokenizer = await this.#tokenizer
    while (this.#state === "feeding" && this.#sent < this.#text.length) {
      const chunk = this.#text.slice(this.#sent)
      this.#sent = this.#text.length
      this.#tokens = applyStreamed(this.#tokens, await tokenizer.enqueue(chunk))
      if (this.#state === "feeding") this.#report(this.#tokens)
    }
    if (this.#state === "feeding") this.#state = "idle"
  }
}
