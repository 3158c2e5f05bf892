/** The sentence that an error carries for the user, else the fallback. */
export function errorText(error: unknown, fallback: string): string {
  const message = typeof error === 'object' && error !== null && 'message' in error ? error.message : error;
  return typeof message === 'string' && message.trim() !== '' ? message : fallback;
}
