// This machine's access to GitHub: the sign-in of its command-line client, and the user's public SSH keys.
import type { GitHubAuthState, SshPublicKey } from "../../../bridge/records/git.ts"
import { copyText } from "../../kit/text/copy-text.ts"
import { toasts } from "../../kit/toast/toasts.svelte.ts"
import { desktopApi } from "../../state/desktop-api.ts"
import { SectionRequest } from "../requests/section-request.svelte.ts"

export class GitHubAccess {
  /**
   * Until the first answer the client counts as absent and the user as signed out.
   */
  auth = $state.raw<GitHubAuthState>({ ghAvailable: false, authenticated: false })
  keys = $state.raw<SshPublicKey[]>([])
  /** A sign-in waits for the browser. Its code is empty until the client has printed it. */
  waiting = $state.raw<{ code: string }>()
  /**
   * Empty while no key is being uploaded.
   */
  uploadingKeyID = $state("")
  readonly loading = new SectionRequest()
  /** A start or a cancel: the cancel outdates the start that it ends. */
  readonly #login = new SectionRequest()
  readonly #upload = new SectionRequest({ keepLate: true })

  constructor() {
    void this.refresh()
  }

  /**
   * One place for the errors of both requests. `signIn` clears that of the upload and `upload`
   * that of the sign-in, so an old one does not hide the new.
   */
  get actionError() {
    return this.#login.error || this.#upload.error
  }

  /**
   * Both answers are taken together: if either request fails, neither `auth` nor `keys` changes.
   */
  refresh = () =>
    this.loading.run(
      () => Promise.all([desktopApi.getGitHubAuthState(), desktopApi.listSshPublicKeys()]),
      "Не удалось проверить Git-доступ",
      ([auth, keys]) => {
        this.auth = auth
        this.keys = keys
        // The wait ends here only once the user is signed in. Without a wait there is no message,
        // so an ordinary refresh stays quiet.
        if (!this.waiting || !auth.authenticated) return
        this.waiting = undefined
        toasts.success(`GitHub подключён: ${auth.login}`)
      },
    )

  signIn = async () => {
    // Set before the request, so the wait shows at once, still without a code.
    this.waiting = { code: "" }
    this.#upload.error = ""
    await this.#login.run(
      () => desktopApi.startGitHubLogin(),
      "Не удалось начать вход через GitHub CLI",
      ({ code }) => {
        this.waiting = { code }
        toasts.info("Продолжите вход в открывшемся окне браузера, затем обновите статус.")
      },
    )
    // A failed start ends the wait. After a successful one it lasts until a refresh finds the user
    // signed in or a cancel succeeds.
    if (this.#login.error) this.waiting = undefined
  }

  /**
   * If the cancel fails, `waiting` stays and the user can try again.
   */
  cancelSignIn = () =>
    this.#login.run(
      () => desktopApi.cancelGitHubLogin(),
      "Не удалось отменить вход через GitHub CLI",
      () => (this.waiting = undefined),
    )

  async copy({ publicKey }: SshPublicKey) {
    if (await copyText(publicKey)) toasts.success("Публичный ключ скопирован")
    else toasts.error("Не удалось скопировать ключ")
  }

  async upload({ id, name }: SshPublicKey) {
    this.uploadingKeyID = id
    this.#login.error = ""
    await this.#upload.run(
      () => desktopApi.uploadSshPublicKey({ keyID: id, title: `Zodez Idez · ${name}` }),
      "Не удалось добавить ключ в GitHub",
      () => toasts.success("Публичный ключ добавлен в GitHub"),
    )
    // Another upload may have begun meanwhile. If A is still running when B starts, the field
    // holds B's id, and the end of A must not clear it.
    if (this.uploadingKeyID === id) this.uploadingKeyID = ""
  }
}
