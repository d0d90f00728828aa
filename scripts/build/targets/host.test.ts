/*
 * Bundles the real host into a temporary folder and checks the list of inputs that the builder
 * answers, since a file absent from it could change without causing a new build.
 */
import { mkdtempSync } from "node:fs"
import { tmpdir } from "node:os"
import { join, relative } from "node:path"
import { expect, it } from "vitest"
import { root } from "../paths.ts"
import { buildHost } from "./host.ts"

it("counts the page scripts and the linked packages among the host's sources", async () => {
  const inputs = (await buildHost(mkdtempSync(join(tmpdir(), "host-")))).map((file) => relative(root, file))
  const sources = ["src/main/app/services.ts", "src/bridge/annotation/index.ts", "packages/core/src/util/fetch.ts"]
  expect(inputs).toEqual(expect.arrayContaining(sources))
})
