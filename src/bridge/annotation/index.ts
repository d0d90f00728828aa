// The script of every page that the in-app browser shows. It starts and cancels the element picker on the UI page's
// word, and reports what the user chose.
import { ANNOTATION_MESSAGES as messages } from "../records/browser.ts"
import { connectView } from "../view/connect.ts"
import { cancelBrowserAnnotationSelection, installBrowserAnnotationSelection } from "./picker.ts"

const channel = connectView()
let latestOperation = 0

/** A start or a cancel that was overtaken by a newer one is ignored. */
const accept = (operation: unknown) => {
  if (typeof operation !== "number" || !Number.isSafeInteger(operation) || operation <= latestOperation) return false
  latestOperation = operation
  return true
}

channel.on(messages.ping, () => channel.send(messages.ready))

channel.on(messages.start, (operation) => {
  if (!accept(operation)) return
  installBrowserAnnotationSelection(
    (selection) => channel.send(messages.selected, selection, operation),
    () => channel.send(messages.cancelled, operation),
  )
  channel.send(messages.started, operation)
})

channel.on(messages.cancel, (operation) => {
  if (accept(operation)) cancelBrowserAnnotationSelection()
})

channel.send(messages.ready)
