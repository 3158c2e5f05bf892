import { dequal } from 'dequal';
import type { RowProperties } from '../../../shared/databaseTypes';
import { isPlainRecord } from '../../../shared/json';
import { type EditOrigin, MOST_SENT } from '../../../shared/records';

/** Older rows keep their options one level deeper. */
const listIn = (value: unknown): unknown => (isPlainRecord(value) ? value.multi_select : value);

/** The options, people or files of a stored value. */
export function entriesOf(value: unknown): unknown[] {
  const list = listIn(value);
  return Array.isArray(list) ? list : [];
}

const isOrigin = (value: unknown): value is EditOrigin =>
  isPlainRecord(value) && Array.isArray(value.from) && Array.isArray(value.sent) && value.sent.length <= MOST_SENT;

function partsOf(entry: unknown): [id: unknown, name: unknown] {
  const { id, user_id, url, name } = isPlainRecord(entry) ? entry : { name: entry };
  return [id || user_id, url || name];
}

/** Tells entries apart by their ids. Older ones may be an id, a name or an address alone, which others have beside theirs. */
function compileKeys(lists: unknown[][]): (list: unknown[]) => unknown[] {
  const ids = new Map<unknown, unknown>();
  for (const [id, name] of lists.flat().map(partsOf)) if (id) ids.set(name, id);
  return (list) => list.map(partsOf).map(([id, name]) => id || (ids.get(name) ?? name));
}

/** The entries as they were chosen, with what somebody else has added and without what they have taken away. */
function joinEntries(chosen: unknown[], { from, sent }: EditOrigin, stored: unknown[]): unknown[] {
  const known = [from, ...sent].map(entriesOf);
  const keysOf = compileKeys([...known, chosen, stored]);
  const [own, theirs] = [keysOf(chosen), keysOf(stored)];
  const [isOwn, isTheirs, ...wasKnown] = [own, theirs, ...known.map(keysOf)].map((keys) => new Set(keys));
  return [
    ...chosen.filter((_, at) => isTheirs?.has(own[at]) || wasKnown.some((keys) => !keys.has(own[at]))),
    ...stored.filter((_, at) => !isOwn?.has(theirs[at]) && !wasKnown.some((keys) => keys.has(theirs[at]))),
  ];
}

/** Joining longer lists could hold up the server. */
const MOST_JOINED_TOGETHER = 20_000;

/** How many entries may still be compared. Whoever joins the lists of several rows keeps one for all of them. */
export const roomForEntries = () => ({ entries: MOST_JOINED_TOGETHER });

/** Values to be stored. Where somebody else has changed a list since it was changed here, the changes of both count. */
export function joinChosenEntries(
  values: RowProperties,
  changedFrom: object,
  stored: RowProperties,
  room = roomForEntries(),
): RowProperties {
  const joined = { ...values };
  for (const [id, origin] of Object.entries(changedFrom)) {
    const [value, current] = [values[id], stored[id] ?? []];
    const isList = [value, current].map(listIn).every(Array.isArray);
    if (!isOrigin(origin) || !isList) continue;
    const lists = [value, current, origin.from, ...origin.sent].map(entriesOf);
    const length = lists.reduce((sum, list) => sum + list.length, 0);
    if (length > room.entries || dequal(origin.from, entriesOf(current))) continue;
    room.entries -= length;
    const entries = joinEntries(entriesOf(value), origin, entriesOf(current));
    joined[id] = isPlainRecord(value) ? { ...value, multi_select: entries } : entries;
  }
  return joined;
}
