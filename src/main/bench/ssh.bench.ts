// A remote server's start and a remote review on the test host, against their local twins and SSH's own costs.
import { type Bench, median } from "@zodezidez/core/testing/bench"
import { repository } from "@zodezidez/core/testing/git-repository"
import { ensureBuilt } from "../../../scripts/build/index.ts"
import { localGit } from "../git/local-git.ts"
import { createLocalServer } from "../server/local-server.ts"
import { testNeeds } from "../server/testing/needs.ts"
import { connectedClient, withConnection } from "../ssh/connection/connection.ts"
import { bareCommand } from "../ssh/testing/bare-command.ts"
import { testService } from "../ssh/testing/service.ts"
import { hasSshd, NO_SSHD, startTestHost } from "../ssh/testing/test-host.ts"
import { connectRequest } from "../ssh/workspaces/request.ts"

/**
 * Times the start of a remote server and a remote review against baselines put together from
 * smaller measurements. The first start is timed alone, then `measure` runs the start tasks with a
 * full stop after each, and at last the reviews against a server that stays up.
 */
const ROUNDS = 9

/** The medians of tasks that take turns, so that a busy moment of the machine hits all alike. */
async function measure(tasks: (() => Promise<unknown>)[], afterEach?: () => Promise<unknown>) {
  const times = tasks.map((): number[] => [])
  for (let round = 0; round < ROUNDS; round++) {
    for (const [index, task] of tasks.entries()) {
      const begin = performance.now()
      await task()
      times[index]?.push(performance.now() - begin)
      // Runs after each task and outside its time, so that every measured start begins with the
      // servers stopped.
      await afterEach?.()
    }
  }
  return times.map((list) => Math.round(median(list)))
}

export const bench: Bench = async () => {
  if (!hasSshd) return NO_SSHD
  const { server: serverFolder } = await ensureBuilt(["server"])
  const host = await startTestHost()
  const service = testService({ serverFolder })
  const local = createLocalServer(testNeeds(serverFolder).needs)
  try {
    const repo = repository({ a: "one\n" })
    repo.write(Object.fromEntries(Array.from({ length: 100 }, (_, index) => [`file-${index}`, "new\n"])))
    const id = await service.add(host.fields(repo.path))
    const { access } = connectRequest(host.fields(repo.path))
    const startRemote = () => service.server(id, "token")

    // Only one sample is possible here, since later starts find what the first one left on the
    // host.
    const begin = performance.now()
    await startRemote()
    const first = Math.round(performance.now() - begin)
    await service.stop()
    // The defaults only satisfy the type of an indexed array: three tasks give three medians.
    const [remoteStart = 0, localStart = 0, connecting = 0] = await measure(
      [startRemote, () => local.ensureLocalServer(), () => withConnection(connectedClient(access), bareCommand)],
      () => Promise.all([service.stop(), local.stopServer()]),
    )

    // The last clean-up stopped the service, so it is started again before the reviews.
    await startRemote()
    const git = (await service.git(id))!
    // Kept open across the rounds, so `command` holds the cost of a command without that of
    // connecting. With a local review of 40 ms and commands of 10 ms, the baseline is 40 + 6 × 10
    // = 100 ms.
    const open = await connectedClient(access)
    const [remoteReview = 0, localReview = 0, command = 0] = await measure([
      git.review,
      localGit(repo.path).review,
      () => bareCommand(open),
    ])
    return [
      { what: "SSH, first start with the upload", value: first },
      {
        what: "SSH, start",
        value: remoteStart,
        baseline: ["local start and three connections", localStart + 3 * connecting],
        aim: { times: 1 },
      },
      {
        what: "SSH, review",
        value: remoteReview,
        baseline: ["local review and six commands", localReview + 6 * command],
        aim: { times: 1 },
      },
    ]
  } finally {
    // Runs after a failure too, and stops the service while its host is still up.
    await service.stop()
    await host.close()
  }
}
