import { createHmac, timingSafeEqual } from 'node:crypto';

export type Claims = Record<string, unknown> & { sub?: string; exp: number };

export interface Tokens {
  /** A signed token with these claims that ends after `seconds`. */
  sign(claims: Record<string, unknown>, seconds: number): string;
  /** The claims of a token of this server that has not ended; null for anything else. */
  verify(token: string): Claims | null;
  /** A keyed fingerprint for purposes other than tokens. */
  fingerprint(purpose: string, text: string): string;
}

const encode = (value: unknown) => Buffer.from(JSON.stringify(value)).toString('base64url');
const HEADER = encode({ alg: 'HS256', typ: 'JWT' });

export function createTokens(secret: string, now: () => Date): Tokens {
  const signature = (text: string) => createHmac('sha256', secret).update(text).digest();
  const seconds = () => Math.floor(now().getTime() / 1000);

  return {
    sign(claims, lifetime) {
      const issued = seconds();
      const text = `${HEADER}.${encode({ ...claims, iat: issued, exp: issued + lifetime })}`;
      return `${text}.${signature(text).toString('base64url')}`;
    },
    verify(token) {
      const [header, payload, signed, ...more] = token.split('.');
      // Only the header that this server writes: no other algorithm, least of all "none".
      if (header !== HEADER || !payload || !signed || more.length > 0) return null;
      const given = Buffer.from(signed, 'base64url');
      const expected = signature(`${header}.${payload}`);
      if (given.length !== expected.length || !timingSafeEqual(given, expected)) return null;
      const claims: Claims = JSON.parse(Buffer.from(payload, 'base64url').toString('utf8'));
      return typeof claims.exp === 'number' && claims.exp > seconds() ? claims : null;
    },
    fingerprint: (purpose, text) => signature(`${purpose}\n${text}`).toString('base64url'),
  };
}
