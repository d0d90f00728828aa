// Real files, and a server that merges them as the agent server does.
import { mkdirSync, rmSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { temporaryFolder } from "@zodezidez/core/testing/git-repository"
import { mergeDeep } from "@zodezidez/core/util/merge"
import { expect, it, onTestFinished } from "vitest"
import type { SettableApprovalMode } from "../../../bridge/records/chat.ts"
import { localFileSteps } from "../../config-files/file-steps.ts"
import { startScriptedServer } from "../testing/scripted-server.ts"
import { createApprovalModes } from "./approval-mode.ts"
import { approvalModePermissions } from "./presets.ts"
import { createRememberedRules } from "./remembered-rules.ts"

const { ask, approve, full } = approvalModePermissions
type Permission = object | undefined

/**
 * Sets up one project folder below a folder `top`, with a scripted server that reports the merged
 * rules. The returned helpers change the files and what the server says together, except
 * `discard`, which touches only the file.
 */
async function project(settings: { user?: object; above?: object; isRepository?: boolean } = {}) {
  const { user, isRepository } = settings
  const server = await startScriptedServer()
  onTestFinished(() => void server.close())
  const [userData, top] = [temporaryFolder({}), temporaryFolder({})]
  const directory = join(top, "project")
  mkdirSync(directory)
  // What the server has read, kept apart from the files so that the two can disagree.
  const said: { above?: Permission; own?: Permission } = {}
  // An empty object still writes a file, with an emptied entry; only undefined removes it.
  const write = (folder: string, permission: Permission) =>
    permission
      ? writeFileSync(join(folder, "zodezidez.json"), JSON.stringify({ permission }))
      : rmSync(join(folder, "zodezidez.json"), { force: true })
  server.routes["GET /global/config"] = { body: { permission: user } }
  // A function, so that each request sees the current `said`. The project's own rules are merged
  // last and win over those from above, which win over the user's; a layer that is undefined is
  // skipped.
  server.routes["GET /config"] = () => ({
    body: {
      permission: [said.above, said.own].reduce<Permission>(
        (under, over) => (over ? mergeDeep(under ?? {}, over) : under),
        user,
      ),
    },
  })
  // With "/" the folders above are searched for rules, and what they loosen is cut back. Any other
  // worktree ends that search, so the merged rules count as they are.
  server.routes["GET /path"] = { body: { worktree: isRepository ? top : "/" } }
  server.routes["GET /experimental/session"] = { body: [] }
  server.routes["POST /session"] = { body: { id: "ses_1" } }

  const folder = { workspace: { kind: "local", directory }, directory, files: localFileSteps } as const
  let modes = createApprovalModes(createRememberedRules(userData))
  const sayAbove = (above: Permission) => {
    said.above = above
    write(top, above)
  }
  sayAbove(settings.above)
  return {
    sayAbove,
    say(own: Permission) {
      said.own = own
      write(directory, own)
    },
    /** The server goes by what it has read. */
    discard: () => write(directory, undefined),
    choose: (mode: SettableApprovalMode) => modes.set(server.handle, folder, mode),
    mode: () => modes.get(server.handle, folder),
    // The new instance loses the counting rules held in memory and has only what was remembered in
    // the same `userData` folder.
    restart() {
      modes = createApprovalModes(createRememberedRules(userData))
    },
    /** What a new chat is told about commands, and about other folders. */
    async rules() {
      await modes.createChat(server.handle, folder, "")
      const { permission } = server.asked("POST /session").at(-1)!.body as { permission?: Record<string, string>[] }
      // The last rule that matches decides, so the search runs from the end, and a later "*" beats
      // an earlier rule for the name. Rules for narrower patterns are passed over.
      const last = (name: string) =>
        permission?.findLast((rule) => [name, "*"].includes(rule.permission!) && rule.pattern === "*")?.action
      // Undefined means that the chat was created without rules of its own.
      return permission && [last("bash"), last("external_directory")].join(" ")
    },
  }
}

it.each([
  ["a chosen mode stays when its file is gone", "ask", undefined, "ask"],
  ["a chosen mode stays when its entry is emptied", "ask", {}, "ask"],
  ["rules of the user's own stay", { bash: "ask" }, undefined, "custom"],
  ["full access goes with its file", "full", undefined, "approve"],
  ["a file can allow more", "ask", full, "full"],
  ["a file can allow less", "full", ask, "ask"],
] as const)("after a restart, %s", async (_, before, after, mode) => {
  const { say, choose, mode: now, restart } = await project()
  // Choosing a mode writes the file through the app and remembers it at once; `say` only edits the
  // file, as somebody outside the app would.
  if (typeof before === "string") await choose(before)
  else say(before)
  // This reading makes the app remember edited rules. Without it, the restart would have nothing
  // to hold against the changed file.
  await now()
  say(after)
  // The first start may store a new result, so the second shows that the answer stays the same
  // when it begins from that.
  for (const _ of ["once", "twice"]) {
    restart()
    expect(await now()).toBe(mode)
  }
})

// The last column gives the actions for bash and for other folders. In the first row the folder
// above says "allow allow", but the defaults ask about other folders, so "allow ask" is what
// remains.
it.each([
  ["can't make it looser", { above: full }, undefined, "approve", "allow ask"],
  ["can't beat the user's own rules", { above: approve, user: ask }, undefined, "ask", "ask ask"],
  ["can't add to rules of the project's own", { above: full }, { bash: "ask" }, "custom", "ask ask"],
  ["can make it stricter", { above: ask }, undefined, "ask", "ask ask"],
  ["can do both in one file", { above: { ...full, bash: "ask" } }, undefined, "custom", "ask ask"],
  ["says what counts in its repository", { above: full, isRepository: true }, undefined, "full", "allow allow"],
])("a folder above the project %s", async (_, settings, own, mode, rules) => {
  const { say, mode: now, rules: told } = await project(settings)
  say(own)
  expect([await now(), await told()]).toEqual([mode, rules])
})

it.each([false, true])(
  "a mode outlasts its file below a folder that allows more (one repository: %s)",
  async (isRepository) => {
    const { say, discard, mode, restart } = await project({ above: full, isRepository })
    say(ask)
    await mode()
    // The server still reports "ask" here, as it has not noticed that the file is gone.
    discard()
    expect(await mode()).toBe("ask")
    // Now the server reports "full" from above as well, so after the restart only the remembered
    // rules keep the mode at "ask".
    say(undefined)
    restart()
    expect(await mode()).toBe("ask")
  },
)

it("a folder above that asks no more holds nobody back after a restart", async () => {
  const { sayAbove, mode, restart } = await project({ above: ask })
  expect(await mode()).toBe("ask")
  sayAbove(full)
  restart()
  // The remembered "ask" came from the folder above, so what that folder says now may replace it.
  // Its "full" is still cut back to the defaults, which are "approve".
  expect(await mode()).toBe("approve")
})

it("rules that the server knows are told to it once a folder above says more", async () => {
  const { say, sayAbove, rules } = await project()
  say({ bash: "ask" })
  // The server's own merged rules are the ones that count, so the new chat needs none.
  expect(await rules()).toBeUndefined()
  sayAbove(full)
  expect(await rules()).toBe("ask ask")
})
