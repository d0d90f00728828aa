/** A composer area over the in-page host, with a draft of its own. A test changes the returned properties. */
import "./styles.ts"
import { mount, unmount } from "svelte"
import { expect, onTestFinished } from "vitest"
import { page } from "vitest/browser"
import ComposerArea from "../chat/composer-area/composer-area.svelte"
import type { ComposerAreaProps } from "../chat/composer-area/props.ts"
import { toasts } from "../kit/toast/toasts.svelte.ts"
import { answered } from "./app.ts"
import { accountModel, workspace } from "./records.ts"

/**
 * A locator searches the page anew at each use, so it can be made before any area is mounted.
 */
export const input = page.getByRole("textbox", { name: "Сообщение" })

export async function showArea(given: ComposerAreaProps = {}) {
  for (const { id } of toasts.items) toasts.dismiss(id)
  // The setters write back into this same reactive object, as a parent component would:
  // `setPrompt("x")` sets `props.prompt`, and the mounted area follows. `given` is spread last, so
  // a setter passed by a test replaces the one here, and the draft then changes only if that
  // setter does it.
  const props: ComposerAreaProps = $state({
    workspace,
    selectedDirectory: workspace.directory,
    models: [accountModel("test-model")],
    modelID: "test-model",
    setPrompt: (prompt) => void Object.assign(props, { prompt }),
    setAttachments: (attachments) => void Object.assign(props, { attachments }),
    setStagedDocuments: (stagedDocuments) => void Object.assign(props, { stagedDocuments }),
    ...given,
  })
  const target = document.body.appendChild(document.createElement("div"))
  // The fixed width keeps the layout the same whatever the width of the viewport.
  target.style.cssText = "position: absolute; bottom: 0; width: 760px"
  const area = mount(ComposerArea, { target, props })
  onTestFinished(async () => {
    await unmount(area)
    target.remove()
  })
  // Lets the bridge calls made while mounting get their answers first.
  await answered()
  // Keys that come before the next frame would go elsewhere.
  if (given.focusRequest) await expect.element(input).toHaveFocus()
  return props
}
