/** The messages that browsers give for a network failure; they mean nothing to a user. */
export const NETWORK_ERROR =
  /(TypeError: )?(Failed to fetch|NetworkError when attempting to fetch resource\.?|Load failed)/;

/** The code of a refusal: the change has waited on its device, and a later one of the same thing stays. */
export const OVERTAKEN = 'P0409';

export const UNAVAILABLE_TEXT = 'The server is not available right now. Try again in a moment.';

/** The text that an error carries, empty when it has none. */
export function errorMessage(error: unknown): string {
  const message = typeof error === 'object' && error !== null && 'message' in error ? error.message : error;
  return typeof message === 'string' && message.trim() !== '' ? message : '';
}

/** The sentence that an error carries for the user, else the fallback. */
export function errorText(error: unknown, fallback: string): string {
  const message = errorMessage(error);
  // The sign-in library words a 502, 503 or 504 as "{}"; elsewhere it is the page that a proxy answers with.
  const isUnavailable = message === '{}' || message.startsWith('<');
  if (isUnavailable) return UNAVAILABLE_TEXT;
  if (NETWORK_ERROR.test(message)) return 'The server cannot be reached. Check your connection and try again.';
  return message || fallback;
}
