import { errorText } from '../../../core/errorText';

/** What browsers say of a request that found no server; it tells nobody anything. */
const NETWORK_ERROR = /(TypeError: )?(Failed to fetch|NetworkError when attempting to fetch resource\.?|Load failed)/;

const networkFailure = (): string =>
  typeof navigator !== 'undefined' && navigator.onLine === false ? 'Offline' : 'Unable to save change';

/** A message that a person understands also when the server could not be reached. */
export const withoutNetworkError = (message: string): string => message.replace(NETWORK_ERROR, networkFailure);

/** Why something was not saved, in a few words. */
export function failureMessage(error: unknown): string {
  const message = errorText(error, '');
  return message ? withoutNetworkError(message) : networkFailure();
}
