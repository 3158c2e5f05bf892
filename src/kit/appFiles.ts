/** How browsers and bundlers say that a script or a stylesheet did not arrive. */
export const DOWNLOAD_FAILURE =
  /Failed to fetch dynamically imported module|error loading dynamically imported module|Importing a module script failed|Unable to preload CSS|MIME type .*text\/html.*stylesheet MIME type|Loading CSS chunk .* failed|ChunkLoadError/i;

/** A file is `away` while its server does not answer, and `gone` when a newer version has replaced it. */
type FileState = 'there' | 'away' | 'gone';

const isTemporary = (status: number) => status >= 500 || status === 408 || status === 429;

/** A request that got lost with the connection is never answered, and would keep its part of the app from opening. */
const ANSWER_MS = 10_000;

async function fetchFile(address: string): Promise<FileState> {
  const lost = new AbortController();
  const timer = setTimeout(() => lost.abort(), ANSWER_MS);
  try {
    const reply = await fetch(address, { signal: lost.signal });
    // A large file may take its time on a slow network.
    clearTimeout(timer);
    if (isTemporary(reply.status)) return 'away';
    // Some hosts answer every unknown address with the application's page.
    if (!reply.ok || reply.headers.get('Content-Type')?.includes('text/html')) return 'gone';
    await reply.blob();
    return 'there';
  } catch {
    return 'away';
  }
}

/** A page that opens asks for many parts at once. They would arrive later, and there is nothing yet that a reload costs. */
const OPENING_MS = 10_000;

/** Fetches the scripts of a part of the application, except those that the page has linked already. */
export async function fetchPart(files: readonly string[] = []): Promise<void> {
  if (navigator.onLine && performance.now() < OPENING_MS) return;
  const linked = new Set([...document.querySelectorAll('link')].map(({ href }) => href));
  const scripts = files.map((file) => new URL(file, `${location.origin}/`).href).filter((file) => file.endsWith('.js'));
  await Promise.all(
    scripts.map(async (file) => {
      if (linked.has(file) || (await fetchFile(file)) === 'there') return;
      throw new TypeError(`Failed to fetch dynamically imported module: ${file}`);
    }),
  );
}

/**
 * The worst state among the files that this window has asked for, and the one that a failure's text names. What arrives
 * stays in the browser's cache, so the next attempt needs only the rest.
 */
export async function fetchRequestedFiles(failure: string): Promise<FileState> {
  const links = [...document.querySelectorAll('link')]
    .map(({ href }) => href)
    .filter((href) => /\/assets\//.test(href));
  const states = await Promise.all([...links, ...(failure.match(/https?:\/\/\S+/) ?? [])].map(fetchFile));
  return states.includes('gone') ? 'gone' : states.includes('away') ? 'away' : 'there';
}

/** Whether the place that the application's files come from answers. Without a network, a server on this machine does. */
export const areFilesReachable = (): Promise<boolean> =>
  fetch('/', { method: 'HEAD', cache: 'no-store', signal: AbortSignal.timeout(ANSWER_MS) }).then(
    ({ status }) => !isTemporary(status),
    () => false,
  );

const FIRST_WAIT_MS = 250;
const LONGEST_WAIT_MS = 3000;
/** The browser tells when the network is back. Without one, only a server on this machine can come back. */
const LONGEST_OFFLINE_WAIT_MS = 30_000;

/** Waits before another attempt, longer each time, but only until the network is back. */
export function waitForRetry(attempt: number): Promise<void> {
  return new Promise((resolve) => {
    const done = () => {
      clearTimeout(timer);
      window.removeEventListener('online', done);
      resolve();
    };
    const longest = navigator.onLine ? LONGEST_WAIT_MS : LONGEST_OFFLINE_WAIT_MS;
    const timer = setTimeout(done, Math.min(FIRST_WAIT_MS * 2 ** attempt, longest));
    window.addEventListener('online', done);
  });
}
