/*
 * Runs the file operations of remote projects against a real SSH server on this machine and checks
 * the results on the disk itself. One service and one host serve the whole suite, while the helper
 * `open` makes a fresh temporary folder and adds it as a workspace, so tests do not meet in their
 * files. Cases that need odd start-up output or a full disk start a host of their own and close it
 * afterwards. Because the main host is shared, a test that cuts its connections or stops it counts
 * on the service connecting again, and must leave the host running.
 */
import { spawnSync } from "node:child_process"
import {
  chmodSync,
  existsSync,
  linkSync,
  lstatSync,
  readdirSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from "node:fs"
import { join } from "node:path"
import { at, type Files, temporaryFolder } from "@zodezidez/core/testing/git-repository"
import { hasSmallDisk, NO_SMALL_DISK, smallDiskArguments } from "@zodezidez/core/testing/small-disk"
import { afterAll, beforeAll, describe, expect, it, onTestFinished, vi } from "vitest"
import { NOT_UTF8 } from "../../project-files/content.ts"
import { NAME_TAKEN } from "../../project-files/rules.ts"
import { unavailable } from "../../util/unavailable.ts"
import { shellQuote } from "../connection/quote.ts"
import { testService } from "../testing/service.ts"
import { hasSshd, NO_SSHD, startTestHost, type TestHost } from "../testing/test-host.ts"
import { overwriteCommand } from "./overwrite.ts"

const MIB = 1024 * 1024
/**
 * A forced command runs in place of the SFTP subsystem that the client asks for, so the tests that
 * force one must start this program themselves.
 */
const SFTP_SERVER = "/usr/lib/openssh/sftp-server"
/**
 * Byte 65 is the letter A, so a file of the default size reads back as "A".
 */
const file = (name: string, size = 1) => ({ name, bytes: new Uint8Array(size).fill(65) })

describe.skipIf(!hasSshd)(`the files of a remote project (${NO_SSHD})`, () => {
  const service = testService()
  let host: TestHost
  beforeAll(async () => {
    host = await startTestHost()
  })
  afterAll(async () => {
    await service.stop()
    // Unset when the host has failed to start; the hook then must not add an error of its own.
    await host?.close()
  })

  async function open(content: Files = {}) {
    const folder = at(temporaryFolder(content))
    const id = await service.add(host.fields(folder.path))
    const inside = (name: string) => join(folder.path, name)
    // The service answers nothing only for a workspace that is not stored, and this one has just
    // been added.
    return { ...folder, id, inside, files: (await service.files(id))!, steps: (await service.fileSteps(id))! }
  }

  it("are listed with hidden ones, but without links and ignored names", async () => {
    const { files, inside } = await open({ "s/.env": "", "s/z/a": "", "s/dist": "", "s/b": "" })
    symlinkSync("b", inside("s/link"))
    // Folders come before files, and the slashes around `/s/` do not show in the paths. `link` and
    // `dist` are missing.
    expect(await files.listFiles("/s/")).toEqual([
      { name: "z", path: "s/z", type: "directory" },
      { name: ".env", path: "s/.env", type: "file" },
      { name: "b", path: "s/b", type: "file" },
    ])
  })

  it.each(["echo Привет", "echo Hello", "read answer"])(
    "fail with the reason where a start-up file has %j",
    async (startUp) => {
      // The forced command makes this file first, which shows that the host has reached its
      // start-up part.
      const begun = join(temporaryFolder(), "begun")
      // What `echo` prints lands in the SFTP stream ahead of the server's own answer, and `read`
      // takes input that was meant for the server.
      const settings = [`ForceCommand touch ${begun}; ${startUp}; exec ${SFTP_SERVER}`]
      const talkative = await startTestHost({ settings })
      onTestFinished(talkative.close)
      vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] })
      onTestFinished(() => void vi.useRealTimers())
      const answer = service.browseDirectories({ ...talkative.fields("/"), path: "/" })
      await expect.poll(() => existsSync(begun)).toBe(true)
      // Moved on only once the host has begun, so that waiting for the answer runs out of time
      // here without a real delay of 15 seconds.
      vi.advanceTimersByTime(15_000)
      expect(await answer).toMatchObject({ message: expect.stringContaining("файлы запуска оболочки") })
    },
  )

  it("are read by their size and kind", async () => {
    const { files, inside } = await open({ "a.ts": "ю", "a.dart": "", "a.png": "A", large: "", huge: "" })
    // Truncating upwards sets the size without writing the content, so even 600 MiB costs next to
    // nothing.
    truncateSync(inside("large"), 150 * MIB)
    truncateSync(inside("huge"), 600 * MIB)
    const names = ["a.ts", "a.dart", "a.png", "large", "huge"]
    expect(await Promise.all(names.map((name) => files.readFile(name, false)))).toMatchObject([
      { content: "ю", language: "typescript" },
      { content: "", language: "text" },
      { image: { dataUrl: "data:image/png;base64,QQ==" } },
      { status: "confirmation-required", size: 150 * MIB },
      unavailable("Не удалось открыть файл: размер превышает 500 МБ"),
    ])
  })

  it("are saved in place, but not over another encoding", async () => {
    // These two bytes are not valid UTF-8: 0xcf opens a sequence of two bytes, and 0xf0 cannot
    // continue it.
    const { files, inside, text, read } = await open({ run: "a longer text", old: Buffer.from([0xcf, 0xf0]) })
    chmodSync(inside("run"), 0o750)
    // The twin is a second name of the same file. It shows the new text only if the save writes
    // into that file; a replacement by rename would leave it with the old one.
    linkSync(inside("run"), inside("twin"))
    // Shorter than the old text, so a save that did not cut the file would leave a tail.
    await files.writeFile("run", "short")
    expect(text("twin")).toBe("short")
    expect([text("run"), statSync(inside("run")).mode & 0o777]).toEqual(["short", 0o750])
    await files.writeFile("run", "")
    expect(text("run")).toBe("")
    expect(await files.writeFile("old", "x")).toEqual(unavailable(NOT_UTF8))
    expect([...read("old")]).toEqual([0xcf, 0xf0])
  })

  it("are saved many at once, and stay as they were when only a part of the content arrives", async () => {
    // The quote, the spaces and `$(0)` would break the shell command, or run as a part of it, if a
    // name went in unquoted. Twelve saves are also more than the ten sessions that OpenSSH allows
    // on one connection by default.
    const names = Array.from({ length: 12 }, (_, index) => `it's $(${index})`)
    const { files, inside, text } = await open(Object.fromEntries(names.map((name) => [name, "old"])))
    const [first = ""] = names
    // Announces 100 bytes and sends 2, as when a connection is lost on the way. The command must
    // notice the difference before it touches the file.
    const cutOff = spawnSync("sh", ["-c", overwriteCommand(inside(first), 100)], { input: "ne" })
    expect([cutOff.status, text(first)]).toEqual([1, "old"])
    await Promise.all(names.map((name) => files.writeFile(name, name)))
    expect(names.map((name) => text(name))).toEqual(names)
  })

  it("end at the project's border, whichever way leads out", async () => {
    const outside = at(temporaryFolder({ "d/x": "secret" }))
    const { files, inside } = await open({ mine: "" })
    symlinkSync(outside.path, inside("link"))
    symlinkSync(outside.path, inside(".zodezidez"))
    // One way out leads through a symbolic link, the other climbs with `..` to the outside folder
    // by its name.
    for (const folder of ["link/d", `../${outside.path.split("/").at(-1)}/d`]) {
      const path = `${folder}/x`
      const results = await Promise.all([
        files.readFile(path, false),
        files.writeFile(path, "x"),
        files.renameFile(path, "y"),
        files.deleteFile(path),
        files.createFile(folder, "y"),
        files.createDirectory(folder, "y"),
        files.moveFiles([path], ""),
        files.moveFiles(["mine"], folder),
      ])
      // Keeps the results that were not refused, so a failure shows which operation got through.
      expect(results.filter(({ status }) => status !== "unavailable")).toEqual([])
      expect(await files.listFiles(folder)).toEqual([])
    }
    // `.zodezidez` is a link to the outside folder here, so documents must be skipped rather than
    // stored behind it.
    expect(await files.stageDocuments([file("a.pdf")])).toEqual({ imported: [], skipped: ["a.pdf"] })
    expect(await files.deleteFile("link")).toMatchObject({ status: "ready" })
    // Nothing was added, renamed or lost outside, even though the link to it has just been
    // deleted.
    expect([readdirSync(outside.path, { recursive: true }), outside.text("d/x")]).toEqual([["d", "d/x"], "secret"])
  })

  it("are made, renamed, moved and deleted, and never replaced", async () => {
    const { files, path, text } = await open({ "a/b/c": "kept", c: "other" })
    const notMoved = unavailable("Не удалось переместить выбранные элементы")
    expect(await files.createDirectory("", "d")).toEqual({ status: "ready", path: "d" })
    expect(await files.createFile("d", "e")).toEqual({ status: "ready", path: "d/e" })
    expect(await files.renameFile("d/e", "f")).toEqual({ status: "ready", path: "d/f" })
    expect(await files.createFile("", "c")).toEqual(unavailable(NAME_TAKEN))
    // An entry's own name counts as taken too, by the entry itself.
    expect(await files.renameFile("c", "c")).toEqual(unavailable(NAME_TAKEN))
    expect(await files.moveFiles(["c"], "a/b")).toEqual(unavailable(NAME_TAKEN))
    expect(await files.moveFiles(["a"], "a/b")).toEqual(notMoved)
    expect(await files.moveFiles(["c", "a/b/c"], "d")).toEqual(notMoved)
    expect(await files.moveFiles(["a/b"], "d")).toEqual({ status: "ready", moves: [{ source: "a/b", target: "d/b" }] })
    // The contents tell the two files named `c` apart: one has moved along with its folder, the
    // other has stayed.
    expect([text("d/b/c"), text("c")]).toEqual(["kept", "other"])
    expect(await files.deleteFile("/")).toEqual(unavailable("Элемент не найден"))
    expect(await files.deleteFile("d")).toEqual({ status: "ready", path: "d" })
    expect(readdirSync(path)).toEqual(["a", "c"])
  })

  it("take in new files and acceptable documents", async () => {
    const { files, text, read } = await open({ taken: "kept" })
    // At 3 MiB the first file takes many SFTP writes, so its length also shows that the parts were
    // joined in full.
    const imported = await files.importFiles([file("new", 3 * MIB), file("taken"), file("../up")])
    expect(imported).toEqual({ imported: ["new"], skipped: ["taken", "../up"] })
    expect([read("new").length, text("taken")]).toEqual([3 * MIB, "kept"])
    // The capital extension is accepted; `b.exe` fails by its kind and `c.pdf` by its size.
    const staged = await files.stageDocuments([file("a.PDF"), file("b.exe"), file("c.pdf", 21 * MIB)])
    expect(staged.skipped).toEqual(["b.exe", "c.pdf"])
    expect(text(staged.imported[0]?.path ?? "")).toBe("A")
  })

  it.skipIf(!hasSmallDisk)(
    `are taken in whole or not at all when the disk is full (${NO_SMALL_DISK})`,
    async ({ skip }) => {
      // On CI a missing server does not skip the test but lets it fail, so that the gap is
      // noticed.
      skip(!existsSync(SFTP_SERVER) && process.env.CI !== "true", `this test needs ${SFTP_SERVER}`)
      const folder = temporaryFolder()
      const [program, shell, flag, script = ""] = smallDiskArguments(`exec ${SFTP_SERVER}`)
      // The arguments become one line for the host's shell, so the script among them has to be
      // quoted once more.
      const sftp = `exec unshare ${program} ${shell} ${flag} ${shellQuote(script)} ${folder}`
      const settings = [
        `ForceCommand case $SSH_ORIGINAL_COMMAND in *sftp*) ${sftp};; *) eval "$SSH_ORIGINAL_COMMAND";; esac`,
      ]
      const small = await startTestHost({ settings })
      onTestFinished(small.close)
      const files = (await service.files(await service.add(small.fields(folder))))!
      expect(await files.importFiles([file("large", 2 * MIB)])).toEqual({ imported: [], skipped: ["large"] })
      // The partial temporary file is gone as well. The next import shows that there is room again
      // for a file that fits.
      expect(await files.listFiles("")).toEqual([])
      expect(await files.importFiles([file("small")])).toMatchObject({ imported: ["small"] })
    },
  )

  it("never bear their names before they are whole", async () => {
    const { files, path } = await open()
    // The expectation is attached before the connection is cut, so the rejection is handled
    // whenever it comes. The size keeps the transfer running long enough to be cut midway.
    const failed = expect(files.importFiles([file("large", 200 * MIB)])).rejects.toThrow("SSH-соединение прервано")
    // One entry in the folder means that the upload has begun, under its temporary name.
    await expect.poll(() => readdirSync(path)).toHaveLength(1)
    host.cutConnections()
    await failed
    // Only the final name is ruled out: with the connection gone, the temporary file may stay.
    expect(readdirSync(path)).not.toContain("large")
  })

  it("of the configuration are replaced behind their links, with their mode", async () => {
    const { steps, inside, text, id } = await open({ real: "0" })
    // A usual umask would take away the group's right to write, so this mode survives only if it
    // is set again after the creation.
    chmodSync(inside("real"), 0o660)
    symlinkSync("real", inside("link"))
    symlinkSync("new/folder/file", inside("dangling"))
    // Reads, then writes the text with a plus added. Without taking turns, two such tasks on one
    // file could read the same text and lose a plus.
    const add = (name: string) =>
      steps.exclusive(inside(name), async () => steps.replace(inside(name), `${await steps.read(inside(name))}+`))
    await Promise.all([add("link"), add("real"), add("dangling")])
    // `link` and `real` are one file, so it gains two pluses. The dangling link had no file to
    // read, hence "undefined+", and its missing folders were made.
    expect([text("real"), text("new/folder/file")]).toEqual(["0++", "undefined+"])
    expect([lstatSync(inside("link")).isSymbolicLink(), statSync(inside("real")).mode & 0o777]).toEqual([true, 0o660])
    await Promise.all([steps.remove(inside("missing")), steps.remove(inside("real"))])
    expect(existsSync(inside("real"))).toBe(false)
    // It leaves no room for a temporary name beside it.
    const unwritable = inside("x".repeat(250))
    // The 250 letters fit the usual limit of 255 bytes, but a dot, a UUID of 36 characters and
    // `.tmp` bring the temporary name to 291.
    await expect(steps.replace(unwritable, "")).rejects.toThrow(`Не удалось записать файл ${unwritable}.`)
    // In Latin-1 the last letter is the single byte 0xE9, which in UTF-8 would need two more bytes
    // after it.
    writeFileSync(inside("latin"), "caf\xE9", "latin1")
    await expect(steps.replace(inside("latin"), "")).rejects.toThrow("сохранён не в кодировке UTF-8")
    expect(await steps.globalConfigDirectory()).toBe(join(host.home, ".velto-code/config", id))
  })

  it("fail while the host is down, rather than seem missing, and are back with it", async () => {
    const { files } = await open({ a: "" })
    // Opens the connection first, so that the host goes down under a session already in use.
    await files.listFiles("")
    await host.stop()
    // An empty list would look like an empty project, so the outage has to come out as an error.
    await expect(files.listFiles("")).rejects.toThrow()
    await host.start()
    expect(await files.listFiles("")).toHaveLength(1)
  })
})
