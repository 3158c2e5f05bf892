/*
 * Checks that the body holds a business event and inserts its known fields through `asUser`. A
 * user id in the event is not copied to a column.
 */
import { FunctionFailure, type ServerFunction } from './serverFunction';

/**
 * These names become column names in the SQL, so they must stay constants. Their order also sets
 * the placeholders, from `$3` for `session_id` to `$10` for `browser`.
 */
const TEXTS = [
  'session_id',
  'url',
  'referrer',
  'utm_source',
  'utm_medium',
  'utm_campaign',
  'device_type',
  'browser',
] as const;

/** Stores a business event of the caller's, whoever the event says it is from. */
export const analyticsIngest: ServerFunction = async ({ database }, caller, { type, data }) => {
  const event: Record<string, unknown> = typeof data === 'object' && data !== null ? { ...data } : {};
  if (type !== 'business_event' || typeof event.event_type !== 'string') {
    throw new FunctionFailure(400, 'This is not a business event.');
  }
  const texts = TEXTS.map((name) => (typeof event[name] === 'string' ? event[name] : null));
  await database.asUser(caller, (sql) =>
    sql.query(
      `insert into talvo_mindra.app_business_metrics (event_type, metadata, ${TEXTS.join(', ')})
       values ($1, $2, ${TEXTS.map((_, place) => `$${place + 3}`).join(', ')})`,
      [event.event_type, event.metadata ?? {}, ...texts],
    ),
  );
  return { ok: true };
};
