// Decides which address the in-app browser may load for a local project: one of its HTML files, or a site that answers.

import { basename, join, resolve } from "node:path"
import { pathToFileURL } from "node:url"
import { fetch } from "@zodezidez/core/util/fetch"
import type { ProjectBrowserResult } from "../../bridge/records/browser.ts"
import type { BrowserTarget } from "../../bridge/records/chat.ts"
import { isHtmlPath, parseBrowserTarget } from "../util/browser-target.ts"
import { isLoopbackUrl } from "../util/network.ts"
import { unavailable } from "../util/unavailable.ts"
import { realPathOf, statOf } from "./disk.ts"
import { locate } from "./locate.ts"
import { existingProjectDirectory } from "./project-directory.ts"

const PROBE_TIMEOUT_MS = 900

type Target<Kind> = Extract<BrowserTarget, { kind: Kind }>

/**
 * Whether a site answers in time. A refused connection and a timeout both throw, and count as no.
 */
async function probeUrl(url: string, timeout: number) {
  try {
    const response = await fetch(url, { signal: AbortSignal.timeout(timeout) })
    // Only the status matters, so the body is dropped instead of downloaded.
    await response.body?.cancel()
    // A 404 still proves that a server is there, while a 503 counts as not answering.
    return response.status < 500
  } catch {
    return false
  }
}

async function openUrlTarget(target: Target<"url">, timeout: number): Promise<ProjectBrowserResult> {
  const { url, source } = target
  const isLocal = isLoopbackUrl(url)
  // Any program may listen on this machine; the agent's word alone does not make it the project's.
  if (isLocal && source === "agent") return unavailable(`Локальный URL от агента не привязан к проекту: ${url}`)
  // Only an address that is both local and verified skips the probe. A verified address elsewhere
  // must still answer.
  const answers = (isLocal && source === "verified") || (await probeUrl(url, timeout))
  return answers ? { status: "ready", url, target } : unavailable(`URL не отвечает: ${url}`)
}

async function openStaticFileTarget(project: string, target: Target<"static-file">): Promise<ProjectBrowserResult> {
  // A relative path starts at the project and an absolute one stays as it is. `../secret.html`
  // thus becomes a full path, which `locate` then finds to be outside.
  const filePath = resolve(project, target.filePath)
  // `project` may still contain links, so `locate` gets its real path as the root.
  const place = await locate(await realPathOf(project), filePath)
  if (place === "outside") return unavailable(`Файл находится вне проекта: ${target.filePath}`)
  // By its name alone: a "#" in the name of a folder above is no fragment.
  if (place === "missing" || !place.stats.isFile() || !isHtmlPath(basename(filePath))) {
    return unavailable(`HTML-файл не найден: ${target.filePath}`)
  }
  // The URL and the returned target carry the same absolute path, built on the project's path with
  // its links left as they are.
  return { status: "ready", url: pathToFileURL(filePath).href, target: { ...target, filePath } }
}

/**
 * The start page is looked for only as `index.html` directly in the project. When found, it still
 * passes the checks of `openStaticFileTarget`, so a folder of that name is refused there.
 */
async function openStaticProjectFile(project: string) {
  const filePath = join(project, "index.html")
  if (!(await statOf(filePath))) return unavailable("HTML-файл проекта не найден. Укажите готовый URL вручную.")
  return openStaticFileTarget(project, { kind: "static-file", filePath, source: "detected" })
}

export async function openProjectBrowser(
  request: { directory: string; target?: unknown },
  probeTimeout = PROBE_TIMEOUT_MS,
): Promise<ProjectBrowserResult> {
  const project = await existingProjectDirectory(request.directory)
  if (!project) return unavailable("Папка проекта не найдена")
  // Only a target left out means the project's start page. An explicit null goes to the parser and
  // is refused as malformed.
  const target = parseBrowserTarget(request.target === undefined ? { kind: "project" } : request.target)
  if (!target) return unavailable("Некорректный browser target")
  if (target.kind === "url") return openUrlTarget(target, probeTimeout)
  return target.kind === "project" ? openStaticProjectFile(project) : openStaticFileTarget(project, target)
}
