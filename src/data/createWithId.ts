import { writerHere } from '../core/accountCaches';
import { generateUuid } from '../shared/ids';
import { repeatUnanswered } from './autosave/reconnect';

/** Whoever gives the same values later than this means another record. */
const RETRY_WITHIN_MS = 10 * 60_000;

/** The ids of records whose creation failed: they may be stored, with only the reply lost. */
const unanswered = new Map<string, { id: string; sentAt: number }>();

/** What tells a chosen file from others, among the values of `createWithId`. */
export const describeFile = ({ name, size, lastModified }: File) => ({ name, size, lastModified });

/**
 * Creates a record under an id that stays the same when the same person soon sends the same values again after a failure.
 */
export async function createWithId<Result>(
  kind: string,
  values: object,
  create: (id: string) => Promise<Result>,
): Promise<Result> {
  const key = JSON.stringify([writerHere(), kind, values]);
  const last = unanswered.get(key);
  const id = last && Date.now() - last.sentAt < RETRY_WITHIN_MS ? last.id : generateUuid();
  unanswered.set(key, { id, sentAt: Date.now() });
  const created = await repeatUnanswered(() => create(id));
  unanswered.delete(key);
  return created;
}
