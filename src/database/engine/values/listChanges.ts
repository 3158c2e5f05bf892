import { moveItem } from './options';

/** The changes that a person makes to a list whose order counts; each reports the whole new list. */
export function listChanges<Item>(items: readonly Item[], onChange: (items: Item[]) => void) {
  return {
    add: (item: Item) => onChange([...items, item]),
    change: (index: number, patch: Partial<Item>) =>
      onChange(items.map((item, place) => (place === index ? { ...item, ...patch } : item))),
    remove: (index: number) => onChange(items.filter((_, place) => place !== index)),
    /** One place up or down; nothing at the ends. */
    move: (index: number, direction: 'up' | 'down') => {
      const list = [...items];
      const moved = moveItem(list, index, index + (direction === 'up' ? -1 : 1));
      if (moved !== list) onChange(moved);
    },
  };
}
