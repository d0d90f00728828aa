// Each validator is given one good request, and then that request with a few fields changed.
import { describe, expect, test } from "vitest"
import * as account from "./account.ts"
import * as settings from "./agent-settings.ts"
import { browserScreenshotCrop } from "./browser.ts"
import { contextUsageModel } from "./chat.ts"
import { inputFiles } from "./files.ts"
import * as git from "./git.ts"
import * as skills from "./skills.ts"
import * as ssh from "./ssh.ts"
import { sessionRequest, workspaceRef } from "./workspace.ts"

/** The changed fields, and the refusal's message or the fields in which the result differs from the good request. */
type Case = [changed: object, outcome?: string | object]

/**
 * Registers one group of tests per validator, titled with the function's own name. The good
 * request has to be in its final form already, trimmed where the validator trims, because results
 * are compared with it.
 */
const validates = (validator: (value: unknown) => unknown, good: object, ...cases: Case[]) =>
  describe(validator.name, () => {
    // The strict comparison also fails on a key that is present but `undefined`, so a validator
    // has to leave absent fields out and not merely blank them.
    test("copies the known fields only", () => {
      expect(validator({ ...good, stray: 1 })).toStrictEqual(good)
    })
    // The project and scope cases are added wherever the good request has such a field, so callers
    // don't list them. `workspaceRef` itself gets neither, as its good request is the project.
    const withProject: Case[] = "workspace" in good ? [[{ workspace: null }, BAD_PROJECT]] : []
    const withScope: Case[] = "scope" in good ? [[{ scope: "user" }, "Не указана область настроек"]] : []
    // A case without an outcome expects the changed fields back just as they were sent. An outcome
    // of `{}` expects the good result, as if nothing had been changed.
    test.for([...cases, ...withProject, ...withScope])("%o", ([changed, outcome = changed]) => {
      const run = () => validator({ ...good, ...changed })
      // An error object is compared by its whole message, where a plain string would match a part
      // of it. The loose `toEqual` lets a case say `source: undefined` for a key that the result
      // lacks.
      if (typeof outcome === "string") expect(run).toThrow(new Error(outcome))
      else expect(run()).toEqual({ ...good, ...outcome })
    })
  })

/**
 * Declared below `validates`, which reads it only when called, so the first call has to stay below
 * this line.
 */
const BAD_PROJECT = "Некорректная ссылка на проект"
const BAD_FILE = "Git-файл указан некорректно"
const BAD_PATH = "Укажите корректный путь к удалённой папке"
const BAD_VALUES = "Параметры установки должны быть строками"
const workspace = { kind: "local", directory: "/p" }
const scoped = { workspace, scope: "project" }
/**
 * The letter is also a hex digit. `text(64)` is thus a well-formed revision, and `text(63)` fails
 * for its length alone.
 */
const text = (length: number) => "a".repeat(length)
const values = (count: number) => Object.fromEntries(Array.from({ length: count }, (_, key) => [`k${key}`, ""]))

// The directory keeps its outer blanks. The "ssh" case still carries a directory, yet is refused
// for want of a `workspaceID`.
validates(
  workspaceRef,
  workspace,
  [{ directory: " /p " }, { directory: " /p " }],
  [{ directory: " " }, BAD_PROJECT],
  [{ kind: "ssh" }, BAD_PROJECT],
  [{ kind: "cloud" }, BAD_PROJECT],
)
// Both fields are bad here, and the message shows that the chat is checked before the project.
// Later cases with `workspace: 1` test the order in the same way.
validates(sessionRequest, { workspace, sessionID: "s" }, [
  { sessionID: " ", workspace: 1 },
  "Идентификатор чата не указан",
])
validates(
  contextUsageModel,
  { modelID: "m", providerID: "p" },
  [{ contextWindow: 1 }],
  [{ contextWindow: 0 }, "Контекстное окно указано некорректно"],
  [{ modelID: 1 }, "Модель указана некорректно"],
)
// An empty timezone passes; the wrong type is what gets refused.
validates(account.usageDailyRequest, { from: "a", to: "b", timezone: "" }, [
  { timezone: 3 },
  "Параметры статистики использования указаны некорректно",
])
validates(account.inboxActionRequest, { id: "i", action: "click" }, [{ action: "open" }, "Неверное действие inbox"])

