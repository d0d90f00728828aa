// Makes a server drop what it holds of a project, or of all. It reads everything anew at the next request, and the chats
// that run there end.
import type { Scope } from "../../../bridge/records/common.ts"
import { diagnosticDirectoryFingerprint, type WriteDiagnostic } from "../../diagnostics/record.ts"
import type { ServerAddress } from "../../server/request.ts"
import { requestConfirmation } from "./answers.ts"

const FAILURES = {
  instance: {
    project: "Сервер не подтвердил освобождение ресурсов проекта",
    global: "Сервер не подтвердил обновление глобального окружения",
  },
  settings: {
    project: "Сервер не подтвердил применение настроек проекта",
    global: "Сервер не подтвердил применение глобальных настроек",
  },
}

export interface Disposal {
  readonly server: ServerAddress
  readonly scope: Scope
  readonly directory: string
  readonly writeDiagnostic: WriteDiagnostic
}

/** `event` says in the log, and in a failure, what has changed. */
export async function disposeInstances(
  { server, scope, directory, writeDiagnostic }: Disposal,
  event: keyof typeof FAILURES = "instance",
) {
  const isGlobal = scope === "global"
  const record = isGlobal ? { event } : { event, directoryFingerprint: diagnosticDirectoryFingerprint(directory) }
  const [path, query] = isGlobal ? ["/global/dispose", {}] : ["/instance/dispose", { directory }]
  writeDiagnostic({ ...record, code: `${scope}-dispose-requested` })
  await requestConfirmation(server, path, { method: "POST", query }, FAILURES[event][scope])
  writeDiagnostic({ ...record, code: `${scope}-dispose-completed` })
}
