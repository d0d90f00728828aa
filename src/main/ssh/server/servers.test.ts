// The life of a remote server, with the real start script around a stand-in for the agent server.
import { spawn } from "node:child_process"
import { cpSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, utimesSync } from "node:fs"
import { join } from "node:path"
import { type Files, temporaryFolder, writeFiles } from "@zodezidez/core/testing/git-repository"
import { isRunning } from "@zodezidez/core/testing/is-running"
import { afterAll, beforeAll, describe, expect, it, onTestFinished } from "vitest"
import { ensureBuilt } from "../../../../scripts/build/index.ts"
import { healthCheck } from "../../server/request.ts"
import { installationName } from "../connection/installation.ts"
import type { SshNeeds } from "../service.ts"
import { testService } from "../testing/service.ts"
import {
  HINDERING_START_UP,
  hasSshd,
  hasSystemRuntime,
  NO_SSHD,
  startTestHost,
  type TestHost,
} from "../testing/test-host.ts"

/**
 * The part of the agent server that `remote-server.ts` uses: `listen`, which answers a port and a
 * `stop`. It gives 200 to every request, so any health check passes.
 */
const HEALTHY = `
import { once } from "node:events"
import { createServer } from "node:http"
export const Server = {
  async listen() {
    const server = createServer((_, response) => response.end()).listen(0, "127.0.0.1")
    await once(server, "listening")
    return { port: server.address().port, stop: async () => {} }
  },
}`
const FAR_GATEWAY = "https://gateway.example"

