// Turns a path of the user's SSH configuration, or one typed for a key, into an absolute one.
import { isAbsolute, resolve } from "node:path"

export const STARTS_AT_HOME = /^(?:~(?=$|[/\\])|\$HOME|\$\{HOME\}|%USERPROFILE%)/i

export function expandSshPath(value: string, home: string): string {
  const path = value.trim().replace(STARTS_AT_HOME, () => home)
  return !path || isAbsolute(path) ? path : resolve(home, path)
}
