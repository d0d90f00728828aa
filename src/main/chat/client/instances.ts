// Requests that make a server drop what it holds of its projects. It reads everything anew at the next request, and
// the chats that run there end.
import { diagnosticDirectoryFingerprint, type WriteDiagnostic } from "../../diagnostics/record.ts"
import type { ServerAddress } from "../../server/request.ts"
import { requestConfirmation } from "./answers.ts"

export async function disposeProjectInstance(
  server: ServerAddress,
  directory: string,
  writeDiagnostic: WriteDiagnostic,
) {
  const record = { event: "instance", directoryFingerprint: diagnosticDirectoryFingerprint(directory) } as const
  writeDiagnostic({ ...record, code: "project-dispose-requested" })
  const failure = "Сервер не подтвердил освобождение ресурсов проекта"
  await requestConfirmation(server, "/instance/dispose", { method: "POST", query: { directory } }, failure)
  writeDiagnostic({ ...record, code: "project-dispose-completed" })
}

export async function disposeGlobalInstances(server: ServerAddress, writeDiagnostic: WriteDiagnostic) {
  writeDiagnostic({ event: "instance", code: "global-dispose-requested" })
  const failure = "Сервер не подтвердил обновление глобального окружения"
  await requestConfirmation(server, "/global/dispose", { method: "POST" }, failure)
  writeDiagnostic({ event: "instance", code: "global-dispose-completed" })
}
