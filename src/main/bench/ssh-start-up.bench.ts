// Git on a host where every login shell takes long to start, as nvm or conda in `.bashrc` make it: what the user waits
// for in the Git tab, against three such starts.
import { writeFileSync } from "node:fs"
import { join } from "node:path"
import { type Bench, median, timed } from "@zodezidez/core/testing/bench"
import { repository } from "@zodezidez/core/testing/git-repository"
import { connectedClient, withConnection } from "../ssh/connection/connection.ts"
import { bareCommand } from "../ssh/testing/bare-command.ts"
import { testService } from "../ssh/testing/service.ts"
import { hasSshd, NO_SSHD, startTestHost, type TestHost } from "../ssh/testing/test-host.ts"
import { connectRequest } from "../ssh/workspaces/request.ts"

const ROUNDS = 5
const START_UP_S = 0.85
const ALLOWED_STARTS = 3

const allowed = (host: TestHost) =>
  withConnection(connectedClient(connectRequest(host.fields("/a")).access), async (connection) => {
    for (let start = 0; start < ALLOWED_STARTS; start++) await bareCommand(connection)
  })

export const bench: Bench = async () => {
  if (!hasSshd) return NO_SSHD
  const host = await startTestHost({ shell: "/bin/bash" })
  writeFileSync(join(host.home, ".bashrc"), `sleep ${START_UP_S}\n`)
  const service = testService()
  try {
    const repo = repository({ a: "0\n", b: "0\n" })
    const git = (await service.git(await service.add(host.fields(repo.path))))!
    const diff = (path: string) => git.reviewFileDiff({ path, section: "changes" })

    /** Each asks what the page asks. The branch is on show before the tab is opened. */
    const steps: Readonly<Record<string, () => Promise<unknown>>> = {
      "the branch, with the sign-in": git.branches,
      "Git tab": () => Promise.all([git.review().then(() => diff("a")), git.remote()]),
      "a difference": () => diff("b"),
      "a commit": async () => {
        await git.review()
        await git.change({ action: "stage", path: ["a", "b"] })
        await git.commit("work", (await git.review()).basis)
        await git.review()
      },
    }
    const times = new Map(Object.keys(steps).map((name) => [name, [] as number[]]))
    const limits: number[] = []
    for (let round = 0; round < ROUNDS; round++) {
      repo.write({ a: `${round}\n1`, b: `${round}\n1` })
      limits.push(await timed(() => allowed(host)))
      for (const [name, step] of Object.entries(steps)) times.get(name)?.push(await timed(step))
      // The next round signs in anew.
      await service.stop()
    }
    return [...times].map(([name, list]) => ({
      what: `SSH, slow start-up files, ${name}`,
      value: Math.round(median(list)),
      baseline: [`a connection and ${ALLOWED_STARTS} bare commands`, Math.round(median(limits))],
      aim: { times: 1 },
    }))
  } finally {
    await service.stop()
    await host.close()
  }
}
