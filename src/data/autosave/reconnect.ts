import { errorMessage, NETWORK_ERROR } from '../../shared/errorText';
import { asRecord } from '../../shared/json';

/** While the server is away, unsaved edits are sent again this often. No event tells when it is back. */
export const RECONNECT_INTERVAL_MS = 3000;

/** What a proxy answers for a server that is down, and the server itself while it starts or stops. */
const UNAVAILABLE = new Set([502, 503, 504]);

/** Whether a save failed because the server could not be reached, rather than being refused by it. */
export const isUnreachable = (error: unknown): boolean =>
  NETWORK_ERROR.test(errorMessage(error)) || UNAVAILABLE.has(Number(asRecord(error).status));
