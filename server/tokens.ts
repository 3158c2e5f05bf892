import { createHmac, subtle, timingSafeEqual } from 'node:crypto';
import { decodeJwt, errors, type JWTPayload, SignJWT } from 'jose';

export type Claims = JWTPayload & { exp: number };

export interface Tokens {
  /** A signed token with these claims that expires after `seconds`. */
  sign(claims: Record<string, unknown>, seconds: number): Promise<string>;
  /** The claims of an unexpired token of this server; null for anything else. */
  verify(token: string): Claims | null;
  /** Whom a token of this server was made for, even if it has expired; null for anything else. */
  ownerOf(token: string): string | null;
  /** A keyed hash for purposes other than tokens. */
  fingerprint(purpose: string, text: string): string;
}

export function createTokens(secret: string, now: () => Date): Tokens {
  const key = Buffer.from(secret);
  // Imported once: given bytes, the library would import them again for every token.
  const signingKey = subtle.importKey('raw', key, { name: 'HMAC', hash: 'SHA-256' }, false, ['sign']);
  /** What a token of this server says, even if it has expired; null for anything else. */
  const read = (token: string): JWTPayload | null => {
    const end = Math.max(0, token.lastIndexOf('.'));
    // The library does this in another thread, which hashes passwords and writes files too: everybody would wait for them.
    const signature = createHmac('sha256', key).update(token.slice(0, end)).digest();
    const given = Buffer.from(token.slice(end + 1), 'base64url');
    if (given.length !== signature.length || !timingSafeEqual(given, signature)) return null;
    try {
      return decodeJwt(token);
    } catch (error) {
      if (error instanceof errors.JOSEError) return null;
      throw error;
    }
  };
  return {
    async sign(claims, seconds) {
      const issuedAt = Math.floor(now().getTime() / 1000);
      return new SignJWT({ ...claims, iat: issuedAt, exp: issuedAt + seconds })
        .setProtectedHeader({ alg: 'HS256', typ: 'JWT' })
        .sign(await signingKey);
    },
    verify(token) {
      const claims = read(token);
      return claims?.exp !== undefined && now().getTime() < claims.exp * 1000 ? { ...claims, exp: claims.exp } : null;
    },
    ownerOf: (token) => read(token)?.sub ?? null,
    fingerprint: (purpose, text) => createHmac('sha256', secret).update(`${purpose}\n${text}`).digest('base64url'),
  };
}
