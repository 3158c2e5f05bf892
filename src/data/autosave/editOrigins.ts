import { dequal } from 'dequal';
import { tellOvertaken } from '../../core/notices/overtakenEdits';
import { type EditOrigin, type JsonRecord, MOST_SENT, type Moment, type PageRecord } from '../../shared/records';
import { extractTitle, UNTITLED } from '../../shared/titles';
import { LONGEST_WAIT_MS } from './autosaveRules';

export const momentNow = (): Moment => [performance.now(), Date.now()];

/**
 * For how many milliseconds an edit has waited for the server; 0 when it is sent as soon as any other. The longer time
 * counts: an edit that seems too old gives way and is shown, and one that seems too young would undo a later one unseen.
 */
export function waitedSince([steady, set]: Moment): number {
  const waited = Math.max(performance.now() - steady, Date.now() - set);
  return waited > LONGEST_WAIT_MS ? waited : 0;
}

/** What the server is told of an origin. Values that replace each other need it only after a wait. */
function describeOrigin({ from, sent, stored, isWhole, editedAt }: EditOrigin): JsonRecord | undefined {
  const waited = (editedAt && waitedSince(editedAt)) || undefined;
  if (!isWhole) return { from, sent, stored, waited };
  return waited ? { was: [from, ...sent], waited } : undefined;
}

/**
 * Sends values that were changed here, by their property. The origin of each tells the server what it was made from: what
 * the server has confirmed last, and what it may have got since without an answer.
 */
export async function sendEdits<Reply extends Pick<PageRecord, 'properties' | 'overtaken'>>(
  edits: Readonly<Record<string, { origin: EditOrigin; value: unknown }>>,
  send: (typedOver: JsonRecord) => Promise<Reply>,
): Promise<Reply> {
  const origins = Object.entries(edits).map(([id, { origin }]) => [id, describeOrigin(origin)]);
  const typedOver = structuredClone(Object.fromEntries(origins.filter(([, origin]) => origin)));
  for (const { origin, value } of Object.values(edits)) {
    // Once the connection is gone, later ones hardly arrive at all.
    if (!origin.sent.includes(value) && origin.sent.length < MOST_SENT) origin.sent = [...origin.sent, value];
  }
  const reply = await send(typedOver);
  for (const [id, { origin, value }] of Object.entries(edits)) {
    const later = origin.sent.slice(origin.sent.indexOf(value) + 1);
    if (reply.overtaken?.includes(id)) {
      const { from, name, toText = String } = origin;
      if (!dequal(value, from)) tellOvertaken(origin, `${extractTitle(reply) || UNTITLED}, ${name}`, toText(value));
    } else if (origin.sent.includes(value)) Object.assign(origin, { from: value, sent: later, stored: undefined });
  }
  return reply;
}
