import { randomBytes, scrypt, timingSafeEqual } from 'node:crypto';
import { ConcurrencyLimit } from '../../shares/waiting';

const MIN_PASSWORD_LENGTH = 12;
const COST = { N: 2 ** 15, r: 8, p: 1, maxmem: 64 * 2 ** 20 };
const LENGTH = 32;

/** Why a password cannot be used; null when it can. */
export function passwordProblem(password: string): string | null {
  return [...password].length < MIN_PASSWORD_LENGTH
    ? `Password must be at least ${MIN_PASSWORD_LENGTH} characters.`
    : null;
}

/** Hashing shares Node's four threads with all reading and writing of files, and must leave some of them free. */
const hashing = new ConcurrencyLimit({ all: 2 });

const derive = (password: string, salt: Buffer, payer: string) =>
  hashing.run(
    () =>
      new Promise<Buffer>((resolve, reject) => {
        scrypt(password.normalize('NFKC'), salt, LENGTH, COST, (error, key) => (error ? reject(error) : resolve(key)));
      }),
    payer,
  );

/** `payer` is the account or the network that asks. */
export async function hashPassword(password: string, payer: string): Promise<string> {
  const salt = randomBytes(16);
  const key = await derive(password, salt, payer);
  return `scrypt$${salt.toString('base64url')}$${key.toString('base64url')}`;
}

const NOBODY = `scrypt$${'A'.repeat(22)}$${'A'.repeat(43)}`;

/** Takes as long for an account that does not exist (null) as for one that does. */
export async function isPassword(password: string, stored: string | null, payer: string): Promise<boolean> {
  const [, salt = '', key = ''] = (stored ?? NOBODY).split('$');
  const expected = Buffer.from(key, 'base64url');
  const given = await derive(password, Buffer.from(salt, 'base64url'), payer);
  return stored !== null && given.length === expected.length && timingSafeEqual(given, expected);
}
