import type { RecordingSave } from '../recordings/RecordingSave';

const TIMED_RETRIES = 5;

/**
 * Retries the upload of a native recording after each failure: after 2, 4, 6, 8 and 10 seconds, or at once when the
 * network or the page comes back.
 */
export function retryNativeSave(save: RecordingSave, onFailure: (text: string) => void): void {
  let failures = 0;
  let waiting = new AbortController();
  save.store.subscribe((progress) => {
    waiting.abort();
    if (progress.phase !== 'failed') return;
    failures += 1;
    if (failures > TIMED_RETRIES) return onFailure(`Recording saved locally but could not upload: ${progress.message}`);
    onFailure(`Still trying to save recording: ${progress.message}`);
    waiting = new AbortController();
    const { signal } = waiting;
    const retry = () => void save.run();
    const timer = setTimeout(retry, 2000 * failures);
    signal.addEventListener('abort', () => clearTimeout(timer));
    window.addEventListener('online', retry, { signal });
    document.addEventListener('visibilitychange', () => document.visibilityState === 'visible' && retry(), { signal });
  });
}
