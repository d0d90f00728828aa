// The other tests expect the search for secrets to find nothing. Here it must find.
import { spawn } from "node:child_process"
import { randomUUID } from "node:crypto"
import { once } from "node:events"
import { join } from "node:path"
import { temporaryFolder } from "@zodezidez/core/testing/git-repository"
import { expect, onTestFinished, test } from "vitest"
import { placesOf } from "./secrets.ts"

test("a secret is found as text, UTF-16 and base64, on a command line and in the host's output", async () => {
  const secret = randomUUID()
  const files = {
    "deep/.text": `key=${secret}`,
    wide: Buffer.from(secret, "utf16le"),
    ...Object.fromEntries(["a", "ab", "abc"].map((user) => [user, btoa(`${user}:${secret}!`)])),
  }
  const folder = temporaryFolder({ ...files, other: randomUUID() })
  const child = spawn("sh", ["-c", "echo; read _", secret])
  onTestFinished(() => void child.kill())
  await once(child.stdout, "data")

  expect(placesOf({ machine: { output: () => secret } }, secret).sort()).toEqual(
    [
      ...Object.keys(files).map((name) => join(folder, name)),
      ...(process.platform === "linux" ? [`/proc/${child.pid}/cmdline`] : []),
      "the host's output",
    ].sort(),
  )
})
