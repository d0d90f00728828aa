/** The system's notifications, shown by the page on the host's behalf. */

import type { PageCalls } from "../shell-wire.ts"

/** `onEnded` may be called again after a click. */
export async function showNotification(
  { title, ...options }: Parameters<PageCalls["notify"]>[1],
  onEnded: (clicked: boolean) => void,
) {
  // A window of our own is granted the permission at its start; a tab has to ask.
  if (Notification.permission === "default") await Notification.requestPermission()
  const notification = new Notification(title, { ...options, icon: "/icon.svg" })
  notification.addEventListener("click", () => {
    window.focus()
    onEnded(true)
    notification.close()
  })
  for (const name of ["close", "error"]) notification.addEventListener(name, () => onEnded(false))
}
