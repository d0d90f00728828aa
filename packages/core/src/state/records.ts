// The draft of a registry whose value is an ordered map of records.

export interface Records<Key, Item> {
  readonly list: () => ReadonlyArray<Item>
  readonly get: (key: Key) => Item | undefined
  /** Makes the record when it is missing. Whatever `change` does, the record keeps its key. */
  readonly update: (key: Key, change: (item: Item) => void) => void
  readonly remove: (key: Key) => void
}

export const records = <Field extends string, Key, Item extends Record<Field, Key>>(
  map: Map<Key, Item>,
  field: Field,
  empty: (key: Key) => Item,
): Records<Key, Item> => ({
  list: () => [...map.values()],
  get: (key) => map.get(key),
  update: (key, change) => {
    const item = map.get(key) ?? empty(key)
    map.set(key, item)
    change(item)
    Object.assign(item, { [field]: key })
  },
  remove: (key) => void map.delete(key),
})
