import { join } from "node:path"
import { temporaryFolder } from "@zodezidez/core/testing/git-repository"
import { expect, it, vi } from "vitest"
import { expandSshPath } from "./expand-path.ts"
import { listSshConnectionProfiles } from "./profiles.ts"

const opened = vi.hoisted((): string[] => [])
vi.mock("node:fs/promises", async (original) => {
  const real = await original<typeof import("node:fs/promises")>()
  const readdir = (...args: Parameters<typeof real.readdir>) => {
    opened.push(String(args[0]))
    return real.readdir(...args)
  }
  return { ...real, readdir }
})

async function profilesOf(config: string, files: Record<string, string> = {}) {
  const home = temporaryFolder({ ".ssh/config": config, ...files })
  return { home, profiles: await listSshConnectionProfiles(join(home, ".ssh")) }
}

it("gives each alias the first value that applies to it", async () => {
  const { home, profiles } = await profilesOf(`
User everyone # not this\r
Host web db !bastion
  Port 70000
  User late
Host W?B
  HostName 10.0.0.5
  IdentityFile "~/my keys/id"
Match all
  Port 1
Host * !db
  HostName other
  Port 2222
Host web`)
  expect(profiles).toEqual([
    { name: "web", host: "10.0.0.5", username: "everyone", port: 2222, privateKeyPath: join(home, "my keys/id") },
    { name: "db", host: "db", username: "everyone" },
  ])
})

it("reads included files once and in sorted order, and no folder deeper than the pattern", async () => {
  const { home, profiles } = await profilesOf("Include d/* [z-a] missing\nInclude ~/*/x all/**.conf\nHost last", {
    ".ssh/d/b": "Host b\nInclude ../config",
    ".ssh/d/a": "Host a",
    ".ssh/all/one/two/c.conf": "Host c",
    "work/x": "Host x",
    "work/deep/x": "Host deep",
  })
  expect(profiles.map(({ name }) => name)).toEqual(["a", "b", "c", "x", "last"])
  expect(opened).toContain(join(home, "work"))
  expect(opened).not.toContain(join(home, "work/deep"))
})

it("has no profiles without a configuration", async () => {
  expect(await listSshConnectionProfiles(temporaryFolder())).toEqual([])
})

it.each([
  [" ", ""],
  ["~/k", "/h$&/k"],
  ["$home/k", "/h$&/k"],
  ["%USERPROFILE%/k", "/h$&/k"],
  ["~other/k", "/h$&/~other/k"],
  ["/k", "/k"],
])("expands %j to %j", (value, path) => expect(expandSshPath(value, "/h$&")).toBe(path))
