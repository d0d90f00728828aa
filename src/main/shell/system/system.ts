/** The desktop's dialogs, browser, file manager and notifications; the page stands in where the system has none. */

import { stat, writeFile } from "node:fs/promises"
import { isAbsolute, join, resolve, sep } from "node:path"
import type { PickOptions, ShellMode, ShellPage, ShellSystem } from "../contract.ts"
import { WINDOW_TITLE } from "../page/manifest.ts"
import type { Pages } from "../page/pages.ts"
import { type Command, findProgram, hasDisplay, runProgram, startProgram } from "../programs.ts"
import { say } from "../terminal.ts"
import { type Dialog, dialogCommand, dialogTools } from "./dialog-commands.ts"
import { openCommand, revealCommands } from "./open-commands.ts"

export interface SystemNeeds {
  pages: Pages
  /**
   * Asked anew at each use, so a change of mode takes effect at the next dialog or link.
   */
  mode(): ShellMode
  home: string
  /** Closes the dialogs that are open when the app ends. */
  signal: AbortSignal
}

const TEXTS = {
  directory: { title: "Выберите папку", missing: "Такой папки нет" },
  file: { title: "Выберите файл", missing: "Такого файла нет" },
}

/** Nothing when there is no such entry. */
async function kindOf(path: string) {
  // A relative path counts as missing, since it would be looked up from the app's working folder.
  // Whatever exists and is no directory counts as a file.
  const entry = isAbsolute(path) ? await stat(path).catch(() => undefined) : undefined
  return entry && (entry.isDirectory() ? "directory" : "file")
}

export function createSystem({ pages, mode, home, signal }: SystemNeeds): ShellSystem {
  const { platform, env } = process

  /** A tab may be on another machine's screen. */
  const dialogTool = () =>
    mode() !== "tab" && hasDisplay(platform, env) ? dialogTools(platform, env).find((it) => findProgram(it)) : undefined

  /** The dialog's output, or nothing for a refusal. */
  async function show(tool: NonNullable<ReturnType<typeof dialogTool>>, dialog: Dialog) {
    // Rejects by itself when the tool cannot run or the signal aborts it, so below there is always
    // an exit code.
    const { code, output } = await runProgram(dialogCommand(tool, dialog), signal)
    if (code > 1) throw new Error("Не удалось открыть системный диалог")
    // Only the one line break that the tool adds is removed: other white space may belong to the
    // path.
    return code === 0 ? output.replace(/\r?\n$/, "") : undefined
  }

  async function pick(kind: "directory" | "file", page: ShellPage, options: PickOptions = {}) {
    const title = options.title ?? TEXTS[kind].title
    const wanted = options.defaultPath ?? home
    // "/home/a" becomes "/home/a/", so that a dialog opens inside the folder and does not take "a"
    // for a file name in "/home".
    const start = (await kindOf(wanted)) === "directory" ? join(wanted, sep) : wanted
    const tool = dialogTool()
    let question: { title: string; value: string; problem?: string } = { title, value: start }
    // Also a system dialog lets the user type a path that does not exist.
    for (;;) {
      // The tool is settled before the loop, so a question begun in the page stays there.
      const answer = await (tool
        ? show(tool, { kind, title, start })
        : pages.connected(page)?.remote.call("askPath", question))
      // Covers a refusal, an empty answer and a page that is not connected.
      if (!answer) return undefined
      // "~/a" gets the home folder, "~bob" stays as it is. The replacement is a function because a
      // "$" in a plain string could be read as a pattern.
      const path = answer.replace(/^~(?=$|[\\/])/, () => home)
      if ((await kindOf(path)) === kind) return resolve(path)
      // A system dialog is not shown twice: the caller gets the error. Only the page goes round
      // again, with the typed text kept for correction.
      if (tool) throw new Error(TEXTS[kind].missing)
      question = { title, value: answer, problem: TEXTS[kind].missing }
    }
  }

  // Stops at the first command that works. Code 0 and undefined, which means still running after
  // the wait, both count as success; a failed start or another code moves on to the next command.
  async function startFirst(commands: Command[], failure: string) {
    for (const command of commands) {
      const code = await startProgram(command).catch(() => "not started")
      // The file manager of Windows ends with 1 whatever happens.
      if (!code || (code === 1 && platform === "win32")) return
    }
    throw new Error(failure)
  }

  return {
    pickDirectory: (page, options) => pick("directory", page, options),
    pickFile: (page, options) => pick("file", page, options),
    async saveFile(page, { fileName, filter }, bytes) {
      const tool = dialogTool()
      if (!tool) {
        await pages.connected(page)?.remote.call("download", fileName, bytes)
        // The page does not report where the download went, so the answer only says whether the
        // page still exists.
        return !page.isDestroyed
      }
      const path = await show(tool, { kind: "save", title: "Сохранить файл", start: join(home, fileName), filter })
      if (path) await writeFile(path, bytes)
      return Boolean(path)
    },
    async messageBox(options) {
      const tool = dialogTool()
      // Answers the index of the button. Consent has an empty output, so it must be compared with
      // undefined: a test for truth would turn it into a refusal.
      if (tool) return (await show(tool, { kind: "warning", title: WINDOW_TITLE, ...options })) === undefined ? 1 : 0
      say(`${options.message}. ${options.detail.replaceAll("\n", ". ")}`)
      // Nobody can answer a line in the terminal, so it counts as the second button, the refusal.
      return 1
    },
    async openUrl(url) {
      const failure = "Не удалось открыть ссылку в браузере"
      if (mode() !== "tab") return startFirst([openCommand(platform, url)], failure)
      // In tab mode the browser may be on another machine, so the last page in the list opens the
      // link, and without a page the call fails.
      const page = pages.all().at(-1)
      if (!page) throw new Error(failure)
      await page.remote.call("openTab", url)
    },
    reveal: (path) => startFirst(revealCommands(platform, path), "Не удалось открыть файловый менеджер"),
    notificationsSupported: () => pages.all().length > 0,
    notify: (page, options, onClick) => pages.connected(page)?.notify(options, onClick),
  }
}
