// Dragging in a files tab's tree: its files move between folders, and files from the desktop are imported.
import type { HTMLAttributes } from "svelte/elements"
import type { TreeEntry } from "../store/listings.ts"
import { parentPath } from "../store/paths.ts"
import { carriesPaths, readDraggedPaths, writeDraggedPaths } from "./drag-data.ts"
import type { TreeActions } from "./tree-actions.svelte.ts"

type Handlers = Pick<
  HTMLAttributes<HTMLElement>,
  "draggable" | `ondrag${"start" | "end" | "enter" | "over" | "leave"}` | "ondrop"
>

/** A drop may be handled after the end of its drag. */
const DRAG_END_GRACE = 200

const carriesFiles = (event: DragEvent) => event.dataTransfer?.types.includes("Files") ?? false

/**
 * Leaving is also reported when the pointer passes onto a child. `relatedTarget` is the element
 * entered, so such a step is told from a real exit.
 */
const staysInside = ({ currentTarget, relatedTarget }: DragEvent) =>
  currentTarget instanceof Node && relatedTarget instanceof Node && currentTarget.contains(relatedTarget)

function accept(event: DragEvent, operation: "move" | "copy") {
  // Without this the browser refuses the drop, and `ondrop` is not called.
  event.preventDefault()
  if (event.dataTransfer) event.dataTransfer.dropEffect = operation
}

export class TreeDrag {
  /** The directory under the pointer; empty for the root. */
  dropTargetPath = $state("")
  overColumn = $state(false)

  readonly #actions: TreeActions
  /**
   * Filled only in the tree where the drag began. Another tab's tree finds it empty and reads the
   * paths from the transfer.
   */
  #draggedPaths: readonly string[] = []
  #endTimer: ReturnType<typeof setTimeout> | undefined

  constructor(actions: TreeActions) {
    this.#actions = actions
  }

  row({ type, path }: TreeEntry): Handlers {
    // The text itself may be unreadable until the drop, so its type has to do here. Text without
    // paths ends as an empty list in `#move`.
    const isAcceptable = (event: DragEvent) =>
      this.#draggedPaths.length > 0 || (event.dataTransfer?.types.includes("text/plain") && !carriesFiles(event))
    const hover = (event: DragEvent) => {
      if (!isAcceptable(event)) return
      accept(event, "move")
      if (type === "directory") this.dropTargetPath = path
    }
    return {
      draggable: type === "file",
      ondragstart: (event) => this.#start(event, path),
      // A new drag within the delay cancels this timer through `#clear`, and so keeps its own
      // paths.
      ondragend: () => (this.#endTimer = setTimeout(() => this.#clear(), DRAG_END_GRACE)),
      ondragenter: hover,
      ondragover: hover,
      ondragleave: (event) => {
        // The next row is entered before this one is left. From folder a to b, the target is
        // already b here and must stay.
        if (!staysInside(event) && this.dropTargetPath === path) this.dropTargetPath = ""
      },
      ondrop: (event) => {
        // Files from the desktop are not taken here: their drop bubbles up to the column, which
        // imports them.
        if (isAcceptable(event)) this.#move(event, type === "directory" ? path : parentPath(path))
      },
    }
  }

  readonly column: Handlers = {
    ondragenter: (event) => this.#hoverColumn(event),
    ondragover: (event) => this.#hoverColumn(event),
    ondragleave: (event) => {
      if (!staysInside(event)) this.overColumn = false
    },
    ondrop: (event) => {
      this.overColumn = false
      // Drops that a row has taken do not get here, so this is mostly the empty room, with the
      // root as target.
      if (this.#movesFiles(event)) return this.#move(event, this.dropTargetPath)
      if (!carriesFiles(event)) return
      event.preventDefault()
      // Copied into an array during the event, as the browser may empty the transfer afterwards
      // while the import still runs.
      void this.#actions.import([...(event.dataTransfer?.files ?? [])])
    },
  }

  #start(event: DragEvent, path: string) {
    this.#clear()
    const { selectedPaths, projectKey } = this.#actions
    // A selected row takes the whole selection along; any other row becomes the selection itself.
    this.#draggedPaths = this.#actions.selectedPaths = selectedPaths.includes(path) ? selectedPaths : [path]
    if (event.dataTransfer) writeDraggedPaths(event.dataTransfer, this.#draggedPaths, projectKey)
  }

  #movesFiles({ dataTransfer }: DragEvent) {
    return this.#draggedPaths.length > 0 || (dataTransfer !== null && carriesPaths(dataTransfer))
  }

  #hoverColumn(event: DragEvent) {
    // Moving comes first. For anything else the browser's own refusal stands.
    const operation = this.#movesFiles(event) ? "move" : carriesFiles(event) && "copy"
    if (!operation) return
    accept(event, operation)
    this.overColumn = true
  }

  #move(event: DragEvent, targetPath: string) {
    event.preventDefault()
    // Otherwise the column would handle the same drop a second time.
    event.stopPropagation()
    // Picked before `#clear`, which forgets them.
    const paths =
      this.#draggedPaths.length > 0 || !event.dataTransfer
        ? this.#draggedPaths
        : readDraggedPaths(event.dataTransfer, this.#actions.projectKey)
    this.#clear()
    void this.#actions.move(paths, targetPath)
  }

  #clear() {
    clearTimeout(this.#endTimer)
    this.#draggedPaths = []
    this.dropTargetPath = ""
    this.overColumn = false
  }
}
