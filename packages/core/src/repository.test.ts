import { expect, it } from "vitest"
import * as Repository from "./repository.ts"

it.each([
  ["git+https://Host.org/team/app.git#readme/", "host.org/team/app", "https://Host.org/team/app.git"],
  ["github:owner/repo", "owner/repo", "https://github.com/owner/repo.git"],
  [" owner/repo/ ", "owner/repo", "https://github.com/owner/repo.git"],
  ["ssh://git@github.com/owner/repo", "owner/repo", "https://github.com/owner/repo.git"],
  ["git@github.com:owner/repo.git", "owner/repo", "git@github.com:owner/repo.git"],
  ["host.org/app", "host.org/app", "https://host.org/app.git"],
  ["file:///srv/app.git", "/srv/app.git", "file:///srv/app.git"],
])("reads %s", (text, label, remote) => {
  expect(Repository.parse(text)).toMatchObject({ label, remote })
})

it.each([
  ...["", "word", "team/sub/app", "host:a/../b", "-host:a", "ext::sh -c x", "file://other/a"],
  ...["u@..:snapshot", "https://../x", "../x", "./x", "u@.:x"],
])("refuses %j", (text) => {
  expect(Repository.parse(text)).toBeUndefined()
  expect(() => Repository.parseRemote(text)).toThrow(Repository.InvalidReferenceError)
})

it("gives each port and each branch a folder of its own", () => {
  const reference = Repository.parseRemote("https://h.org:8443/a/b")
  expect(Repository.cachePath("/repos", reference, "feat/x")).toBe("/repos/h.org/8443/a/b@feat%2Fx")
})

it("takes no branch that Git could read as something else", () => {
  expect(["release/1.2_x", "-x", "a..b", "a b"].filter(Repository.isValidBranch)).toEqual(["release/1.2_x"])
})
