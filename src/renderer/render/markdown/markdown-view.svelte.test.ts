/*
 * Renders the markdown component in a browser and reads the page back through selectors. The tests
 * cover what untrusted markup turns into, search marks, the fading of streamed words, and the
 * colouring of code while it grows. The appearance store is shared between them, and streaming is
 * played by rendering again with a longer text.
 */
import { afterEach, expect, test, vi } from "vitest"
import { render } from "vitest-browser-svelte"
import "../../testing/styles.ts"
import { appearanceStore } from "../appearance/appearance-store.svelte.ts"
import MarkdownView from "./markdown-view.svelte"

const all = (selector: string) => [...document.querySelectorAll<HTMLElement>(selector)]
const texts = (selector: string) => all(selector).map((element) => element.textContent)
/**
 * Gives undefined as long as no span in a code block holds the word, so a poll can wait for the
 * colours.
 */
const colourOf = (word: string) => all("pre span").find((span) => span.textContent.includes(word))?.style.color

afterEach(() => {
  // One test fakes the timeouts, and a poll in a later one would hang on them.
  vi.useRealTimers()
  appearanceStore.setCodeTheme("vs-code-plus")
})

test("markup shows as text, a script link leads nowhere, and no image is made", async () => {
  const text =
    "<script>alert(1)</script>\n\na<b>b</b>  & [c](javascript:alert(1))![d](https://example.com/d.png)**e**`<f>`"
  await render(MarkdownView, { text })
  // The link leaves its text "c", the image its alternative text "d" and the bold part "e", hence
  // "cde" before the code.
  expect(texts("p")).toEqual(["<script>alert(1)</script>", "a<b>b</b>  & cde<f>"])
  expect(all(".markdown :is(script, b, img)")).toEqual([])
  expect(all("a")[0]?.getAttribute("href")).toBe("#")
})

test("lists keep their start, lines their breaks, and the search marks all but tables", async () => {
  await render(MarkdownView, { text: "3. Шлюз\nи шлюзы\n\n| шлюз |\n|-|\n| шлюз |", searchQuery: "шлюз" })
  expect(document.querySelector("ol")?.start).toBe(3)
  expect(all("li br")).toHaveLength(1)
  expect(texts("[data-chat-search-match]")).toEqual(["Шлюз", "шлюз"])
})

test("only arriving words fade in, and they settle in order", async () => {
  // Only timeouts are faked. The room for further fades is reckoned with performance.now, which
  // runs on.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] })
  const view = await render(MarkdownView, { text: "Было", pending: true, settleStreamingText: true })
  const [paragraph] = all("p")
  expect(texts(".fading")).toEqual([])

  await view.rerender({ text: "Было раз два" })
  await view.rerender({ text: "Было раз два!" })
  // The first chunk has three segments and settles after 220 + 2 × 12 = 244 ms, the "!" after 220.
  // At 225 the "!" is done but waits for the words before it; at 250 both have settled.
  await vi.advanceTimersByTimeAsync(225)
  expect(texts(".fading")).toEqual([" ", "раз ", "два", "!"])
  await vi.advanceTimersByTimeAsync(25)
  expect(texts(".fading")).toEqual([])
  expect(paragraph?.textContent).toBe("Было раз два!")

  // This does not begin with the text seen so far, so it counts as rewritten and shows without a
  // fade.
  await view.rerender({ text: "Иначе" })
  expect(texts(".fading")).toEqual([])
  await view.rerender({ text: "Иначе всё" })
  await view.rerender({ pending: false })
  expect([texts(".fading"), paragraph?.textContent, vi.getTimerCount()]).toEqual([[], "Иначе всё", 0])
})

test("text that was finished does not fade in when its message goes on", async () => {
  const view = await render(MarkdownView, { text: "Было" })
  await view.rerender({ pending: true })
  expect([texts("p"), texts(".fading")]).toEqual([["Было"], []])
})

test("streamed code takes colours, always spells its text, and follows the code theme and its contrast", async () => {
  const view = await render(MarkdownView, { text: "```TSX a.tsx\nconst a", pending: true })
  expect(texts("pre")).toEqual(["const a"])
  // Code shows plain at first. The first colours wait for the grammar to be compiled, hence the
  // long limit here and for the whole test.
  await expect.poll(() => colourOf("const"), { timeout: 50_000 }).toBeTruthy()
  const keyword = colourOf("const")

  // A single backtick is still code, while three close the fence and drop out of the text. Neither
  // may cost "const" its colour.
  for (const [tail, code] of [
    ["\n\nreturn 1\n`", "const a\n\nreturn 1\n`"],
    ["\n\nreturn 1\n```", "const a\n\nreturn 1"],
  ]) {
    await view.rerender({ text: `\`\`\`TSX a.tsx\nconst a${tail}` })
    expect([texts("pre"), colourOf("const")]).toEqual([[code], keyword])
  }
  await view.rerender({ pending: false })
  await expect.poll(() => colourOf("return")).toBe(keyword)
  await expect.element(view.getByText("typescript")).toBeVisible()

  appearanceStore.setCodeTheme("proof")
  appearanceStore.setContrast(50)
  // With the same theme, the contrast alone moves this red from rgb(215, 58, 73) to rgb(237, 41,
  // 59), so code that is already coloured must be coloured again.
  await expect.poll(() => colourOf("const")).toBe("rgb(215, 58, 73)")
  appearanceStore.setContrast(100)
  await expect.poll(() => colourOf("const")).toBe("rgb(237, 41, 59)")
}, 90_000)