// The good request is a discard, so `{ path: ["a"] }` tries to discard a list and is refused,
// while the same kind of list passes for "stage". One bad entry spoils the whole list.
validates(
  git.gitChangeRequest,
  { workspace, path: " a", action: "discard" },
  [{ untracked: true }],
  [{ untracked: "true" }, {}],
  [{ shown: { patch: "", additions: 1, deletions: 0 } }],
  [{ shown: { patch: "" } }, BAD_FILE],
  [{ action: "stage", path: [" a", "b "] }],
  [{ path: ["a"] }, BAD_FILE],
  [{ action: "unstage", path: [] }, BAD_FILE],
  [{ action: "stage", path: ["a", ""] }, BAD_FILE],
  [{ action: "stage", path: ["a\0b"] }, BAD_FILE],
  [{ path: " ", workspace: 1 }, BAD_FILE],
  [{ action: "reset" }, BAD_FILE],
)
// The good message is exactly at the limit. The first case sends 10,002 characters, of which
// trimming leaves 10,000.
validates(
  git.gitCommitRequest,
  { workspace, message: text(10_000) },
  [{ message: ` ${text(10_000)}\n` }, {}],
  [{ message: text(10_001) }, "Сообщение коммита слишком длинное"],
  [{ shown: { branch: "main", staged: "1" } }],
  [{ shown: { branch: "main" } }, "Состояние Git указано некорректно"],
)
validates(git.gitSyncRequest, { workspace }, [{ branch: "main" }], [{ branch: 1 }, "Состояние Git указано некорректно"])
// "aB" twenty times makes 40 hex digits in mixed case. The bad ID ends in 40 valid digits, so it
// would pass if the pattern lost its anchor at the start.
validates(git.gitCommitFileRequest, { workspace, commitID: "aB".repeat(20), path: "a " }, [
  { commitID: `--output=${text(40)}` },
  "Git-коммит указан некорректно",
])
validates(git.gitReviewFilePreviewRequest, { workspace, path: " a", section: "staged" }, [{ section: "all" }, BAD_FILE])
// Covers both ends of the range. The text "1" shows that numbers are not converted.
validates(
  git.gitCommitPageRequest,
  { workspace, offset: 0 },
  [{ offset: 1_000_000 }],
  ...[1_000_001, -1, 1.5, "1"].map((offset): Case => [{ offset }, "Некорректное смещение истории Git"]),
)
validates(git.gitWorktreeRequest, { workspace, name: "Fix-1" }, [
  { name: "../a" },
  "Название ветки может содержать только латинские буквы, цифры и дефисы",
])

// Taken together, the first two cases fix the order: configuration, then project, then name. The
// last shows that a server's name keeps its outer blanks.
validates(
  settings.mcpSaveRequest,
  { ...scoped, name: "n", config: { any: 1 } },
  [{ config: [], workspace: 1 }, "Конфигурация MCP-сервера не указана"],
  [{ name: "", workspace: 1 }, BAD_PROJECT],
  [{ name: " " }, "Имя MCP-сервера не указано"],
  [{ name: " мой сервер ", shown: { any: 2 } }],
)
// A blank query vanishes from the result. A query of the wrong type gets the same message as one
// that is too long.
validates(
  settings.mcpRegistryListRequest,
  { cursor: text(200) },
  [{ query: "  " }, {}],
  [{ query: 1 }, "Поисковый запрос слишком длинный"],
  [{ cursor: text(201) }, "Курсор реестра слишком длинный"],
)
// Thirty values pass and 31 do not. A blank key, a number, a text over 10,000 characters and null
// share one message.
validates(
  settings.workspaceMcpRegistryInstallRequest,
  { ...scoped, id: "a/b" },
  [{ values: values(30) }],
  [{ id: " " }, "Идентификатор расширения не указан"],
  ...[values(31), { " ": "" }, { a: 1 }, { a: text(10_001) }, null].map((bad): Case => [{ values: bad }, BAD_VALUES]),
)
validates(settings.modeSaveRequest, { ...scoped, mode: {} }, [{ mode: "plan" }, "Режим не указан"])
// The ID comes back with its leading blank, so it must not be trimmed.
validates(settings.modeDeleteRequest, { ...scoped, id: " m" }, [{ id: "" }, "Идентификатор режима не указан"])
validates(settings.projectRuleDeleteRequest, { ...scoped, source: "a" }, [{ source: 1 }, "Источник правила не указан"])
validates(settings.executionSettingsSaveRequest, { ...scoped, settings: {} }, [
  { settings: null },
  "Настройки выполнения не указаны",
])
// A title is required once `source` is absent. With a source it may be missing, but not blank. The
// revision may be left out even when a source is given, though an empty one is refused.
validates(
  settings.projectRuleSaveRequest,
  { ...scoped, source: "a.md", revision: "r", content: "c" },
  [{ source: undefined, revision: undefined, title: text(100) }],
  [{ source: undefined }, "Название правила не указано"],
  [{ title: " " }, "Название правила не указано"],
  [{ title: text(101) }, "Название правила не должно превышать 100 символов"],
  [{ source: null }, "Источник правила указан некорректно"],
  [{ revision: undefined }],
  [{ revision: "" }, "Версия правила указана некорректно"],
  [{ content: text(100_001) }, "Текст правила не должен превышать 100 000 символов"],
)

