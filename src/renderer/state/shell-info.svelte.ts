// What the shell tells the page when it connects: its mode, the platform and the addresses of the account's website.
import type { ShellInfo } from "../../bridge/shell-messages.ts"
import { desktopShell } from "./desktop-api.ts"

class ShellInfoStore {
  /** Absent until the shell's first message. */
  current = $state.raw<ShellInfo>()

  constructor() {
    const shell = desktopShell()
    const adopt = (info: ShellInfo) => {
      this.current = info
    }
    shell?.onInfoChanged(adopt)
    void shell?.info().then(adopt)
  }

  /** Empty while the website's address is unknown. */
  get pricingUrl() {
    const website = this.current?.websiteUrl
    return website ? `${website.replace(/\/+$/, "")}/pricing` : ""
  }
}

export const shellInfo = new ShellInfoStore()
