import { registerAccountDraft } from '../../../data/autosave/accountDrafts';

type NamesByColumn = Map<string, string>;

/** By view and column. */
let names = new Map<string, NamesByColumn>();

const hasName = ([, name]: [string, string]) => name.trim() !== '';

const noteChange = registerAccountDraft<typeof names, [string, [string, string][]]>('new cards', {
  read: () => names,
  show: (own = new Map()) => {
    names = own;
  },
  pack: (all) => [...all].flatMap(([viewId, own]) => ([...own].some(hasName) ? [[viewId, [...own]]] : [])),
  unpack: (views) => new Map(views.map(([viewId, own]) => [viewId, new Map(own)])),
});

/** The names of new cards that were typed on a board and not added yet, by column. The one used last comes last. */
export function newCardNames(viewId: string): NamesByColumn {
  const own = names.get(viewId) ?? new Map<string, string>();
  names.set(viewId, own);
  return own;
}

/** Null forgets the name. */
export function keepNewCardName(own: NamesByColumn, columnId: string, name: string | null): void {
  own.delete(columnId);
  if (name !== null) own.set(columnId, name);
  noteChange();
}
