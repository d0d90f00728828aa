/** Asks `axe-core` what it finds wrong on the page as it stands. */
import axe from "axe-core"
import "./styles.ts"

/** These judge a whole page, and a test shows only a piece of one. */
const PAGE_RULES = ["region", "landmark-one-main", "page-has-heading-one", "document-title", "html-has-lang"]

/** One line for each finding, so that `expect(await axeViolations()).toEqual([])` names what to mend. */
export async function axeViolations(root: Element = document.body, ignoredRules: string[] = []): Promise<string[]> {
  await settleMotion()
  const rules = Object.fromEntries([...PAGE_RULES, ...ignoredRules].map((rule) => [rule, { enabled: false }]))
  const { violations } = await axe.run(root, { rules })
  return violations.flatMap(({ id, nodes }) => nodes.map((node) => `${id}: ${node.html} ${node.failureSummary}`))
}

/** Half-faded text would fail the contrast rule. Loops never end, so they are not waited for. */
async function settleMotion(): Promise<void> {
  const isMoving = (animation: Animation) =>
    animation.playState === "running" && animation.effect?.getTiming().iterations !== Number.POSITIVE_INFINITY
  do await new Promise(requestAnimationFrame)
  while (document.getAnimations().some(isMoving))
}
