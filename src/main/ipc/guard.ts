// Admits a request only from the app's own page, in the main frame of a window that is still there.
import type { Shell, ShellPage } from "../shell/contract.ts"
import { assertTrustedRendererUrl } from "../shell/url-rules.ts"

export const assertTrustedPage = (shell: Pick<Shell, "app">, page: ShellPage) => {
  assertTrustedRendererUrl(page.url, shell.app.origin)
  if (page.isDestroyed || !page.isMainFrame) throw new Error("IPC-запрос отклонён: недоверенный frame")
}
