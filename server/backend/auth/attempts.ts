import type { ServerContext } from '../../context';
import { AuthFailure } from './failure';

interface Limit {
  /** What is counted, such as the guesses for one account. */
  key: string;
  max: number;
  minutes: number;
}

/** Counts one attempt before it is made, so that many at once cannot slip through; 429 beyond the limit. */
async function countAttempt(context: ServerContext, { key, max, minutes }: Limit, code: string): Promise<void> {
  const now = context.now();
  const [counted] = await context.database.asService(async (sql) => {
    await sql.query('delete from auth.attempts where resets_at <= $1', [now]);
    return sql.query<{ count: number; resets_at: string }>(
      `insert into auth.attempts as attempt (fingerprint, count, resets_at) values ($1, 1, $2)
       on conflict (fingerprint) do update set count = attempt.count + 1 returning count, resets_at`,
      [context.tokens.fingerprint('attempt', key), new Date(now.getTime() + minutes * 60_000)],
    );
  });
  if (!counted || counted.count <= max) return;
  const wait = Math.ceil((Date.parse(counted.resets_at) - now.getTime()) / 60_000);
  throw new AuthFailure(429, code, `Too many attempts. Please try again in ${wait} minute${wait === 1 ? '' : 's'}.`);
}

/** Who asks for something of an account. */
export interface Asker {
  /** The address that the request comes from, or what else tells one from another. */
  sender: string;
  /** The id of a browser in which the account's owner has signed in before. Strangers cannot use up its attempts. */
  knownDevice: string | null;
}

interface Guessed {
  /** The account's address or id. */
  account: string;
  /** Its stored form. Guesses are counted for one password, so that a new one lifts the limits. */
  password: string | null;
}

/**
 * Checks a password, unless it was wrong too often. One sender is stopped long before the account is, so that a
 * stranger's guesses do not lock its owner out.
 */
export async function limitGuesses(
  context: ServerContext,
  { sender, knownDevice }: Asker,
  { account, password }: Guessed,
  isRight: () => Promise<boolean>,
): Promise<boolean> {
  const guessed = `${account} ${password ?? ''}`;
  const limits: Limit[] = [
    { key: `password ${knownDevice ?? sender} ${guessed}`, max: 10, minutes: 15 },
    { key: `password ${knownDevice ? 'known devices' : 'strangers'} ${guessed}`, max: 100, minutes: 60 },
  ];
  for (const limit of limits) await countAttempt(context, limit, 'over_request_rate_limit');
  if (!(await isRight())) return false;
  const fingerprints = limits.map(({ key }) => context.tokens.fingerprint('attempt', key));
  await context.database.asService((sql) =>
    sql.query('delete from auth.attempts where fingerprint = any($1::text[])', [fingerprints]),
  );
  return true;
}

/** Counted for unknown addresses too, so that the refusal does not tell who has an account. */
export async function limitRecoveryEmails(
  context: ServerContext,
  { sender, knownDevice }: Asker,
  email: string,
): Promise<void> {
  const limits: Limit[] = [
    { key: `recovery ${knownDevice ?? sender} ${email}`, max: 5, minutes: 60 },
    { key: `recovery ${knownDevice ? 'known devices' : 'strangers'} ${email}`, max: 20, minutes: 60 },
  ];
  for (const limit of limits) await countAttempt(context, limit, 'over_email_send_rate_limit');
}
