// What the shell tells the page when it connects: its mode, the platform and the addresses of the account's website.
import type { ShellInfo } from "../../bridge/shell-messages.ts"
import { desktopShell } from "./desktop-api.ts"

class ShellInfoStore {
  /** Absent until the shell's first message. */
  current = $state.raw<ShellInfo>()

  constructor() {
    void desktopShell()
      ?.info()
      .then((info) => {
        this.current = info
      })
  }

  /** Empty when the account has no website. */
  get pricingUrl() {
    const website = this.current?.websiteUrl
    return website ? `${website.replace(/\/+$/, "")}/pricing` : ""
  }
}

export const shellInfo = new ShellInfoStore()
