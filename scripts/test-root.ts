// One temporary folder for everything that a test run writes, removed when the run ends.
import { mkdtempSync, rmSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"

export const setup = () => {
  const root = mkdtempSync(join(tmpdir(), "zodezidez-test-"))
  process.env.TEST_ROOT = root
  return () => rmSync(root, { recursive: true, force: true, maxRetries: 3 })
}
