const EXPECTED_MS = 10_000;

/** Whether a microphone may start by itself. A dialog whose code had to wait for the connection can open much later. */
export const isStillExpected = (askedAt: number): boolean => Date.now() - askedAt < EXPECTED_MS;
