// A search of the MCP registry, page by page, and which of its entries one scope has installed. Create it while the
// library's component starts.
import type { RegistryPage, RegistryServer, ScopeRequest } from "../../../../bridge/records/agent-settings.ts"
import { workspaceKey } from "../../../../bridge/records/workspace.ts"
import { toasts } from "../../../kit/toast/toasts.svelte.ts"
import { desktopApi } from "../../../state/desktop-api.ts"
import { whenChanged } from "../../../state/when-changed.svelte.ts"
import { uniqueBy } from "../../lists/unique-by.ts"
import { SectionRequest } from "../../requests/section-request.svelte.ts"
import { mcpRegistryEntryCache } from "./entry-cache.ts"

const TYPING_PAUSE_MS = 120

/** The name under which the host stores an installed entry. */
const configName = ({ id }: RegistryServer) => id.replaceAll("/", "-")

/**
 * A changed query waits for a pause in typing, then `search` replaces the entries and `showMore`
 * appends to them. The installed names load on their own and may come before or after the entries,
 * so both paths end in `#rememberInstalled`.
 */
export class RegistryLibrary {
  query = $state("")
  entries = $state.raw<RegistryServer[]>([])
  nextCursor = $state<string>()
  /** The entry whose install dialog is open. */
  chosen = $state.raw<RegistryServer>()
  /**
   * Starts as true, so that `loading` holds before the first search begins.
   */
  #typing = $state(true)
  #installedNames = $state.raw<string[]>([])

  readonly searching = new SectionRequest()
  readonly nextPage = new SectionRequest({ within: this.searching })
  readonly installedList = new SectionRequest()
  readonly installing = new SectionRequest()
  readonly loading = $derived(this.#typing || this.searching.running)

  /** Absent without a project. */
  readonly #target: ScopeRequest | undefined
  readonly #installed: () => void

  constructor(target: ScopeRequest | undefined, installed: () => void) {
    this.#target = target
    this.#installed = installed
    void this.loadInstalled()
    whenChanged(
      () => this.query,
      () => {
        this.searching.reset()
        this.#typing = true
        // The returned function cancels this timer, so that a query which changes again within the
        // pause isn't searched for.
        const pause = setTimeout(this.search, TYPING_PAUSE_MS)
        return () => clearTimeout(pause)
      },
    )
  }

  /**
   * Starts from an empty list, so results of the last query don't mix with these. A blank query
   * asks for the registry without a filter.
   */
  search = () => {
    const query = this.query.trim()
    this.#typing = false
    return this.searching.run(
      () => (query ? desktopApi.listMcpRegistryServers({ query }) : desktopApi.listMcpRegistryServers()),
      "Не удалось загрузить библиотеку MCP",
      (page) => this.#show([], page),
    )
  }

  showMore = async () => {
    const cursor = this.nextCursor
    // The cursor changes only when a page arrives, so a second call during the request would fetch
    // the same page again.
    if (!cursor || this.nextPage.running) return
    const query = this.query.trim()
    await this.nextPage.run(
      () => desktopApi.listMcpRegistryServers({ ...(query && { query }), cursor }),
      "Не удалось загрузить следующую страницу",
      (page) => this.#show(this.entries, page),
    )
  }

  loadInstalled = async () => {
    const target = this.#target
    if (!target) return
    await this.installedList.run(
      () => desktopApi.listMcpServers(target),
      "Не удалось загрузить установленные MCP-серверы",
      (servers) => {
        this.#installedNames = servers.map(({ name }) => name)
        this.#rememberInstalled()
      },
    )
  }

  /**
   * Compares stored names, not ids: an entry "a/b" is installed when the list has "a-b".
   */
  isInstalled(entry: RegistryServer) {
    return this.#installedNames.includes(configName(entry))
  }

  async install(entry: RegistryServer, values: Record<string, string>) {
    const target = this.#target
    if (!target || this.installing.running) return
    // `values` is left out altogether when there are none.
    const request = { ...target, id: entry.id, ...(Object.keys(values).length > 0 && { values }) }
    await this.installing.run(
      () => desktopApi.installMcpRegistryServer(request),
      "Не удалось установить MCP-расширение",
      ({ name }) => {
        // Uses the name that the host answered with. Adding it to the names marks the entry as
        // installed without another request, and the array is replaced because `$state.raw`
        // doesn't notice a push.
        this.#remember(name, entry)
        this.#installedNames = [...this.#installedNames, name]
        this.chosen = undefined
        toasts.success(`«${entry.title}» добавлен в MCP-серверы`)
        this.#installed()
      },
    )
  }

  #show(earlier: RegistryServer[], { servers, nextCursor }: RegistryPage) {
    // Pages may overlap: [a, b] followed by [b, c] gives a, b, c, with the earlier b kept.
    this.entries = uniqueBy([...earlier, ...servers], ({ id }) => id)
    this.nextCursor = nextCursor
    this.#rememberInstalled()
  }

  /**
   * Runs over all entries shown so far, and setting one again just replaces its details.
   */
  #rememberInstalled() {
    for (const entry of this.entries) if (this.isInstalled(entry)) this.#remember(configName(entry), entry)
  }

  #remember(name: string, entry: RegistryServer) {
    if (this.#target) mcpRegistryEntryCache.set(workspaceKey(this.#target.workspace), this.#target.scope, name, entry)
  }
}
