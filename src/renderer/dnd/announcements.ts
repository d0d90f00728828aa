/** What screen readers hear during a drag. A controller's own texts replace these one by one. */
import type { DragOverEvent, DragStartEvent, DropEvent } from "./records.ts"

export interface Announcements {
  onDragStart: (event: DragStartEvent) => string | undefined
  onDragOver: (event: DragOverEvent) => string | undefined
  onDrop: (event: DropEvent) => string | undefined
  onCancel: (event: DragStartEvent) => string | undefined
}

export const defaultDndAnnouncements: Announcements = {
  onDragStart: ({ item }) => `Started dragging item ${item.id}.`,
  onDragOver: ({ item, current }) => `Item ${item.id} is over ${current.id} at position ${current.position}.`,
  onDrop: ({ item, target }) => `Dropped item ${item.id} into ${target.id} at position ${target.position}.`,
  onCancel: ({ item }) => `Dragging ${item.id} was cancelled.`,
}
