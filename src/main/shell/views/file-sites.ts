/**
 * A view cannot load `file:` addresses, so a local folder is shown as a site that only that view can reach. Its pages
 * have modules and local storage, but get files only as documents, styles, scripts and media: never as data to read.
 */

import { createHmac } from "node:crypto"
import { readFile, realpath } from "node:fs/promises"
import { dirname, isAbsolute, join, relative, sep } from "node:path"
import { fileURLToPath, pathToFileURL } from "node:url"
import type { Protocol } from "devtools-protocol"
import { contentTypeOf } from "../page/content-type.ts"

export const FILE_SITE_PATTERN = "http://*.file.localhost/*"

const SERVED: Protocol.Network.ResourceType[] = ["Document", "Stylesheet", "Script", "Image", "Font", "Media"]

/** Both addresses end in a slash. */
export interface FileSite {
  folder: string
  folderUrl: string
  siteUrl: string
}

// Not `contains` of core: its module would load the full table of content types before the window opens.
function isInside(folder: string, file: string) {
  const way = relative(folder, file)
  return !isAbsolute(way) && way.split(sep)[0] !== ".."
}

/** The site of a `file:` address, and the address within it. */
export function siteOf(fileUrl: string, projectDirectory: string | undefined, salt: string) {
  const url = new URL(fileUrl)
  const file = fileURLToPath(url)
  const folder = projectDirectory && isInside(projectDirectory, file) ? projectDirectory : dirname(file)
  const folderUrl = pathToFileURL(join(folder, sep)).href
  const label = createHmac("sha256", salt).update(folderUrl).digest("hex").slice(0, 32)
  const site: FileSite = { folder, folderUrl, siteUrl: `http://${label}.file.localhost/` }
  return { site, url: site.siteUrl + pathToFileURL(file).href.slice(folderUrl.length) + url.search + url.hash }
}

/** Fails for whatever the view may not have. */
export async function readSiteFile(
  sites: Iterable<FileSite>,
  request: { url: string; resourceType: Protocol.Network.ResourceType; isMainFrame: boolean },
) {
  const site = [...sites].find(({ siteUrl }) => request.url.startsWith(siteUrl))
  if (!site || !SERVED.includes(request.resourceType)) throw new Error("Not served")
  const path = new URL(request.url).pathname.replace(/\/$/, "/index.html")
  const file = await realpath(fileURLToPath(new URL(`.${path}`, site.folderUrl)))
  if (!isInside(await realpath(site.folder), file)) throw new Error("Outside the folder")
  const headers = {
    "content-type": contentTypeOf(file),
    "cache-control": "no-store",
    "x-content-type-options": "nosniff",
    // The site's name is its only lock.
    "referrer-policy": "same-origin",
    // A frame of the site's own origin would let its parent read any file as text.
    ...(request.resourceType === "Document" &&
      !request.isMainFrame && { "content-security-policy": "sandbox allow-scripts" }),
  }
  return { headers, body: await readFile(file) }
}
