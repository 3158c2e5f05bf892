import { createHmac, createSecretKey } from 'node:crypto';
import { errors, type JWTPayload, jwtVerify, SignJWT } from 'jose';

export type Claims = JWTPayload & { exp: number };

export interface Tokens {
  /** A signed token with these claims that expires after `seconds`. */
  sign(claims: Record<string, unknown>, seconds: number): Promise<string>;
  /** The claims of an unexpired token of this server; null for anything else. */
  verify(token: string): Promise<Claims | null>;
  /** A keyed hash for purposes other than tokens. */
  fingerprint(purpose: string, text: string): string;
}

export function createTokens(secret: string, now: () => Date): Tokens {
  const key = createSecretKey(secret, 'utf8');
  return {
    sign(claims, seconds) {
      const issuedAt = Math.floor(now().getTime() / 1000);
      return new SignJWT({ ...claims, iat: issuedAt, exp: issuedAt + seconds })
        .setProtectedHeader({ alg: 'HS256', typ: 'JWT' })
        .sign(key);
    },
    async verify(token) {
      try {
        const { payload } = await jwtVerify(token, key, { algorithms: ['HS256'], currentDate: now() });
        return payload.exp === undefined ? null : { ...payload, exp: payload.exp };
      } catch (error) {
        if (error instanceof errors.JOSEError) return null;
        throw error;
      }
    },
    fingerprint: (purpose, text) => createHmac('sha256', key).update(`${purpose}\n${text}`).digest('base64url'),
  };
}
