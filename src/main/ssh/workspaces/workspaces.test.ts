/*
 * Checks how SSH projects are stored, how an updated form is merged with a stored record, and how
 * the service connects, browses and reports failures. The store and merge tests need no network.
 * The connection tests talk to scripted hosts on the loopback and share one password host, whose
 * fingerprint is learned by a first untrusted attempt and passed on in `trusted`. Several tests
 * count a host's sockets to prove how many connections were made, so those that need an exact
 * count over changing passwords or silence start a host of their own.
 */
import { generateKeyPairSync } from "node:crypto"
import { readdirSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { temporaryFolder } from "@zodezidez/core/testing/git-repository"
import ssh2 from "ssh2"
import { afterAll, describe, expect, it, onTestFinished, vi } from "vitest"
import type { SshConnectionFields } from "../../../bridge/records/ssh.ts"
import { createSecrets } from "../../shell/secrets.ts"
import { startPasswordHost, startStalledHost } from "../testing/scripted-host.ts"
import { testSecrets, testService } from "../testing/service.ts"
import { workspaceRecord } from "./record.ts"
import { updateRequest } from "./request.ts"
import { createWorkspaceStore, STORE_FILE } from "./store.ts"

/**
 * The path is the only part of the id that varies here, so two records with the same path are the
 * same project, whatever their secrets.
 */
const record = (path: string, secrets = {}) =>
  workspaceRecord({ host: "h", port: 22, username: "u", useAgent: true, ...secrets }, path, "f")

describe("the store", () => {
  it("shows its sound records, in their order, to every caller of the first load", async () => {
    const [secrets, userData] = [testSecrets(), temporaryFolder()]
    const [a, b] = [record("/a"), record("/b")]
    // Each breaks one rule of a stored record: not an object, the root as project, a path that
    // isn't absolute, and a `directory` that differs from `remotePath`.
    const unsound = [null, record("/"), record("relative"), { ...record("/c"), directory: "/d" }]
    await secrets.write(join(userData, STORE_FILE), JSON.stringify([a, ...unsound, b]))
    const store = createWorkspaceStore(secrets, userData)
    // Both calls are made before the file has been read, so they have to share one load.
    expect(await Promise.all([store.all(), store.find(b.id)])).toEqual([[a, b], b])

    // The three changes start together, and each must build on the table the one before it saved,
    // or one would be lost. Replacing `a` keeps its place, so the result is `a`, then the new
    // "/c". Reading through a second store shows that it reached the file.
    await Promise.all([store.put(record("/c")), store.put({ ...a, fingerprint: "new" }), store.delete(b.id)])
    expect(await createWorkspaceStore(secrets, userData).all()).toEqual([{ ...a, fingerprint: "new" }, record("/c")])
  })

  // The first file fails at decryption. The second decrypts well but holds "[{", which isn't valid
  // JSON.
  it.each([
    ["cannot be decrypted", (file: string) => writeFileSync(file, "noise")],
    ["holds no list", (file: string) => testSecrets().write(file, "[{")],
  ])("sets a file that %s aside before it saves", async (_, spoil) => {
    const userData = temporaryFolder()
    await spoil(join(userData, STORE_FILE))
    await createWorkspaceStore(testSecrets(), userData).put(record("/a"))
    // The plain name sorts first because the other one begins with it and is longer. Both are
    // there: the new table and the old file under its new name.
    expect(readdirSync(userData).sort()).toEqual([STORE_FILE, expect.stringContaining(".unreadable-")])
  })
})

// Each row pairs what the form sends with the access expected from it. In the third, the typed
// password is dropped in favour of the stored key and its passphrase; in the fourth, another key
// comes without the old passphrase.
it.each([
  [{ authentication: "password" }, { password: "old", useAgent: false }],
  [{ authentication: "password", password: "new" }, { password: "new" }],
  [
    { authentication: "key", password: "x" },
    { privateKeyPath: "/key", privateKeyPassphrase: "phrase" },
  ],
  [{ authentication: "key", privateKeyPath: "/other" }, { privateKeyPath: "/other" }],
] as const)("an update with %j connects with %j", (fields, access) => {
  const stored = record("/a", { password: "old", privateKeyPath: "/key", privateKeyPassphrase: "phrase" })
  const request = updateRequest({ host: "h", username: "u", remotePath: "/a", ...fields }, stored)
  // `toEqual` ignores properties that are undefined, so the access may carry an undefined
  // fingerprint.
  expect(request.access).toEqual({ host: "h", port: 22, username: "u", useAgent: true, ...access })
})

// Vitest awaits this body while it collects the tests, so the host is listening and its
// fingerprint known before the first of them runs.
describe("connecting", async () => {
  const host = await startPasswordHost("secret")
  afterAll(host.close)
  const form = {
    host: "127.0.0.1",
    port: host.port,
    username: "u",
    remotePath: "/a",
    password: "secret",
    useAgent: false,
  }
  // The host makes a new key at every start, so its fingerprint can't be a constant. This attempt
  // trusts none and is answered with the one to trust.
  const asked = await testService().connect(form)
  const trusted: SshConnectionFields = { ...form, trustedFingerprint: "fingerprint" in asked ? asked.fingerprint : "" }

  // A malformed form rejects the call, unlike a failed connection, which resolves to a record with
  // a message.
  it.each([
    [{ host: "a b" }, "Укажите корректный SSH-хост"],
    [{ username: "a b" }, "Укажите SSH-пользователя"],
    [{ remotePath: "/" }, "Укажите папку проекта на SSH-сервере, например /root/project"],
    [{ port: 0 }, "Укажите корректный SSH-порт"],
  ])("refuses %j", (fields, message) => expect(testService().connect({ ...form, ...fields })).rejects.toThrow(message))

  it("refuses to browse through a dot segment", () =>
    expect(testService().browseDirectories({ ...form, path: "/a/.." })).rejects.toThrow("корректный путь"))

  // The three fail at different points: the sign-in, the TCP connection, and the reading of the
  // key file, whose path the message has to name.
  it.each([
    [{ password: "wrong" }, "SSH-сервер отклонил авторизацию. Проверьте пользователя, ключ или пароль."],
    [{ port: 1 }, "SSH-сервер отклонил подключение. Проверьте порт и доступность SSH."],
    [{ privateKeyPath: "/no/key" }, expect.stringContaining("/no/key")],
  ])("with %j stores nothing and says why", async (fields, message) => {
    const service = testService()
    expect(await service.connect({ ...trusted, ...fields })).toEqual({ status: "unavailable", message })
    expect(await service.list()).toEqual([])
  })

  // One round of key derivation keeps the tests quick. The ciphers differ in how a wrong
  // passphrase shows: GCM has a tag that fails to verify, while CTR just decrypts to noise. All
  // must lead to the same message.
  const encrypted = (cipher: string) =>
    ssh2.utils.generateKeyPairSync("ed25519", { cipher, passphrase: "phrase", rounds: 1 })
  const key = encrypted("aes256-ctr")
  const rsa = { type: "pkcs1", format: "pem", cipher: "aes-256-cbc", passphrase: "phrase" } as const
  const older = generateKeyPairSync("rsa", { modulusLength: 2048, privateKeyEncoding: rsa })
  it.each([
    ["an encrypted key", undefined, key.private, "Ключ защищён паролем. Укажите пароль ключа."],
    ["an encrypted key", "wrong", key.private, "Неверный пароль ключа."],
    ["a sealed key", "wrong", encrypted("aes256-gcm@openssh.com").private, "Неверный пароль ключа."],
    ["an older encrypted key", "wrong", older.privateKey, "Неверный пароль ключа."],
    ["a public key", "phrase", key.public, expect.stringContaining("нет приватного ключа")],
  ])("with %s and the passphrase %s says what is wrong", async (_, privateKeyPassphrase, content, message) => {
    const privateKeyPath = join(temporaryFolder({ key: String(content) }), "key")
    const fields = { ...trusted, privateKeyPath, ...(privateKeyPassphrase && { privateKeyPassphrase }) }
    expect(await testService().connect(fields)).toEqual({ status: "unavailable", message })
  })

  it("tries once more without an agent that fails", async () => {
    // Nothing listens at this path, so asking the agent fails. The variable is restored when the
    // test ends, as the other tests run in the same process.
    vi.stubEnv("SSH_AUTH_SOCK", "/no/agent")
    onTestFinished(() => void vi.unstubAllEnvs())
    const attempts = async (fields: Partial<SshConnectionFields>) => {
      const before = host.sockets.length
      await testService().connect({ ...trusted, useAgent: true, ...fields })
      return host.sockets.length - before
    }
    // With a password there is something left to try once the agent has failed, hence two
    // connections. With an empty one there is nothing, so the first stays the only one.
    expect([await attempts({ password: "wrong" }), await attempts({ password: "" })]).toEqual([2, 1])
  })

  it("is repeated after a refusal only when the user asks for the project", async () => {
    // A host of its own, because this test changes the password and counts sockets, which would
    // disturb the tests that share the other host.
    const own = await startPasswordHost("old")
    onTestFinished(own.close)
    const asked = await testService().connect({ ...form, port: own.port })
    const fields = {
      ...trusted,
      port: own.port,
      ...("fingerprint" in asked && { trustedFingerprint: asked.fingerprint }),
    }
    const service = testService()
    const id = await service.add({ ...fields, password: "old" })
    own.changePassword("new")
    /** The sidebar, the chats and the Git tab ask at once, and again and again. */
    const connections = async () => {
      const before = own.sockets.length
      // Two rounds of four requests make eight. `allSettled` is needed because some of them reject
      // when the sign-in is refused.
      for (let round = 0; round < 2; round++) {
        const [git, files] = [(await service.git(id))!, (await service.files(id))!]
        const asking = [service.server(id, "token"), service.status(id), git.review(), files.listFiles("")]
        await Promise.allSettled(asking)
      }
      return own.sockets.length - before
    }
    // The eight requests share a single refused attempt. The next eight make none, since the
    // refusal is remembered, until `allowSignIn` permits one more.
    expect(await connections()).toBe(1)
    expect(await connections()).toBe(0)
    await service.allowSignIn(id)
    expect(await connections()).toBe(1)
    // The new password is part of the record but not of its id, so the project is still found
    // under `id` afterwards.
    await service.update(id, { ...fields, password: "new" })
    expect(await service.status(id)).toEqual({ connected: true })
  })

  it("waits for a silent host once, however many ask", async () => {
    const [stalled, secrets, userData] = [await startStalledHost(), testSecrets(), temporaryFolder()]
    onTestFinished(stalled.close)
    // Written to the store's file directly, because connecting to a host that never answers could
    // not have stored it.
    const silent = workspaceRecord({ ...form, port: stalled.port }, "/a", "f")
    await secrets.write(join(userData, STORE_FILE), JSON.stringify([silent]))
    const own = testService({ secrets, userData })
    const git = (await own.git(silent.id))!
    const asking = [git.review(), own.status(silent.id), own.status(silent.id)]
    // The empty object matches whatever became of the review; only the two status answers are
    // pinned down. The socket count then shows that all three waited on one connection.
    expect(await Promise.allSettled(asking)).toMatchObject([{}, ...Array(2).fill({ value: { connected: false } })])
    expect(stalled.sockets).toHaveLength(1)
  })

  it("gives up on a folder that has no end", async () => {
    // Browsing succeeds up to the sign-in and the folder's `lstat`, so the message comes from the
    // listing itself.
    const answer = await testService().browseDirectories({ ...trusted, path: "/" })
    expect(answer).toEqual({ status: "unavailable", message: "В папке слишком много файлов" })
  })

  it("succeeds without a key store, and writes nothing", async () => {
    const userData = temporaryFolder()
    // The key store can't be loaded here. The project is still found, so it lives in memory, and
    // the empty folder shows that no secret was written unencrypted.
    const service = testService({ userData, secrets: createSecrets(() => Promise.reject(new Error("none"))) })
    expect(await service.hasWorkspace(await service.add(trusted))).toBe(true)
    expect(readdirSync(userData)).toEqual([])
  })

  it("to another folder in an update asks for trust again, and moves the project with its password", async () => {
    const service = testService()
    const id = await service.add(trusted)
    const change = { remotePath: "/b", password: "", authentication: "password" } as const
    // The new folder gives a new id, under which no fingerprint is stored, and `form` brings none.
    // The answer equals the first one, without `changed`, because the fingerprint stored for this
    // host is the same.
    expect(await service.update(id, { ...form, ...change })).toEqual(asked)
    // The empty password is filled in from the stored record, so the sign-in succeeds without
    // typing it again.
    expect(await service.update(id, { ...trusted, ...change })).toMatchObject({ status: "ready" })
    expect(await service.list()).toMatchObject([{ remotePath: "/b", authentication: "password" }])
    // The move replaced the record under a new id, so the old one no longer leads to a project.
    expect(await service.update(id, trusted)).toEqual({ status: "unavailable", message: "SSH-подключение не найдено" })
  })

  it("is cancelled when the service stops", async () => {
    const stalled = await startStalledHost()
    onTestFinished(stalled.close)
    const service = testService()
    const answer = service.connect({ ...trusted, port: stalled.port })
    // Waits until the host has seen the connection, so that `stop` interrupts an attempt under way
    // and not one that has yet to begin.
    await expect.poll(() => stalled.sockets).toHaveLength(1)
    await service.stop()
    expect(await answer).toEqual({ status: "unavailable", message: "SSH-операция отменена" })
  })
})
