/** The records that menus list, and the search through them. Owners may add fields and get the same objects back. */

export interface MenuOption {
  id: string
  label: string
  selected?: boolean
}

export interface MenuItem {
  id: string
  label: string
  description?: string
  tone?: "danger"
  /** Shown for items inside groups only. */
  badge?: string
  trailing?: string
  selected?: boolean
  /** Chips under the row, open while the item is selected. */
  options?: readonly MenuOption[]
}

export interface MenuGroup<Item extends MenuItem = MenuItem> {
  id: string
  label: string
  trailingLabel?: string
  items: readonly Item[]
}

export interface MenuAction {
  id: string
  label: string
  tone?: "danger" | "warning"
  disabled?: boolean
  busy?: boolean
  trailing?: string
  dividerBefore?: boolean
}

export interface ContextMenuItem {
  label: string
  disabled?: boolean
  destructive?: boolean
}

export function searchItems<Item extends MenuItem>(items: readonly Item[], search: string): Item[] {
  const query = search.trim().toLowerCase()
  return items.filter((item) => item.label.toLowerCase().includes(query))
}

export function searchGroups<Item extends MenuItem>(
  groups: readonly MenuGroup<Item>[],
  search: string,
): MenuGroup<Item>[] {
  return groups
    .map((group) => ({ ...group, items: searchItems(group.items, search) }))
    .filter((group) => group.items.length > 0)
}
