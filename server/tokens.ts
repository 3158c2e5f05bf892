import { createHmac, subtle } from 'node:crypto';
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

/** How long a checked signature is remembered: each check is a round trip to another thread. */
const VERIFIED_MS = 1000;

export function createTokens(secret: string, now: () => Date): Tokens {
  // Imported once: given bytes, the library would import them again for every request.
  const key = subtle.importKey('raw', Buffer.from(secret), { name: 'HMAC', hash: 'SHA-256' }, false, [
    'sign',
    'verify',
  ]);
  const verified = new Map<string, Claims>();
  return {
    async sign(claims, seconds) {
      const issuedAt = Math.floor(now().getTime() / 1000);
      return new SignJWT({ ...claims, iat: issuedAt, exp: issuedAt + seconds })
        .setProtectedHeader({ alg: 'HS256', typ: 'JWT' })
        .sign(await key);
    },
    async verify(token) {
      const known = verified.get(token);
      if (known && now().getTime() < known.exp * 1000) return known;
      try {
        const { payload } = await jwtVerify(token, await key, { algorithms: ['HS256'], currentDate: now() });
        if (payload.exp === undefined) return null;
        const claims = { ...payload, exp: payload.exp };
        verified.set(token, claims);
        setTimeout(() => verified.delete(token), VERIFIED_MS).unref();
        return claims;
      } catch (error) {
        if (error instanceof errors.JOSEError) return null;
        throw error;
      }
    },
    fingerprint: (purpose, text) => createHmac('sha256', secret).update(`${purpose}\n${text}`).digest('base64url'),
  };
}
