import { generateUuid } from '../shared/ids';

/** The ids of records whose creation failed: they may be stored, with only the reply lost. */
const unansweredIds = new Map<string, string>();

/** Creates a record under an id that stays the same when the same values are sent again after a failure. */
export async function createWithId<Result>(
  kind: string,
  values: object,
  create: (id: string) => Promise<Result>,
): Promise<Result> {
  const key = JSON.stringify([kind, values]);
  const id = unansweredIds.get(key) ?? generateUuid();
  unansweredIds.set(key, id);
  const created = await create(id);
  unansweredIds.delete(key);
  return created;
}
