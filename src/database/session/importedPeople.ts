import { MentionService } from '../../data/comments/MentionService';
import type { PersonRef, RowProperties, SchemaProperty } from '../../shared/databaseTypes';
import { getPeopleProperties } from '../engine/values/propertyLists';
import { runConcurrently } from './runConcurrently';

/** A column with more names than this belongs to people who are not here. */
const MAX_NAMES = 100;
const MAX_FOUND = 20;

/** People by their names or email addresses. One that nobody or several people have is left out. */
export async function findPeople(names: readonly unknown[]): Promise<ReadonlyMap<unknown, PersonRef>> {
  const people = new Map<unknown, PersonRef>();
  await runConcurrently(names.slice(0, MAX_NAMES), async (name) => {
    const wanted = String(name).toLowerCase();
    const found = (await MentionService.searchPeople(wanted, MAX_FOUND)).filter(({ title, subtitle }) =>
      [title, subtitle].some((text) => text?.toLowerCase() === wanted),
    );
    const [person] = found;
    if (!person || found.length > 1) return;
    people.set(name, { id: person.id, name: person.title, ...(person.subtitle && { email: person.subtitle }) });
  });
  return people;
}

/** Files name people, while access and reminders know them by id. A name that means no single person stays. */
export async function linkImportedPeople(
  schema: readonly SchemaProperty[],
  rows: readonly RowProperties[],
): Promise<RowProperties[]> {
  const ids = getPeopleProperties(schema).map(({ property_id }) => property_id);
  const named = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
  const names = new Set(rows.flatMap((row) => ids.flatMap((id) => named(row[id]))));
  const people = await findPeople([...names]);
  if (people.size === 0) return [...rows];
  const link = (id: string, row: RowProperties) => named(row[id]).map((name) => people.get(name) ?? name);
  return rows.map((row) => ({
    ...row,
    ...Object.fromEntries(ids.filter((id) => row[id] !== undefined).map((id) => [id, link(id, row)])),
  }));
}
