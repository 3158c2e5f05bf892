import { generateUuid } from '../../shared/ids';
import type { JsonRecord } from '../../shared/json';

/** A change that is kept here until it is answered. The server makes it once, however often it is sent. */
export interface NamedChange {
  name: string;
  /** Earlier ones that it holds as well: they may still arrive, and must not be made after it. */
  replaced?: readonly string[];
  /**
   * In the place of each field that an earlier one held as well, the name of the first that did. When only its answer got
   * lost, others may have changed the field since, and it stays as it is.
   */
  sentIn?: JsonRecord;
  /** For how many milliseconds it has waited here. The server keeps later changes of the same thing. */
  waited?: number;
}

const WAITED = 'X-TalvoMindra-Waited';

/** For a query on a table: `query.setHeader(...nameHeader(change))`. */
export const nameHeader = ({ name }: NamedChange): [string, string] => ['Idempotency-Key', name];

/** The same for how long it has waited. */
export const waitHeader = ({ waited = 0 }: NamedChange): [string, string] => [WAITED, String(waited)];

/** The headers of a request that changes something. Whoever does not send it again themselves gives it no name. */
export function changeHeaders(
  method = 'GET',
  { name, replaced = [], waited }: NamedChange = { name: generateUuid() },
): Record<string, string> {
  if (method === 'GET' || method === 'HEAD') return {};
  return {
    'Idempotency-Key': name,
    ...(replaced.length > 0 && { 'X-TalvoMindra-Replaces': replaced.join(' ') }),
    ...(waited && { [WAITED]: String(waited) }),
  };
}
