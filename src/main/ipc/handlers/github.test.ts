/*
 * Runs the GitHub channels end to end against a scripted gh client instead of the real one. The
 * setup puts that client first on the PATH, builds a home folder with several kinds of key files
 * and registers the handlers on a test shell. Each test then sends requests from an opened page
 * and checks the answers, and where it matters also the arguments the client was called with. The
 * PATH is shared by the whole process, so it is restored after every test.
 */
import { symlinkSync } from "node:fs"
import { delimiter, join } from "node:path"
import { temporaryFolder } from "@zodezidez/core/testing/git-repository"
import { isRunning } from "@zodezidez/core/testing/is-running"
import { afterEach, expect, onTestFinished, test, vi } from "vitest"
import { createGitHubLogins } from "../../git/github/logins.ts"
import { DEVICE_URL, scriptedGh } from "../../git/testing/scripted-gh.ts"
import { createTestShell } from "../../testing/shell.ts"
import { registerIpc } from "../register.ts"
import { gitHubHandlers } from "./github.ts"

afterEach(() => void vi.unstubAllEnvs())

/**
 * The commands are shell snippets by gh subcommand, such as auth, api or ssh-key, which let a test
 * script how the client answers.
 */
const setUp = (commands?: Record<string, string>) => {
  const gh = scriptedGh(commands)
  // The scripted folder comes first so that its gh is found before an installed one. The old PATH
  // stays behind it for the programs the snippets need.
  vi.stubEnv("PATH", `${gh.folder}${delimiter}${process.env.PATH}`)
  // Only id.pub should be listed. The others each miss one condition: id lacks the .pub ending,
  // old.pub has the ssh-dss type, and odd.pub has a character that base64 does not allow. The
  // uneven blanks in id.pub test that the key line is tidied.
  const home = temporaryFolder({
    ".ssh/id.pub": "ssh-ed25519  AAAA+/=\t me   here\n",
    ".ssh/id": "ssh-ed25519 AAAA",
    ".ssh/old.pub": "ssh-dss AAAA",
    ".ssh/odd.pub": "ssh-rsa A!A",
  })
  // The target is relative to the .ssh folder, so the link does lead to a good key. It must still
  // be left out of the list.
  symlinkSync("id.pub", join(home, ".ssh/link.pub"))
  const shell = createTestShell({ userData: home })
  const gitHubLogins = createGitHubLogins(shell.system)
  // Registered at once, so that a test that fails halfway does not leave a sign-in process
  // running.
  onTestFinished(gitHubLogins.stop)
  registerIpc(shell, [gitHubHandlers({ shell, gitHubLogins })])
  return { gh, home, seen: shell.seen, page: shell.openPage() }
}

test("two sign-ins of a page share one process, which cancelling ends", async () => {
  const { gh, seen, page } = setUp()
  // Both requests are sent before either is awaited; one after the other would not test sign-ins
  // that overlap.
  const answers = await Promise.all([page.request("git:github-login"), page.request("git:github-login")])
  expect(answers).toEqual(Array(2).fill({ status: "waiting", code: "ABCD-1234" }))
  expect(seen.openedUrls).toEqual([DEVICE_URL])
  const args = "auth login --hostname github.com --git-protocol ssh --web --scopes write:public_key"
  // An array in toMatchObject must match in length too, so this also proves that auth was started
  // only once.
  expect(gh.calls("auth")).toMatchObject([{ args }])
  expect(await page.request("git:github-login-cancel")).toBe(true)
  expect(await page.request("git:github-login-cancel")).toBe(false)
  // Polled, because the process may end slightly after the cancel request is answered.
  await expect.poll(() => isRunning(gh.calls("auth")[0]?.pid)).toBe(false)
})

test("a client that leaves before the code fails the sign-in with its words", async () => {
  // The auth snippet exits before it prints a code. The api snippet prints valid JSON but exits
  // with 1, which shows that the exit status decides and not the output.
  const { page } = setUp({ auth: "echo 'no network' >&2; exit 1", api: "echo '{}'; exit 1" })
  await expect(page.request("git:github-login")).rejects.toThrow("no network")
  expect(await page.request("git:github-login-cancel")).toBe(false)
  expect(await page.request("git:github-auth")).toEqual({ ghAvailable: true, authenticated: false })
})

test("a missing client is named", async () => {
  const { page } = setUp({ api: "echo me" })
  expect(await page.request("git:github-auth")).toEqual({ ghAvailable: true, authenticated: true, login: "me" })
  // The whole PATH is replaced by an empty folder, so that a gh installed on the machine running
  // the tests is not found either.
  vi.stubEnv("PATH", temporaryFolder())
  expect(await page.request("git:github-auth")).toEqual({ ghAvailable: false, authenticated: false })
  await expect(page.request("git:github-login")).rejects.toThrow("GitHub CLI не установлен")
})

test("only real public keys are listed and uploaded", async () => {
  // In "ssh-key add <path> --title <title>" the fifth argument is the title, so the client fails
  // only for the title "refused".
  const { gh, home, page } = setUp({ "ssh-key": '[ "$5" != refused ]' })
  expect(await page.request("git:ssh-keys")).toEqual([
    { id: "id.pub", name: "id.pub", type: "ssh-ed25519", comment: "me here", publicKey: "ssh-ed25519 AAAA+/= me here" },
  ])
  const upload = (keyID: string, title: unknown) => page.request("git:ssh-key-upload", { keyID, title })
  // The file exists, but it is no listed public key, so its name is not accepted as a key id.
  await expect(upload("id", "")).rejects.toThrow("Публичный SSH-ключ не найден")
  await expect(upload("id.pub", 1)).rejects.toThrow("Некорректный SSH-ключ")
  // One character over the limit of 120.
  await expect(upload("id.pub", "x".repeat(121))).rejects.toThrow("длиннее 120")
  // A blank title falls back to a default that ends in the key's name, and in the next upload the
  // line break becomes a single space.
  await upload("id.pub", " ")
  await upload("id.pub", "a\r\nb")
  const add = `ssh-key add ${home}/.ssh/id.pub --title`
  // Just two calls are expected: the three uploads refused above must fail before the client is
  // started.
  expect(gh.calls("ssh-key").map(({ args }) => args)).toEqual([`${add} Zodez Idez · id.pub`, `${add} a b`])
  await expect(upload("id.pub", "refused")).rejects.toThrow("Не удалось добавить ключ в GitHub")
})
