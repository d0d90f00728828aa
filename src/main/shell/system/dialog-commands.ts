/**
 * The commands that show a system dialog, for each tool that can. Texts travel as arguments or variables, never inside
 * a script. Every command exits with 0 for a choice (a path is then its output) and with 1 for a refusal.
 */

import type { MessageBoxOptions, SaveOptions } from "../contract.ts"
import type { Command } from "../programs.ts"

/**
 * The start of a directory or file dialog should end with a separator when it is a folder:
 * osascript and PowerShell split it at the last one into folder and name. Of the two buttons, the
 * first means consent and exits with 0.
 */
export type Dialog =
  | { kind: "directory" | "file"; title: string; start: string }
  | { kind: "save"; title: string; start: string; filter: SaveOptions["filter"] }
  | ({ kind: "warning"; title: string } & MessageBoxOptions)

/**
 * The keys of TOOLS double as program names, since dialogCommand runs the tool by its key.
 */
export type DialogTool = keyof typeof TOOLS

/** In the order of preference. */
export function dialogTools(platform: NodeJS.Platform, env: NodeJS.ProcessEnv): DialogTool[] {
  if (platform === "darwin") return ["osascript"]
  if (platform === "win32") return ["powershell.exe"]
  // Both names are returned, and the caller takes the first that is installed.
  return /kde/i.test(env.XDG_CURRENT_DESKTOP ?? "") ? ["kdialog", "zenity"] : ["zenity", "kdialog"]
}

export const dialogCommand = (tool: DialogTool, dialog: Dialog): Command => ({ program: tool, ...TOOLS[tool](dialog) })

/**
 * With extensions png and jpg this gives "*.png *.jpg", or "*.png;*.jpg" for the separator that
 * Windows expects.
 */
const patterns = ({ extensions }: SaveOptions["filter"], separator = " ") =>
  extensions.map((it) => `*.${it}`).join(separator)
const textOf = ({ message, detail }: MessageBoxOptions) => `${message}\n\n${detail}`

function zenity(dialog: Dialog) {
  // Name and value form one argument, so a title that begins with a dash is not taken for an
  // option.
  const title = `--title=${dialog.title}`
  // Under a locale that is not UTF-8 it would refuse Russian arguments.
  const env = { CHARSET: "UTF-8" }
  if (dialog.kind === "warning") {
    const [first, second] = dialog.buttons
    // Without --no-markup, a "<" or "&" in the text would be read as Pango markup.
    const look = ["--no-markup", "--no-wrap", `--text=${textOf(dialog)}`]
    return { args: ["--question", title, ...look, `--ok-label=${first}`, `--cancel-label=${second}`], env }
  }
  const args = ["--file-selection", title, `--filename=${dialog.start}`]
  if (dialog.kind === "directory") args.push("--directory")
  if (dialog.kind === "save") {
    args.push("--save", "--confirm-overwrite", `--file-filter=${dialog.filter.name} | ${patterns(dialog.filter)}`)
  }
  return { args, env }
}

function kdialog(dialog: Dialog) {
  const title = ["--title", dialog.title]
  // The yes button exits with 0 and the no button with 1, which already fits the shared rule for
  // exit codes.
  if (dialog.kind === "warning") {
    const [first, second] = dialog.buttons
    return { args: [...title, "--yes-label", first, "--no-label", second, "--warningyesno", textOf(dialog)] }
  }
  if (dialog.kind === "save") {
    return { args: [...title, "--getsavefilename", dialog.start, `${dialog.filter.name} (${patterns(dialog.filter)})`] }
  }
  return { args: [...title, dialog.kind === "file" ? "--getopenfilename" : "--getexistingdirectory", dialog.start] }
}

