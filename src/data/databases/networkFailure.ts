import { errorMessage, NETWORK_ERROR } from '../../shared/errorText';

const networkFailure = (): string =>
  typeof navigator !== 'undefined' && navigator.onLine === false ? 'Offline' : 'Unable to save change';

/** A message that a person understands also when the server could not be reached. */
export const withoutNetworkError = (message: string): string => message.replace(NETWORK_ERROR, networkFailure);

/** Why something was not saved, in a few words. */
export function failureMessage(error: unknown): string {
  const message = errorMessage(error);
  return message ? withoutNetworkError(message) : networkFailure();
}
