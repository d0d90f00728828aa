// What the window has to load before it shows anything, by the manifest of the real build.
import { globSync, readFileSync } from "node:fs"
import { join } from "node:path"
import type { Manifest } from "vite"
import { expect, it } from "vitest"
import { ensureBuilt } from "../../scripts/build/index.ts"

const { page } = await ensureBuilt(["page"])
const manifest: Manifest = JSON.parse(readFileSync(join(page, ".vite/manifest.json"), "utf8"))
const read = (file: string) => readFileSync(join(page, file), "utf8")

/**
 * Follows the static imports in the manifest, which the browser loads along with the entry. Chunks
 * behind a dynamic `import()` are listed apart from these and are not followed.
 */
function chunksOf(entry: string) {
  // A set is iterated to its end, also through what is added on the way.
  const chunks = new Set([entry])
  for (const chunk of chunks) for (const imported of manifest[chunk]?.imports ?? []) chunks.add(imported)
  return chunks
}
const scriptOf = (chunks: Set<string>) => [...chunks].map((chunk) => read(manifest[chunk]!.file)).join("")

const firstChunks = chunksOf("index.html")
const firstScript = scriptOf(firstChunks)

// Counted in bytes, not characters: a Cyrillic letter takes two in UTF-8.
it("is less than 900 KB of script", () => expect(Buffer.byteLength(firstScript)).toBeLessThan(900_000))

it.each(["settings/settings-page.svelte", "action-tabs/action-tabs-panel.svelte"])("leaves %s for later", (source) => {
  // Without this line a renamed source would pass the next check, simply by being absent from the
  // manifest.
  expect(manifest[source]).toMatchObject({ isDynamicEntry: true })
  expect(firstChunks).not.toContain(source)
})

it.each([
  ["highlighter", "ShikiError"],
  ["editor", "MonacoEnvironment"],
  ["terminal", "xterm-helper-textarea"],
])("holds nothing of the %s", (_, mark) => {
  const scripts = globSync("assets/*.js", { cwd: page })
  // The mark must turn up somewhere in the build, or its absence from the first script would prove
  // nothing.
  expect(scripts.some((file) => read(file).includes(mark))).toBe(true)
  expect(firstScript.includes(mark)).toBe(false)
})

it("loads nothing of the editor with the settings", () =>
  expect(scriptOf(chunksOf("settings/settings-page.svelte")).includes("MonacoEnvironment")).toBe(false))
