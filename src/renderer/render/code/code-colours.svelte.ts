/** Keeps the colours of one piece of code in step with its text, its language and the user's code theme. */
import { untrack } from "svelte"
import { Latest } from "../../state/latest.ts"
import { appearanceStore } from "../appearance/appearance-store.svelte.ts"
import { type HighlighterTheme, highlighterThemeFor } from "../appearance/code-theme-presets.ts"
import { themeStore } from "../appearance/theme-store.svelte.ts"
import { highlightCode, rememberedTokens, startStreamingHighlight } from "./highlight.ts"
import type { CodeLanguage } from "./languages.ts"
import { TokenStream } from "./token-stream.ts"
import { type CodeToken, runsFor } from "./tokens.ts"

interface Source {
  text: () => string
  language: () => CodeLanguage
  /** The text is still growing, and is coloured chunk by chunk. */
  pending?: () => boolean
  /** How long a whole text must stay unchanged before it is coloured. */
  stillnessMs?: number
}

/** Made while a component initialises, and ended with it. */
export class CodeColours {
  /** Always spell the current text, coloured or not. */
  readonly runs: readonly CodeToken[]
  #tokens = $state.raw<readonly CodeToken[]>([])
  #stream: { look: string; tokens: TokenStream } | undefined
  #latest = new Latest()
  #timer: ReturnType<typeof setTimeout> | undefined

  constructor(source: Source) {
    const text = $derived(source.text())
    const language = $derived(source.language())
    const pending = $derived(source.pending?.() ?? false)
    const theme = $derived(highlighterThemeFor(appearanceStore.codeThemeId, themeStore.code))
    this.runs = $derived(runsFor(text, this.#tokens, pending))

    $effect.pre(() => {
      const request = [text, language, theme] as const
      if (language === "text" || !text) untrack(() => this.#clear())
      else if (pending) untrack(() => this.#follow(...request))
      else untrack(() => this.#colourWhole(...request, source.stillnessMs ?? 0))
    })
    $effect(() => () => this.#stop())
  }

  #follow(text: string, language: CodeLanguage, theme: HighlighterTheme): void {
    const look = `${language} ${theme}`
    if (this.#stream?.look === look && this.#stream.tokens.extend(text)) return
    // The old colours stay meanwhile: a closing fence first arrives as code and is then taken back, and must not flash.
    this.#stop()
    const tokens = new TokenStream(startStreamingHighlight(language, theme), (list) => (this.#tokens = list))
    this.#stream = { look, tokens }
    tokens.extend(text)
  }

  #colourWhole(text: string, language: CodeLanguage, theme: HighlighterTheme, stillnessMs: number): void {
    if (this.#stream?.look === `${language} ${theme}` && this.#stream.tokens.covers(text)) return
    this.#stop()
    const known = rememberedTokens(text, language, theme)
    if (known) {
      this.#tokens = known
      return
    }
    const isCurrent = this.#latest.begin()
    this.#timer = setTimeout(async () => {
      // Plain code is as readable, so a failure is not reported.
      const tokens = await highlightCode(text, language, theme).catch(() => undefined)
      if (tokens && isCurrent()) this.#tokens = tokens
    }, stillnessMs)
  }

  #clear(): void {
    this.#stop()
    this.#tokens = []
  }

  #stop(): void {
    clearTimeout(this.#timer)
    this.#latest.invalidate()
    this.#stream?.tokens.close()
    this.#stream = undefined
  }
}
