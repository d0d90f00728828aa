// The update client of an installed app: it reads `latest.json` under `RADAD_UPDATE_URL`, trusts what the key in
// `RADAD_UPDATE_KEY` has signed, and replaces the app's folder.
import { createHash } from "node:crypto"
import { mkdir, rm, writeFile } from "node:fs/promises"
import { dirname, join } from "node:path"
import { fetch } from "@zodezidez/core/util/fetch"
import type { ShellApp } from "../shell/contract.ts"
import type { UpdateClient, UpdateLog } from "./client.ts"
import { newerRelease, parseUpdateKey, type Release } from "./release.ts"
import { removeReplacedVersion, replaceFolder } from "./replace-folder.ts"

/**
 * Limits the pause, not the whole download: bodyOf restarts the timer at each chunk, so a slow but
 * steady archive may take longer.
 */
const SILENCE_LIMIT_MS = 60_000
const MAX_ANNOUNCEMENT_BYTES = 64 * 1024
const MAX_ARCHIVE_BYTES = 2 * 1024 ** 3

type App = Pick<ShellApp, "isPackaged" | "version" | "paths" | "relaunch">

/** Nothing in a checkout, or without both settings. Throws when a setting is malformed. */
export const createFeedClient = (app: App, log: UpdateLog, env = process.env): UpdateClient | undefined => {
  if (!app.isPackaged || !env.RADAD_UPDATE_URL || !env.RADAD_UPDATE_KEY) return undefined
  // The closing slash keeps the last path segment: `latest.json` resolved against `/feed` gives
  // `/latest.json`, against `/feed/` it gives `/feed/latest.json`.
  const feed = new URL(env.RADAD_UPDATE_URL.replace(/\/?$/, "/"))
  const key = parseUpdateKey(env.RADAD_UPDATE_KEY)
  const archive = join(app.paths.userData, "updates", "release.tar.gz")
  const removeArchive = () => rm(archive, { force: true })
  // Started here but awaited by check. Since download needs a release that check has found, this
  // cleanup can't delete a newly fetched archive. A failure is logged and does not stop the check.
  const tidied = Promise.all([removeReplacedVersion(app.paths.root), removeArchive()]).catch(() => log("warn"))
  let release: Release | undefined

  return {
    async check() {
      await tidied
      const chunks = await Array.fromAsync(bodyOf(new URL("latest.json", feed), MAX_ANNOUNCEMENT_BYTES))
      release = newerRelease(JSON.parse(Buffer.concat(chunks).toString()), key, app.version)
      return release?.version
    },

    async download(onProgress) {
      if (!release) throw new Error("No release was found")
      const digest = createHash("sha256")
      // bodyOf is a generator, so the request starts only when writeFile begins to read. Each
      // chunk is hashed just before it is handed over for writing, so the file needn't be read
      // again.
      const body = bodyOf(new URL(release.file, feed), MAX_ARCHIVE_BYTES, (chunk, percent) => {
        digest.update(chunk)
        onProgress(percent)
      })
      try {
        await mkdir(dirname(archive), { recursive: true, mode: 0o700 })
        await writeFile(archive, body, { mode: 0o600 })
        if (digest.digest("hex") === release.sha256) return
        log("error")
        throw new Error("The archive is not the one that was signed")
      } catch (error) {
        // Removes a partial file as well as a complete one with the wrong digest.
        await removeArchive()
        throw error
      }
    },

    async quitAndInstall() {
      // Must come before the relaunch: when it throws, the app is not restarted and the caller
      // gets the error.
      await replaceFolder(app.paths.root, archive)
      log("info")
      app.relaunch()
    },
  }
}

/** The percentage stays 0 when the answer does not tell its length. */
async function* bodyOf(url: URL, limit: number, onChunk?: (chunk: Uint8Array, percent: number) => void) {
  const abort = new AbortController()
  const silence = setTimeout(() => abort.abort(), SILENCE_LIMIT_MS)
  try {
    const response = await fetch(url, { signal: abort.signal, cache: "no-store" })
    if (!response.ok || !response.body) throw new Error(`The feed answered ${response.status}`)
    // A missing or zero length becomes infinity, and anything received divided by it is 0. With a
    // length of 200, 50 received bytes give 25.
    const length = Number(response.headers.get("content-length")) || Number.POSITIVE_INFINITY
    let received = 0
    for await (const chunk of response.body) {
      silence.refresh()
      received += chunk.length
      if (received > limit) throw new Error("The feed's answer is too long")
      onChunk?.(chunk, Math.min(100, (received / length) * 100))
      yield chunk
    }
  } finally {
    // Also reached when the reader stops early, for example because the disk write failed; the
    // abort then ends the request.
    clearTimeout(silence)
    abort.abort()
  }
}
