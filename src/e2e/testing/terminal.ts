// A terminal tab of the real app, worked by keys and read from the screen.
import type { Panel } from "./panel.ts"

/** Always the panel's active tab. */
export function terminalOf(panel: Panel) {
  const region = panel.view.getByRole("region", { name: "Терминал" })
  const input = region.getByRole("textbox")
  const rows = region.locator(".xterm-rows > div")
  const line = (text: string | RegExp) => rows.filter({ hasText: text }).last()
  let questions = 0

  async function run(command: string) {
    await input.focus()
    await input.page().keyboard.insertText(command)
    await input.press("Enter")
  }

  return {
    region,
    input,
    rows,
    line,
    run,
    /** What the shell makes of `expression`, such as `$(stty size)`. */
    async ask(expression: string) {
      const answer = new RegExp(`answer${++questions}=(.*);`)
      // The quotes keep the echoed command from looking like its answer.
      await run(`echo ans""wer${questions}="${expression};"`)
      return (await line(answer).innerText()).replaceAll("\u00a0", " ").match(answer)![1]!
    },
  }
}