function osascript(dialog: Dialog) {
  // Each -e adds one line of the script. What follows "--" reaches the run handler as argv, which
  // counts from 1.
  const run = (script: string, ...texts: string[]) => ({
    args: ["-e", "on run argv", "-e", "activate", "-e", script, "-e", "end run", "--", ...texts],
  })
  if (dialog.kind === "warning") {
    // Items 3 and 4 are the first and second button. They are listed in reverse, so default button
    // 2 is the first one, and cancel button 1 is the second, whose choice raises an error and so
    // exits with 1.
    const buttons = "buttons {item 4 of argv, item 3 of argv} default button 2 cancel button 1"
    const script = `display alert (item 1 of argv) message (item 2 of argv) as warning ${buttons}`
    return run(script, dialog.message, dialog.detail, ...dialog.buttons)
  }
  // "/home/a.png" is cut at 6, into the location "/home/" and the name "a.png". Only the save
  // script reads the name, as item 3.
  const cut = dialog.start.lastIndexOf("/") + 1
  const choose = {
    directory: "choose folder",
    file: "choose file invisibles true",
    save: "choose file name default name (item 3 of argv)",
  }[dialog.kind]
  // Without POSIX path the output would be a file reference in the colon notation of AppleScript,
  // not a path with slashes.
  const script = `POSIX path of (${choose} with prompt (item 1 of argv) default location (POSIX file (item 2 of argv)))`
  return run(script, dialog.title, dialog.start.slice(0, cut), dialog.start.slice(cut))
}

function powershell(dialog: Dialog) {
  const run = (script: string, env: Record<string, string>) => {
    // The output is decoded as UTF-8, so a path with Russian letters would come back garbled under
    // another console encoding.
    const prelude =
      "[Console]::OutputEncoding = [Text.UTF8Encoding]::new(); Add-Type -AssemblyName System.Windows.Forms"
    // The script holds only fixed text and names of variables. Windows Forms dialogs need the
    // single-threaded apartment that -STA gives.
    return {
      args: ["-NoProfile", "-STA", "-Command", `${prelude}; ${script}`],
      env: { DIALOG_TITLE: dialog.title, ...env },
    }
  }
  if (dialog.kind === "warning") {
    // This box cannot name its buttons, so the text asks for the first.
    const show = "[Windows.Forms.MessageBox]::Show($env:DIALOG_TEXT, $env:DIALOG_TITLE, 'YesNo', 'Warning')"
    return run(`if (${show} -ne 'Yes') { exit 1 }`, { DIALOG_TEXT: `${textOf(dialog)}\n\n${dialog.buttons[0]}?` })
  }
  // These are entries of a hash table that PowerShell casts to the dialog type, setting one
  // property for each.
  const fileSettings = [
    "Title = $env:DIALOG_TITLE",
    "InitialDirectory = [IO.Path]::GetDirectoryName($env:DIALOG_START)",
    "FileName = [IO.Path]::GetFileName($env:DIALOG_START)",
    "Filter = $env:DIALOG_FILTER",
  ].join("; ")
  const [type, settings, answer] = {
    directory: [
      "FolderBrowserDialog",
      "Description = $env:DIALOG_TITLE; SelectedPath = $env:DIALOG_START",
      "SelectedPath",
    ],
    file: ["OpenFileDialog", fileSettings, "FileName"],
    save: ["SaveFileDialog", fileSettings, "FileName"],
  }[dialog.kind]
  // The last expression prints the chosen path as the output. The filter for a PNG save reads "PNG
  // image|*.png".
  return run(`$d = [Windows.Forms.${type}]@{ ${settings} }; if ($d.ShowDialog() -ne 'OK') { exit 1 }; $d.${answer}`, {
    DIALOG_START: dialog.start,
    DIALOG_FILTER: dialog.kind === "save" ? `${dialog.filter.name}|${patterns(dialog.filter, ";")}` : "",
  })
}

/**
 * Stands last because it needs the functions above; dialogCommand reads it only when called.
 */
const TOOLS = { zenity, kdialog, osascript, "powershell.exe": powershell }
