import { createHmac, subtle, timingSafeEqual } from 'node:crypto';
import { decodeJwt, errors, type JWTPayload, jwtVerify, SignJWT } from 'jose';

export type Claims = JWTPayload & { exp: number };

export interface Tokens {
  /** A signed token with these claims that expires after `seconds`. */
  sign(claims: Record<string, unknown>, seconds: number): Promise<string>;
  /** The claims of an unexpired token of this server; null for anything else. */
  verify(token: string): Promise<Claims | null>;
  /** Whom a token of this server was made for, even if it has expired; null for anything else. */
  ownerOf(token: string): string | null;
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
  const isGenuine = (token: string) => {
    const end = token.lastIndexOf('.');
    const signature = createHmac('sha256', secret)
      .update(token.slice(0, Math.max(end, 0)))
      .digest();
    const given = Buffer.from(token.slice(end + 1), 'base64url');
    return given.length === signature.length && timingSafeEqual(given, signature);
  };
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
      // The library does this in another thread, where thousands of forged ones would keep everybody's waiting.
      if (!isGenuine(token)) return null;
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
    ownerOf: (token) => (isGenuine(token) ? (decodeJwt(token).sub ?? null) : null),
    fingerprint: (purpose, text) => createHmac('sha256', secret).update(`${purpose}\n${text}`).digest('base64url'),
  };
}
