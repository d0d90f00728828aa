/*
 * Builds each kind of dialog for osascript and PowerShell from texts full of quotes and command
 * syntax, and checks that the word "evil" stays out of the script while the texts still arrive as
 * data.
 */
import { expect, test } from "vitest"
import { type Dialog, dialogCommand } from "./dialog-commands.ts"

const HOSTILE = `"; $(evil) & do shell script "evil`
const DIALOGS: Dialog[] = [
  { kind: "directory", title: HOSTILE, start: `/${HOSTILE}/` },
  { kind: "save", title: HOSTILE, start: `/home/${HOSTILE}`, filter: { name: HOSTILE, extensions: ["png"] } },
  { kind: "warning", title: HOSTILE, message: HOSTILE, detail: HOSTILE, buttons: [HOSTILE, HOSTILE] },
]

test.each(DIALOGS)("the texts of a $kind dialog never become part of a script", (dialog) => {
  const { args } = dialogCommand("osascript", dialog)
  // For osascript the script ends at "--"; for PowerShell all the arguments are script, and the
  // texts sit in variables.
  expect(args.slice(0, args.indexOf("--")).join()).not.toContain("evil")
  expect(args.slice(args.indexOf("--"))).toContain(HOSTILE)

  const windows = dialogCommand("powershell.exe", dialog)
  expect(windows.args.join()).not.toContain("evil")
  expect(windows.env?.DIALOG_TITLE).toBe(HOSTILE)
})
