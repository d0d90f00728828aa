// The three steps that connect an SSH project or change a stored one, and their calls to the server. A call that
// meets an unknown host key waits for the user's trust and is then made again.
import type {
  SshBrowseResult,
  SshConnectionProfile,
  SshConnectProgress,
  SshConnectResult,
  SshHostKeyUntrusted,
  SshWorkspaceEvent,
  SshWorkspaceView,
} from "../../../bridge/records/ssh.ts"
import type { SshWorkspace } from "../../../bridge/records/workspace.ts"
import { desktopApi } from "../../state/desktop-api.ts"
import { errorMessage } from "../../state/errors.ts"
import {
  type ConnectionFields,
  connectionRequest,
  fieldsOf,
  matchingProfile,
  withProfile,
} from "./connection-fields.ts"

export const STEPS = 3

/**
 * Partial, as onProgress has a text of its own for the stages not listed here.
 */
const STAGES: Partial<Record<SshConnectProgress["stage"], string>> = {
  connecting: "Подключаемся к SSH-серверу...",
  "checking-directory": "Проверяем выбранную папку...",
}

const OPERATIONS = {
  browse: { progress: "Проверяем доступ к SSH-серверу...", failure: "Не удалось получить список папок" },
  connect: { progress: "Подключаемся к SSH-серверу...", failure: "Не удалось подключить SSH-проект" },
}

type OperationKind = keyof typeof OPERATIONS
/**
 * The operationID links a call with its progress events and with cancel.
 */
type Request = ReturnType<typeof connectionRequest> & { operationID: string; trustedFingerprint?: string }

/**
 * Carries the interrupted call along, so trust can make it again without knowing which one it was.
 */
export interface TrustQuestion extends SshHostKeyUntrusted {
  kind: OperationKind
  repeat(): void
}

const targetOf = ({ workspaceID }: SshWorkspaceView): SshWorkspace => ({ kind: "ssh", workspaceID })

/**
 * submit and back move between the steps. Browsing and connecting both run through #call, which
 * sets operation, error and question for them.
 */
export class SshWizard {
  fields: ConnectionFields
  step = $state(1)
  /** Of the last change of step: 1 forward, -1 back. */
  direction = $state(0)
  profiles = $state.raw<SshConnectionProfile[]>([])
  /** Empty for manual entry. */
  profileName = $state("")
  pickingKey = $state(false)
  browsePath = $state("/")
  /**
   * Raw state: replace the array, since a change inside it would not be noticed.
   */
  folders = $state.raw<string[]>([])
  /**
   * Set only while a call is under way. It is deep state, because onProgress changes its progress
   * in place.
   */
  operation = $state<{ id: string; kind: OperationKind; progress: string }>()
  question = $state.raw<TrustQuestion>()
  error = $state("")
  /**
   * Empty until the user trusts a host key, then sent with each later call of this wizard.
   */
  #trusted: { trustedFingerprint?: string } = {}
  readonly #edited: SshWorkspaceView | undefined
  readonly #connected: (workspace: SshWorkspace) => void

  constructor(edited: SshWorkspaceView | undefined, connected: (workspace: SshWorkspace) => void) {
    this.fields = $state(fieldsOf(edited))
    this.#edited = edited
    this.#connected = connected
    void this.#loadProfiles()
  }

  get busy() {
    return this.operation !== undefined
  }

  chooseProfile(name: string) {
    this.profileName = name
    // A name that matches no profile, as the empty one of manual entry, leaves the fields as
    // typed.
    const profile = this.profiles.find((profile) => profile.name === name)
    if (profile) this.fields = withProfile(this.fields, profile)
  }

  pickKey = async () => {
    this.pickingKey = true
    try {
      const path = await desktopApi.selectSshPrivateKey()
      // Without a chosen path the former key stays.
      if (path) this.fields.privateKeyPath = path
    } catch (failure) {
      this.error = errorMessage(failure, "Не удалось выбрать ключ")
    }
    this.pickingKey = false
  }

  /**
   * The step is looked at twice: from 1 to 2 it only moves, from 2 to 3 it moves and lists the
   * folders, and on 3 it connects.
   */
  submit() {
    if (this.step === STEPS) return this.#connect()
    this.#move(1)
    if (this.step === STEPS) return this.browse(this.fields.remotePath || "/")
  }

  back() {
    this.#move(-1)
  }

  browse(path: string) {
    return this.#call("browse", async (request) => {
      const answer = await desktopApi.browseSshDirectories({ ...request, path })
      // Any other answer leaves the path and the folders as they were, so a folder that can't be
      // opened keeps the current list on screen.
      if (answer.status !== "ready") return answer
      this.browsePath = answer.path
      this.fields.remotePath = answer.path
      this.folders = answer.directories
      return answer
    })
  }

  /** The call under way then ends with the host's answer. */
  cancel() {
    if (!this.operation) return
    desktopApi.cancelSshWorkspaceOperation(this.operation.id).catch((failure) => (this.error = errorMessage(failure)))
  }

  /**
   * The fingerprint must be stored before repeat runs, as #call reads it at once for the new
   * request.
   */
  trust({ fingerprint, repeat }: TrustQuestion) {
    this.#trusted = { trustedFingerprint: fingerprint }
    this.question = undefined
    repeat()
  }

  distrust = () => {
    this.question = undefined
  }

  onProgress = ({ operationID, progress }: SshWorkspaceEvent) => {
    // Drops events of other calls, and late ones that arrive when no call is under way.
    if (this.operation?.id !== operationID) return
    this.operation.progress = STAGES[progress.stage] ?? "Запускаем ZodezIdez на сервере..."
  }

  /**
   * The range is not checked here: submit stops at STEPS, and back must not be called on the first
   * step.
   */
  #move(direction: 1 | -1) {
    this.error = ""
    this.direction = direction
    this.step += direction
  }

  #connect() {
    return this.#call("connect", async (request) => {
      const fields = { ...request, remotePath: this.fields.remotePath }
      const answer = await (this.#edited
        ? desktopApi.updateSshWorkspace({ ...fields, workspace: targetOf(this.#edited) })
        : desktopApi.connectSshWorkspace(fields))
      // Runs inside the call, so the wizard is still busy when the callback is told.
      if (answer.status === "ready") this.#connected(targetOf(answer.workspace))
      return answer
    })
  }

  /**
   * Does not reject: a failure ends up in error, which is why repeat may ignore the promise.
   */
  async #call(kind: OperationKind, send: (request: Request) => Promise<SshBrowseResult | SshConnectResult>) {
    // A repeated call gets an id of its own, so progress of the first attempt no longer counts.
    const id = crypto.randomUUID()
    this.error = ""
    this.operation = { id, kind, progress: OPERATIONS[kind].progress }
    try {
      // The fields are read anew with each attempt, while the path of a browse call stays the one
      // that send was made with.
      const answer = await send({ ...connectionRequest(this.fields), ...this.#trusted, operationID: id })
      if (answer.status === "unavailable") this.error = answer.message
      if (answer.status === "host-key-untrusted") {
        this.question = { ...answer, kind, repeat: () => void this.#call(kind, send) }
      }
    } catch (failure) {
      this.error = errorMessage(failure, OPERATIONS[kind].failure)
    }
    this.operation = undefined
  }

  async #loadProfiles() {
    // Without profiles everything can still be typed.
    this.profiles = await desktopApi.listSshConnectionProfiles().catch(() => [])
    // Only names the fitting profile; the fields keep the stored values.
    if (this.#edited) this.profileName = matchingProfile(this.profiles, this.#edited)?.name ?? ""
  }
}
