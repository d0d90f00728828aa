// The whole page over the in-page host, for tests that work it by roles and texts.
import "./styles.ts"
import { page } from "vitest/browser"
import { render } from "vitest-browser-svelte"
import type { AccountProfile } from "../../bridge/records/account.ts"
import { toasts } from "../kit/toast/toasts.svelte.ts"
import Page from "../shell/page.svelte"
import { hiddenProjectKeys, pinnedChatKeys, pinnedProjectKeys } from "../state/stored-keys.ts"
import { createDesktop } from "./desktop.ts"
import type { HostRecords } from "./scripted-agent.ts"
import type { DesktopScript } from "./scripted-desktop.ts"

export const profile: AccountProfile = {
  name: "Анна",
  email: "anna@example.com",
  image: "",
  tokensBalance: 1500,
  unlimitedUntil: "",
}

export const sidebar = page.getByRole("complementary", { name: "Проекты и чаты" })
/**
 * The title is used as a pattern and anchored only at the start, so the row may have more text
 * after it. "Чат a" therefore also finds "Чат ab".
 */
export const chatRow = (title: string) => sidebar.getByRole("button", { name: new RegExp(`^${title}`) })

/** Signed in, unless the script says otherwise. */
export async function openWindow(records: Partial<HostRecords> = {}, script: DesktopScript = {}) {
  // Clearing the storage is not enough: the key sets and toasts live in modules that stay loaded
  // between tests, so they are reset as well.
  localStorage.clear()
  for (const keys of [pinnedProjectKeys, pinnedChatKeys, hiddenProjectKeys]) keys.reset()
  for (const { id } of toasts.items) toasts.dismiss(id)
  // The bridge must be in place before the page renders and makes its first calls. The host has no
  // methods of its own for these four, and an unscripted call fails.
  const desktop = createDesktop(records, {
    getAuthStatus: () => ({ authenticated: true, profile }),
    getInboxState: () => ({ revision: 0 }),
    getUpdateStatus: () => ({ status: "idle" }),
    cancelSignIn: () => true,
    ...script,
  })
  // Set before rendering, so the first layout already has this size.
  await page.viewport(1100, 700)
  const { container } = await render(Page)
  container.style.height = "100%"
  return desktop
}
