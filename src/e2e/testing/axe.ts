// Asks `axe-core` what it finds seriously wrong in the real window.
import axe from "axe-core"
import type { Page } from "playwright"

/** One line for each finding. What lies under a modal layer is inert, and is not judged. */
export async function seriousViolations(page: Page, excluded: string[] = []) {
  // Half-faded text would fail the contrast rule. Loops never end, so they are not waited for.
  await page.waitForFunction(() =>
    document.getAnimations().every((it) => it.playState !== "running" || it.effect?.getTiming().iterations !== 1),
  )
  if (await page.evaluate(() => !("axe" in window))) await page.evaluate(axe.source)
  const { violations } = await page.evaluate(
    (exclude) => (Reflect.get(window, "axe") as typeof axe).run({ exclude }),
    excluded,
  )
  return violations
    .filter(({ impact }) => impact === "serious" || impact === "critical")
    .flatMap(({ id, nodes }) => nodes.map((node) => `${id}: ${node.html} ${node.failureSummary}`))
}