// The name is too long and the instructions are empty. The message shows that missing fields are
// reported before excessive lengths.
validates(
  skills.skillCreateRequest,
  { ...scoped, name: "Any Name", description: text(500), instructions: "i" },
  [{ name: text(65), instructions: "" }, "Инструкции навыка не указаны"],
  [{ description: text(501) }, "Поля навыка превышают допустимую длину"],
)
validates(
  skills.customSkillSaveRequest,
  { workspace, name: "a-1", markdown: "m", revision: text(64) },
  ...["A", "a--b", "../a", text(65)].map((name): Case => [{ name }, "Имя навыка указано неверно"]),
  [{ revision: text(63) }, "Данные навыка указаны неверно"],
)
// No cases of its own: the copy test and the project case are what run here.
validates(skills.workspaceCuratedSkillRemoveRequest, { workspace, id: "web-perf" })
validates(skills.workspaceCuratedSkillInstallRequest, { ...scoped, id: "web-perf" }, [
  { id: "../web-perf", workspace: 1 },
  "Этот навык недоступен",
])

/**
 * The blanks around `remotePath` have to survive.
 */
const connection = { host: "h", username: "u", remotePath: " /srv " }
// Secrets keep their blanks and `useAgent: false` stays in the result, but empty options drop out.
// An absent `remotePath` becomes an empty text, whereas null is refused.
validates(
  ssh.sshWorkspaceRequest,
  connection,
  [{ port: 65_535, password: " p ", privateKeyPassphrase: " k ", authentication: "key", useAgent: false }],
  [{ operationID: "-".repeat(36), trustedFingerprint: "f", privateKeyPath: "/k" }],
  [{ privateKeyPath: "  ", password: "", trustedFingerprint: " " }, {}],
  [{ remotePath: undefined }, { remotePath: "" }],
  [{ host: " ", port: 0 }, "Укажите SSH-хост"],
  [{ remotePath: null }, BAD_PATH],
  ...[0, 65_536, 22.5, "22"].map((port): Case => [{ port }, "Укажите корректный SSH-порт"]),
  [{ password: text(4097) }, "Укажите корректный SSH-пароль"],
  [{ authentication: "none" }, "Некорректный способ SSH-авторизации"],
  [{ useAgent: "yes" }, "Некорректная настройка SSH agent"],
  [{ operationID: text(35) }, "Некорректный идентификатор SSH-операции"],
)
// The local project is a valid reference, so this refusal comes from the check of its kind.
validates(ssh.sshWorkspaceUpdateRequest, { workspace: { kind: "ssh", workspaceID: "w" }, ...connection }, [
  { workspace },
  "Укажите SSH-проект",
])
// The result carries "/temporary" whatever the page sends, which is why the good request has it
// and a null `remotePath` does no harm.
validates(
  ssh.sshDirectoryBrowseRequest,
  { ...connection, remotePath: "/temporary" },
  [{ remotePath: null, path: " /home " }, { path: "/home " }],
  ...["home", "", null].map((path): Case => [{ path }, BAD_PATH]),
)

// A list is not a record either, even with a good message somewhere inside.
test.for([undefined, null, "text", [[{ message: "m" }]]])("%o counts as a request without fields", (value) => {
  expect(() => git.gitCommitRequest(value)).toThrow("Сообщение коммита не указано")
  // Where the commit request refuses, this one answers `undefined` for a request without fields.
  expect(contextUsageModel(value)).toBeUndefined()
})

test("bytes are a buffer of either kind, never a list of numbers", () => {
  const bytes = Uint8Array.of(1, 2)
  // The entry with a list of numbers and the null are left out, and the other files still come
  // through.
  const files = [{ name: " a", data: bytes }, { name: "b", data: bytes.buffer }, { name: "c", data: [1, 2] }, null]
  expect(inputFiles(files)).toEqual([
    { name: " a", bytes },
    { name: "b", bytes },
  ])
  // The very same array comes back, not a copy.
  expect(account.speechTranscribeRequest(bytes)).toBe(bytes)
  expect(() => account.speechTranscribeRequest([1, 2])).toThrow("Неверный формат голосовой записи")
})

test("a crop is whole pixels, and not too many of them", () => {
  const crop = { x: 0, y: 0, width: 4096, height: 8192 }
  expect(browserScreenshotCrop(crop)).toEqual(crop)
  // One column more than 4096 × 8192 is already too many. A bad crop is answered with `undefined`;
  // nothing is thrown.
  for (const changed of [{ width: 4097 }, { width: 0 }, { x: -1 }, { y: 0.5 }]) {
    expect(browserScreenshotCrop({ ...crop, ...changed })).toBeUndefined()
  }
})