describe.skipIf(!hasSshd)(`a remote server (${NO_SSHD})`, () => {
  let host: TestHost
  let startScript: string
  beforeAll(async () => {
    host = await startTestHost()
    writeFiles(host.home, { ".bashrc": HINDERING_START_UP })
    // The script as it is built for real use; the long limit of this hook leaves time for that
    // build.
    startScript = join((await ensureBuilt(["server"])).server, "remote-server.js")
  }, 180_000)
  // `host` is unset when the test host could not be started.
  afterAll(() => host?.close())

  // A server folder with the real start script. `files` come last, so a test can put its own
  // `index.js` in place of the healthy one. The package type makes Node load both scripts as ES
  // modules. It needs `startScript`, so it can be called only once `beforeAll` is through.
  function bundle(files: Files = {}) {
    const folder = temporaryFolder({ "package.json": '{"type": "module"}', "index.js": HEALTHY, ...files })
    cpSync(startScript, join(folder, "remote-server.js"))
    return folder
  }

  // One desktop with a project on the host. Each call has its own user data and so its own
  // installation name; two calls with the same `on` and `project` act as two computers that share
  // a project.
  async function open(needs: Partial<SshNeeds> = {}, on = host, project = temporaryFolder()) {
    const userData = temporaryFolder()
    const service = testService({ serverFolder: bundle(), userData, ...needs })
    onTestFinished(service.stop)
    const id = await service.add(on.fields(project))
    const installation = await installationName(userData)
    const own = (path: string) => join(on.home, ".velto-code", path)
    const skills = () => readdirSync(own(`skills/${installation}/${id}`)).filter((name) => !name.startsWith("."))
    // The service answers undefined for a project that has been removed, so this is for projects
    // that are still there.
    const start = async (token = "token") => (await service.server(id, token))!
    return { service, id, own, run: own(`run/${installation}`), skills, start }
  }

  // A process that has nothing to do with the server. It waits for a line that never comes, and
  // `args` do nothing but show up in its command line.
  function stranger(...args: string[]) {
    const child = spawn("sh", ["-c", "read line", ...args])
    onTestFinished(() => void child.kill())
    return child.pid
  }

  it("is started once for all who ask, anew for another token, and stopped with its project", async () => {
    const { service, id, own, start } = await open()
    const [first, same] = await Promise.all([start(), start()])
    expect(same).toBe(first)
    expect(statSync(own(".")).mode & 0o777).toBe(0o700)
    const second = await start("other")
    // The start with another token stops the server of the first, so the first address is dead and
    // one process is left.
    expect([await healthCheck(first), await healthCheck(second), host.servers().length]).toEqual([false, true, 1])
    await service.remove(id)
    expect([host.servers(), await service.server(id, "other")]).toEqual([[], undefined])
  })

  it("is stopped when its project is removed during the start", async () => {
    // The module never finishes loading, and the interval keeps its process alive. No port is ever
    // written, so the start hangs in its wait for one.
    const { service, id, start } = await open({
      serverFolder: bundle({ "index.js": "setInterval(() => {}, 1e3); await new Promise(() => {})" }),
    })
    // The expectation is attached before the removal, so that the rejection finds a handler
    // whenever it comes.
    const cancelled = expect(start()).rejects.toThrow("SSH-операция отменена")
    // Each look at the processes holds up the upload, which this process does.
    await expect.poll(host.servers, { interval: 500 }).toHaveLength(1)
    await service.remove(id)
    expect(host.servers()).toEqual([])
    await cancelled
  })

  it.each(["http://127.0.0.1:1", FAR_GATEWAY])("is replaced after a crash, with the gateway %s", async (gatewayUrl) => {
    const { start } = await open({ gatewayUrl })
    await start()
    process.kill(host.servers()[0]!, "SIGKILL")
    await expect.poll(host.servers).toEqual([])
    await expect.poll(async () => healthCheck(await start())).toBe(true)
  })

  it("with a far gateway outlives its connection until the next start, which spares strangers", async () => {
    const { service, id, run, start } = await open({ gatewayUrl: FAR_GATEWAY })
    const first = await start()
    const [old] = host.servers()
    host.cutConnections()
    await expect.poll(() => healthCheck(first)).toBe(false)
    expect(await service.status(id)).toEqual({ connected: true })
    // The very same process: the cut took away the tunnel, not the server.
    expect(host.servers()).toEqual([old])

    // The start looks for old servers in two places, the pid file and the command lines that name
    // the workspace. One stranger is planted in each. Neither command line ends as a server's
    // does, so `is_server` must turn both down.
    const strangers = [stranger(), stranger("grep", `--workspace=${id}`)]
    writeFiles(run, { [`${id}.pid`]: String(strangers[0]) })
    await start()
    expect([isRunning(old), host.servers().length, ...strangers.map(isRunning)]).toEqual([false, 1, true, true])
  })

  it("leaves the server and the skills of another computer alone", async () => {
    const project = temporaryFolder()
    const computer = (skill: string) =>
      open({ gatewayUrl: FAR_GATEWAY, skillFolder: temporaryFolder({ [`${skill}/SKILL.md`]: "" }) }, host, project)
    const [here, there] = [await computer("a"), await computer("b")]
    const first = await here.start()
    const second = await there.start()
    await here.start("other")
    // Only the first computer's server is replaced. Its command line names another installation
    // than the second's, so the workspace they share is not enough to stop both.
    expect([await healthCheck(first), await healthCheck(second), host.servers().length]).toEqual([false, true, 2])
    expect([here.skills(), there.skills()]).toEqual([["a"], ["b"]])
  })

  it("has its secrets in its memory only, and finds the programs beside its Node", async () => {
    const tell = `import { writeFileSync } from "node:fs"\nwriteFileSync("env.json", JSON.stringify(process.env))`
    const project = temporaryFolder()
    const token = "a token"
    await (await open({ serverFolder: bundle({ "index.js": `${tell}${HEALTHY}` }) }, host, project)).start(token)
    const env = JSON.parse(readFileSync(join(project, "env.json"), "utf8"))
    expect(env).toMatchObject({ ZODEZIDEZ_API_KEY: token, ZODEZIDEZ_SERVER_PASSWORD: expect.stringMatching(/^.{36}$/) })
    // The start command appends the deployed programs to PATH and then the folder of the runtime,
    // which is therefore the last entry.
    expect(env.PATH.split(":").at(-1)).toBe(host.bin)
    const [pid] = host.servers()
    // `environ` holds what the process was started with. The secrets are assigned to `process.env`
    // later, so they reach the loaded server and don't show here.
    const visible = ["environ", "cmdline"].map((file) => readFileSync(`/proc/${pid}/${file}`, "utf8")).join()
    // Proves that the environment was really read, without which the checks for the secrets would
    // mean nothing.
    expect(visible).toContain("ZODEZIDEZ_GATEWAY_URL")
    for (const secret of [token, env.ZODEZIDEZ_SERVER_PASSWORD]) expect(visible).not.toContain(secret)
  })

  it("breaks a lock whose holder is dead, or that is old and names none", async () => {
    const { id, run, start } = await open()
    const lock = join(run, `${id}.lock`)
    // Linux gives no process id this high, so `kill -0` fails and the holder counts as dead.
    writeFiles(lock, { pid: "99999999" })
    await (await start()).stop()
    // This would throw if the first start had left its lock behind. The new one has no `pid` file,
    // so its age alone can break it, and the next line dates it back to 1970.
    mkdirSync(lock)
    utimesSync(lock, 0, 0)
    await start()
    expect(existsSync(lock)).toBe(false)
  })

  it("is waited for while it is not healthy", async () => {
    // The first four requests get 503 and the fifth 200, whether they are asked on the host or
    // through the tunnel.
    const slow = `let asked = 0\n${HEALTHY.replace("response.end()", "response.writeHead(++asked > 4 ? 200 : 503).end()")}`
    const { start } = await open({ serverFolder: bundle({ "index.js": slow }) })
    expect(await healthCheck(await start())).toBe(true)
  })

  it("that ends as it starts fails with the reason in its log", async () => {
    const { start } = await open({ serverFolder: bundle({ "index.js": 'throw new Error("сломан")' }) })
    // The start script logs the error and exits without a ready file, so the wait for the port
    // fails. The end of the pattern shows that the log holds the bare message, without a stack.
    await expect(start()).rejects.toThrow(/не сообщил порт запуска\n\nЛог удалённого сервера ZodezIdez:\nсломан$/)
  })

  it("is deployed anew when any file differs, and whole or not at all", async () => {
    const serverFolder = bundle({ "files/a.txt": "one" })
    const { start, own } = await open({ serverFolder })
    // The start script keeps its compile cache beside the deployed folder, under the same name
    // with `-compiled` added.
    const builds = () => readdirSync(own("remote")).filter((name) => !name.endsWith("-compiled"))
    await (await start()).stop()
    const before = builds()

    // The service goes on from the list of files that it has read, so this upload breaks off.
    const deployed = before.find((name) => existsSync(own(`remote/${name}/files/a.txt`)))
    // With its folder gone the build counts as missing on the host, so the next start has to
    // upload it again.
    rmSync(own(`remote/${deployed}`), { recursive: true })
    rmSync(join(serverFolder, "files/a.txt"))
    await expect(start()).rejects.toThrow("a.txt")
    // The broken upload leaves no folder behind. Builds of other tests may be there as well, since
    // they share the host.
    expect(builds()).toEqual(before.filter((name) => name !== deployed))

    await (await open({ serverFolder: bundle({ "files/a.txt": "two" }) })).start()
    const added = builds().filter((name) => !before.includes(name))
    // The file names are the same as before; the changed contents alone give another digest and so
    // another folder.
    expect(added.map((name) => readFileSync(own(`remote/${name}/files/a.txt`), "utf8"))).toEqual(["two"])
  })

  it("is not started where the host has no room for it, and the reason is told", async () => {
    // The SFTP server refuses each write request, which stands in for a full disk.
    const full = await startTestHost({ sftp: "internal-sftp -P write" })
    onTestFinished(full.close)
    await expect((await open({}, full)).start()).rejects.toThrow("Проверьте свободное место на его диске")
  })

  it("loses a skill that was removed here", async () => {
    const skillFolder = temporaryFolder({ "a/SKILL.md": "", "b/SKILL.md": "" })
    const { service, id, own, skills, start } = await open({ skillFolder })
    // As an earlier version left it.
    writeFiles(own(`config/${id}/skill`), { ".mirrored": "", "c/SKILL.md": "" })
    await start()
    expect(skills()).toEqual(["a", "b"])
    rmSync(join(skillFolder, "a"), { recursive: true })
    // Brings the removal to the host without a new start.
    await service.mirrorSkills(id)
    expect([skills(), existsSync(own(`config/${id}/skill`))]).toEqual([["b"], false])
  })

  it("passes over Node 22.15 for one of the version manager", async ({ skip }) => {
    // With such a Node the start would succeed at once, and the refusal below could not be seen.
    skip(hasSystemRuntime(), "this machine's own Node is new enough")
    const node = join(temporaryFolder({ node: "#!/bin/sh\necho v22.15.1\n" }, 0o755), "node")
    const old = await startTestHost({ node })
    onTestFinished(old.close)
    // Makes the use of an unset variable an error in the shells that read it.
    writeFiles(old.home, { ".bashrc": "set -u" })
    const { start } = await open({}, old)
    await expect(start()).rejects.toThrow("22.16 или новее")
    // A wrapper around the Node that runs these tests. `exec` keeps the process id, so the id that
    // the start command stores is that of the server itself.
    writeFiles(old.home, { ".nvm/versions/node/v26/bin/node": `#!/bin/sh\nexec "${process.execPath}" "$@"\n` }, 0o755)
    // The same service is asked again, so the earlier failure must not stick.
    expect(await healthCheck(await start())).toBe(true)
  })

  it("is not started on a host that forwards no port back", async () => {
    // Allows forwarding from the client's side, which reaches the server, but not the reverse
    // tunnel for the gateway.
    const strict = await startTestHost({ settings: ["AllowTcpForwarding local"] })
    onTestFinished(strict.close)
    await expect((await open({}, strict)).start()).rejects.toThrow(
      "SSH-сервер запрещает обратное перенаправление портов",
    )
    expect(strict.servers()).toEqual([])
  })
})
