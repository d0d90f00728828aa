// Unpacks ZIP archives under Windows, where PowerShell is what every machine has.
import { which } from "./which.ts"

const quote = (path: string) => `'${path.replaceAll("'", "''")}'`

/** The program that unpacks an archive into a folder, over what is there, and its arguments. */
export const expandArchive = (archive: string, folder: string, find = which): [string, ...Array<string>] => {
  const program = find("powershell.exe") ?? find("pwsh.exe") ?? "powershell.exe"
  const script = `$global:ProgressPreference = 'SilentlyContinue'; Expand-Archive -LiteralPath ${quote(archive)} -DestinationPath ${quote(folder)} -Force`
  return [program, "-NoProfile", "-NonInteractive", "-Command", script]
}
