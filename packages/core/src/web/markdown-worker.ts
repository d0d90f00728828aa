// A thread that turns one web page into Markdown.
import { parentPort, workerData } from "node:worker_threads"
import TurndownService from "turndown"

const service = new TurndownService({
  headingStyle: "atx",
  hr: "---",
  bulletListMarker: "-",
  codeBlockStyle: "fenced",
  emDelimiter: "*",
}).remove(["script", "style", "meta", "link"])

parentPort?.postMessage(service.turndown(workerData))
