import { writerHere } from '../../core/accountCaches';
import { noteWait, saveAs } from '../../core/accountSaves';
import type { NamedChange } from '../../core/backend/changeNames';
import { tellOvertakenChange } from '../../core/notices/overtakenEdits';
import { endFailure, noteFailure } from '../../core/notices/savedAgain';
import { errorMessage, NETWORK_ERROR, OVERTAKEN } from '../../shared/errorText';
import { generateUuid } from '../../shared/ids';
import { asRecord } from '../../shared/json';
import type { Moment } from '../../shared/records';
import { momentNow, waitedSince } from './editOrigins';
import { withUnloadGuard } from './leaveGuard';
import type { Recall } from './recall';

/** While the server is away, unsaved edits are sent again this often. No event tells when it is back. */
export const RECONNECT_INTERVAL_MS = 3000;

/**
 * What a proxy answers for a server that is down, and the server itself while it starts or stops; and 401, until this
 * window has renewed its session, or knows that it is over.
 */
const UNAVAILABLE = new Set([401, 502, 503, 504]);

/** Whether a save failed because the server could not be reached, rather than being refused by it. */
export const isUnreachable = (error: unknown): boolean =>
  NETWORK_ERROR.test(errorMessage(error)) || UNAVAILABLE.has(Number(asRecord(error).status));

/** Whether the same save may succeed later: the server was away, or broke off without refusing it. */
export const isTemporary = (error: unknown): boolean => isUnreachable(error) || Number(asRecord(error).status) >= 500;

export interface ChangeOptions {
  recall?: Recall;
  /** For a change that has waited for others before it. */
  madeAt?: Moment;
}

/**
 * Sends a change until it is answered, as the account that it belongs to. It has the same name each time, so it is made
 * once; the name may also be the id of what it makes. After a wait it tells for how long, and the server refuses it where
 * somebody else has changed the same thing later.
 */
export async function saveWhenReachable<Result>(
  save: (change: NamedChange) => Promise<Result>,
  onWait?: () => void,
  isRepeated = isUnreachable,
  { recall, madeAt = momentNow() }: ChangeOptions = {},
): Promise<Result> {
  const writer = writerHere();
  const name = generateUuid();
  return withUnloadGuard(async () => {
    for (let isFirst = true; ; isFirst = false) {
      try {
        const send = () => save({ name, waited: waitedSince(madeAt) });
        const result = await saveAs(writer, () => (recall ? recall.send(send) : send()));
        endFailure(name, true);
        return result;
      } catch (error) {
        if (asRecord(error).code === OVERTAKEN) {
          tellOvertakenChange(name, errorMessage(error));
          throw new Error('This was changed elsewhere since. The later change was kept.', { cause: error });
        }
        if (!isRepeated(error)) throw error;
        if (isFirst && onWait) {
          noteFailure(name);
          onWait();
        }
        const pause = new Promise<void>((resolve) => setTimeout(resolve, RECONNECT_INTERVAL_MS));
        await (recall ? Promise.race([pause, recall.done]) : pause);
      }
    }
  }).finally(() => endFailure(name, false));
}

/** The same for what somebody waits for: a banner says meanwhile that there is no connection. */
export async function makeOnce<Result>(
  save: (change: NamedChange) => Promise<Result>,
  options?: ChangeOptions,
): Promise<Result> {
  let endWait = () => {};
  const onWait = () => {
    endWait = noteWait();
  };
  return saveWhenReachable(save, onWait, isUnreachable, options).finally(() => endWait());
}
