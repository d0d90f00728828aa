// The channels of the in-app browser. A value that they cannot use is answered with false, or with nothing.
import { openProjectBrowser } from "../../project-files/project-browser.ts"
import type { Shell } from "../../shell/contract.ts"
import { isBrowserPartition } from "../../shell/url-rules.ts"
import { parseBrowserTarget } from "../../util/browser-target.ts"
import { isNonNegativeSafeInteger } from "../../util/integers.ts"
import { unavailable } from "../../util/unavailable.ts"
import type { Handlers } from "../handler.ts"
import { browserScreenshotCrop, safeBrowserUrl } from "../requests/browser.ts"
import { MAX_ATTACHMENT_SIZE_BYTES } from "../requests/chat.ts"
import { bytesInput, recordInput } from "../requests/input.ts"
import type { Workspaces } from "../workspaces.ts"

const SCREENSHOT_FILE = { fileName: "browser-screenshot.png", filter: { name: "PNG image", extensions: ["png"] } }

export const browserHandlers = ({ shell, workspaces }: { shell: Shell; workspaces: Workspaces }) =>
  ({
    "browser:annotation-preload": () => shell.app.annotationScriptUrl,

    "browser:open-external": async (_, value) => {
      const url = safeBrowserUrl(value)
      // From here on the checked `url` is used and not the page's `value`, so what opens is
      // exactly what was checked.
      if (!url) return false
      await shell.system.openUrl(url)
      return true
    },

    "browser:capture-screenshot": async ({ page }, viewID, area) => {
      const crop = browserScreenshotCrop(area)
      // A missing crop can mean that no area was given or that the area was bad. Without the
      // second test a bad area would capture the whole view.
      if (!isNonNegativeSafeInteger(viewID) || (area !== undefined && !crop)) return undefined
      // A view that closes or navigates meanwhile fails the capture; the page says so when it gets nothing.
      const png = await shell.views.capture(page, viewID, crop).catch(() => undefined)
      // Covers a failed capture, an empty image and one too large to attach. The limit applies to
      // the raw bytes; the data URL below is about a third longer.
      if (!png?.length || png.length > MAX_ATTACHMENT_SIZE_BYTES) return undefined
      return { dataUrl: `data:image/png;base64,${Buffer.from(png).toString("base64")}`, size: png.length }
    },

    "browser:save-screenshot": ({ page }, value) => {
      const png = bytesInput(value)
      // Bytes that are not usable give false without opening a save dialog; otherwise the answer
      // is what `saveFile` gives.
      return png !== undefined && shell.system.saveFile(page, SCREENSHOT_FILE, png)
    },

    "browser:open-project": async (_, value) => {
      const request = recordInput(value)
      const { workspace, directory } = await workspaces.resolve(request.workspace)
      // `openProjectBrowser` gets a folder and a target but no machine, so an SSH project must be
      // turned away before its remote path is taken for a local one.
      if (workspace.kind === "ssh") {
        // The target is parsed just to word the message; one that cannot be parsed is reported as
        // files.
        const target = parseBrowserTarget(request.target)
        const asked = target?.kind === "url" ? `адрес из SSH-проекта: ${target.url}` : "файлы SSH-проекта"
        return unavailable(`Встроенный браузер не открывает ${asked}`)
      }
      return openProjectBrowser({ directory, target: request.target })
    },

    "browser:clear-data": async ({ page }, partition) => {
      // The page names the partition itself, so the check must come first, or it could clear data
      // that does not belong to the in-app browser.
      if (!isBrowserPartition(partition)) return false
      await shell.views.clearPartition(page, partition)
      return true
    },
  }) satisfies Handlers
