/*
 * Each row gives a filename, a language and the icon that must win; many names would fit several
 * rules, so the table guards the order of the rules as well as the parsing of paths.
 */
import { expect, test } from "vitest"
import { fileType } from "./file-type.ts"

test.each([
  ["src/App.svelte", "", "svelte"],
  ["docker-compose.yml", "", "docker"],
  ["vite.config.ts", "", "vite"],
  ["docker/package.json", "", "nodejs"],
  ["tsconfig.json", "", "braces"],
  [".env.local", "", "config"],
  [".npmrc", "", "config"],
  ["environment.png", "", "picture"],
  [".gitkeep", "", "git"],
  ["https://host/Report.PDF?x=a.ts#b", "", "pdf"],
  ["C:\\vite\\data.CSV", "", "csv"],
  ["Makefile", "", "text"],
  ["main.", "", "text"],
  ["", " Python ", "python"],
  ["", "tsx", "text"],
])("%j in %j is marked as %s", (filename, language, icon) => {
  expect(fileType(filename, language).icon).toBe(icon)
})
