import { buildApiUrl } from '../config';

const PATIENCE_MS = 3000;

/** Asks for the smallest thing that needs the database and no session. */
export const doesServerAnswer = (patienceMs = PATIENCE_MS): Promise<boolean> =>
  fetch(buildApiUrl('/prompts/presets'), {
    method: 'HEAD',
    cache: 'no-store',
    signal: AbortSignal.timeout(patienceMs),
  }).then(
    ({ status }) => status < 500,
    () => false,
  );

const unanswered = new Set<() => void>();

/** Remembers what to do about a request whose connection is dead, until the returned function is called. */
export function holdUnanswered(onLost: () => void): () => void {
  unanswered.add(onLost);
  return () => void unanswered.delete(onLost);
}

/** As many as a browser has to one server. */
const CONNECTIONS = 6;
export const DEAD_AFTER_MS = 1000;
/** One loss is reported more than once, such as by timers that stood still and then by the live channel. */
const SAME_LOSS_MS = 3000;

let replacement = Promise.resolve();
let replacedAt = Number.NEGATIVE_INFINITY;

/**
 * Connections die together, and the browser would go on using those that nobody closed. One question over each finds
 * them and gives them up, and what was sent over them before counts as lost.
 */
export function replaceDeadConnections(): Promise<void> {
  // The clock may have been set back.
  if (Math.abs(Date.now() - replacedAt) < SAME_LOSS_MS) return replacement;
  replacedAt = Date.now();
  const sentBefore = [...unanswered];
  const questions = Array.from({ length: CONNECTIONS }, () => doesServerAnswer(DEAD_AFTER_MS));
  const answers = Promise.all(questions);
  replacement = answers.then(() => {});
  void answers.then(async (isAnswered) => {
    // A busy server answers nobody for a while, and then also what was sent before.
    if (!isAnswered.includes(false) || !(await doesServerAnswer())) return;
    for (const onLost of sentBefore) if (unanswered.has(onLost)) onLost();
  });
  return replacement;
}

/** Requests wait for this, so that none goes out over a connection that died while the device slept. */
export const connectionsReplaced = (): Promise<void> => replacement;
