import { type EditOrigin, MOST_SENT } from '../../shared/records';

/**
 * Sends texts and lists that were changed here. The origin of each tells the server what it was made from: what the server
 * has confirmed last, and what it may have got since without an answer.
 */
export async function sendEdits<Reply>(
  edits: readonly { origin: EditOrigin; value: unknown }[],
  send: () => Promise<Reply>,
): Promise<Reply> {
  for (const { origin, value } of edits) {
    // Once the connection is gone, later ones hardly arrive at all.
    if (!origin.sent.includes(value) && origin.sent.length < MOST_SENT) origin.sent = [...origin.sent, value];
  }
  const reply = await send();
  for (const { origin, value } of edits) {
    const later = origin.sent.slice(origin.sent.indexOf(value) + 1);
    if (origin.sent.includes(value)) Object.assign(origin, { from: value, sent: later, stored: undefined });
  }
  return reply;
}
