/*
 * Runs the real feed client inside the real update status machine, against a loopback HTTP feed
 * and an archive packed by the system's tar. A release thus takes the whole path from the signed
 * announcement to the swap of folders on disk. setUp builds the folders and the feed, and each
 * call of start plays one launch of the app, so a second call is the next launch over the same
 * folders. The feed serializes `latest` at each request, and the client reads `app` and `env` no
 * earlier than start, which is why tests can change them in between.
 */
import { execFileSync } from "node:child_process"
import { createHash, generateKeyPairSync, sign } from "node:crypto"
import { once } from "node:events"
import { mkdir, mkdtemp, readdir, writeFile } from "node:fs/promises"
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { homedir } from "node:os"
import { join } from "node:path"
import { expect, onTestFinished, test, vi } from "vitest"
import { createFeedClient } from "./feed-client.ts"
import { createUpdates } from "./updates.ts"

const keys = generateKeyPairSync("ed25519")
const CHECK_FAILED = { status: "error", message: "Не удалось проверить обновления" }

/**
 * The version goes into a file's name, so a plain readdir tells which version a folder holds.
 */
const appFolder = async (parent: string, name: string, version: string) => {
  await mkdir(join(parent, name), { recursive: true })
  await writeFile(join(parent, name, `only-in-${version}`), "")
  return join(parent, name)
}

/** Version 1.9.0 is installed. A test may change `archive`, `latest`, `app` and `env` before it starts the app. */
const setUp = async ({ version = "1.10.0", packed = "release" } = {}) => {
  const home = await mkdtemp(join(homedir(), "update-"))
  const root = await appFolder(join(home, "мои программы"), "app", "1.9.0")
  await appFolder(home, "release", version)
  // With packed as ".", tar enters `release` itself, so the archive's top level holds the marker
  // file and no folder around it.
  const archive = execFileSync("tar", ["-czf", "-", "-C", join(home, packed === "release" ? "" : "release"), packed])
  const sha256 = createHash("sha256").update(archive).digest("hex")
  // Ed25519 takes no separate digest algorithm, hence null. The signed text must equal, byte for
  // byte, the one that newerRelease puts together from the announcement.
  const signature = sign(null, Buffer.from(`${version}\n${sha256}`), keys.privateKey).toString("base64")
  const latest = { version, file: "app.tar.gz", sha256, signature }

  const feed = createServer(({ url }, response) =>
    response.end(url === "/feed/latest.json" ? JSON.stringify(latest) : url === "/feed/app.tar.gz" ? archive : ""),
  ).listen(0, "127.0.0.1")
  // Port 0 lets the system choose a free port, which feed.address() can tell only once the server
  // listens.
  await once(feed, "listening")
  onTestFinished(() => void feed.close())

  const paths = { root, dist: root, userData: join(home, "data"), logs: home, home }
  // 1.9.0 against 1.10.0 needs a comparison by numbers: as text, "1.10.0" would sort first and
  // count as older.
  const app = { isPackaged: true, version: "1.9.0", paths, relaunch: vi.fn() }
  const env = {
    RADAD_UPDATE_URL: `http://127.0.0.1:${(feed.address() as AddressInfo).port}/feed`,
    RADAD_UPDATE_KEY: keys.publicKey.export({ type: "spki", format: "pem" }).toString(),
  }
  const pushed: string[] = []
  const start = async () => {
    const updates = createUpdates({
      createClient: (log) => createFeedClient(app, log, env),
      stopServer: async () => {},
      broadcast: (_, ...[status]) => pushed.push((status as { status: string }).status),
      writeDiagnostic() {},
    })
    onTestFinished(updates.stopUpdates)
    await updates.startUpdates()
    return updates
  }
  return { root, archive, latest, app, env, pushed, start }
}

test("a signed release replaces the app's folder, and the next start removes the old one", async () => {
  const { root, app, pushed, start } = await setUp()
  const updates = await start()
  await updates.downloadUpdate()
  expect(await readdir(root)).toEqual(["only-in-1.9.0"])
  await updates.installUpdate()
  // The Set drops repeats, because "downloading" is pushed anew for each whole percent and their
  // number depends on how the archive is cut into chunks.
  expect([...new Set(pushed)]).toEqual(["checking", "available", "downloading", "downloaded", "installing"])
  expect(await readdir(root)).toEqual(["only-in-1.10.0"])
  expect(app.relaunch).toHaveBeenCalledOnce()

  // relaunch is a mock, so the test raises the version itself. The feed still announces 1.10.0,
  // which is not higher than 1.10.0, hence idle.
  app.version = "1.10.0"
  expect((await start()).getUpdateStatus()).toEqual({ status: "idle" })
  expect(await readdir(join(root, ".."))).toEqual(["app"])
})

test("an archive with one changed byte is thrown away", async () => {
  const { root, archive, app, start } = await setUp()
  // Changes the very buffer that the feed sends, after its digest was taken and signed.
  archive[4]! ^= 1
  const updates = await start()
  expect(await updates.downloadUpdate()).toEqual({ status: "error", message: "Не удалось скачать обновление" })
  await updates.installUpdate()
  expect(await readdir(root)).toEqual(["only-in-1.9.0"])
  expect(await readdir(join(app.paths.userData, "updates"))).toEqual([])
})

test("an archive without the app's folder leaves the app as it is", async () => {
  const { root, app, start } = await setUp({ packed: "." })
  const updates = await start()
  await updates.downloadUpdate()
  // replaceFolder throws before its first rename, so the status goes back to downloaded and the
  // install could be asked for again.
  expect(await updates.installUpdate()).toEqual({ status: "downloaded", version: "1.10.0" })
  expect(await readdir(root)).toEqual(["only-in-1.9.0"])
  expect(app.relaunch).not.toHaveBeenCalled()
})

// A changed version or digest no longer fits the signed text. An undefined signature is dropped by
// JSON.stringify and fails the type check before anything is verified.
test.for([{ version: "3.0.0" }, { sha256: "0".repeat(64) }, { signature: undefined }])(
  "an announcement changed by %o is refused",
  async (changed) => {
    const { latest, start } = await setUp()
    Object.assign(latest, changed)
    expect((await start()).getUpdateStatus()).toEqual(CHECK_FAILED)
  },
)

test("an older release is no update, although it is signed", async () => {
  const { start } = await setUp({ version: "1.8.0" })
  expect((await start()).getUpdateStatus()).toEqual({ status: "idle" })
})

// Without a client the status keeps its initial "unavailable". The text "no key" makes
// parseUpdateKey throw while the client is created, so that error comes without a request to the
// feed.
test.for([
  { isPackaged: false, settings: {}, status: { status: "unavailable" } },
  { isPackaged: true, settings: { RADAD_UPDATE_KEY: "" }, status: { status: "unavailable" } },
  { isPackaged: true, settings: { RADAD_UPDATE_KEY: "no key" }, status: CHECK_FAILED },
])("packaged: $isPackaged, with $settings", async ({ isPackaged, settings, status }) => {
  const { app, env, start } = await setUp()
  app.isPackaged = isPackaged
  Object.assign(env, settings)
  expect((await start()).getUpdateStatus()).toEqual(status)
})
