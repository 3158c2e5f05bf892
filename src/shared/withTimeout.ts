export class TimeoutError extends Error {
  override name = 'TimeoutError';
}

/** The result of the work, or a `TimeoutError` when it takes longer; the work itself goes on. */
export function withTimeout<T>(work: Promise<T>, milliseconds: number, message: string): Promise<T> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(new TimeoutError(message)), milliseconds);
    work.then(resolve, reject).finally(() => clearTimeout(timer));
  });
}
